/** Work on many conversations at once: what is selected, how a run goes, and what is said about both. */
import type { ThreadMatchKind } from '../../../data/readerPort.ts';
import type { ThreadRowVM } from '../../message/viewModels.ts';
import type { ThreadTargetKind } from './threadTargets.ts';
import type { TriageAction } from './triageActions.ts';

export {
  countLoadedBySender,
  countLoadedSimilar,
  matchKeyOf,
  seedRowFromSelection,
  selectBySender,
  selectSimilar,
  senderDomainOf,
  senderKeyOf,
  senderLabelOf,
  subjectStem,
} from '../../../data/bulkMatch.ts';
export { BULK_ACTION_KEYSHORTCUTS, dispatchBulkKey, resolveBulkKey } from './bulkKeys.ts';
export { folderSortStorageKey, readFolderSort, sortThreadRows, writeFolderSort } from './folderSort.ts';

const numberText = new Intl.NumberFormat();

/** As people read it: "9,953". */
export const countText = (count: number): string => numberText.format(count);

const counted = (count: number, one: string): string => `${countText(count)} ${one}${count === 1 ? '' : 's'}`;

// Selecting

/** The ids between two places, both included, whichever comes first. */
export const selectRange = (orderedIds: readonly string[], anchor: number, target: number): string[] =>
  orderedIds.slice(Math.max(0, Math.min(anchor, target)), Math.max(anchor, target) + 1);

export function toggleId(ids: ReadonlySet<string>, id: string): Set<string> {
  const next = new Set(ids);
  if (!next.delete(id)) next.add(id);
  return next;
}

export interface SelectAllScope {
  kind: 'folder' | 'loaded';
  count: number;
  /** Of a whole folder only those that are loaded so far. */
  ids: string[];
}

/** A folder whose size nobody knows is never claimed as a whole. */
export function selectAllScope(scope: {
  loadedIds: readonly string[];
  folderTotal: number | null;
  mode: SelectAllScope['kind'];
}): SelectAllScope {
  const { loadedIds, folderTotal, mode } = scope;
  const ids = [...loadedIds];
  if (mode === 'folder' && folderTotal !== null) return { kind: 'folder', count: folderTotal, ids };
  return { kind: 'loaded', count: ids.length, ids };
}

export interface ScopeChipLabel {
  text: string;
  /** The detail, for the tooltip and the accessible name. It begins with the text. */
  title: string;
}

const LONGEST_STEM = 40;

/** The list calls mail that nobody has answered "To Carl". */
export function scopeChipLabel(
  kind: ThreadMatchKind,
  inListCount: number,
  detail: string,
  isSent = false,
): ScopeChipLabel {
  const reach = `${counted(Math.max(0, Math.floor(inListCount)), 'conversation')} in this list`;
  const who = detail.trim() || `this ${kind}`;
  if (kind !== 'subject') {
    const text = isSent ? `Select all sent ${who.replace(/^To /, 'to ')}` : `Select all from ${who}`;
    return { text, title: `${text} — ${reach}` };
  }
  const letters = Array.from(new Intl.Segmenter().segment(who), ({ segment }) => segment);
  const stem = letters.length > LONGEST_STEM ? `${letters.slice(0, LONGEST_STEM - 1).join('')}…` : who;
  const text = 'Select all with similar subject';
  return { text, title: `${text} “${stem}” — ${reach}` };
}

export type MatchTotalStatus = 'unknown' | 'all-selected' | 'more';

/** How a folder's number of matches compares with what is selected. */
export function matchTotalStatus(total: number | null, selectedCount: number): MatchTotalStatus {
  if (total === null) return 'unknown';
  return total > selectedCount ? 'more' : 'all-selected';
}

/** Null where there is nothing further to select, or nobody knows. */
export function formatBeyondLoadedHint(
  kind: ThreadMatchKind,
  selectedCount: number,
  total: number | null,
): string | null {
  if (total === null || matchTotalStatus(total, selectedCount) !== 'more') return null;
  const all = countText(total);
  return `${countText(selectedCount)} selected — ${all} match this ${kind}. Select all ${all}?`;
}

// Runs

export interface BulkRun {
  kind: ThreadTargetKind;
  status: 'running' | 'done';
  total: number;
  succeeded: number;
  failed: readonly { id: string; error?: string | undefined }[];
}

export interface BulkProgressView {
  completed: number;
  total: number;
  failedCount: number;
  failedIds: readonly string[];
  summary: string;
  status: BulkRun['status'];
}

export const createBulkRun = (total: number, kind: ThreadTargetKind): BulkRun => ({
  kind,
  status: total > 0 ? 'running' : 'done',
  total,
  succeeded: 0,
  failed: [],
});

export function recordBulkResult(run: BulkRun, result: { id: string; ok: boolean; error?: string }): BulkRun {
  const { id, ok, error } = result;
  const succeeded = run.succeeded + (ok ? 1 : 0);
  const failed = ok ? run.failed : [...run.failed, { id, error }];
  return { ...run, succeeded, failed, status: succeeded + failed.length >= run.total ? 'done' : 'running' };
}

const MOST_NAMED = 20;

export function listFailedIds(ids: readonly string[]): string {
  const named = ids.slice(0, MOST_NAMED).join(', ');
  return `failed: ${named}${ids.length > MOST_NAMED ? ` and ${countText(ids.length - MOST_NAMED)} more` : ''}`;
}

export function summarizeBulkRun({ succeeded, total, failed }: BulkRun): string {
  const success = `${countText(succeeded)} of ${countText(total)} succeeded`;
  if (failed.length === 0) return success;
  return `${success}, ${countText(failed.length)} ${listFailedIds(failed.map(({ id }) => id))}`;
}

export const bulkProgressOf = (run: BulkRun): BulkProgressView => ({
  completed: run.succeeded + run.failed.length,
  total: run.total,
  failedCount: run.failed.length,
  failedIds: run.failed.map(({ id }) => id),
  summary: summarizeBulkRun(run),
  status: run.status,
});

// What is said

export const bulkUndoMessage = ({ noticeOfMany }: Pick<TriageAction, 'noticeOfMany'>, count: number): string =>
  noticeOfMany(countText(count));

/** Verbs as in "archived" and "marked read". */
export function partialThreadFailureMessage(verb: string, failed: number, total: number): string {
  if (total === 1) return `The message wasn't ${verb} — the mail server refused it.`;
  const all = countText(total);
  if (failed >= total) return `None of the ${all} messages were ${verb} — the mail server refused them.`;
  const done = countText(total - failed);
  return `Only ${done} of ${all} messages were ${verb} — the mail server refused ${countText(failed)}.`;
}

type CountedRow = Pick<ThreadRowVM, 'messageCount'>;

export const isThreadScopeRow = ({ messageCount }: CountedRow): boolean => messageCount > 1;

export const conversationScopeMessageTotal = (rows: readonly CountedRow[]): number =>
  rows.reduce((total, { messageCount }) => total + messageCount, 0);

/** Said only where an action reaches more than the message that its row shows. */
export function conversationScopeHint(messages: number, conversations: number): string | null {
  if (messages <= conversations) return null;
  return `Applies to every message in ${counted(conversations, 'conversation')} (${counted(messages, 'message')})`;
}
