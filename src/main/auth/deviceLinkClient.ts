/** The three questions of a sign-in by phone: ask for a code, ask whether it was approved, and later renew the grant. */
import { createHash, randomBytes } from 'node:crypto';
import * as z from 'zod';
import { fieldsOf, isRecord } from '../../../bridge/values.ts';
import { filledText } from '../channels/schemas.ts';
import { type AskCloud, type CloudAnswer, isSuccess, networkReason } from './cloudRequests.ts';

export const MAIL_DEVICE_CLASS = 'mail';

const ROUTE = '/api/v1/auth/companion/link';
const POSITIVE = z.number().int().positive();

/**
 * The codes and addresses are required, and one that is missing spoils the whole answer. The two
 * times fall back instead: an interval of 0, which would poll without a pause, becomes 5.
 */
const LINK = z.object({
  device_code: filledText,
  user_code: filledText,
  match_code: filledText,
  verification_uri: filledText,
  verification_uri_complete: filledText,
  expires_in: POSITIVE.catch(600),
  interval: POSITIVE.catch(5),
});

/**
 * A missing token_type passes, but any other than Bearer fails the whole parse. A missing or
 * unusable expires_in becomes 900 seconds.
 */
const TOKENS = z
  .object({
    access_token: filledText,
    refresh_token: filledText,
    token_type: z.literal('Bearer').optional(),
    expires_in: POSITIVE.catch(900),
  })
  .transform((raw) => ({ accessToken: raw.access_token, refreshToken: raw.refresh_token, expiresIn: raw.expires_in }));

export type DeviceTokens = z.output<typeof TOKENS>;

/** Stays in the main process; a window sees only what the user needs. */
export interface StartedLink {
  deviceCode: string;
  userCode: string;
  matchCode: string;
  verificationUri: string;
  verificationUriComplete: string;
  expiresIn: number;
  intervalSeconds: number;
  /**
   * Leaves with the polls; the start sends its SHA-256 digest. That lets the cloud tell that
   * whoever polls is whoever began the link.
   */
  codeVerifier: string;
}

/**
 * Errors that the cloud names itself. The device session goes on waiting after the first two and
 * ends the link at the others.
 */
const ERRORS_WHILE_WAITING = [
  'authorization_pending',
  'slow_down',
  'access_denied',
  'expired_token',
  'invalid_grant',
] as const;

/**
 * Of the three states added here, "network" alone lets the wait go on, until too many come in a
 * row.
 */
export type PollState = (typeof ERRORS_WHILE_WAITING)[number] | 'network' | 'bad_response' | 'server_error';

export interface DeviceLinkOptions {
  ask: AskCloud;
  /** Where a user may be sent to approve. */
  approvalOrigins(): readonly string[];
  appVersion: string;
  deviceLabel: string;
  osVersion: string;
}

export type DeviceLinkClient = ReturnType<typeof createDeviceLinkClient>;

