/**
 * Books what the assistant proposes in another service, after the user has confirmed exactly that in a window of the main
 * process. What is posted is what was confirmed, and a page can neither change nor repeat it.
 */
import { fieldsOf } from '../../../bridge/values.ts';
import type {
  ActionReceipt,
  ActionSpec,
  CommitConnectedActionResult,
  ConfirmConnectedActionResponse,
} from '../../connector/actions.ts';
import {
  canBeShownWhole,
  connectedActionExpiryFailure,
  describeConnectedAction,
  isActionReceipt,
  mayHaveCommitted,
  noteOf,
  parseConnectedActionSpec,
  serverIntentFailure,
  validConnectedActionIntent,
} from '../../connector/connectedActions.ts';
import { CAPABILITIES_PATH, unwrapEnvelope } from '../../connector/httpConnector.ts';
import { localTimeFormat } from '../../shared/localTime.ts';
import { neutraliseDialogText } from '../../shared/sending/dialogText.ts';
import { isSuccess } from '../auth/cloudRequests.ts';
import type { PlatformApiClient } from '../auth/platformApiClient.ts';
import type { ConfirmDialogSerializer } from '../sending/confirmDialogSerializer.ts';
import { connectedActionBind } from '../sending/digests.ts';
import type { IntentNonceStore } from '../sending/intentNonceStore.ts';
import type { ShowAbortableBox } from '../window/abortableBox.ts';
import type { BookedActions } from './bookedActions.ts';

/**
 * Anything but a string becomes empty, which callers take as missing. Confirm and commit both go
 * through here, so " kelvo " and "kelvo" lead to the same bind.
 */
const textOf = (value: unknown): string => (typeof value === 'string' ? value.trim() : '');

/**
 * Confirm can only mint and commit can only validate, so neither handler can do the other's half
 * by mistake.
 */
export interface ConfirmPorts {
  gate: Pick<IntentNonceStore, 'mint'>;
  booked: Pick<BookedActions, 'bookedAt'>;
  confirm(detail: string): Promise<boolean>;
  now?(): number;
}

/**
 * Answers ok with a token only after a yes. Whatever is refused, be it malformed, lapsed or
 * declined, looks the same to the page: ok false, with no reason.
 */
export function createConfirmConnectedActionHandler({ gate, booked, confirm, now = Date.now }: ConfirmPorts) {
  return async (request: unknown): Promise<ConfirmConnectedActionResponse> => {
    // Read once: what the page changes while the question is open counts for nothing.
    const { spec: raw, requiredEntitlement, intent, intentExpiresAt } = fieldsOf(request);
    const spec = parseConnectedActionSpec(raw);
    const entitlement = textOf(requiredEntitlement);
    const isPermitted = validConnectedActionIntent(intent) && typeof intentExpiresAt === 'string';
    // An intent that has already lapsed would fail at the commit, so the user is not troubled with
    // it. The time is checked again there, as the question may stay open for long.
    if (!spec || !entitlement || !isPermitted || connectedActionExpiryFailure(intentExpiresAt, now())) {
      return { ok: false };
    }
    // The user can only agree to what is visible: an action with a note of 5000 characters is
    // refused rather than cut short.
    if (!canBeShownWhole(spec.action)) return { ok: false };
    // Ties the yes to this action and this entitlement. The commit works the digest out again from
    // what the page sends then, and a note changed in between ends in bind_mismatch.
    const bind = connectedActionBind(spec, entitlement);
    const detail = detailOf(spec, entitlement, booked.bookedAt(bind));
    // A box that fails counts as a no, and so does any answer other than true itself.
    const isConfirmed = (await confirm(detail).catch(() => false)) === true;
    if (!isConfirmed) return { ok: false };
    // Kept in the gate along with the token, because the commit takes the intent from there and
    // ignores one that the page sends.
    const connectedActionIntent = { intent, intentExpiresAt };
    return {
      ok: true,
      ...gate.mint({ operationId: spec.sourceMessageId, kind: 'connected_action', bind, connectedActionIntent }),
    };
  };
}

const DAY_AND_TIME = localTimeFormat({ dateStyle: 'medium', timeStyle: 'short' });

function detailOf({ action }: ActionSpec, entitlement: string, bookedAtMs: number | null): string {
  const note = noteOf(action);
  // Kept to one line, or an entitlement with a line break could add a line that looks like part of
  // the action.
  const requires = neutraliseDialogText(entitlement).replaceAll('\n', ' ');
  const lines = [describeConnectedAction(action), ...(note ? [`Note: ${note}`] : [])];
  if (bookedAtMs !== null) {
    const time = DAY_AND_TIME.format(bookedAtMs);
    lines.push('', `You said yes to exactly this before, on ${time}. It may be booked already.`);
  }
  return [...lines, '', `Requires: ${requires}`].join('\n');
}

