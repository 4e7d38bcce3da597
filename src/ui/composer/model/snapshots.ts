/** Letters on their way between windows and through a crash. */
import type { AccountId } from '../../../engine/accounts.ts';
import type { ComposerDraftSnapshot } from '../../../shared/compose/draftSnapshot.ts';
import type { ComposeMode, ComposerDraft } from '../draft.ts';
import { bodyIsEmpty } from './readiness.ts';
import { recipientText } from './recipients.ts';
import { DEFAULT_FROM_ADDRESS } from './sendingMailbox.ts';
import { threadingHeadersFor } from './threading.ts';

/**
 * Which write a snapshot comes from, as against what the letter says. snapshotContentKey leaves
 * out the same four fields.
 */
type SnapshotMarks = Pick<ComposerDraftSnapshot, 'revision' | 'writerId' | 'savedAt' | 'serverSavedAt'>;

export function snapshotFromDraft(
  draft: ComposerDraft,
  accountId: AccountId,
  { revision, writerId, savedAt, serverSavedAt }: SnapshotMarks,
): ComposerDraftSnapshot {
  // A draft brings its ids along in its seed. For an answer to p, whose own references are [a],
  // this gives p and [a, p]. A new letter gives '' and [], and then neither key is written below.
  const { inReplyTo, references } = threadingHeadersFor(draft.mode);
  return {
    draftId: draft.draftId,
    accountId,
    to: draft.to.map(recipientText),
    cc: draft.cc.map(recipientText),
    bcc: draft.bcc.map(recipientText),
    subject: draft.subject,
    bodyHtml: draft.bodyHtml,
    ...(draft.bodyFormat === 'plain' && { bodyFormat: 'plain' }),
    fromAddress: draft.fromAddress === DEFAULT_FROM_ADDRESS ? '' : draft.fromAddress,
    attachments: draft.attachments,
    inlineParts: draft.inlineParts ?? [],
    ...(inReplyTo && { inReplyTo }),
    ...(references.length > 0 && { references }),
    savedAt,
    serverSavedAt,
    revision,
    writerId,
  };
}

/** Equal for equal letters, whoever wrote them down and when. */
export function snapshotContentKey(snapshot: ComposerDraftSnapshot): string {
  // draftId and accountId stay in, so the same words under two draft ids have two keys.
  const { savedAt: _, serverSavedAt: _server, revision: _revision, writerId: _writer, ...content } = snapshot;
  // JSON.stringify keeps the order in which fields were set, so they are sorted by name first.
  // This holds for the outer fields alone: objects inside attachments keep their own order.
  return JSON.stringify(Object.entries(content).sort(([a], [b]) => (a < b ? -1 : 1)));
}

export function composeModeFromSnapshot(snapshot: ComposerDraftSnapshot): ComposeMode & { kind: 'draft' } {
  // The seed keeps inReplyTo and references, where threadingHeadersFor looks for them once the
  // mode is a draft. The revision travels beside the seed, not in it.
  const { draftId, accountId, savedAt: _, serverSavedAt: _server, revision, writerId: _writer, ...seed } = snapshot;
  return { kind: 'draft', draftId, accountId, seed, revision };
}

/**
 * A chosen sender, inline parts or threading ids alone do not make a letter worth keeping.
 */
export const journalHasContent = (draft: ComposerDraftSnapshot): boolean =>
  draft.subject.trim() !== '' ||
  draft.to.length + draft.cc.length + draft.bcc.length + draft.attachments.length > 0 ||
  !bodyIsEmpty(draft.bodyHtml);

/** Of letters that nobody has open, one that its mailbox does not have: this one, or else the newest. */
export function pickRestorableJournal(
  draftId: string,
  drafts: readonly ComposerDraftSnapshot[],
): ComposerDraftSnapshot | undefined {
  // Saved at 200 and on the server at 100, a letter is still left; at 200 and 200 it is not. The
  // filter yields a new array, so sorting does not disturb the caller's list. Whether a letter is
  // open is not looked at here.
  const left = drafts
    .filter((draft) => draft.serverSavedAt < draft.savedAt && journalHasContent(draft))
    .sort((a, b) => b.savedAt - a.savedAt);
  return left.find((draft) => draft.draftId === draftId) ?? left[0];
}