export function createDeviceLinkClient(options: DeviceLinkOptions) {
  const { ask, approvalOrigins, appVersion, deviceLabel, osVersion } = options;
  const post = (step: 'start' | 'poll' | 'refresh', body: object) =>
    ask({ method: 'POST', path: `${ROUTE}/${step}`, body });
  // Compares the whole origin, so scheme, host and port must all match while the path is free.
  // URL.parse gives null for an unreadable address where the constructor would throw. The origins
  // are asked for at each check, because the cloud's address is resolved late.
  const isApprovalPage = (url: string) => approvalOrigins().includes(URL.parse(url)?.origin ?? '');

  return {
    async start(deviceIdHash: string): Promise<{ ok: true; link: StartedLink } | { ok: false; reason: string }> {
      // Fresh for each start, so the verifier of an earlier link is of no use for this one. 32
      // bytes make 43 characters.
      const codeVerifier = randomBytes(32).toString('base64url');
      const answer = await post('start', {
        device_id_hash: deviceIdHash,
        device_class: MAIL_DEVICE_CLASS,
        device_label: deviceLabel,
        app_version: appVersion,
        os_version: osVersion,
        code_challenge: createHash('sha256').update(codeVerifier).digest('base64url'),
        code_challenge_method: 'S256',
      });
      if (!answer.isAnswered) return { ok: false, reason: networkReason(answer.cause) };
      if (!isSuccess(answer.status)) return { ok: false, reason: `server_error_${answer.status}` };
      const raw = LINK.safeParse(contentOf(answer.body)).data;
      // Both addresses are checked because both go on to the window.
      if (!raw || !isApprovalPage(raw.verification_uri) || !isApprovalPage(raw.verification_uri_complete)) {
        return { ok: false, reason: 'bad_response' };
      }
      const link = {
        deviceCode: raw.device_code,
        userCode: raw.user_code,
        matchCode: raw.match_code,
        verificationUri: raw.verification_uri,
        verificationUriComplete: raw.verification_uri_complete,
        expiresIn: raw.expires_in,
        intervalSeconds: raw.interval,
        codeVerifier,
      };
      return { ok: true, link };
    },

    async poll(
      deviceCode: string,
      codeVerifier: string,
    ): Promise<{ ok: true; tokens: DeviceTokens } | { ok: false; pending: PollState }> {
      const answer = await post('poll', { device_code: deviceCode, code_verifier: codeVerifier });
      // A success without a usable pair of tokens gives null here and is then sorted by
      // pollStateOf like a refusal.
      const tokens = answer.isAnswered && isSuccess(answer.status) ? readTokens(answer.body) : null;
      return tokens ? { ok: true, tokens } : { ok: false, pending: pollStateOf(answer) };
    },

    /** "revoked" alone means that the grant is gone. */
    async refresh(
      refreshToken: string,
      deviceIdHash: string,
    ): Promise<{ ok: true; tokens: DeviceTokens } | { ok: false; reason: string }> {
      const answer = await post('refresh', { refresh_token: refreshToken, device_id_hash: deviceIdHash });
      if (!answer.isAnswered) return { ok: false, reason: networkReason(answer.cause) };
      const { status, body } = answer;
      if (isSuccess(status)) {
        const tokens = readTokens(body);
        return tokens ? { ok: true, tokens } : { ok: false, reason: 'bad_response' };
      }
      // Status and name must both fit, because the device session deletes the stored grant on
      // "revoked". A 400 with another error gives "http_400" and a 503 gives "http_503", and both
      // leave the grant for a later try.
      const isRevoked = (status === 400 || status === 401) && errorOf(body) === 'invalid_grant';
      return { ok: false, reason: isRevoked ? 'revoked' : `http_${status}` };
    },
  };
}

/** What lies in the cloud's envelope, or the answer itself where it has none. */
function contentOf(body: unknown): Record<string, unknown> {
  const { data } = fieldsOf(body);
  // {"data": {"error": "slow_down"}} and {"error": "slow_down"} read the same. A data that is no
  // record is passed over and the body itself is used.
  return isRecord(data) ? data : fieldsOf(body);
}

/**
 * Looks inside the envelope first, then beside it, so an error next to a filled data is found too.
 */
const errorOf = (body: unknown): unknown => contentOf(body)['error'] ?? fieldsOf(body)['error'];

/** Both tokens or none: a grant that can't be renewed is no grant. */
export const readTokens = (body: unknown): DeviceTokens | null => TOKENS.safeParse(contentOf(body)).data ?? null;

function pollStateOf(answer: CloudAnswer): PollState {
  if (!answer.isAnswered) return 'network';
  const { status, body, fault } = answer;
  // For a poll this is reached when the tokens could not be read. A fault that begins with
  // "network:" lets the wait go on; without one the answer is taken as wrong and the link ends.
  if (isSuccess(status)) return fault?.startsWith('network:') ? 'network' : 'bad_response';
  // A known name goes before the status: a 503 that says access_denied is a refusal, not an
  // outage.
  const named = ERRORS_WHILE_WAITING.find((state) => state === errorOf(body));
  if (named) return named;
  // Without a known name a 429 has the effect of slow_down, and the session adds five seconds to
  // its interval. An unnamed 404 falls through to "server_error" and ends the link, while a 502
  // becomes "network".
  if (status === 429) return 'slow_down';
  // A server that restarts must not cost the user the code that is on the screen.
  return status >= 500 ? 'network' : 'server_error';
}
