/** The user's own Claude account, put together. */
import type { Desktop } from '../../runtime/desktop.ts';
import { resolveClaudeUrl } from '../build/serviceUrl.ts';
import type { Channels } from '../channels/channels.ts';
import { registerClaudeIpc } from './channels.ts';
import { ClaudeClient, fetchClaudeTransport } from './claudeClient.ts';
import { ClaudeTokenStore } from './claudeTokenStore.ts';

export function registerClaudeChannels(
  channels: Channels,
  { isPackaged, keychain, paths }: Pick<Desktop, 'isPackaged' | 'keychain' | 'paths'>,
  env: Record<string, unknown>,
): void {
  let url: string | undefined;
  const origin = () => (url ??= resolveClaudeUrl(env, isPackaged, (line) => console.warn(line)));
  const store = new ClaudeTokenStore(paths.userData, keychain);
  registerClaudeIpc(channels, store, new ClaudeClient(store.get, fetchClaudeTransport, origin));
}
