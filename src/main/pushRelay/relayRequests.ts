/** Asks the push relay, with the token of the Tavren session. */
import { createHash } from 'node:crypto';
import * as z from 'zod';
import { fieldsOf, isNonEmptyText } from '../../../bridge/values.ts';
import type { AccountId } from '../../engine/accounts.ts';
import { type CloudRequest, createCloudRequests, type Fetch, isSuccess, unwrapData } from '../auth/cloudRequests.ts';
import type { PushRelayOrigin } from './relayOrigin.ts';

export const PUSH_RELAY_ROUTES = {
  accounts: '/api/v1/tavren-mail/push/accounts',
  token: '/api/v1/tavren-mail/push/token',
  status: '/api/v1/tavren-mail/push/status',
  signOut: '/api/v1/tavren-mail/push/sign-out',
} as const;

/** Somebody may wait for an account to be removed, and the answers are small. */
const RELAY_HOP_TIMEOUT_MS = 15_000;

/** Without a status it did not answer. */
export type HopResult = { ok: true; payload: unknown } | { ok: false; status?: number; code?: string };

/**
 * Starts with a space so that it can be put straight after a log text: status 503 gives " (HTTP
 * 503)", and a relay that did not answer adds nothing.
 */
export const httpNote = (answer: HopResult): string =>
  answer.ok || answer.status === undefined ? '' : ` (HTTP ${answer.status})`;

export type AskRelay = ReturnType<typeof createRelayRequests>;

/**
 * Binds the requests to one relay. What comes back from `hop` has three shapes: a payload, a
 * refusal with its status, or a bare `ok: false` when there is no relay or no answer.
 */
export function createRelayRequests(relay: PushRelayOrigin, fetch: Fetch) {
  const ask = createCloudRequests({
    baseUrl: () => relay.origin ?? '',
    fetch,
    ended: new AbortController().signal,
    standstillMs: RELAY_HOP_TIMEOUT_MS,
    longestAnswerMs: RELAY_HOP_TIMEOUT_MS,
  });
  return async function hop(
    method: CloudRequest['method'],
    path: string,
    bearer: string,
    body?: object,
  ): Promise<HopResult> {
    // Checked before anything is sent, so the session token goes nowhere when no relay was
    // resolved.
    if (relay.origin === null) return { ok: false };
    const answer = await ask({ method, path, bearer, ...(body && { body }) });
    if (!answer.isAnswered) return { ok: false };
    // Unwrapped before the status is looked at, because a refusal carries its error code in the
    // same place as a success carries its data.
    const payload = unwrapData(answer.body);
    if (isSuccess(answer.status)) return { ok: true, payload };
    const code = fieldsOf(payload)['error'];
    // The code is set only when it is non-empty text. A 403 with `error: 'x'` becomes `{ ok:
    // false, status: 403, code: 'x' }`, and without a usable code the key is missing altogether.
    return { ok: false, status: answer.status, ...(isNonEmptyText(code) && { code }) };
  };
}

/**
 * Gives both the type and the values accepted in `STATUS`. The `providers` object there names them
 * by hand, so a further provider has to be added in both places.
 */
export const RELAY_PROVIDERS = ['gmail', 'graph'] as const;
export type RelayProvider = (typeof RELAY_PROVIDERS)[number];

/**
 * A missing or odd `status` text becomes empty and does not cost the whole answer, but `available`
 * has to be a real boolean.
 */
const AVAILABILITY = z.object({ available: z.boolean(), status: z.string().catch('') });
const STATUS = z.object({
  providers: z.object({ gmail: AVAILABILITY, graph: AVAILABILITY }),
  accounts: z.array(
    z.object({
      account_id: z.string(),
      provider: z.enum(RELAY_PROVIDERS),
      grant_removed: z.boolean(),
      reauthorization_required_at: z.string().nullable(),
    }),
  ),
});
export type RelayStatus = z.output<typeof STATUS>;

/**
 * All or nothing: a single account with an unknown provider makes the whole status null.
 */
export const parseStatus = (payload: unknown): RelayStatus | null => STATUS.safeParse(payload).data ?? null;

const BEARER = z.object({ token: z.string().min(1), expires_at_ms: z.number(), account_ids: z.array(z.string()) });

export interface RelayBearer {
  token: string;
  expiresAtMs: number;
  relayIds: ReadonlySet<string>;
}

/**
 * Only the shape is judged here. A token whose `expiresAtMs` has already passed is parsed all the
 * same, so whoever uses it has to compare the time. The ids become a set because they are looked
 * up one by one, and an answer of the wrong shape gives null.
 */
export function parseBearer(payload: unknown): RelayBearer | null {
  const bearer = BEARER.safeParse(payload).data;
  return (
    (bearer && { token: bearer.token, expiresAtMs: bearer.expires_at_ms, relayIds: new Set(bearer.account_ids) }) ??
    null
  );
}

/** The same after each start, so that the relay's list can be read. It goes into addresses, and names nobody. */
export const relayAccountId = (accountId: AccountId): string => createHash('sha256').update(accountId).digest('hex');
