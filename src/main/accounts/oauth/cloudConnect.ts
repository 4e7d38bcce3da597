/**
 * Connects a mailbox through the Tavren cloud, which signs in with the provider itself. Nothing here claims a connection:
 * that the page was opened is all this computer can know.
 */
import * as z from 'zod';
import type { ConnectableProvider, ConnectProviderResult } from '../../../../bridge/accounts.ts';
import type { OAuthProvider } from '../../../engine/accounts.ts';
import { lenientObject, table } from '../../channels/schemas.ts';
import type { ProviderConnector } from '../connect.ts';
import { isSafeAuthorizeUrl } from './authorizeUrl.ts';

export type PlatformAnswer = { ok: true; data: unknown } | { ok: false; reason: string };

/** The cloud, as the user who is signed in there. Without one, the reason is "no_jwt". */
export interface ProviderConnectPlatformApi {
  get(path: string): Promise<PlatformAnswer>;
  post(path: string, body?: unknown): Promise<PlatformAnswer>;
}

export interface CloudConnectPorts {
  platformApi: ProviderConnectPlatformApi;
  /** False when no browser opened. */
  openExternal(url: string): Promise<boolean>;
}

/** Where the cloud's website leads the user afterwards. */
const SETTINGS_PAGE = '/settings';

const FORWARDING = lenientObject({
  inbound_alias: z.string().catch(''),
  next_steps: z.array(z.string()).catch([]),
});

const failed = (provider: ConnectableProvider, reason: string): ConnectProviderResult =>
  reason === 'no_jwt'
    ? { ok: false, provider, reason: 'not_signed_in' }
    : { ok: false, provider, reason: 'connect_failed', detail: reason };

export const createProviderConnector = (ports: CloudConnectPorts): ProviderConnector => ({
  connect: (provider) => connectProvider(provider, ports),
});

export const connectProvider = (provider: ConnectableProvider, ports: CloudConnectPorts) =>
  provider === 'proton' ? connectProton(ports) : connectOAuthProvider(provider, ports);

export async function connectOAuthProvider(
  provider: OAuthProvider,
  { platformApi, openExternal }: CloudConnectPorts,
): Promise<ConnectProviderResult> {
  const back = encodeURIComponent(SETTINGS_PAGE);
  const answer = await platformApi.get(`/api/v1/providers/${provider}/authorize?redirect_after=${back}`);
  if (!answer.ok) return failed(provider, answer.reason);
  const url = table.parse(answer.data)['url'];
  const isOpen = isSafeAuthorizeUrl(url) && (await openExternal(url));
  return isOpen ? { ok: true, provider, opened: true } : { ok: false, provider, reason: 'bad_authorize_url' };
}

/** Its mail reaches the cloud by forwarding, which only the user can set up. */
export async function connectProton({
  platformApi,
}: Pick<CloudConnectPorts, 'platformApi'>): Promise<ConnectProviderResult> {
  const provider = 'proton';
  const answer = await platformApi.post('/api/v1/providers/proton/connect');
  if (!answer.ok) return failed(provider, answer.reason);
  const { inbound_alias: inboundAlias, next_steps: nextSteps } = FORWARDING.parse(answer.data);
  if (!inboundAlias) return failed(provider, 'no_inbound_alias');
  return { ok: true, provider, opened: false, needsMore: true, inboundAlias, nextSteps };
}
