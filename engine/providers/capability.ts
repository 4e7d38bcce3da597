/** Reads what the user has to allow at the provider first, and tells how that goes. */
import { classOf } from '../server/failures.ts';
import { ServerFailure } from '../types.ts';
import { isNotGranted } from './road.ts';

export type CapabilityState =
  | { state: 'not_connected' }
  | { state: 'syncing' }
  | { state: 'ok'; last_ok_ms: number }
  | { state: 'error'; error_class: string; status?: number };

/** `read` calls back with each answer: only an answer proves that the user has allowed it. Rejects with what went wrong. */
export async function readCapability(
  read: (onAnswer: () => void) => Promise<void>,
  now: () => number,
  tell: (news: CapabilityState) => void,
): Promise<void> {
  let isGranted = false;
  try {
    await read(() => {
      if (!isGranted) tell({ state: 'syncing' });
      isGranted = true;
    });
    tell({ state: 'ok', last_ok_ms: now() });
  } catch (error) {
    if (isNotGranted(error)) return tell({ state: 'not_connected' });
    if (error instanceof ServerFailure) tell({ state: 'error', ...classOf(error) });
    throw error;
  }
}
