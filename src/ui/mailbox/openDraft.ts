/** Opens a message of the Drafts folder for editing, unless it has already been sent. */
import type { SavedDraftRequest, SavedDraftResult } from '../../../bridge/compose.ts';
import type { ListScheduledSendsResult, ScheduledSend } from '../../../bridge/outbox.ts';
import type { ListUnfiledSendsResult } from '../../data/sendJournal.ts';
import type { MessageModel } from '../../engine/mail.ts';
import type { ComposeMode, OnCompose } from '../composer/draft.ts';
import {
  draftReopenProblemMessage,
  retainedSendGuard,
  type DraftReopenProblem,
} from '../composer/model/draftReopen.ts';
import { typedAhead } from '../composer/typedAhead.ts';
import type { FocusClaim } from '../focus.ts';
import { toasts } from '../toast/toasts.ts';
import type { ReaderMessageVM, ThreadRowVM } from '../message/viewModels.ts';

/**
 * Turns a saved draft into a compose mode, or into a reason for refusal that is shown as a toast.
 * A request enters through open, or through openOf, which first picks a draft out of the
 * conversation. readDraftMode then asks the ports one after the other, and its answer goes to
 * onCompose or to refuse. Both entries share the map of openings, so a draft asked for again while
 * it is being read opens once, with the focus claim of the latest request.
 */
export interface DraftPorts {
  listUnfiledSends(): Promise<ListUnfiledSendsResult>;
  readSavedDraft(request: SavedDraftRequest): Promise<SavedDraftResult>;
  listScheduledSends(): Promise<ListScheduledSendsResult>;
  getThreadMessages(threadId: string): Promise<MessageModel[]>;
}

const ALREADY_SENT = 'This message has been sent already. It opens as a new one, and its copy stays in Drafts.';

type SavedDraft = Pick<ReaderMessageVM, 'accountId' | 'messageId' | 'messageIdHeader'>;

export async function readDraftMode(
  { accountId, messageId, messageIdHeader }: SavedDraft,
  { listUnfiledSends, readSavedDraft, listScheduledSends }: Omit<DraftPorts, 'getThreadMessages'>,
): Promise<{ ok: true; mode: ComposeMode } | { ok: false; reason: DraftReopenProblem }> {
  // A rejected read becomes a journal with ok false, so the guard judges that case too.
  const journal = await listUnfiledSends().catch(
    (error: unknown) => ({ ok: false, reason: 'read_failed', error: String(error) }) as const,
  );
  const verdict = retainedSendGuard(journal, accountId, messageIdHeader);
  if (!verdict.ok) return verdict;
  const saved = await readSavedDraft({ accountId, messageId }).catch(() => undefined);
  if (saved?.ok) {
    const { composeModeFromSnapshot } = await import('../composer/model/snapshots.ts');
    const mode = composeModeFromSnapshot(saved.draft);
    // Leaves before the checks below, so this mode gets neither replaces nor unsaved from here, in
    // keeping with what the toast says of the copy.
    if (saved.wasSent) {
      toasts.info(ALREADY_SENT);
      return { ok: true, mode };
    }
    // Drafts of this program bear their id there, and are found by it.
    const isOwn = messageIdHeader?.includes(mode.draftId);
    if (isOwn) {
      const scheduled = await listScheduledSends().catch(() => ({ ok: false }) as const);
      const isWaiting = ({ account_id, draft_id, state }: ScheduledSend) =>
        account_id === accountId && draft_id === mode.draftId && state === 'scheduled';
      if (scheduled.ok && scheduled.sends.some(isWaiting)) return { ok: false, reason: 'scheduled' };
    }
    // A draft without a message id header lands here too, since isOwn is then undefined.
    if (!isOwn) return { ok: true, mode: { ...mode, replaces: messageId } };
    const { savedAt, serverSavedAt } = saved.draft;
    // With savedAt 200 and serverSavedAt 150, the mode carries both times as unsaved; with equal
    // times it stays as it is.
    return { ok: true, mode: serverSavedAt < savedAt ? { ...mode, unsaved: { savedAt, serverSavedAt } } : mode };
  }
  return { ok: false, reason: saved?.reason === 'account_unknown' ? 'account_unknown' : 'body_unavailable' };
}

/** Asked again for a draft that is on its way, it opens one. */
export function createDraftOpener(ports: DraftPorts) {
  /** For whoever asked last. */
  const opening = new Map<string, FocusClaim>();

  async function open(draft: SavedDraft, onCompose: OnCompose, claim: FocusClaim): Promise<void> {
    const key = JSON.stringify([draft.accountId, draft.messageId]);
    // Has to be read before the set below, which would make it true for every request.
    const isOnItsWay = opening.has(key);
    opening.set(key, claim);
    // The earlier call hands the mode to its own onCompose. The one given here goes unused, and
    // this promise settles without waiting for the draft.
    if (isOnItsWay) return;
    const answer = await readDraftMode(draft, ports);
    // Looked up after the wait, because a later request may have put its claim in place of the
    // first.
    const latest = opening.get(key);
    opening.delete(key);
    if (answer.ok) onCompose(answer.mode, undefined, typedAhead.await(undefined, latest));
    else refuse(answer.reason, latest);
  }

  return {
    open,
    /** The newest draft of a conversation. */
    async openOf(
      { threadId, accountId }: Pick<ThreadRowVM, 'threadId' | 'accountId'>,
      onCompose: OnCompose,
      claim: FocusClaim,
    ): Promise<void> {
      const messages = await ports.getThreadMessages(threadId).catch(() => []);
      // The last match by position, so it is the newest only as long as getThreadMessages lists
      // the oldest first. A failed read gives an empty list and ends in the refusal below.
      const draft = messages.findLast((message) => message.account_id === accountId && isDraft(message));
      if (!draft) return refuse('body_unavailable', claim);
      return open(
        { accountId, messageId: draft.message_id, messageIdHeader: draft.message_id_header },
        onCompose,
        claim,
      );
    },
  };
}

function refuse(reason: DraftReopenProblem, claim: FocusClaim | undefined): void {
  typedAhead.refuse(claim);
  toasts.danger(draftReopenProblemMessage(reason));
}

const isDraft = ({ labels }: MessageModel) => labels.includes('drafts');
