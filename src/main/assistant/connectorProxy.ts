/** Carries the page's questions to the assistant in the cloud, under the main process's own token and to nowhere else. */
import { PAGE_TOKEN } from '../../../bridge/assistant.ts';
import { CAPABILITIES_PATH } from '../../connector/httpConnector.ts';
import type { ConnectorProxyResult, ConnectorRuntimeConfig } from '../../connector/runtimeConfig.ts';
import type { Entitlement } from '../../connector/session.ts';
import type { PlatformApiClient } from '../auth/platformApiClient.ts';
import { sessionFromJwt } from '../auth/sessionFromJwt.ts';

/** What a page may ask for. Nothing here sends a letter or commits an action: those ask the user first. */
export const CONNECTOR_PROXY_PATHS: ReadonlySet<unknown> = new Set([
  'brief/generate',
  'thread/summarise',
  'draft/compose',
  'command/interpret',
  'action/preview',
  'action/undo',
  'security/scan',
  'voice/transcribe',
  'voice/synthesise',
]);

export function createConnectorProxy(api: Pick<PlatformApiClient, 'postText'>, getJwt: () => string | null) {
  return async (path: unknown, body: unknown): Promise<ConnectorProxyResult> => {
    if (!CONNECTOR_PROXY_PATHS.has(path)) return { ok: false, reason: 'bad_path' };
    if (typeof body !== 'string') return { ok: false, reason: 'bad_body' };
    const answer = await api.postText(CAPABILITIES_PATH + String(path), body);
    if (!answer.ok) return answer;
    const jwt = getJwt();
    // An error may quote the request, and is shown.
    return { ok: true, status: answer.status, body: jwt ? answer.text.replaceAll(jwt, PAGE_TOKEN) : answer.text };
  };
}

export interface ConnectorConfigPorts {
  apiUrl(): string;
  getJwt(): string | null;
  /** For good. An outage is none. */
  isSignedOut(): boolean;
  now?(): number;
}

/** The main process renews the token by itself, and the page asks anew only once a computer that slept is awake. */
const KNOWN_FOR_MS = 30 * 24 * 60 * 60_000;

/** While a sign-in is only being renewed, the page keeps its assistant, whose answers fail meanwhile. */
export function createConnectorConfig({ apiUrl, getJwt, isSignedOut, now = Date.now }: ConnectorConfigPorts) {
  let entitlements: Entitlement[] = ['tavren'];
  return (): ConnectorRuntimeConfig => {
    const session = sessionFromJwt(getJwt() ?? '', now);
    if (session) ({ entitlements } = session);
    else if (isSignedOut()) return { url: apiUrl(), session: null };
    const expiresAt = new Date(now() + KNOWN_FOR_MS).toISOString();
    return { url: apiUrl(), session: { token: PAGE_TOKEN, entitlements, expiresAt } };
  };
}
