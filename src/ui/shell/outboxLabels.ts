/** Names the Outbox with what is in it. What waits, what failed and what may have gone out are never one number. */

/** `changed` letters were written on after they were confirmed, and leave only when they are sent anew. */
function counts(
  waitingWords: string,
  waiting: number | null,
  failed: number,
  uncertain: number,
  changed: number,
): string {
  return [
    waiting === null ? 'it can’t be read' : waiting > 0 && `${waiting} ${waitingWords}`,
    failed > 0 && `${failed} failed`,
    uncertain > 0 && `${uncertain} may already have been sent`,
    changed > 0 && `${changed} changed and not sent`,
  ]
    .filter(Boolean)
    .join(' · ');
}

export function outboxButtonLabel(waiting: number | null, failed: number, uncertain = 0, changed = 0): string {
  const isAlone = failed + uncertain + changed === 0;
  const parts = counts(isAlone ? 'waiting to send' : 'waiting', waiting, failed, uncertain, changed);
  return parts ? `Outbox (${parts})` : 'Outbox';
}

export function outboxButtonTitle(waiting: number | null, failed: number, uncertain = 0, changed = 0): string {
  const parts = counts('waiting', waiting, failed, uncertain, changed);
  return parts ? `Outbox · ${parts}` : 'Outbox';
}
