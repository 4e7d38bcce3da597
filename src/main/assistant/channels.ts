/** What pages may ask of the assistant in the cloud. */
import { IPC } from '../../../bridge/channels.ts';
import type { CloudSignIn } from '../auth/cloudSignIn.ts';
import type { Channels } from '../channels/channels.ts';
import { createConnectorConfig, createConnectorProxy } from './connectorProxy.ts';
import { createContextAwareness } from './contextAwareness.ts';

export function registerAssistantChannels(
  channels: Channels,
  { api, thinkingApi, apiUrl, runtime, isSignedOut }: CloudSignIn,
): void {
  const getJwt = runtime.getCurrentJwt;
  const config = createConnectorConfig({ apiUrl, getJwt, isSignedOut });
  const proxy = createConnectorProxy(thinkingApi);
  const awareness = createContextAwareness(api, { getJwt, log: (line) => console.log(line) });
  channels.handle(IPC.getConnectorConfig, config);
  channels.handle(IPC.connectorFetch, (_event, path, body) => proxy(path, body));
  channels.handle(IPC.documentOpened, (_event, document) => awareness.reportThreadFocus(document));
}
