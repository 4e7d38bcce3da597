/** One proposed action on its way: shown, confirmed in a window of the main process, and booked once. */
import type { IntentPreviewGate } from '../shared/sending/intentPreview.ts';
import type {
  ActionPreview,
  ActionReceipt,
  ActionSpec,
  CommitConnectedActionRequest,
  CommitConnectedActionResult,
  ConfirmConnectedActionRequest,
} from './actions.ts';
import {
  canBeShownWhole,
  connectedActionExpiryFailure,
  connectedActionFailureMessage,
  isActionReceipt,
  mayHaveCommitted,
} from './connectedActions.ts';
import type { ConnectorError, TavrenConnector } from './connector.ts';

/** What only the main process does. */
export interface ConnectedActionMainRail {
  /**
   * The token in a yes is handed on as `intentToken` of the commit. A promise that rejects counts
   * as a no.
   */
  confirmConnectedAction(request: ConfirmConnectedActionRequest): Promise<{ ok: true; token: string } | { ok: false }>;
  commitConnectedAction(request: CommitConnectedActionRequest): Promise<CommitConnectedActionResult>;
}

/**
 * The spec travels with every phase, so whoever holds a phase knows which action it speaks of
 * without asking the machine.
 */
export type ActionPhase = { spec: ActionSpec } & (
  | { phase: 'proposed' }
  | { phase: 'previewed'; preview: ActionPreview; previewId: string }
  | { phase: 'committing' }
  | { phase: 'verified'; receipt: ActionReceipt }
  /** `isUncertain`: it may have been booked all the same. `isDeclined`: nobody said yes. */
  | { phase: 'failed'; error: ConnectorError; isUncertain?: true; isDeclined?: true }
);

const NOT_CONFIRMED = 'It was not confirmed. Nothing was committed.';
const TOO_LONG = 'It is too long to be shown to you whole, so it can’t be confirmed here. Nothing was committed.';
const NO_RAIL = 'This window can’t confirm actions. Nothing was committed.';

/**
 * Holds one action for its whole life. The way is proposed, previewed, committing, verified, and a
 * step called in the wrong phase returns the current phase instead of throwing. Failures end up in
 * the `failed` phase too, so callers read the outcome from the phase returned. `reset` leads back
 * to proposed, from where a new preview has to be fetched.
 */
export class ConnectedActionMachine {
  readonly #spec: ActionSpec;
  readonly #connector: Pick<TavrenConnector, 'actionPreview'>;
  readonly #gate: IntentPreviewGate;
  readonly #rail: ConnectedActionMainRail | null;
  /**
   * Read again at each expiry check, so a caller can supply its own clock. Milliseconds since
   * 1970, as `Date.now` gives them.
   */
  readonly #now: () => number;
  #phase: ActionPhase;

  constructor(
    spec: ActionSpec,
    connector: Pick<TavrenConnector, 'actionPreview'>,
    gate: IntentPreviewGate,
    rail: ConnectedActionMainRail | null,
    now: () => number = Date.now,
  ) {
    this.#spec = spec;
    this.#connector = connector;
    this.#gate = gate;
    this.#rail = rail;
    this.#now = now;
    this.#phase = { spec, phase: 'proposed' };
  }

  current = (): ActionPhase => this.#phase;

