/** Whether a draft that could not be saved may be tried again: what a provider has refused, it refuses again. */
export type SaveDraftFailureClass = 'provider_refused' | 'pre_transport';

/** The engine's wording of a provider's answer. */
const PROVIDER_REFUSAL = /provider rejected the request: (?:Graph|Gmail) HTTP (4\d\d)(?!\d)/i;
/** A time-out and too many requests: both pass. */
const PASSING = new Set(['408', '429']);

export function classifySaveDraftFailure(error: string | null | undefined): SaveDraftFailureClass {
  const status = PROVIDER_REFUSAL.exec(error ?? '')?.[1];
  return status && !PASSING.has(status) ? 'provider_refused' : 'pre_transport';
}
