/** The same letter in another window or in the Outbox: picks out the news of it, and takes over what was written there. */
import type { DraftNews } from '../../../bridge/compose.ts';
import type { AccountId } from '../../engine/accounts.ts';
import type { ComposerDraftSnapshot } from '../../shared/compose/draftSnapshot.ts';
import type { ComposerDraft } from './draft.ts';
import type { LetterSaving } from './letterSaving.ts';
import type { LetterSender } from './letterSender.ts';
import { recipientsFromTexts } from './model/recipients.ts';
import type { Sanitize } from './model/seedDraft.ts';
import { snapshotContentKey } from './model/snapshots.ts';

export interface LetterElsewherePorts {
  writerId: string;
  sanitize: Sanitize;
  saving: Pick<LetterSaving, 'copy' | 'takeVersion'>;
  sender: Pick<LetterSender, 'noteTextWritten' | 'withSender'>;
  snapshot(): { draft: ComposerDraft; accountId: AccountId; isHeld: boolean };
  onWritten(draft: ComposerDraft): void;
  onHeld(isHeld: boolean): void;
  onEnded(how: 'sent' | 'discarded'): void;
}

export function createLetterElsewhere(ports: LetterElsewherePorts) {
  const { writerId, sanitize, saving, sender, snapshot, onWritten, onHeld, onEnded } = ports;

  // Replaces the content of the open letter with another writer's version, provided the letter is
  // not held, `saving` accepts that version and its content differs.
  function takeVersion(other: ComposerDraftSnapshot): void {
    // The held check comes first, so `saving` is never asked to take a version while the letter is
    // held.
    if (snapshot().isHeld || !saving.takeVersion(other)) return;
    const own = saving.copy();
    // With equal content the version still counts as taken, but `onWritten` is not called.
    if (snapshotContentKey(own) === snapshotContentKey(other)) return;
    const { accountId, draft } = snapshot();
    const { fromAddress, bodyFormat = 'html', bodyHtml, subject, attachments, inlineParts } = other;
    sender.noteTextWritten();
    // Fields not listed here stay as they are in the open draft. `inlineParts` is overwritten even
    // when the other version has none, and HTML that differs from our own copy is sanitized first.
    const next: ComposerDraft = {
      ...draft,
      to: recipientsFromTexts(other.to),
      cc: recipientsFromTexts(other.cc),
      bcc: recipientsFromTexts(other.bcc),
      subject,
      bodyFormat,
      bodyHtml: bodyHtml === own.bodyHtml ? bodyHtml : sanitize(bodyHtml),
      attachments,
      inlineParts,
    };
    // An empty sender address in the other version keeps the current one.
    onWritten(sender.withSender(next, accountId, fromAddress || draft.fromAddress));
  }

  return {
    // 'changed' carries its id inside `news.draft`, so it is matched separately, before the shared
    // `draftId` check.
    hear(news: DraftNews): void {
      const { draft, accountId } = snapshot();
      if (news.kind === 'changed') {
        // Without the writer check, this composer would take in its own changes as someone else's.
        if (news.draft.draftId === draft.draftId && news.draft.writerId !== writerId) takeVersion(news.draft);
      } else if (news.kind === 'cloud_left' || news.draftId !== draft.draftId) return;
      else if (news.kind === 'held') onHeld(news.isHeld);
      else if (news.kind === 'ended' && news.accountId === accountId) onEnded(news.how);
    },
  };
}
