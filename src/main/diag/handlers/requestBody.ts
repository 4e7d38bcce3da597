/** Reads what a caller has sent. */
import { isRecord } from '../../../../bridge/values.ts';
import { BadDiagRequest } from '../router.ts';

/** Nothing said is an empty object; undefined for what is no JSON. */
export function parseJson(body: string): unknown {
  try {
    return JSON.parse(body.trim() || '{}');
  } catch {
    return undefined;
  }
}

export function parseBody(body: string): unknown {
  const parsed = parseJson(body);
  if (parsed === undefined) throw new BadDiagRequest('request body must be JSON');
  return parsed;
}

/** The same, for who looks only at members. */
export function bodyFields(body: string): Record<string, unknown> {
  const parsed = parseBody(body);
  return isRecord(parsed) ? parsed : {};
}

/** As `parseInt` reads it: what follows the digits doesn't count. Undefined for none. */
export function leadingInteger(text: string | null): number | undefined {
  const value = Number.parseInt(text ?? '', 10);
  return Number.isNaN(value) ? undefined : value;
}

const DEFAULT_TAIL = 200;

/** How many of the newest lines somebody gets. */
export function tailOf(asked: string | null, most: number): number {
  const count = leadingInteger(asked) ?? 0;
  return count > 0 ? Math.min(count, most) : DEFAULT_TAIL;
}
