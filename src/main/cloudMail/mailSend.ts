/**
 * Sends letters of mailboxes in the cloud. The cloud first answers with a token, and sends once the same letter comes with it.
 * A failure tells how far the letter came, for only one that surely did not leave may be tried again by itself.
 */
import { randomUUID } from 'node:crypto';
import type { PlatformSendPhase, PlatformSendResult } from '../../../bridge/cloud.ts';
import { fieldsOf, isObject, isRecord } from '../../../bridge/values.ts';
import type { AccountId } from '../../engine/accounts.ts';
import { platformNumericId } from '../../shared/cloudIds.ts';
import { reasonForSendStatus } from '../../shared/sending/cloudStatus.ts';
import { NOT_LINKED } from '../../shared/sending/sendOutcome.ts';
import { isSuccess } from '../auth/cloudRequests.ts';
import { isWithoutSession, type PlatformApiClient } from '../auth/platformApiClient.ts';
import { present } from '../channels/schemas.ts';
import { eraseSendBarrierHeld } from '../letters/eraseSendBarrier.ts';
import type { PlatformSendRequest } from '../sending/platformSend.ts';
import type { PlatformMail } from './platformMail.ts';
import { refusal } from './refusals.ts';

const SEND_PATH = '/api/v1/messages';
const WANTS_CONFIRMATION = 428;

/** Stands before a reason where the message may have been sent all the same. */
export const PLATFORM_CONFIRM_LEG_UNCERTAIN_PREFIX = 'post_transport_uncertain:';

/** The letter as it crosses. */
export function sendBody(request: PlatformSendRequest, accountNumber: number, idempotencyKey: string): object {
  const { accountId: _, idempotencyKey: __, attachments = [], ...letter } = request;
  const files = attachments
    .filter(({ filename, base64 }) => filename && base64)
    .map((file) => ({ ...file, mimeType: file.mimeType || 'application/octet-stream' }));
  return {
    account_id: accountNumber,
    idempotency_key: idempotencyKey,
    ...present(letter),
    ...(files.length > 0 && { attachments: files }),
  };
}

export function createMailSend(
  api: Pick<PlatformApiClient, 'postRaw'>,
  isOwned: (accountId: AccountId) => boolean,
): PlatformMail['send'] {
  /** This cloud has sent a letter that came without a token. */
  let sendsUnasked = false;

  const failed = (phase: PlatformSendPhase, reason: string, retryAfterSeconds?: number | null): PlatformSendResult => ({
    ...refusal(reason, { retryAfterSeconds }),
    phase,
  });
  const uncertain = (phase: PlatformSendPhase, reason: string) =>
    failed(phase, PLATFORM_CONFIRM_LEG_UNCERTAIN_PREFIX + reason);

  return async function send(request) {
    const accountNumber = platformNumericId(request.accountId);
    if (eraseSendBarrierHeld()) return failed('local_refusal', 'local_mail_erasing');
    if (accountNumber === null) return failed('local_refusal', 'not_platform_account');
    // A letter may be open since before somebody else signed in.
    if (!isOwned(request.accountId)) return failed('local_refusal', NOT_LINKED);
    if ([...request.to, ...request.cc, ...request.bcc].length === 0) return failed('local_refusal', 'no_recipients');

    const body = sendBody(request, accountNumber, request.idempotencyKey ?? randomUUID());
    const first = await api.postRaw(SEND_PATH, body);
    if (!first.ok) {
      if (first.reason === 'no_jwt') return failed('local_refusal', first.reason);
      return sendsUnasked && !isWithoutSession(first.reason)
        ? uncertain('unanswered_may_have_sent', first.reason)
        : failed('first_post_unanswered', first.reason);
    }
    if (isSuccess(first.status)) {
      if (first.isForeign) return uncertain('unanswered_may_have_sent', 'bad_response');
      sendsUnasked = true;
      return mapSendSuccess(first.body);
    }
    if (first.status !== WANTS_CONFIRMATION) {
      return failed('server_answered', reasonForSendStatus(first.status), first.retryAfterSeconds);
    }
    const token = extractConfirmToken(first.body);
    if (!token) return failed('server_answered', 'confirm_token_missing', first.retryAfterSeconds);

    const second = await api.postRaw(SEND_PATH, { ...body, confirm_token: token });
    if (!second.ok) {
      // Whose session has just ended has surely sent nothing.
      return isWithoutSession(second.reason)
        ? failed('confirm_leg', second.reason)
        : uncertain('confirm_leg', second.reason);
    }
    if (isSuccess(second.status)) {
      return second.isForeign ? uncertain('confirm_leg', 'bad_response') : mapSendSuccess(second.body);
    }
    return second.status >= 500
      ? uncertain('confirm_leg', `http_${second.status}`)
      : failed('confirm_leg', reasonForSendStatus(second.status), second.retryAfterSeconds);
  };
}

/** The cloud's services wrap their answers in one another. */
const WRAPPERS = ['data', 'response', 'error', 'message'] as const;
const MAX_WRAPPERS = 4;

/** It is an object that goes back as it came. */
export function extractConfirmToken(body: unknown, depth = 0): object | null {
  if (!isObject(body) || depth > MAX_WRAPPERS) return null;
  const token = body['confirm_token'];
  if (isRecord(token)) return token;
  for (const name of WRAPPERS) {
    const found = extractConfirmToken(body[name], depth + 1);
    if (found) return found;
  }
  return null;
}

function mapSendSuccess(body: unknown): PlatformSendResult {
  const { data } = fieldsOf(body);
  const said = isRecord(data) ? data : fieldsOf(body);
  const ids = [said['provider_message_id'], said['providerMessageId'], said['message_id']];
  return {
    ok: true,
    providerMessageId: ids.find((id) => typeof id === 'string') ?? null,
    idempotentReplay: said['idempotent_replay'] === true || said['idempotentReplay'] === true,
  };
}
