/**
 * Gets the engine the tokens with which it opens mailboxes that are linked in the cloud. They go from the cloud to the
 * engine's standard input, and are kept nowhere.
 */
import type { AccountId } from '../../engine/accounts.ts';
import type { EngineEvent } from '../../engine/events.ts';
import { fieldsOf } from '../../../bridge/values.ts';
import { platformNumericId } from '../../shared/cloudIds.ts';
import type { PlatformApiClient } from '../auth/platformApiClient.ts';
import type { EngineCommandPort } from '../engine/ports.ts';
import { trimmedText } from '../channels/schemas.ts';

export type BrokeredToken = { ok: true; token: string } | { ok: false; reason: string };

const NOT_PLATFORM = { ok: false, reason: 'not_platform_account' } as const;

export async function fetchBrokeredToken(
  accountId: AccountId,
  api: Pick<PlatformApiClient, 'get'>,
): Promise<BrokeredToken> {
  const id = platformNumericId(accountId);
  if (id === null) return NOT_PLATFORM;
  const answer = await api.get(`/api/v1/providers/accounts/${id}/access-token`);
  if (!answer.ok) return { ok: false, reason: answer.reason };
  const token = trimmedText.parse(fieldsOf(answer.data)['access_token']);
  return token ? { ok: true, token } : { ok: false, reason: 'empty_token' };
}

/** Ends at the cloud what the user had allowed it at the provider. */
export async function revokeBrokeredAccess(
  accountId: AccountId,
  api: Pick<PlatformApiClient, 'delete'>,
): Promise<{ ok: true } | { ok: false; reason: string }> {
  const id = platformNumericId(accountId);
  if (id === null) return NOT_PLATFORM;
  const answer = await api.delete(`/api/v1/providers/${id}`);
  return answer.ok ? { ok: true } : { ok: false, reason: answer.reason };
}

export class BrokeredTokenBridge {
  readonly #port: Pick<EngineCommandPort, 'onEvent' | 'sendCommand'>;
  readonly #api: Pick<PlatformApiClient, 'get'>;
  #unsubscribe: (() => void) | undefined;

  constructor(port: Pick<EngineCommandPort, 'onEvent' | 'sendCommand'>, api: Pick<PlatformApiClient, 'get'>) {
    this.#port = port;
    this.#api = api;
  }

  get isRunning(): boolean {
    return this.#unsubscribe !== undefined;
  }

  start(): void {
    this.#unsubscribe ??= this.#port.onEvent((event) => void this.#hear(event));
  }

  stop(): void {
    this.#unsubscribe?.();
    this.#unsubscribe = undefined;
  }

  /** Each question is answered, since the engine waits. */
  async #hear(event: EngineEvent): Promise<void> {
    if (event.event !== 'token_request') return;
    const { account_id, request_id } = event;
    if (typeof account_id !== 'string' || typeof request_id !== 'number') return;
    const fetched = await fetchBrokeredToken(account_id, this.#api);
    const answer = fetched.ok ? { token: fetched.token, error: null } : { token: null, error: fetched.reason };
    this.#port.sendCommand({ command: 'provide_token', account_id, request_id, ...answer }).catch(() => {
      // The engine has gone. The next one asks again.
    });
  }
}
