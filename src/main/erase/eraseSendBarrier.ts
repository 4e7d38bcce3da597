/** While all local mail is being erased, nothing may be sent and no letter may join those that wait. */

export class EraseSendRefusedError extends Error {
  override readonly name = 'EraseSendRefusedError';

  constructor() {
    super('local mail is being erased; the outbox was not changed');
  }
}

let isHeld = false;

export const acquireEraseSendBarrier = (): void => void (isHeld = true);
export const releaseEraseSendBarrier = (): void => void (isHeld = false);
export const eraseSendBarrierHeld = (): boolean => isHeld;
