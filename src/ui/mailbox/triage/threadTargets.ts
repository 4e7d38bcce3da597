/**
 * Which messages of a conversation an action reaches. Servers change single messages, but a conversation counts as in the
 * Inbox, unread or starred as long as one of its messages does. So an action reaches all that carry what it changes.
 */
import { folderKey, type FolderRole } from '../../../engine/mail.ts';
import type { ThreadMessageRef } from '../../../data/readerPort.ts';

/** Oldest first. */
export type ThreadTargetRef = Omit<ThreadMessageRef, 'date'>;

export type ThreadTargetKind =
  | 'archive'
  | 'move'
  | 'trash'
  | 'spam'
  | 'snooze'
  | 'read'
  | 'unread'
  | 'star'
  | 'unstar'
  | 'label';

export const folderRolesEqual = (one: FolderRole, other: FolderRole): boolean => folderKey(one) === folderKey(other);

export const carries = ({ labels }: Pick<ThreadTargetRef, 'labels'>, folder: FolderRole): boolean =>
  labels.some((label) => folderRolesEqual(label, folder));

const isFinished = ({ labels }: ThreadTargetRef): boolean => !labels.includes('drafts');
const isReceived = ({ labels }: ThreadTargetRef): boolean =>
  labels.length === 0 || labels.some((label) => label !== 'sent' && label !== 'drafts');

const idsOf = (refs: readonly ThreadTargetRef[]): string[] => refs.map(({ messageId }) => messageId);

/** Null when no message lies there. */
export function carriersOf(refs: readonly ThreadTargetRef[], folder: FolderRole | null): string[] | null {
  const carriers = folder === null ? [] : refs.filter((ref) => carries(ref, folder));
  return carriers.length > 0 ? idsOf(carriers) : null;
}

/** `listFolder` is the folder that the list shows; null in a view, where mail may lie anywhere. */
export function selectThreadTargets(
  refs: readonly ThreadTargetRef[],
  kind: ThreadTargetKind,
  listFolder: FolderRole | null,
): string[] {
  /** By the first test that any of them passes. */
  const allIf = (...tests: ((ref: ThreadTargetRef) => boolean)[]) =>
    idsOf(tests.map((test) => refs.filter(test)).find(({ length }) => length > 0) ?? refs);
  const isGoogle = refs.some(({ isAtGoogle }) => isAtGoogle);
  switch (kind) {
    case 'read':
      return allIf(({ unread }) => unread);
    case 'unstar':
      return allIf(({ starred }) => starred);
    case 'unread':
    case 'star':
      return idsOf(refs.slice(-1));
    case 'label':
      return idsOf(refs);
    case 'trash':
      return isGoogle ? idsOf(refs) : (carriersOf(refs, listFolder) ?? allIf(isFinished));
    case 'spam':
      return isGoogle ? idsOf(refs) : (carriersOf(refs, listFolder) ?? allIf(isReceived, isFinished));
    case 'archive':
    case 'snooze': {
      // "All Mail" holds everything, the sent copies too, and is never left. Nor is a label.
      const isKept = listFolder === 'all' || (isGoogle && typeof listFolder === 'object');
      const left = isKept ? null : listFolder;
      // What is known to lie elsewhere was filed there, or sent.
      const unplaced = idsOf(refs.filter(({ labels }) => labels.length === 0));
      return carriersOf(refs, left) ?? carriersOf(refs, 'inbox') ?? unplaced;
    }
    case 'move':
      // From where mail may lie anywhere, what the user has sent or is writing stays in its own folder.
      return carriersOf(refs, listFolder) ?? allIf(isReceived, isFinished);
  }
}
