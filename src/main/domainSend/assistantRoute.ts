/**
 * Sends a letter of an agent from the user's own domain, once they have confirmed it in a window of the main process. What
 * is posted is what that window showed; whoever asks only names it.
 */
import { fieldsOf } from '../../../bridge/values.ts';
import { failureText } from '../../shared/failureText.ts';
import { eraseSendBarrierHeld } from '../letters/eraseSendBarrier.ts';
import type { ConfirmedSendLedger } from '../sending/confirmedSendLedger.ts';
import { resendSendBind } from '../sending/digests.ts';
import type { IntentNonceStore } from '../sending/intentNonceStore.ts';
import { type ResendPassthrough, ResendSubmissionUnknown, ResendUnavailable } from './resendPassthrough.ts';

/**
 * `refused` covers every failure except a submission whose fate Resend left open. `unknown` means
 * the letter may have left, so a caller must not offer to send it again as if nothing had
 * happened.
 */
export type DomainSendResult =
  | { ok: true; providerId: string; from: string; to: string[]; subject: string; status: 'submitted' }
  | { ok: false; outcome: 'refused' | 'unknown'; reason: string; error: string };

export interface DomainSendHandlerPorts {
  gate: Pick<IntentNonceStore, 'validate'>;
  ledger: Pick<ConfirmedSendLedger, 'take'>;
  passthrough: Pick<ResendPassthrough, 'send'>;
  /** Gets a line for each call, without any address or text. */
  audit?: (line: string) => void;
}

export const ERASING = 'Local mail is being erased; nothing was sent';

export type DomainSendHandler = (request: unknown, mayLeave?: () => Promise<boolean>) => Promise<DomainSendResult>;

/**
 * The checks run from the token to the content and then to the erase barrier, and only after them
 * is anything handed to `passthrough`. Refusals come back as values with a reason and are noted in
 * the audit.
 */
export function createDomainSendHandler({
  gate,
  ledger,
  passthrough,
  audit = () => {},
}: DomainSendHandlerPorts): DomainSendHandler {
  function refuse(reason: string, error: string): DomainSendResult {
    audit(`domain-send refused reason=${reason}`);
    return { ok: false, outcome: 'refused', reason, error };
  }

  return async function sendConfirmed(request, mayLeave) {
    const { intentToken, sendId: named } = fieldsOf(request);
    const sendId = typeof named === 'string' ? named : '';
    // Taken before the token is validated, because the gate needs the digest that was stored with
    // the confirmation. There is no await between the two, so of two calls with one token the
    // second finds nothing.
    const confirmed = ledger.take(intentToken);
    // Whatever comes after it, the yes is spent.
    const verdict = gate.validate(intentToken, sendId, 'send', confirmed?.bind);
    const fields = confirmed?.resend;
    // Tested before the verdict, so a reused or unheard-of token is reported as `not_confirmed`
    // whatever the gate said.
    if (confirmed?.rail !== 'resend' || !fields) {
      return refuse('not_confirmed', 'no matching send confirmation; nothing was sent');
    }
    if (!verdict.ok) return refuse(verdict.reason, 'the send confirmation is not valid; nothing was sent');
    // The digest is worked out again from the very fields that are about to be posted. If the
    // subject in the ledger became 'Other' after the confirmation, it no longer equals `bind` and
    // nothing leaves.
    if (confirmed.operationId !== sendId || resendSendBind(sendId, fields) !== confirmed.bind) {
      return refuse('payload_mismatch', 'the confirmed message does not match; nothing was sent');
    }

    // The confirmation is used up by now, so after the erase the user has to confirm again.
    if (eraseSendBarrierHeld()) return refuse('local_mail_erasing', ERASING);

    const { from, to, cc, bcc, subject } = fields;
    // Holds counts and the first eight characters of the id: 'send-0001' to one recipient gives
    // 'send=send-000 to=1 cc=0 bcc=0'.
    const tag = `send=${sendId.slice(0, 8)} to=${to.length} cc=${cc.length} bcc=${bcc.length}`;
    const note = (outcome: string) => audit(`domain-send ${tag} outcome=${outcome}`);
    try {
      const { id, status } = await passthrough.send(fields, sendId, { mayLeave });
      note('submitted');
      return { ok: true, providerId: id, from, to, subject, status };
    } catch (error) {
      if (error instanceof ResendSubmissionUnknown) {
        note('unknown');
        return { ok: false, outcome: 'unknown', reason: 'outcome_unknown', error: error.message };
      }
      // Errors of other kinds have no code to pass on and share `resend_error`.
      const reason = error instanceof ResendUnavailable ? error.code : 'resend_error';
      note(`refused reason=${reason}`);
      const why = failureText(error, 'Resend refused the send; nothing was sent');
      return { ok: false, outcome: 'refused', reason, error: why };
    }
  };
}
