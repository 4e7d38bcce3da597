/** Lays a letter that nobody has opened yet into the Drafts of its mailbox, in the same way as one that was written and closed. */
import {
  createComposerSession,
  type ComposerFacts,
  type ComposerSession,
  type ComposerSessionPorts,
} from './composerSession.ts';
import type { DraftMode } from './draft.ts';
import { createLetterSender } from './letterSender.ts';

export type DraftsPorts = Pick<ComposerSessionPorts, 'desk' | 'isPlatformSend' | 'runTask' | 'sanitize'>;

export type PutInDraftsResult =
  /** Opens it from there. */
  { ok: true; mode: DraftMode } | { ok: false; reason: string };

export async function putInDrafts(
  begun: DraftMode,
  ports: DraftsPorts,
  facts: ComposerFacts,
): Promise<PutInDraftsResult> {
  const { draftId, accountId } = begun;
  const savedAt = Date.now();
  const mode = { ...begun, seed: { ...begun.seed, ...likeAnyOther(begun, ports, facts) } };
  const session: ComposerSession = createComposerSession(
    { ...ports, writerId: `drafts-${draftId}`, onDirty() {}, onRenamed() {}, onClosed() {} },
    { mode, draftId, accountId, kept: { savedAt, serverSavedAt: 0 } },
    facts,
  );
  const isThere = await session.putAway();
  session.leave();
  const { ending } = session.snapshot();
  if (!isThere) return { ok: false, reason: ending.kind === 'close_failed' ? ending.reason : 'no reason was given' };
  // What is written for a mailbox in the cloud lies on this computer alone.
  const unsaved = ports.isPlatformSend(accountId) && { unsaved: { savedAt, serverSavedAt: 0 } };
  return { ok: true, mode: { ...mode, ...unsaved } };
}

/** A new letter of this mailbox bears its signature, and is plain where its writer wants that. */
function likeAnyOther({ draftId, accountId, seed }: DraftMode, { sanitize }: DraftsPorts, facts: ComposerFacts) {
  const blank = createLetterSender({ mode: { kind: 'new' }, draftId }, sanitize, facts).begin(accountId);
  const bodyHtml = seed.bodyHtml + blank.bodyHtml.replace('<p></p>', '');
  return { bodyHtml, ...(blank.bodyFormat === 'plain' && { bodyFormat: blank.bodyFormat }) };
}
