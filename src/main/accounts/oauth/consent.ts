/** One round of signing in with a provider: the engine begins it, the user says yes in the browser, the engine judges. */
import type { ConnectStandaloneResult, StandaloneCapability } from '../../../../bridge/accounts.ts';
import type { AccountId, OAuthProvider } from '../../../engine/accounts.ts';
import type { EngineEvent, EventOf } from '../../../engine/events.ts';
import { IDENTITY_MARKERS } from '../../../engine/failures.ts';
import { failureText } from '../../../shared/failureText.ts';
import { type EngineCommandPort, unexpectedAnswer } from '../../engine/ports.ts';
import { EngineDied } from '../../engine/requests.ts';
import { isMailboxAddress } from '../../../shared/mailboxAddress.ts';
import { isSafeAuthorizeUrl } from './authorizeUrl.ts';
import type { StandaloneConfigOptions, StandaloneOAuthConfig } from './clientConfig.ts';
import { buildStandaloneAccountConfig, isSharedMailbox, type StandaloneIdentity } from './standaloneConfig.ts';

/** The engine gives the user 300 seconds and then ends the round itself. */
export const STANDALONE_CONSENT_WINDOW_MS = 330_000;

/** Null for a refusal that has nothing to do with who signed in. */
export function identityRefusalCopy(error: unknown): string | null {
  if (typeof error !== 'string') return null;
  const marker = Object.values(IDENTITY_MARKERS).find((each) => error.includes(each));
  return marker ? error.slice(error.indexOf(marker) + marker.length).trim() || null : null;
}

export interface ConsentPorts {
  engine: EngineCommandPort;
  /** False when no browser opened. */
  openExternal(url: string): Promise<boolean>;
  readConfig(provider: OAuthProvider, options: StandaloneConfigOptions): StandaloneOAuthConfig | null;
  /** The engine has connected the mailbox although nobody waits for it any more. */
  onLateSuccess(accountId: AccountId): void;
  /** Ends the waiting. The engine cannot be told, and the page in the browser stays. */
  signal?: AbortSignal;
  consentWindowMs?: number;
}

export type ConsentIdentity = StandaloneIdentity & {
  capabilities?: StandaloneCapability[] | undefined;
  takesOver?: AccountId | undefined;
};

export async function connectStandalone(
  provider: OAuthProvider,
  identity: ConsentIdentity,
  ports: ConsentPorts,
): Promise<ConnectStandaloneResult> {
  const { engine, openExternal, readConfig, onLateSuccess, signal } = ports;
  const { consentWindowMs = STANDALONE_CONSENT_WINDOW_MS } = ports;
  type Reason = Extract<ConnectStandaloneResult, { ok: false }>['reason'];
  const refusal = (reason: Reason, detail?: string | null): ConnectStandaloneResult => ({
    ok: false,
    provider,
    reason,
    ...(detail && { detail }),
  });

  if (!isMailboxAddress(identity.email.trim())) return refusal('invalid_request', 'This is no mail address.');
  const { capabilities, takesOver } = identity;
  const client = readConfig(provider, { sharedMailbox: isSharedMailbox(identity), capabilities });
  if (!client) return refusal('not_configured');
  if (signal?.aborted) return refusal('cancelled');
  const config = buildStandaloneAccountConfig(provider, client, identity);
  const requestId = engine.nextRequestId();

  return new Promise((resolve) => {
    let isAnswered = false;
    let isJudged = false;
    let hasPage = false;
    // Before anything is sent, so that no event of this round can pass unseen.
    const unsubscribe = engine.onEvent(hear);
    const cancel = () => answer(refusal('cancelled'));
    const timer = setTimeout(() => answer(refusal('consent_timeout')), consentWindowMs);
    signal?.addEventListener('abort', cancel);

    function answer(result: ConnectStandaloneResult): void {
      if (isAnswered) return;
      isAnswered = true;
      clearTimeout(timer);
      signal?.removeEventListener('abort', cancel);
      // The user may still say yes in the browser.
      if (!isJudged) setTimeout(unsubscribe, consentWindowMs).unref();
      resolve(result);
    }

    function judge({ ok, error }: EventOf<'task_result'>): void {
      if (isJudged) return;
      isJudged = true;
      unsubscribe();
      if (ok && isAnswered) onLateSuccess(config.account_id);
      answer(
        ok
          ? { ok, provider, accountId: config.account_id }
          : refusal('auth_failed', identityRefusalCopy(error) ?? error),
      );
    }

    async function showPage(url: string): Promise<void> {
      if (isAnswered || hasPage) return;
      if (!isSafeAuthorizeUrl(url)) return answer(refusal('bad_authorize_url'));
      hasPage = true;
      const isOpen = await openExternal(url).catch(() => false);
      if (!isOpen) answer(refusal('bad_authorize_url', 'No browser could be opened.'));
    }

    function hear(event: EngineEvent): void {
      if (event.event === 'oauth_authorize_url' && event.request_id === requestId) void showPage(event.url);
      if (event.event === 'task_result' && event.request_id === requestId) judge(event);
    }

    const begin = { command: 'begin_standalone_oauth', request_id: requestId, config } as const;
    engine.sendCommand(takesOver === undefined ? begin : { ...begin, takes_over: takesOver }).then(
      (reply) => {
        if (reply.event === 'task_result') judge(reply);
        else answer(refusal('engine_unavailable', unexpectedAnswer(reply)));
      },
      (error: unknown) => {
        // Once the page is open only the engine's death ends the round: its answer may come later than anybody waits.
        if (!hasPage || hasEngineDied(error)) {
          answer(refusal('engine_unavailable', failureText(error, 'The mail engine did not answer')));
        }
      },
    );
  });
}

const hasEngineDied = (error: unknown) =>
  error instanceof EngineDied || (error instanceof Error && error.cause instanceof EngineDied);
