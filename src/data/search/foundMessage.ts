/** Tells which message of a conversation somebody has looked for. */
import type { EmailAddress, MessageModel } from '../../engine/mail.ts';
import { withPlainLetters } from '../../engine/plainLetters.ts';
import { isUnspaced } from '../../engine/unspacedWords.ts';
import { textOfMarkup } from '../render/markup.ts';
import { foldQuoted } from '../render/quoteFold.ts';
import { parseSearchQuery, type SearchAtom } from './searchQuery.ts';

type Condition = (message: MessageModel, text: string) => boolean;

/** As the search index takes it: accents and capitals make no difference. */
const plain = (text: string) => withPlainLetters(text).normalize('NFD').replaceAll(/\p{M}/gu, '');

const named = (people: readonly EmailAddress[]) =>
  plain(people.map(({ display_name, email }) => `${display_name ?? ''} ${email}`).join('\n'));

/** Finds a beginning of words that follow each other. */
function finderOf(wanted: string): (text: string) => boolean {
  const words = plain(wanted).match(/[\p{L}\p{N}]+/gu);
  if (!words) return () => false;
  const start = isUnspaced(words[0]) ? '' : String.raw`(?<![\p{L}\p{N}])`;
  const phrase = new RegExp(start + words.join(String.raw`[^\p{L}\p{N}]+`), 'u');
  return (text) => text.includes(words[0]) && phrase.test(text);
}

/** None for what all messages have in common, and for what isn't looked up in them. */
function conditionOf(atom: SearchAtom, messages: readonly MessageModel[]): Condition[] {
  if (atom.kind === 'from' || atom.kind === 'to' || atom.kind === 'cc') {
    const { kind } = atom;
    const isIn = finderOf(atom.value);
    return [(message) => isIn(named(kind === 'from' ? [message.from] : message[kind]))];
  }
  if (atom.kind !== 'text' || atom.negated) return [];
  const isIn = finderOf(atom.text);
  if (messages.every(({ subject }) => isIn(plain(subject ?? '')))) return [];
  return [({ from }, text) => isIn(text) || isIn(named([from]))];
}

/** Programs quote the whole conversation below each answer. */
function ownText({ body_text, body_html }: MessageModel): string {
  return body_text?.trim() ? foldQuoted(body_text, 'text').fresh : textOfMarkup(foldQuoted(body_html).fresh);
}

const wholeText = ({ body_text, body_html }: MessageModel) => `${body_text ?? ''}\n${textOfMarkup(body_html ?? '')}`;

/** The newest that has the most of it, or else the first that quotes it. None where all are alike. `messages` begin with the oldest. */
export function foundMessageId(messages: readonly MessageModel[], search: string): string | undefined {
  if (messages.length < 2) return undefined;
  const { terms, orGroups, from, to, cc } = parseSearchQuery(search);
  const people = Object.entries({ from, to, cc }).flatMap(([kind, value]) =>
    value ? [{ kind, value } as SearchAtom] : [],
  );
  const wanted = [...people, ...terms.map((term): SearchAtom => ({ kind: 'text', ...term }))].map((atom) => [atom]);
  const conditions = [...wanted, ...orGroups]
    .map((group) => group.flatMap((atom) => conditionOf(atom, messages)))
    .filter((alternatives) => alternatives.length > 0);

  const best = (ordered: readonly MessageModel[], textOf: (message: MessageModel) => string) => {
    let found: MessageModel | undefined;
    let most = 0;
    for (const message of ordered) {
      const files = message.attachments.map(({ filename }) => filename);
      const text = plain([textOf(message), ...files].join('\n'));
      const count = conditions.filter((alternatives) => alternatives.some((isMet) => isMet(message, text))).length;
      if (count > most) [found, most] = [message, count];
      if (most === conditions.length) break;
    }
    return found?.message_id;
  };
  return best(messages.toReversed(), ownText) ?? best(messages, wholeText);
}
