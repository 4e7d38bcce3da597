/**
 * Notes failures for a log that its owner may hand to anybody: what did not work, of which kind, and the number that a server
 * gave for it. No address, host, subject or word of a server gets in, since only words of the program's own source are taken.
 */

/** A text that is one of the program's codes, such as "no_saved_copy". */
export type Code = string & { readonly isCode: true };

type Word = string | number | undefined;
/** Turns down what may be any text: of that, a record has no key that must be there. */
type Own<Text> = Text extends Code ? Text : Text extends string ? ({} extends Record<Text, 1> ? never : Text) : Text;
type AllOwn<Words extends readonly Word[]> = { readonly [Index in keyof Words]: Own<Words[Index]> };

/** Codes of a single word. Of others the line between their words tells that they are none of a person's. */
const SHORT_CODES = new Set(
  (
    'auth broken busy certificate conflict connect corrupt empty ended expired forbidden full held http incomplete invalid ' +
    'malformed missing network offline oversize protocol refused stopped strange taken timeout tls transport unanswered ' +
    'unauthorized unavailable unreadable unsupported'
  ).split(' '),
);
const LONG_CODE = /^[a-z]{2,}(?:_[a-z0-9]+)+$/;

export const asCode = (text: unknown): Code | undefined =>
  typeof text === 'string' && text.length <= 32 && (SHORT_CODES.has(text) || LONG_CODE.test(text))
    ? (text as Code)
    : undefined;

const MINUTE = 60_000;
/** What is tried again and again rests for up to an hour in between. */
const ROW_GAP_MS = 100 * MINUTE;
/** What works again only for a moment has not changed. */
const LASTING_MS = MINUTE;

const tag = (word: string | number) =>
  `[${String(word)
    .toLowerCase()
    .replaceAll(/[^a-z0-9]+/g, '-')
    .slice(0, 32)}]`;

const tagsOf = (words: readonly Word[]): string =>
  [...new Set(words.flatMap((word) => (word === undefined ? [] : [tag(word)])))].join('');

interface Row {
  /** When each failure was last seen. */
  seen: Map<string, number>;
  lastMs: number;
  /** Since when it works again. Undefined while it does not. */
  worksSinceMs?: number | undefined;
}

export type FailureLog = ReturnType<typeof createFailureLog>;

export function createFailureLog(write: (tags: string) => void, now: () => number = Date.now) {
  const rows = new Map<string, Row>();
  /** Stands for whose mailbox it is. */
  const numbers = new Map<string, number>();

  const keyOf = (what: string, whose: string) => `${what}\0${whose}`;
  function begin(what: string, whose: string): string {
    if (!whose) return tag(what);
    if (!numbers.has(whose)) numbers.set(whose, numbers.size + 1);
    return tag(`${what}-${numbers.get(whose)}`);
  }

  return {
    /** Equal failures in a row are one line. `whose` keeps the rows of several accounts apart, and only its number is written. */
    note<const What extends string, const Words extends readonly Word[]>(
      what: What & Own<What>,
      words: Words & AllOwn<Words>,
      whose = '',
    ): void {
      const key = keyOf(what, whose);
      const row: Row = rows.get(key) ?? { seen: new Map<string, number>(), lastMs: 0 };
      rows.set(key, row);
      if (now() - (row.worksSinceMs ?? Infinity) >= LASTING_MS) row.seen.clear();
      row.worksSinceMs = undefined;
      const tags = tagsOf(words);
      const isNews = now() - (row.seen.get(tags) ?? -Infinity) > ROW_GAP_MS;
      row.lastMs = now();
      row.seen.set(tags, row.lastMs);
      if (isNews) write(begin(what, whose) + tags);
    },

    /** It works, and a failure after this is news. Where it has failed before, a line says so. */
    over<const What extends string>(what: What & Own<What>, whose = ''): void {
      const key = keyOf(what, whose);
      const row = rows.get(key);
      if (!row) return;
      row.worksSinceMs ??= now();
      if (now() - row.lastMs < LASTING_MS) return;
      rows.delete(key);
      write(`${begin(what, whose)}[works-again]`);
    },
  };
}
