/** Lets a new record keep the parts of the old one that say the same, so that only what has changed is drawn again. */

import { isObject } from '../../../../bridge/values.ts';

/** Both are plain data. */
export function keepEqual<Value>(old: unknown, next: Value): Value {
  if (Object.is(old, next)) return next;
  if (!isObject(old) || !isObject(next) || Array.isArray(old) !== Array.isArray(next)) return next;
  const kept = Object.entries(next).map(([key, value]) => [key, keepEqual(old[key], value)] as const);
  const isSame =
    kept.length === Object.keys(old).length && kept.every(([key, value]) => key in old && Object.is(old[key], value));
  if (isSame) return old as Value;
  return (Array.isArray(next) ? kept.map(([, value]) => value) : Object.fromEntries(kept)) as Value;
}
