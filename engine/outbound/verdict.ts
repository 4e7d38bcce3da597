/** How a task ended, as its `task_result` says it. */
export type Verdict = { ok: true } | { ok: false; error: string };

export const DONE: Verdict = { ok: true };

export const refuse = (error: string): Verdict => ({ ok: false, error });

export function textOf(error: unknown): string {
  return error instanceof Error ? error.message : String(error);
}
