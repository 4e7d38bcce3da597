/**
 * Sends what a composer has shown in its review. Everything is read and cleaned once more here, so that a page can neither
 * slip a file or a second recipient in nor have words sent that are not safe to show.
 */
import { randomUUID } from 'node:crypto';
import * as z from 'zod';
import type { DomainSendComposeRequest, DomainSendComposeResult } from '../../../bridge/domainSend.ts';
import { isRecord } from '../../../bridge/values.ts';
import { failureText } from '../../shared/failureText.ts';
import { htmlForSend, parseResendSendFields, SEND_ID_PATTERN } from '../../shared/sending/domainSend.ts';
import type { DomainSendAvailability } from './availability.ts';
import { isResendId, NO_EMAIL_ID, type ResendPassthrough, ResendSubmissionUnknown } from './resendPassthrough.ts';

type Refusal = Extract<DomainSendComposeResult, { ok: false }>;
const refuse = (error: string): Refusal => ({ ok: false, error });

const NO_COUNT = 'attachment count is not a usable number; nothing was sent';

function list(field: string) {
  const fault = `${field} must be a list of addresses; nothing was sent`;
  return z
    .array(z.string(fault), fault)
    .nullish()
    .transform((found) => found ?? []);
}
const body = (field: string) =>
  z
    .string(`${field} must be a string; nothing was sent`)
    .nullish()
    .transform((found) => found ?? null);
/**
 * Anything but a string becomes empty here and isn't refused at this step; whether `from` can be
 * used is decided later, in `sendDomainCompose`.
 */
const text = z.string().catch('');

/**
 * Keys that aren't named here are dropped by zod, which is why `attachments` has to be counted
 * from the raw request.
 */
const REQUEST = z.object({
  to: list('to'),
  cc: list('cc'),
  bcc: list('bcc'),
  reply_to: list('reply_to'),
  html: body('html'),
  text: body('text'),
  attachmentCount: z.int(NO_COUNT).nonnegative(NO_COUNT).optional(),
  accountId: text,
  draftId: text,
  from: text,
  subject: text,
});

/** A file that nobody has counted counts too. */
const filesIn = (attachments: unknown): number =>
  attachments === undefined || attachments === null ? 0 : Array.isArray(attachments) ? attachments.length : 1;

/**
 * Only the first issue is reported, and the messages are written to be shown as they stand.
 */
export function composerDraft(raw: unknown): { ok: true; value: DomainSendComposeRequest } | Refusal {
  if (!isRecord(raw)) return refuse('send fields must be an object; nothing was sent');
  const { data, error } = REQUEST.safeParse(raw);
  if (error) return refuse(error.issues[0]!.message);
  const { attachmentCount = 0, ...value } = data;
  // The larger count wins, so a request that claims 0 files but carries `attachments: [{}]` counts
  // as 1, and so does one with `attachments: 'file'`.
  return { ok: true, value: { ...value, attachmentCount: Math.max(attachmentCount, filesIn(raw['attachments'])) } };
}

export function newSendId(): string {
  const id = randomUUID();
  if (!SEND_ID_PATTERN.test(id)) throw new Error('could not mint a domain-send id');
  return id;
}

/**
 * Checks the letter itself first, then whether sending is possible, then the sender's domain, and
 * posts last. Up to the post a failure is a plain refusal; from there on `outcome: 'unknown'`
 * marks a letter that may have left.
 */
export async function sendDomainCompose(
  { attachmentCount, html, ...draft }: DomainSendComposeRequest,
  passthrough: Pick<ResendPassthrough, 'assertSendable' | 'send'>,
  availability: DomainSendAvailability,
  sendId = newSendId(),
  mayLeave?: () => Promise<boolean>,
): Promise<DomainSendComposeResult> {
  if (!Number.isInteger(attachmentCount) || attachmentCount < 0) return refuse(NO_COUNT);
  // One empty entry is enough to have the letter refused for its files, so a count of a million
  // doesn't build a list of that length.
  const attachments = Array.from({ length: Math.min(attachmentCount, 1) }, () => ({}));
  const read = parseResendSendFields({ ...draft, html: htmlForSend(html), attachments });
  if (!read.ok) return { ...refuse(read.error), ...(attachmentCount > 0 && { refusal: 'attachment' }) };
  if (!availability.available) return refuse(availability.reason);
  if (!SEND_ID_PATTERN.test(sendId)) return refuse('the send id is invalid; nothing was sent');
  const { fields } = read;
  try {
    // The domains that `availability` already holds are passed on, here and to `send`.
    await passthrough.assertSendable(fields.from, availability.domains);
  } catch (error) {
    return refuse(failureText(error, 'Resend could not be read; nothing was sent'));
  }
  try {
    const { id, status } = await passthrough.send(fields, sendId, { mayLeave, domains: availability.domains });
    // A success without a usable id can't be looked up later. It counts as unknown and not as
    // refused, since Resend may have taken the letter.
    if (status === 'submitted' && isResendId(id)) return { ok: true, sendId, receipt: { id, status } };
    return { ...refuse(NO_EMAIL_ID), outcome: 'unknown' };
  } catch (error) {
    const refusal = refuse(failureText(error, 'Resend refused the send; nothing was sent'));
    // Only this error leaves the fate open; a caller that lost the mark could send the letter
    // twice.
    return error instanceof ResendSubmissionUnknown ? { ...refusal, outcome: 'unknown' } : refusal;
  }
}
