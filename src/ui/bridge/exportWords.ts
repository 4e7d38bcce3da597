/** How an export went, in words: the main process answers with codes, of which some carry the system's own text. */
import { STILL_ON_ITS_WAY } from '../../engine/notices.ts';
import { EXPORT_FAILED_REASON, type ExportOutcome } from './exportHandlers.ts';

const NOT_WRITTEN = 'The file couldn’t be written. Check that the disk has room and that you may write there.';

/** The first that fits tells it. */
const REASONS: readonly (readonly [pattern: RegExp, sentence: string])[] = [
  [/^disk_full|ENOSPC|EDQUOT|no space left/i, 'The disk is full.'],
  [/^no_permission|EACCES|EPERM|EROFS/, 'You may not write there. Choose another folder.'],
  [/^(?:write|chmod|pdf)_failed|\bE[A-Z]{3,}:/, NOT_WRITTEN],
  [/^quarantine_failed/, 'The file couldn’t be marked as coming from the internet, so it was not kept.'],
  [/^no_printer/, 'No printer is set up on this computer.'],
  [/^print_failed/, 'It couldn’t be printed.'],
  [/^dialog_failed/, 'The system’s dialog couldn’t be shown.'],
  [/^not_found/, 'The mail server no longer has it.'],
  [/^(?:account|folder)_not_found/, 'The mailbox or folder is no longer there.'],
  [/^too_large/, 'It is too large to be saved from here.'],
  [new RegExp(`^${STILL_ON_ITS_WAY}`), 'It is still on its way from the mail server. Try again in a moment.'],
  [/^(?:offline|temporarily unavailable|TLS|STARTTLS)\b/, 'The mail server can’t be reached, and only it has this.'],
  [/^(?:no_engine|engine_)/, 'The mail engine is not running.'],
  [/^no_cloud|_platform$/, 'This mailbox lies in the cloud, from which nothing can be saved yet.'],
];

/** A whole sentence stays as it is; a code that nobody knows says nothing to a user. */
export function exportFailureText(reason: string, otherwise = EXPORT_FAILED_REASON): string {
  const known = REASONS.find(([pattern]) => pattern.test(reason));
  return known?.[1] ?? (/^\p{Lu}.* .*[.!?]$/u.test(reason) ? reason : otherwise);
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
      ...(outcome.failed.length > 0 && { remark: remarkOn(outcome.failed) }),
    };
  }
  if (!outcome.ok) {
    return outcome.reason === 'canceled' ? {} : { remark: refusal(exportFailureText(outcome.reason)) };
  }
  if (!('path' in outcome)) return {};
  const { path, partial = [], reconstructed } = outcome;
  const remarks = [
    reconstructed && 'The original couldn’t be had, so it was put together from this computer’s copy.',
    partial.length > 0 && `Missing in it: ${partial.join(', ')}.`,
  ].filter(Boolean);
  return { notice: `Saved ${savedPlace([path])}.`, ...(remarks.length > 0 && { remark: refusal(remarks.join(' ')) }) };
}

const refusal = (reason: string): ExportOutcome => ({ ok: false, reason });

/** One cause that stopped several files is told once. */
function remarkOn(failed: readonly { filename: string; reason: string }[]): ExportOutcome {
  const worded = failed.map(({ filename, reason }) => ({ filename, reason: exportFailureText(reason) }));
  const [{ filename, reason }] = worded as [(typeof worded)[0]];
  if (!worded.every((one) => one.reason === reason)) return { ok: false, saved: [], failed: worded };
  const what = worded.length > 1 ? filesText(worded.length) : filename;
  return refusal(what ? `${what} not saved. ${reason}` : reason);
}
