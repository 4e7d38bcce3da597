/** Reads what the user has to allow at the provider first, and tells how that goes. */
import { ServerFailure, type ServerFailureKind } from '../types.ts';
import { isNotGranted, isStrangeAnswer } from './road.ts';

export type CapabilityState =
  | { state: 'not_connected' }
  | { state: 'syncing' }
  | { state: 'ok'; last_ok_ms: number }
  | { state: 'error'; error_class: string };

/** By these words the windows tell what the user can do about it. */
const ERROR_CLASSES: Partial<Record<ServerFailureKind, string>> = {
  auth_required: 'auth',
  offline: 'network',
  throttled: 'busy',
};
const classOf = (failure: ServerFailure) =>
  isStrangeAnswer(failure) ? 'strange' : (ERROR_CLASSES[failure.kind] ?? failure.kind);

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
    if (error instanceof ServerFailure) tell({ state: 'error', error_class: classOf(error) });
    throw error;
  }
}
