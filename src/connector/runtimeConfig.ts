/** Chooses the assistant of the cloud, or what stands in for it, from what the main process tells of the sign-in. */
import { isFilledText } from '../../bridge/values.ts';
import type { TavrenConnector } from './connector.ts';
import { CAPABILITIES_PATH, type HttpConnectorConfig, type HttpFetch, HttpTavrenConnector } from './httpConnector.ts';
import type { ConnectorSession } from './session.ts';

export interface ConnectorRuntimeConfig {
  url: string;
  /** Null while nobody is signed in. It stays while a sign-in is only being renewed. */
  session: ConnectorSession | null;
}

export type ConnectorProxyResult =
  /** Whatever the status is. */
  { ok: true; status: number; body: string } | { ok: false; reason: string };

export interface ConnectorConfig extends Partial<HttpConnectorConfig> {
  /** Builds what stands in. */
  makeMock(): TavrenConnector;
  env?: Record<string, string | undefined>;
}

const urlOf = ({ baseUrl, env }: Pick<ConnectorConfig, 'baseUrl' | 'env'>): string =>
  [baseUrl, env?.['TAVREN_CONNECTOR_URL']].find(isFilledText)?.trim() ?? '';

export const isHttpConfigured = (config: Pick<ConnectorConfig, 'baseUrl' | 'env'>): boolean => urlOf(config) !== '';

export function createConnector(config: ConnectorConfig): TavrenConnector {
  const baseUrl = urlOf(config);
  if (!baseUrl) return config.makeMock();
  const { session, fetch = globalThis.fetch } = config;
  if (!session) throw new Error('a connector with an address needs a session');
  if (!fetch) throw new Error('a connector with an address needs fetch');
  return new HttpTavrenConnector({ baseUrl, session, fetch });
}

type LiveConfig = ConnectorRuntimeConfig & { session: NonNullable<ConnectorRuntimeConfig['session']> };

export const hasLiveConnectorConfig = (config: ConnectorRuntimeConfig | null | undefined): config is LiveConfig =>
  isFilledText(config?.url) && config?.session != null;

/** The page's own environment chooses nothing. */
export function connectorFromRuntimeConfig(
  config: ConnectorRuntimeConfig | null | undefined,
  makeMock: () => TavrenConnector,
  fetch?: HttpFetch,
  session?: HttpConnectorConfig['session'],
): TavrenConnector {
  if (!hasLiveConnectorConfig(config)) return createConnector({ makeMock, env: {} });
  return createConnector({
    baseUrl: config.url,
    session: session ?? config.session,
    makeMock,
    ...(fetch && { fetch }),
  });
}

/** Asks through the main process, which knows the address and the token itself. */
export function bridgedConnectorFetch(
  invoke: (path: string, body: string) => Promise<ConnectorProxyResult>,
): HttpFetch {
  return async (url, { body }) => {
    const at = url.indexOf(CAPABILITIES_PATH);
    if (at < 0) throw new Error(`bad_connector_url: ${url}`);
    const answer = await invoke(url.slice(at + CAPABILITIES_PATH.length), body);
    if (answer.ok) return { status: answer.status, json: async () => JSON.parse(answer.body) as unknown };
    // Signed out since the page last asked.
    if (answer.reason === 'no_jwt') return { status: 401, json: async () => ({}) };
    throw new Error(answer.reason);
  };
}
