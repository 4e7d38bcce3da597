/** Sends a letter from a domain of the user's own, once they have agreed to exactly that letter. */
import { randomUUID } from 'node:crypto';
import { failureText } from '../../shared/failureText.ts';
import { sanitizeMailBodyHtml } from '../../data/render/signatures.ts';
import { parseResendSendFields, SEND_ID_PATTERN, type ResendSendFields } from '../../shared/sending/domainSend.ts';
import type { AgentSendEnvelope } from './sendEnvelope.ts';
import { sha256Hex } from '../sending/digests.ts';
import type { MailDomainSendSeam, MailIntentPreviewUI } from './mailTool.ts';
import type { ToolAnswer, ToolArguments } from '../auth/toolRequest.ts';
import { failed, type Failed } from './toolFailure.ts';

/**
 * The deadline and the signal are handed on to the confirmation.
 */
export interface DomainSendCall {
  tool: string;
  args: ToolArguments;
  deadline: number;
  signal?: AbortSignal;
  /** Why it may not go on, after the user's yes. */
  lateRefusal(): Promise<Failed | undefined>;
}

/**
 * Nothing is asked before the fields are parsed, the html is sanitized and the sender has passed
 * the precheck. Only then comes the question, and after a yes lateRefusal is heard again before
 * the token is spent.
 */
export async function sendDomain(
  { tool, args, deadline, signal, lateRefusal }: DomainSendCall,
  seam: MailDomainSendSeam | undefined,
  { confirmDomainSend }: MailIntentPreviewUI,
): Promise<ToolAnswer> {
  const nothingSent = (why: string) => failed(`${tool}: ${why} — nothing was sent`);
  if (!seam || !confirmDomainSend) return nothingSent('domain send is unavailable');
  // A missing or empty id is replaced by a UUID, whose 36 letters, digits and hyphens fit the
  // pattern.
  const sendId = args['send_id'] || randomUUID();
  if (typeof sendId !== 'string' || !SEND_ID_PATTERN.test(sendId)) {
    return nothingSent("send_id must be 8-128 letters, digits, '-' or '_'");
  }
  const parsed = parseResendSendFields(args);
  if (!parsed.ok) return nothingSent(parsed.error);
  const { html } = parsed.fields;
  // Sanitized before the question, so the user is shown the html as cleaned. The send below passes
  // no fields, only the token and the id.
  const fields = { ...parsed.fields, html: html === null ? null : sanitizeMailBodyHtml(html) };
  if (!fields.html && !fields.text) return nothingSent('nothing is left of this html once it is safe to send');
  const checked = await seam.precheck(fields.from);
  if (!checked.ok) return failed(`${tool}: ${checked.error}`);

  const token = await confirmDomainSend({ sendId, send: fields, deadline, ...(signal && { signal }) });
  if (!token) return nothingSent('explicit user confirmation required (no token obtained)');
  // The user may take a while to answer, and what was allowed before may no longer be.
  const refusal = await lateRefusal();
  if (refusal) return refusal;

  // Lets the sender ask once more just before the letter goes.
  const mayLeave = async () => (await lateRefusal()) === undefined;
  // An exception doesn't show whether the letter had already left, so it counts as unknown and not
  // as a failure.
  const sent = await seam.send({ intent: token, send_id: sendId, mayLeave }).catch((error: unknown): ToolAnswer => ({
    ok: false,
    outcome: 'unknown',
    error: failureText(error, 'no answer'),
  }));
  if (sent['ok'] !== true) {
    const error = failureText(sent['error'], 'no reason given');
    // An answer whose ok is neither true nor false is unknown too. Only a clear false gets the
    // plain error; otherwise the agent is told to check first, as a blind retry could send the
    // letter twice.
    const isUnknown = sent['outcome'] === 'unknown' || sent['ok'] !== false;
    return failed(
      isUnknown
        ? `${tool}: send outcome unknown — ${error}. Check mail_send_delivery or the send receipts before any retry (send_id ${sendId})`
        : `${tool}: ${error}`,
    );
  }
  const { from, to, cc, bcc, subject } = fields;
  return {
    ok: true,
    send_id: sendId,
    provider: 'resend',
    provider_id: sent['providerId'],
    status: sent['status'],
    from,
    to,
    cc,
    bcc,
    subject,
    delivery: 'not yet known — read mail_send_delivery for the live Resend event',
    envelope: domainSendEnvelope(fields),
    ...(fields.html !== html && {
      note: 'html was sanitized (scripts, styles, event handlers, classes and unsafe URLs removed)',
    }),
  };
}

/** What stays on record of such a letter. */
export function domainSendEnvelope(fields: ResendSendFields): AgentSendEnvelope {
  const { from, to, cc, bcc, subject } = fields;
  // The size and the hash are those of this JSON text, not of the mail as it travels. Another
  // order of the keys would give another hash.
  const text = JSON.stringify(fields);
  return {
    from,
    to: [...to],
    cc: [...cc],
    bcc: [...bcc],
    subject,
    messageId: null,
    date: null,
    sizeBytes: Buffer.byteLength(text),
    sha256: sha256Hex(text),
    attachments: [],
  };
}
