/** While all local mail is being erased, nothing may be sent and no letter may join those that wait. */

export class EraseSendRefusedError extends Error {
  override readonly name = 'EraseSendRefusedError';

  constructor() {
    super('local mail is being erased; the outbox was not changed');
  }
}

let isHeld = false;

let releasedMs = -Infinity;
const REDRAWN_WITHIN_MS = 5000;

export const acquireEraseSendBarrier = (): void => void (isHeld = true);
export function releaseEraseSendBarrier(): void {
  isHeld = false;
  releasedMs = performance.now();
}
export const eraseSendBarrierHeld = (): boolean => isHeld;

/** Windows draw themselves anew only after the end. */
export const isErasedMailInSight = (): boolean => isHeld || performance.now() - releasedMs < REDRAWN_WITHIN_MS;
