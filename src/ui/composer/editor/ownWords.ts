/** Where the user goes on writing: behind their own words, in front of the signature and of the mail that is answered. */
import type { Node as DocumentNode } from '@tiptap/pm/model';
import { Selection } from '@tiptap/pm/state';
import { splitQuoted } from '../../../data/render/quotedText.ts';
import { typedTextOf } from '../model/plainText.ts';

/** Whoever answers a forwarded message quotes it like any other. */
const FORWARDED = /^(?!<blockquote)(?:\s|<[^<>]*>)*-{5,} ?Forwarded message/;
const FORWARDED_LINE = /^-{5,} ?Forwarded message/m;

const isForwarded = ({ type, attrs, textContent }: DocumentNode) =>
  type.name !== 'blockquote' && FORWARDED.test(String(attrs['html'] ?? textContent));
const isQuote = ({ type, attrs }: DocumentNode) => type.name === 'blockquote' || attrs['kind'] === 'quote';

function countOwnBlocks(letter: DocumentNode): number {
  const blocks = letter.children;
  const end = blocks.findIndex(
    (block) => block.attrs['kind'] === 'signature' || (!isQuote(block) && isForwarded(block)),
  );
  if (end >= 0) return end;
  let count = blocks.length;
  while (count > 0 && isQuote(blocks[count - 1]!)) {
    count--;
    const isIntroduced = !isForwarded(blocks[count]!) && blocks[count - 1]?.textContent.trimEnd().endsWith(':');
    if (isIntroduced) count--;
  }
  return count;
}

export function endOfOwnWords(letter: DocumentNode): Selection {
  const count = countOwnBlocks(letter);
  if (count === 0) return Selection.atStart(letter);
  const end = letter.children.slice(0, count).reduce((size, { nodeSize }) => size + nodeSize, 0);
  return Selection.near(letter.resolve(end), -1);
}

/** The same for a letter of plain text, in which nothing but its words tells what is the signature. */
export function openPlainLetter(html: string, signature: string): { text: string; cursor: number } {
  const text = typedTextOf(html);
  const [upToForwarded = ''] = text.split(FORWARDED_LINE, 1);
  const { fresh, hasQuote } = splitQuoted(upToForwarded, 'text');
  const written = hasQuote ? fresh : upToForwarded.trimEnd();
  const isSigned = signature !== '' && written.endsWith(signature);
  const own = isSigned ? written.slice(0, -signature.length).replace(/\n{1,2}$/, '') : written;
  // What is typed now must not run into what stands below.
  const isBare = own === '' && text !== '' && !text.startsWith('\n\n');
  if (isBare) return { text: `\n\n${text}`, cursor: 0 };
  const [spaces] = /^ */.exec(text.slice(own.length))!;
  return { text, cursor: own.length + spaces.length };
}
