/** Explains who reads a mailbox that is linked in the cloud, and gets the engine a fresh token for one, of which only numbers are told. */
import { fieldsOf } from '../../../../bridge/values.ts';
import { isPlatformShapedAccountId } from '../../../engine/accounts.ts';
import { platformNumericId } from '../../../shared/cloudIds.ts';
import { ENGINE_RAIL_PROVIDERS } from '../../accounts/rails.ts';
import type { PlatformApiClient } from '../../auth/platformApiClient.ts';
import { fetchBrokeredToken } from '../../cloudAccounts/tokenBridge.ts';
import type { DiagContext, DiagHandler } from '../diagContext.ts';
import { json, sendError } from '../router.ts';
import { describeUnavailable, holderOf, readAllRegistries, type AllRegistries } from './accountsRead.ts';

export type RailPlatformApi = Pick<PlatformApiClient, 'get'>;

/** Answers no question of the engine's. */
const UNASKED = -99;

/**
 * One condition on the way to the engine, with its outcome. 'unknown' means that it couldn't be
 * judged, which counts as not passed when the routing is chosen.
 */
interface Gate {
  gate: string;
  verdict: 'pass' | 'fail' | 'unknown';
  detail: string;
}

const gateOf = (gate: string, isPassed: boolean, detail: string): Gate => ({
  gate,
  verdict: isPassed ? 'pass' : 'fail',
  detail,
});

/**
 * Judges each condition separately, so that the answer shows all the obstacles and not just the
 * first, then derives the route from them.
 */
export function traceRail(accountId: string, registries: AllRegistries, { status, env }: DiagContext) {
  const holder = holderOf(registries, accountId, ['platform', 'engine', 'native']);
  const { unavailable: registriesUnavailable } = registries;
  // Absence is certain only if all registries could be read. With one unavailable, an account that
  // wasn't found is 'unknown' and not 'fail'.
  const isUnknown = !holder && registriesUnavailable.length > 0;
  const found: Gate = {
    gate: 'account_found',
    verdict: holder ? 'pass' : isUnknown ? 'unknown' : 'fail',
    detail: holder
      ? `held by the ${holder.origin} registry`
      : isUnknown
        ? `${describeUnavailable(registriesUnavailable)}: nobody can tell whether the account is there`
        : 'account not found in any registry',
  };
  const { summary } = holder ?? {};
  // Needs a holder: an id that merely has the platform's shape isn't taken as linked while no
  // registry holds it.
  const isLinked = summary !== undefined && (summary.source === 'platform' || isPlatformShapedAccountId(accountId));
  // Only the cloud's own list names it; null is one that the engine doesn't serve.
  const provider = fieldsOf(summary)['oauth_provider'] as string | null | undefined;
  const { phase } = status();
  // The provider gate appears only for a linked account whose provider is told. Where it is
  // undefined the gate is left out, and so can't keep the account from the engine.
  const gates = [
    found,
    gateOf('platform_source', isLinked, isLinked ? 'linked in the cloud' : 'not known as linked in the cloud'),
    ...(isLinked && provider !== undefined
      ? [gateOf('provider', ENGINE_RAIL_PROVIDERS.has(provider ?? ''), `its provider is ${provider ?? 'another one'}`)]
      : []),
    gateOf(
      'rail_flag',
      env.engineOAuthRail,
      `the engine's own way to linked mailboxes is ${env.engineOAuthRail ? 'on' : 'off'}`,
    ),
    gateOf('engine_running', phase === 'running', `the engine is ${phase}`),
  ];
  // The engine is chosen only if no gate fails. One failure, such as a phase other than 'running',
  // gives 'platform'.
  const routing = !holder ? 'unknown' : gates.every(({ verdict }) => verdict === 'pass') ? 'engine' : 'platform';
  // An account that isn't linked fails 'platform_source' and so has the routing 'platform', yet
  // its texts come from the local store. That is what the second half is for.
  const isReadHere = routing === 'engine' || (holder && !isLinked);
  const route: Gate = {
    gate: 'body_read_route',
    verdict: holder ? 'pass' : 'unknown',
    detail: isReadHere
      ? 'texts come from the engine store of this computer'
      : holder
        ? 'texts come from the cloud'
        : 'nobody is known to read this account',
  };
  // `route` is added after the routing was worked out, because it describes the result and isn't a
  // condition for it.
  return {
    accountFound: holder !== undefined,
    accountSource: isLinked ? 'platform' : (summary?.source ?? null),
    routing,
    gates: [...gates, route],
    registriesUnavailable,
  };
}

/** A hint: the signature is not looked at. */
export function countScopes(token: string): number {
  // A signed JWT has three parts divided by dots, with the claims in the middle. Any other form
  // counts as 0, so 0 doesn't prove that a token has no scopes.
  const parts = token.split('.');
  if (parts.length !== 3) return 0;
  try {
    const claims = fieldsOf(JSON.parse(Buffer.from(parts[1]!, 'base64url').toString()));
    // The first of the two that is a string wins: "a b" gives 2. An empty string gives 0 and
    // doesn't fall through to `roles`.
    const said = [claims['scope'], claims['scp']].find((claim) => typeof claim === 'string');
    if (said !== undefined) return said.split(/\s+/).filter(Boolean).length;
    return Array.isArray(claims['roles']) ? claims['roles'].length : 0;
  } catch {
    return 0;
  }
}

export const registerRail =
  (api: RailPlatformApi | null): DiagHandler =>
  (router, context) => {
    router.add('GET', '/rail/trace', async (_request, response, { query }) => {
      const accountId = query.get('accountId');
      if (!accountId) return sendError(response, 400, 'bad_request', 'accountId query param is required');
      return json(response, 200, traceRail(accountId, await readAllRegistries(context), context));
    });

    router.add('POST', '/rail/rebroker', async (_request, response, { query }) => {
      const accountId = query.get('accountId');
      if (!accountId) return sendError(response, 400, 'bad_request', 'accountId query param is required');
      // The id is judged before the client, so a wrong id gets its 422 even where no client is
      // wired.
      if (platformNumericId(accountId) === null) {
        const message = `'${accountId}' is not a platform account (expected platform:<n> id)`;
        return sendError(response, 422, 'not_platform_account', message);
      }
      if (!api) {
        const message = 'platform API client not wired in this DCP instance — cannot rebroker';
        return sendError(response, 503, 'api_not_wired', message);
      }
      const fetched = await fetchBrokeredToken(accountId, api);
      if (!fetched.ok) {
        const { reason } = fetched;
        // Takes the number out of the reason: 'http_401' gives 401. A reason of another form gives
        // 0. The answer itself is a 200 either way.
        const httpStatus = Number(/^http_(\d+)/.exec(reason)?.[1] ?? 0);
        return json(response, 200, { ok: false, tokenLen: 0, scopeCount: 0, httpStatus, reason });
      }
      const { token } = fetched;
      // Not awaited: the answer below tells that a token was fetched, not that the engine took it.
      // Without the catch, a refusal would be an unhandled rejection.
      context.supervisor
        .sendCommand({ command: 'provide_token', account_id: accountId, request_id: UNASKED, token, error: null })
        .catch(() => {
          // The engine has gone, and asks for one when it is back.
        });
      // Only the length and the count go into the answer; the token itself must stay out of it.
      const [tokenLen, scopeCount] = [token.length, countScopes(token)];
      return json(response, 200, { ok: true, tokenLen, scopeCount, httpStatus: 200, reason: null });
    });
  };
