/**
 * First looks at values that came from elsewhere, light enough for windows. The main process checks whole records with
 * schemas: see `src/main/channels/schemas.ts`.
 */

/** Also a list. */
export const isObject = (value: unknown): value is Record<string, unknown> =>
  typeof value === 'object' && value !== null;

/** An object with named fields: no list and not null. */
export const isRecord = (value: unknown): value is Record<string, unknown> => isObject(value) && !Array.isArray(value);

/** The fields of a plain record; anything else has none. */
export const fieldsOf = (raw: unknown): Record<string, unknown> => (isRecord(raw) ? raw : {});

export const isNonEmptyText = (value: unknown): value is string => typeof value === 'string' && value !== '';

/** A text with more in it than white space. */
export const isFilledText = (value: unknown): value is string => typeof value === 'string' && value.trim() !== '';

/** The text entries of a list, in order; what is no list has none. */
export const textsOf = (value: unknown): string[] =>
  Array.isArray(value) ? value.filter((entry) => typeof entry === 'string') : [];

/** True when `value` belongs to a closed set, such as `THEME_MODES`. */
export function isOneOf<Choice>(choices: readonly Choice[], value: unknown): value is Choice {
  return (choices as readonly unknown[]).includes(value);
}
