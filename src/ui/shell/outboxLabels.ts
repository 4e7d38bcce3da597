/** Names the Outbox with what is in it. What waits, what failed and what may have gone out are never one number. */

type UnsentCounts = [
  failed: number,
  uncertain?: number,
  /** Written on after they were confirmed: they leave only when they are sent anew. */
  changed?: number,
  /** Asked again, their writer has said no. */
  cancelled?: number,
];

function counts(
  waitingWords: string,
  waiting: number | null,
  [failed, uncertain = 0, changed = 0, cancelled = 0]: UnsentCounts,
): string {
  return [
    waiting === null ? 'it can’t be read' : waiting > 0 && `${waiting} ${waitingWords}`,
    failed > 0 && `${failed} failed`,
    uncertain > 0 && `${uncertain} may already have been sent`,
    changed > 0 && `${changed} changed and not sent`,
    cancelled > 0 && `${cancelled} cancelled and not sent`,
  ]
    .filter(Boolean)
    .join(' · ');
}

export function outboxButtonLabel(waiting: number | null, ...unsent: UnsentCounts): string {
  const isAlone = unsent.every((count) => count === 0);
  const parts = counts(isAlone ? 'waiting to send' : 'waiting', waiting, unsent);
  return parts ? `Outbox (${parts})` : 'Outbox';
}

export function outboxButtonTitle(waiting: number | null, ...unsent: UnsentCounts): string {
  const parts = counts('waiting', waiting, unsent);
  return parts ? `Outbox · ${parts}` : 'Outbox';
}