/**
 * Holds the spec as parsed, not as received, so a field that was never shown to the user, such as
 * an extra one, is not posted.
 */
interface CommitBody {
  spec: ActionSpec;
  requiredEntitlement: string;
  intent: string;
}

/**
 * The reason matters beyond the message: from it the commit handler decides whether the action may
 * have been booked after all.
 */
export type PostCommit = (
  body: CommitBody,
) => Promise<{ ok: true; data: ActionReceipt } | { ok: false; reason: string }>;

export interface CommitPorts {
  gate: Pick<IntentNonceStore, 'validate'>;
  booked: Pick<BookedActions, 'add' | 'remove'>;
  postCommit: PostCommit;
  now?(): number;
}

/**
 * Spends the yes, checks what it was given for, notes the action as booked and only then posts it.
 * The note is taken back if the answer rules out that it was booked.
 */
export function createCommitConnectedActionHandler({ gate, booked, postCommit, now = Date.now }: CommitPorts) {
  return async (request: unknown): Promise<CommitConnectedActionResult> => {
    const refuse = (reason: string) => ({ ok: false, reason }) as const;
    const { spec: raw, requiredEntitlement, intentToken } = fieldsOf(request);
    // Read from the raw spec, because the token has to be spent even when the spec can't be
    // parsed.
    const { sourceMessageId } = fieldsOf(raw);
    const spec = parseConnectedActionSpec(raw);
    const entitlement = textOf(requiredEntitlement);
    const bind = spec && entitlement ? connectedActionBind(spec, entitlement) : undefined;
    const operationId = typeof sourceMessageId === 'string' ? sourceMessageId : '';
    // First of all, so that whatever comes after it, the yes is spent.
    const verdict = gate.validate(intentToken, operationId, 'connected_action', bind);
    if (!verdict.ok) return refuse(`rejected_nonce:${verdict.reason}`);
    // Comes before the check of bind, which is undefined for a bad spec too; so no_entitlement
    // means just what it says.
    if (!spec) return refuse('bad_spec');
    if (!bind) return refuse('no_entitlement');
    // The intent that came with the question, not one from this request. Without it both stay
    // undefined, and nothing is posted.
    const { intent, intentExpiresAt } = verdict.connectedActionIntent ?? {};
    if (!validConnectedActionIntent(intent)) return refuse('server_intent:intent_missing');
    const lapse = connectedActionExpiryFailure(intentExpiresAt, now());
    if (lapse) return refuse(lapse);
    // Before it leaves: a crash would take what comes after.
    booked.add(bind);
    const posted = await postCommit({ spec, requiredEntitlement: entitlement, intent });
    // After network:closed the entry stays, and the next question warns; after http_400 it goes.
    // Should postCommit throw, this is not reached and the entry stays as well.
    if (!posted.ok && !mayHaveCommitted(posted.reason)) booked.remove(bind);
    if (!posted.ok) return posted;
    return isActionReceipt(posted.data) ? { ok: true, receipt: posted.data } : refuse('no_receipt');
  };
}

/**
 * Turns the cloud's answer into a receipt or one reason. The order of the checks decides which
 * reason wins when several would fit.
 */
export function createConnectedActionPostCommit(api: Pick<PlatformApiClient, 'postRaw'>): PostCommit {
  return async (body) => {
    const refuse = (reason: string) => ({ ok: false, reason }) as const;
    const answer = await api.postRaw(`${CAPABILITIES_PATH}action/commit`, body);
    if (!answer.ok) return answer;
    const { status, body: received } = answer;
    const said = unwrapEnvelope(received);
    // Looked at before the status, since the same failure may come with a 200 or a 400, and its
    // code tells more than http_400 would.
    const intentFailure = said.ok ? null : serverIntentFailure(said.error);
    if (intentFailure) return refuse(intentFailure);
    // Ahead of the check on the envelope, so that a 503 with an empty body is reported as http_503
    // and not as a bad answer.
    if (!isSuccess(status)) return refuse(`http_${status}`);
    if (!said.ok) return refuse('bad_response');
    return isActionReceipt(said.value) ? { ok: true, data: said.value } : refuse('no_receipt');
  };
}

/** Asks only while no other question is open; otherwise it counts as a no. */
export const createActionQuestion =
  (serializer: ConfirmDialogSerializer, showBox: ShowAbortableBox) =>
  async (detail: string): Promise<boolean> => {
    const asked = await serializer.tryRun(() =>
      showBox({
        type: 'warning',
        title: 'Confirm connected action',
        message: 'Tavren wants to commit this connected action:',
        detail,
        buttons: ['Cancel', 'Confirm & commit'],
        defaultId: 0,
        cancelId: 0,
      }),
    );
    // Button 1 is the one that commits. Button 0 is both the default and the cancel button, so
    // Enter or Escape on a fresh box is a no.
    return asked.ran && asked.value.response === 1;
  };
