/** What the log keeps of a call's arguments: which ones there were and whom they name, never what they say. */

const ARGS_MAX_KEYS = 32;
const ARGS_MAX_KEY_LENGTH = 64;
/**
 * Longer texts are cut to this length without a mark.
 */
export const ARGS_MAX_STRING = 256;
const ARGS_MAX_ARRAY = 20;

/**
 * Tested before IDENTIFIER_NAME, so "token_id" is redacted although it ends like an identifier.
 */
const SECRET_NAME = /token|secret|passw|passphrase|authori[sz]ation|credential|cookie|intent|api_?-?key|otp/i;
const IDENTIFIER_NAME = /^ids?$|_ids?$|[a-z]Ids?$/;

export function argsEnvelope(args: Readonly<Record<string, unknown>>): Record<string, unknown> {
  const named = Object.entries(args);
  const kept = named
    .slice(0, ARGS_MAX_KEYS)
    .map(([name, value]): [string, unknown] => [name.slice(0, ARGS_MAX_KEY_LENGTH), recorded(name, value)]);
  // Of 35 arguments, 32 are kept and this adds "3 more keys".
  if (named.length > ARGS_MAX_KEYS) kept.push(['…', `${named.length - ARGS_MAX_KEYS} more keys`]);
  return Object.fromEntries(kept);
}

function recorded(name: string, value: unknown): unknown {
  if (SECRET_NAME.test(name)) return '[redacted]';
  if (!IDENTIFIER_NAME.test(name)) return '[not recorded]';
  if (!Array.isArray(value)) return scalar(value);
  const items = value.slice(0, ARGS_MAX_ARRAY).map(scalar);
  // A list of 23 becomes 20 items and "3 more".
  return value.length > ARGS_MAX_ARRAY ? [...items, `${value.length - ARGS_MAX_ARRAY} more`] : items;
}

function scalar(value: unknown): unknown {
  if (value === null || value === undefined) return null;
  if (typeof value === 'string') return value.slice(0, ARGS_MAX_STRING);
  if (typeof value === 'number') return Number.isFinite(value) ? value : null;
  // Nested objects and lists are replaced as a whole, so nothing inside them reaches the log.
  return typeof value === 'boolean' ? value : '[object]';
}
