/** How an import of mail stands, and what the surface says about it. It claims nothing that the engine did not report. */

export type ImportFormat = 'mbox' | 'eml' | 'eml-dir' | 'maildir' | 'unknown';

export interface ImportProgressTick {
  messagesDone: number;
  messagesTotal?: number;
  imported: number;
  skipped: number;
  failed: number;
  currentFile?: string;
  bytesDone: number;
  bytesTotal?: number;
  etaSecs?: number;
}

export type ImportCounts = Pick<ImportProgressTick, 'imported' | 'skipped' | 'failed'>;

/**
 * Ticks are merged straight into this state, so the latest counts outlive the run and can still be
 * read once the phase is done or failed.
 */
export interface ImportProgressState extends ImportProgressTick {
  phase: 'idle' | 'running' | 'done' | 'failed';
  /** What the user picked, as it is shown. */
  sourceLabel: string;
  /** Empty where the pick gave no absolute path. */
  sourcePath: string;
  format: ImportFormat;
  error?: string;
  /** The user has ended it. */
  isWanted?: boolean;
}

export type ImportProgressAction =
  | { type: 'select'; label: string; path?: string | null; format: ImportFormat }
  | { type: 'start' }
  | { type: 'tick'; tick: ImportProgressTick }
  | ({ type: 'complete' } & ImportCounts)
  | { type: 'error'; message: string; isWanted?: boolean };

const NOTHING_DONE: ImportProgressTick = { messagesDone: 0, imported: 0, skipped: 0, failed: 0, bytesDone: 0 };

export const INITIAL_IMPORT_PROGRESS: ImportProgressState = {
  phase: 'idle',
  sourceLabel: '',
  sourcePath: '',
  format: 'unknown',
  ...NOTHING_DONE,
};

export const IMPORT_UNAVAILABLE_MESSAGE = 'Mail can’t be imported here: nothing has been imported.';
export const IMPORT_PATH_UNRESOLVED_MESSAGE =
  'An absolute path is needed, and this choice gave none. Use “Choose mail…” instead.';
export const IMPORT_CANCELLED_MESSAGE =
  'The import was cancelled. Import the same mail again to go on where it stopped.';
export const IMPORT_ERASED_MESSAGE =
  'The import ended, because local mail was being erased. Import the same mail again to have it here.';
export const IMPORT_ABANDONED_MESSAGE = 'This page no longer follows the import, which may still be going on.';

/** The user has ended the import, which is no fault. */
export class WantedEnd extends Error {}

/**
 * Returns a new state each time and changes none in place. It doesn't check the phase, so the
 * order of select, start, ticks, then complete or error rests with whoever dispatches.
 */
export function reduceImportProgress(state: ImportProgressState, action: ImportProgressAction): ImportProgressState {
  switch (action.type) {
    case 'select': {
      const { label, path, format } = action;
      // Built from the initial state, not from the present one, so the error, isWanted and totals
      // of an earlier import can't stay behind. A missing path becomes an empty string, which
      // keeps canImport false.
      return { ...INITIAL_IMPORT_PROGRESS, sourceLabel: label, sourcePath: path ?? '', format };
    }
    case 'start': {
      const { sourceLabel, sourcePath, format } = state;
      // Only the choice is carried over. A second attempt after a failure thereby begins with zero
      // counts and without the old error.
      return { ...INITIAL_IMPORT_PROGRESS, phase: 'running', sourceLabel, sourcePath, format };
    }
    case 'tick':
      // The phase stays as it is. A key that is present but undefined also overwrites, so a tick
      // whose messagesTotal is undefined drops a total known before.
      return { ...state, ...action.tick };
    case 'complete': {
      const { imported, skipped, failed } = action;
      // The last tick may lag behind the end: at 990 of 1,000 messagesDone becomes 1,000, and the
      // percentage 100. Without a total the last number stays.
      const messagesDone = state.messagesTotal ?? state.messagesDone;
      return { ...state, phase: 'done', imported, skipped, failed, messagesDone, etaSecs: 0 };
    }
    case 'error':
      // Counts from the last tick remain. Spreading undefined or false adds nothing, so isWanted
      // appears only when the end was wanted.
      return { ...state, phase: 'failed', error: action.message, ...(action.isWanted && { isWanted: true }) };
  }
}

/** Null while nobody knows how much there is. */
export function importProgressPercent(state: ImportProgressState): number | null {
  const { messagesDone, messagesTotal = 0, bytesDone, bytesTotal = 0 } = state;
  // Messages win over bytes where both totals are known. Rounding down keeps 100 for the real end:
  // 999 of 1,000 gives 99.
  if (messagesTotal > 0) return Math.floor((100 * messagesDone) / messagesTotal);
  return bytesTotal > 0 ? Math.floor((100 * bytesDone) / bytesTotal) : null;
}

const FORMAT_NAMES: Record<ImportFormat, string> = {
  mbox: 'an mbox file',
  eml: 'a single message',
  'eml-dir': 'a folder of messages',
  maildir: 'a maildir folder',
  // What it holds decides, and the engine looks at that.
  unknown: 'a file',
};

/**
 * With 1234 done of 5000 this gives “1,234 of 5,000”; a total that is missing or zero leaves
 * “1,234”.
 */
export function countOfTotal({ messagesDone, messagesTotal }: ImportProgressState): string {
  const done = messagesDone.toLocaleString('en');
  return messagesTotal ? `${done} of ${messagesTotal.toLocaleString('en')}` : done;
}

export function importProgressAnnouncement(state: ImportProgressState): string {
  const { phase, sourceLabel, format, imported, skipped, failed } = state;
  if (phase === 'running') return `Importing ${countOfTotal(state)} messages`;
  if (phase === 'done') {
    return `Import complete. ${imported} imported, ${skipped} skipped, ${failed} failed. Mail is in your Imported folder.`;
  }
  // The reason is an alert of its own.
  if (phase === 'failed') return 'The import ended early.';
  return sourceLabel ? `${sourceLabel}: ${FORMAT_NAMES[format]}` : 'No file selected';
}

/**
 * An import can be started again after done or failed, since only the running phase blocks it. A
 * choice that gave no absolute path has an empty sourcePath and so stays blocked, though its label
 * is shown.
 */
export function importMailSurface(state: ImportProgressState, hasRunner = true) {
  const { phase, sourceLabel, sourcePath } = state;
  const isRunning = phase === 'running';
  return {
    title: 'Bring your mail',
    subtitle: 'It goes into a local folder called “Imported”. Nothing is uploaded, and your inbox stays as it is.',
    status: { role: 'status', live: 'polite' } as const,
    progressbar: isRunning || phase === 'done',
    canImport: hasRunner && !isRunning && sourceLabel !== '' && sourcePath.trim() !== '',
    importLabel: isRunning ? 'Importing…' : 'Import into Imported folder',
    unavailableNote: hasRunner ? null : IMPORT_UNAVAILABLE_MESSAGE,
    announcement: importProgressAnnouncement(state),
  };
}
