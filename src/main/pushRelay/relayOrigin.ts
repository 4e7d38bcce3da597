/** Where the push relay is. It gets the token of the Tavren session, so it is the cloud's own interface or nobody. */

export type PushRelayOrigin = { origin: string } | { origin: null; reason: string };

export interface PushRelayOriginInput {
  env: Record<string, unknown>;
  isPackaged: boolean;
  tavrenApiUrl: string;
  /** `pushRelayUrl` of the build. */
  buildConfigUrl: string | null;
}

const none = (reason: string) => ({ origin: null, reason });

export function resolvePushRelayOrigin(input: PushRelayOriginInput): PushRelayOrigin {
  const { env, isPackaged, tavrenApiUrl, buildConfigUrl } = input;
  const named = env['TAVREN_MAIL_PUSH_RELAY_URL'];
  const address = (!isPackaged && typeof named === 'string' && named.trim()) || buildConfigUrl;
  if (!address) return none('push relay is not configured in this build');
  const url = URL.parse(address);
  if (url?.protocol !== 'https:' || url.href !== `${url.origin}/`) return none('push relay URL is not an https origin');
  const api = URL.parse(tavrenApiUrl);
  if (!api) return none('Tavren API URL is invalid');
  return url.origin === api.origin
    ? { origin: url.origin }
    : none('push relay origin differs from the Tavren API origin');
}
