/** How an export went, in words: the main process answers with codes, of which some carry the system's own text. */
import { isSentence } from '../../engine/failures.ts';
import { fileFailureText } from '../../shared/fileFailure.ts';
import { EXPORT_FAILED_REASON, type ExportOutcome } from './exportHandlers.ts';

/** A whole sentence stays as it is; a code that nobody knows says nothing to a user. */
export function exportFailureText(reason: string, otherwise = EXPORT_FAILED_REASON): string {
  return fileFailureText(reason) ?? (/^\p{Lu}/u.test(reason) && isSentence(reason) ? reason : otherwise);
}

const filesText = (count: number) => (count === 1 ? '1 file' : `${count} files`);

/** As in "plan.pdf in Downloads" */
export function savedPlace(paths: readonly [string, ...string[]]): string {
  const [name, folder] = paths[0].split(/[\\/]/).reverse();
  const what = paths.length === 1 ? name! : filesText(paths.length);
  return folder ? `${what} in ${folder}` : what;
}

export interface ToldExport {
  /** Good news, which may pass. */
  notice?: string;
  /** What went wrong or is missing stays to be read. */
  remark?: ExportOutcome;
}

/** Nothing of an export that the user cancelled. */
export function tellExport(outcome: ExportOutcome): ToldExport {
  if ('canceled' in outcome && outcome.canceled) return {};
  if ('saved' in outcome) {
    const [first, ...others] = outcome.saved.map(({ path }) => path);
    return {
      ...(first !== undefined && { notice: `Saved ${savedPlace([first, ...others])}.` }),
      ...(outcome.failed.length > 0 && { remark: remarkOn(outcome.failed, first === undefined) }),
    };
  }
  if (!outcome.ok) {
    return outcome.reason === 'canceled' ? {} : { remark: refusal(exportFailureText(outcome.reason)) };
  }
  const { path, partial = [], reconstructed }: { path?: string; partial?: string[]; reconstructed?: true } = outcome;
  if (path === undefined) return {};
  const remarks = [
    reconstructed && 'The original couldn’t be had, so it was put together from this computer’s copy.',
    partial.length > 0 && `Missing in it: ${partial.join(', ')}.`,
  ].filter(Boolean);
  return { notice: `Saved ${savedPlace([path])}.`, ...(remarks.length > 0 && { remark: refusal(remarks.join(' ')) }) };
}

const refusal = (reason: string): ExportOutcome => ({ ok: false, reason });

/** One cause that stopped several files is told once, and which they were unless it was all of them. */
function remarkOn(failed: readonly { filename: string; reason: string }[], isAll: boolean): ExportOutcome {
  const worded = failed.map(({ filename, reason }) => ({ filename, reason: exportFailureText(reason) }));
  const [{ reason }] = worded as [(typeof worded)[0]];
  if (!worded.every((one) => one.reason === reason)) return { ok: false, saved: [], failed: worded };
  const names = worded.map((one) => one.filename).join(', ');
  const what = isAll && worded.length > 1 ? filesText(worded.length) : names;
  return refusal(what ? `${what} not saved. ${reason}` : reason);
}
