/** An engine among the providers, with what the main process and the user do for it: keep its tokens, and say yes in a browser. */
import assert from 'node:assert/strict';
import { execFile } from 'node:child_process';
import type { AccountConfig, OAuthDescriptor, OAuthProvider } from '../../src/engine/accounts.ts';
import type { OAuthTokensWire } from '../../src/engine/commands.ts';
import type { EngineEvent } from '../../src/engine/events.ts';
import { buildOAuthAccountConfig } from '../../src/main/accounts/rails.ts';
import { createCloudRequests } from '../../src/main/auth/cloudRequests.ts';
import { createPlatformApiClient } from '../../src/main/auth/platformApiClient.ts';
import { BrokeredTokenBridge } from '../../src/main/cloudAccounts/tokenBridge.ts';
import { EngineProcess } from '../engineProcess.ts';
import type { Providers } from './providers.ts';

/** `kept` holds the sign-ins, for the next engine too. */
export function startEngineAmong(
  providers: Providers,
  storePath: string,
  kept: Map<string, OAuthTokensWire>,
  environment = providers.environment,
): EngineProcess {
  const engine = new EngineProcess(storePath, { among: { command: providers.command, environment } });
  const play = (event: EngineEvent): boolean => {
    if (event.event === 'persist_oauth_tokens') kept.set(event.account_id, event.tokens);
    if (event.event === 'oauth_authorize_url') {
      const [program, ...args] = [...providers.command, 'xdg-open', event.url];
      execFile(program, args, { env: providers.environment }, () => {});
    }
    if (event.event === 'request_stored_oauth_tokens') {
      const { account_id, request_id } = event;
      const tokens = kept.get(account_id) ?? null;
      engine.tell({ command: 'provide_stored_oauth_tokens', account_id, request_id, tokens, read_error: false });
    }
    return false;
  };
  engine.until(play, 600_000).catch(() => {});
  return engine;
}

/** Its mailboxes of the cloud open with what this person has linked there. */
export function giveTokensOfCloud(engine: EngineProcess, { cloud, cloudUrl }: Providers, person: string): void {
  const ask = createCloudRequests({
    baseUrl: () => cloudUrl,
    fetch,
    ended: new AbortController().signal,
    standstillMs: 5000,
    longestAnswerMs: 5000,
  });
  const getJwt = () => cloud.signIn.newSession(person);
  const port: ConstructorParameters<typeof BrokeredTokenBridge>[0] = {
    onEvent(listener) {
      const hear = (event: EngineEvent) => (listener(event), false);
      engine.until(hear, 600_000).catch(() => {});
      return () => {};
    },
    async sendCommand(command) {
      engine.tell(command);
      return { event: 'task_result', request_id: -1, ok: true, error: null };
    },
  };
  new BrokeredTokenBridge(
    port,
    createPlatformApiClient({ ask, getJwt, isSignedOut: () => true, env: {}, log: () => {} }),
  ).start();
}

/** That person links a mailbox in the cloud, and the main process tells the engine of it. */
export async function linkAmong(
  { cloud }: Providers,
  engine: EngineProcess,
  person: string,
  provider: OAuthProvider,
  email: string,
): Promise<AccountConfig> {
  const { id } = await cloud.mailboxes.link(person, provider, email);
  const config = buildOAuthAccountConfig({ account_id: `platform:${id}`, email, display_name: null }, provider);
  const answer = await engine.ask({ command: 'add_account', config });
  assert.deepEqual(answer.event === 'task_result' && answer.error, null);
  return config;
}

export async function endEngineAmong(engine: EngineProcess | undefined): Promise<void> {
  engine?.kill();
  // Whatever happened, its log names no address and no secret.
  assert.doesNotMatch((await engine?.ended)?.errorOutput ?? '', /@|eyJ|Bearer/);
}

const BLANK = { host: '', port: 0, security: 'none', username: '', password: '' } as const;

/** As the main process makes it. `scopes` are those that the user is asked for beside the usual ones. */
export function accountAmong(
  providers: Providers,
  provider: OAuthProvider,
  email: string,
  { mailbox, scopes = [] }: { mailbox?: string | undefined; scopes?: string[] } = {},
): AccountConfig {
  const { identity } = providers[provider === 'google' ? 'google' : 'microsoft'];
  const usual =
    provider === 'google'
      ? ['https://www.googleapis.com/auth/gmail.modify']
      : [mailbox ? 'Mail.ReadWrite.Shared' : 'Mail.ReadWrite', 'offline_access', 'User.Read'];
  const oauth: OAuthDescriptor = {
    mode: 'standalone',
    provider,
    client_id: identity.client.id,
    ...(identity.client.secret ? { client_secret: identity.client.secret } : {}),
    scopes: [...usual, ...scopes],
    login_hint: email,
  };
  const account_id = `acc:${email}${mailbox ? `::${mailbox}` : ''}`;
  const shared = mailbox ? { mailbox_address: mailbox } : {};
  return { account_id, email: mailbox ?? email, display_name: null, imap: BLANK, smtp: BLANK, oauth, ...shared };
}

/** The user connects a mailbox, and allows what the scopes name beside the usual. */
export async function connectAmong(
  providers: Providers,
  engine: EngineProcess,
  provider: OAuthProvider,
  email: string,
  scopes: string[],
): Promise<AccountConfig> {
  const config = accountAmong(providers, provider, email, { scopes });
  const answer = await engine.ask({ command: 'begin_standalone_oauth', config });
  assert.deepEqual(answer.event === 'task_result' && answer.error, null);
  return config;
}
