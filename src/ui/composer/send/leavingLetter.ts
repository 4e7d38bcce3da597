/** What every letter needs beside its send: a mark while nobody knows how far it came, and a place where it waits. */
import type { TavrenComposeBridge } from '../../../../bridge/bridge.ts';
import type { EnqueueOutboxInput } from '../../../../bridge/outbox.ts';
import type { AccountId } from '../../../engine/accounts.ts';
import type { ComposerDraft } from '../draft.ts';
import { tellOutboxChanged } from './outboxNews.ts';
import type { SendBridge } from './sendController.ts';
import type { SendGateState } from './sendGate.ts';

export type SendMarks = Pick<TavrenComposeBridge, 'forgetPendingSend' | 'keepPendingSend'>;

export const addressesOf = ({ to }: ComposerDraft) => to.filter(({ valid }) => valid).map(({ email }) => email);

interface Leaving {
  draft: ComposerDraft;
  accountId: AccountId;
}

/** Its window waits for it. Should the program end before anybody knows how far it came, the next start says so. */
export function markAsLeaving(marks: SendMarks, { draft, accountId }: Leaving): void {
  const { draftId: id, subject } = draft;
  const now = Date.now();
  const record = { id, accountId, to: addressesOf(draft), subject, armedAt: now, dueAt: now };
  marks.keepPendingSend({ ...record, status: 'firing' }).catch(() => {});
}

export const unmark = (marks: SendMarks, { draftId }: ComposerDraft): void =>
  void marks.forgetPendingSend(draftId).catch(() => {});

export function markSend(marks: SendMarks, letter: Leaving, before: SendGateState, state: SendGateState): void {
  if (state.phase === 'confirming' && before.phase === 'previewing' && before.sendAt === undefined) {
    markAsLeaving(marks, letter);
  } else if (before.phase === 'confirming') unmark(marks, letter.draft);
}

/** True only for what the outbox shows afterwards. */
export async function keepInOutbox(
  live: Pick<SendBridge['live'], 'outboxEnqueue'>,
  item: EnqueueOutboxInput,
): Promise<boolean> {
  const answer = await live.outboxEnqueue(item).catch(() => null);
  tellOutboxChanged();
  return answer !== null && !answer.refused && answer.items.some(({ id }) => id === item.id);
}
