/** Exchanges the session's token for one that opens only what a mail client needs, and that can be revoked alone. */
import { fieldsOf, isNonEmptyText, isRecord } from '../../../bridge/values.ts';
import { type AskCloud, isSuccess, networkReason } from './cloudRequests.ts';

export type MintResult =
  | { ok: true; token: string; tokenId: string; expiresAt: string }
  | { ok: false; reason: string };

export type SurfaceSessionClient = ReturnType<typeof createSurfaceSessionClient>;

/**
 * An empty string counts as missing too, so the fallback takes its place.
 */
const textOr = (value: unknown, fallback: string) => (isNonEmptyText(value) ? value : fallback);

export function createSurfaceSessionClient(ask: AskCloud) {
  return {
    async mint(jwt: string): Promise<MintResult> {
      const body = { surface: 'mail', client_info: 'tavren-mail-desktop' };
      const answer = await ask({ method: 'POST', path: '/api/v1/surfaces/session', bearer: jwt, body });
      if (!answer.isAnswered) return { ok: false, reason: networkReason(answer.cause) };
      // The wording matters: a 401 becomes "http_401", which `isAuthFailureReason` takes for a
      // refusal, while a 500 becomes "http_500" and the sign-in runtime tries again. Asked before
      // the fault, so that a refusal which also carries one still counts as a refusal.
      if (!isSuccess(answer.status)) return { ok: false, reason: `http_${answer.status}` };
      if (answer.fault !== undefined) return { ok: false, reason: answer.fault };

      const whole = fieldsOf(answer.body);
      // Both `{ data: { ok, value } }` and a bare `{ ok, value }` are read alike.
      const result = isRecord(whole['data']) ? whole['data'] : whole;
      const { token, token_id: tokenId, expires_at: expiresAt } = fieldsOf(result['value']);
      // A success status alone is not enough: `ok` must be exactly true and the token not empty.
      if (result['ok'] !== true || !isNonEmptyText(token)) {
        return { ok: false, reason: textOr(fieldsOf(result['error'])['kind'], 'mint_failed') };
      }
      // Only the token is required; a missing id or expiry becomes an empty string.
      return { ok: true, token, tokenId: textOr(tokenId, ''), expiresAt: textOr(expiresAt, '') };
    },
  };
}

/** The cloud refused the session itself. Any other failure may pass. */
export const isAuthFailureReason = (reason: string): boolean => reason === 'http_401' || reason === 'http_403';