  async preview(): Promise<ActionPhase> {
    if (this.#phase.phase !== 'proposed') return this.#phase;
    const spec = this.#spec;
    // Checked before the connector is asked: a note of 1501 characters after its whitespace is
    // collapsed fails here, without a request.
    if (!canBeShownWhole(spec.action)) return this.#fail(TOO_LONG);
    const answer = await this.#connector.actionPreview({ spec });
    // The connector's own error is kept whole, with its kind, unlike the failures made by `#fail`.
    if (!answer.ok) return this.#turnTo({ spec, phase: 'failed', error: answer.error });
    const preview = answer.value;
    const { humanSummary } = preview;
    // The gate gets the source message's id as the operation id. `confirmAndCommit` has to pass
    // the same id with this `previewId`.
    const previewId = this.#gate.present({ humanSummary, operationId: spec.sourceMessageId });
    return this.#turnTo({ spec, phase: 'previewed', preview, previewId });
  }

  /** `onCommit` is called once the user has said yes. */
  async confirmAndCommit(onCommit: () => void = () => {}): Promise<ActionPhase> {
    if (this.#phase.phase !== 'previewed') return this.#phase;
    const { preview, previewId } = this.#phase;
    const { intent, intentExpiresAt, requiredEntitlement } = preview;
    const spec = this.#spec;
    const rail = this.#rail;
    // A function and not a value, because it is asked twice and the clock moves in between. An
    // intent counts as expired from the very millisecond it names.
    const expired = () => connectedActionExpiryFailure(intentExpiresAt, this.#now());
    const before = expired();
    if (before) return this.#fail(connectedActionFailureMessage(before));
    // A preview the gate no longer accepts is reported as expired, so the user reads the same
    // advice to preview again.
    if (!this.#gate.confirm(previewId, spec.sourceMessageId)) {
      return this.#fail(connectedActionFailureMessage('rejected_nonce:expired'));
    }
    if (!rail) return this.#fail(NO_RAIL);
    // A window that fails or closes with a rejection must not count as a yes, so it is turned into
    // a refusal and ends as declined.
    const consent = await rail
      .confirmConnectedAction({ spec, requiredEntitlement, intent, intentExpiresAt })
      .catch(() => ({ ok: false }) as const);
    if (!consent.ok) return this.#fail(NOT_CONFIRMED, { isDeclined: true });
    // The question may have stood open past it.
    const after = expired();
    // With an expiry at 12:00:00, a question opened at 11:59:50 and answered at 12:00:05 passes
    // the first check and stops here. The token just received is then not used.
    if (after) return this.#fail(connectedActionFailureMessage(after));
    // Set before the request leaves: from here on both `confirmAndCommit` and `reset` return
    // without acting, so the same action can't be sent again while its answer is awaited.
    this.#turnTo({ spec, phase: 'committing' });
    onCommit();
    // A rejected promise doesn't say whether the booking went through. The reason chosen here
    // starts with `network:` and isn't `network:sign-in`, so `mayHaveCommitted` counts it as
    // uncertain.
    const result = await rail
      .commitConnectedAction({ spec, requiredEntitlement, intentToken: consent.token })
      .catch(() => ({ ok: false, reason: 'network:unanswered' }) as const);
    // The reason decides the flag: `http_400` is a plain failure, while `http_503` may hide a
    // booking and is marked uncertain.
    if (!result.ok)
      return this.#fail(
        connectedActionFailureMessage(result.reason),
        mayHaveCommitted(result.reason) ? { isUncertain: true } : {},
      );
    // The answer said ok but lacks a usable record id, link or time. The record may well exist, so
    // this failure is uncertain whatever the reason test would say.
    if (!isActionReceipt(result.receipt))
      return this.#fail(connectedActionFailureMessage('no_receipt'), { isUncertain: true });
    return this.#turnTo({ spec, phase: 'verified', receipt: result.receipt });
  }

  /** A receipt is never thrown away. */
  reset(): ActionPhase {
    const { phase } = this.#phase;
    // The gate still holds the preview that was presented, so it is withdrawn before the phase
    // forgets its id. The cast is needed because checking the destructured `phase` does not narrow
    // the field.
    if (phase === 'previewed') this.#gate.cancel((this.#phase as { previewId: string }).previewId);
    return phase === 'failed' || phase === 'previewed'
      ? this.#turnTo({ spec: this.#spec, phase: 'proposed' })
      : this.#phase;
  }

  /**
   * For failures the machine finds itself or words from a reason. All get the kind
   * `invalid_request`; what tells them apart is the message and the two flags.
   */
  #fail(message: string, more: { isUncertain?: true; isDeclined?: true } = {}): ActionPhase {
    const error = { kind: 'invalid_request', message } as const;
    return this.#turnTo({ spec: this.#spec, phase: 'failed', error, ...more });
  }

  /**
   * Every change of phase after the constructor goes through here, and returning the new phase
   * lets callers end with it in one statement.
   */
  #turnTo(phase: ActionPhase): ActionPhase {
    this.#phase = phase;
    return phase;
  }
}
