/**
 * Reads what users type and paste into recipients, and writes recipients down so that they come back the same. Nothing is
 * ever dropped: what is no address stays as a chip, in sight until it is mended.
 */
import { parseAddressList, quotedName } from '../../../pim/addresses.ts';
import { isValidRecipientAddress } from '../../../shared/compose/recipientAddress.ts';
import type { RecipientChip } from '../draft.ts';

/** Up to a comma, a semicolon or the end of the line, unless these stand in quotes or brackets. */
const ENTRIES = /(?:"(?:\\.|[^"\\\r\n])*"?|\([^)\r\n]*\)?|<[^>,;\r\n]*>?|[^",;<(\r\n])+/g;

export function chipOf(raw: string, email: string, name?: string): RecipientChip {
  const address = email.trim();
  const hasName = name?.trim() && name !== address;
  return { raw, email: address, ...(hasName && { name }), valid: isValidRecipientAddress(address) };
}

/** Up to an address that belongs to it. */
const NAME_GOES_ON = /^[^"(:@<]+(?:[<\t]|\([^\s()]+@)/;

export function parseRecipients(text: string): RecipientChip[] {
  const chips: RecipientChip[] = [];
  /** Words before a comma: in "Doe, Jane <jane@…>" they belong to the name that follows. */
  let words: string[] = [];
  const settleWords = () => {
    chips.push(...words.map((word) => chipOf(word.trim(), word)));
    words = [];
  };
  for (const { 0: entry, index } of text.matchAll(ENTRIES)) {
    if (!entry.trim()) continue;
    if (words.length > 0 && text[index - 1] !== ',') settleWords();
    if (!/["<(:@]/.test(entry)) {
      words.push(entry);
    } else if (words.length > 0 && NAME_GOES_ON.test(entry)) {
      const whole = [...words, entry].join(',');
      words = [];
      chips.push(...readEntry(whole));
    } else {
      settleWords();
      chips.push(...readEntry(entry));
    }
  }
  settleWords();
  return chips;
}

/** Words behind the address, or beside it within the brackets. */
const LEAVES_DOUBT = />\s*[^\s>]|<\s*[^\s<>]+\s+[^\s<>]/;

/**
 * The cells of a table, "Jane Doe" or "Jane" and "Doe" beside "jane@…", or "Jane Doe (jane@…)". What else a row holds, such as a
 * remark, is no part of her name, and all would read it.
 */
function readCells(text: string): RecipientChip | undefined {
  const cells = text.replace(/\s*\(([^\s()]+@[^\s()]+)\)$/, '\t$1').split(/\s*\t\s*/);
  const [address, ...others] = cells.filter((cell) => cell.includes('@'));
  const names = cells.filter((cell) => cell !== address);
  const isName = names.length === 1 || (names.length === 2 && names.every((name) => /^[\p{L}'’.-]+$/u.test(name)));
  if (!address || others.length > 0 || !isName || /["<:]/.test(text) || /\s/.test(address)) return undefined;
  return chipOf(text, address, names.join(' '));
}

function readEntry(entry: string): RecipientChip[] {
  const text = entry.trim();
  const person = readCells(text);
  if (person) return [person];
  if (/["<(:]/.test(text)) {
    const read = LEAVES_DOUBT.test(text) ? [] : parseAddressList(text);
    if (read.length === 0 || read.some(({ email }) => email.includes('"'))) return [chipOf(text, text)];
    return read.map(({ email, name }) => chipOf(read.length === 1 ? text : email, email, name));
  }
  const parts = text.split(/\s+/);
  // Of "john doe@x.example" nobody knows who is meant.
  return parts.every((part) => part.includes('@')) ? parts.map((part) => chipOf(part, part)) : [chipOf(text, text)];
}

export const recipientsAreSendable = (chips: readonly RecipientChip[]): boolean =>
  chips.length > 0 && chips.every(({ valid }) => valid);

/** Reads back what `recipientText` wrote, and people as the mail window names them: one each, whatever their names hold. */
export function recipientsFromTexts(texts: readonly string[]): RecipientChip[] {
  return texts.flatMap((text) => {
    const open = text.lastIndexOf('<');
    const end = text.trimEnd();
    if (open < 0 || !end.endsWith('>')) return parseRecipients(text);
    const name = text.slice(0, open).trim();
    const quoted = /^"([^]*)"$/.exec(name)?.[1];
    return [chipOf(text, end.slice(open + 1, -1), quoted?.replace(/\\([^])/g, '$1') ?? name)];
  });
}

export function recipientText({ raw, email, name, valid }: RecipientChip): string {
  if (!valid) return raw;
  if (!name) return email;
  return `${/["\\<>,;]/.test(name) ? quotedName(name) : name} <${email}>`;
}
