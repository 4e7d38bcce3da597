/** What a tool answers when it has not done what it was asked for. Its words leave unfenced: they quote nothing of any mail. */
import { isFilledText } from '../../../bridge/values.ts';
import type { ToolAnswer } from '../auth/toolRequest.ts';

export type Failed = { ok: false; error: string };

export const failed = (error: string): Failed => ({ ok: false, error });

/** Undefined for a success. Some stores tell a failure by its words alone, others by "ok" alone. */
export function failureIn({ ok, error }: ToolAnswer): Failed | undefined {
  if (ok === true) return undefined;
  if (isFilledText(error)) return failed(error);
  return ok === false ? failed('it failed, and no reason was given') : undefined;
}
