/** Parts what the user changed of a contact from what its provider says, so that the rest goes on following the provider. */
import { readInOrder } from '../../src/shared/readInOrder.ts';

const TEXTS = ['display_name', 'given_name', 'family_name', 'org', 'title'] as const;
const LISTS = ['emails', 'phones'] as const;

export type ContactWords = Record<(typeof TEXTS)[number], string | null> & Record<(typeof LISTS)[number], string[]>;

/** As a form gives it back that nobody has typed in. */
const plain = (text: string | null) =>
  readInOrder(text ?? '')
    .replace(/\s+/g, ' ')
    .trim();
const keyOf = (item: string) => plain(item).toLowerCase();
const isSameList = (a: string[], b: string[]) => a.map(keyOf).join('\n') === b.map(keyOf).join('\n');

export const isSameContact = (a: ContactWords, b: ContactWords): boolean =>
  TEXTS.every((field) => plain(a[field]) === plain(b[field])) && LISTS.every((field) => isSameList(a[field], b[field]));

/** `own` was made of `earlier`, the provider's words of then, and `given` are those of now. */
export function withOwnChanges(given: ContactWords, earlier: ContactWords, own: ContactWords): ContactWords {
  const words = { ...given };
  for (const field of TEXTS) if (plain(own[field]) !== plain(earlier[field])) words[field] = own[field];
  for (const field of LISTS) {
    if (!isSameList(own[field], earlier[field])) words[field] = mergedList(given[field], earlier[field], own[field]);
  }
  // Somebody whom nobody can write to is no contact.
  if (words.emails.length === 0) words.emails = given.emails;
  return words;
}

/** What the provider has taken away goes and what it has added comes. The user's order stays. */
function mergedList(given: string[], earlier: string[], own: string[]): string[] {
  const [now, before, kept] = [given, earlier, own].map((list) => new Set(list.map(keyOf)));
  const isNew = (item: string) => !before!.has(keyOf(item));
  return [
    ...own.filter((item) => now!.has(keyOf(item)) || isNew(item)),
    ...given.filter((item) => isNew(item) && !kept!.has(keyOf(item))),
  ];
}
