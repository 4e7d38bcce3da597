import { providerStatus } from '../engine/failures.ts';

/** Whether a draft that could not be saved may be tried again: what a provider has refused, it refuses again. */
export type SaveDraftFailureClass = 'provider_refused' | 'pre_transport';

/** A time-out and too many requests: both pass. */
const PASSING = new Set([408, 429]);

export function classifySaveDraftFailure(error: string | null | undefined): SaveDraftFailureClass {
  const status = providerStatus(error ?? '') ?? 0;
  return status >= 400 && status < 500 && !PASSING.has(status) ? 'provider_refused' : 'pre_transport';
}
