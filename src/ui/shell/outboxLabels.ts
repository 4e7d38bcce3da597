/** Names the Outbox with what is in it. What waits, what failed and what may have gone out are never one number. */

function counts(waitingWords: string, waiting: number, failed: number, uncertain: number): string {
  return [
    waiting > 0 && `${waiting} ${waitingWords}`,
    failed > 0 && `${failed} failed`,
    uncertain > 0 && `${uncertain} may already have been sent`,
  ]
    .filter(Boolean)
    .join(' · ');
}

export function outboxButtonLabel(waiting: number, failed: number, uncertain = 0): string {
  const isAlone = failed === 0 && uncertain === 0;
  const parts = counts(isAlone ? 'waiting to send' : 'waiting', waiting, failed, uncertain);
  return parts ? `Outbox (${parts})` : 'Outbox';
}

export function outboxButtonTitle(waiting: number, failed: number, uncertain = 0): string {
  const parts = counts('waiting', waiting, failed, uncertain);
  return parts ? `Outbox · ${parts}` : 'Outbox';
}
