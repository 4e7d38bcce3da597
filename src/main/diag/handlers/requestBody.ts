/** Reads what a caller has sent. */
import { isRecord } from '../../../../bridge/values.ts';
import { BadDiagRequest } from '../router.ts';

/** Nothing said is an empty object. */
export function parseBody(body: string): unknown {
  if (body.trim() === '') return {};
  try {
    return JSON.parse(body);
  } catch {
    throw new BadDiagRequest('request body must be JSON');
  }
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
