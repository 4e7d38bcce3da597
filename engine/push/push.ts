/**
 * Hears from the Tavren cloud that something has changed in a mailbox, and has it looked at. That comes beside the connection
 * that watches the Inbox and the regular looks, which find everything too where the cloud is silent.
 */
import type { AccountId } from '../../src/engine/accounts.ts';
import type { EventOf } from '../../src/engine/events.ts';
import { pushUnavailable, RELAY_AUTH_FAILED_PREFIX } from '../../src/engine/failures.ts';
import { taskResult } from '../taskResult.ts';
import { createSignal } from '../server/signal.ts';
import type { CommandFamily, Engine } from '../types.ts';
import { createLooks } from './looks.ts';
import { listenToRelay, type RelayCredential, type StreamEnd } from './relayStream.ts';

const SECOND = 1000;
const MINUTE = 60 * SECOND;

/** The relay says something every half minute. */
const SILENT_MS = 90 * SECOND;
const FIRST_PAUSE_MS = 2 * SECOND;
const LONGEST_PAUSE_MS = 15 * MINUTE;
/** A connection that breaks sooner did not go well. */
const STEADY_MS = MINUTE;

type PushState = Pick<EventOf<'push_status'>, 'state' | 'message'>;

const ACTIVE: PushState = { state: 'active', message: 'push active' };
const RENEWING: PushState = { state: 'renewing', message: 'push renewing' };
const unavailable = (reason: string): PushState => ({ state: 'unavailable', message: pushUnavailable(reason) });

/** What the provider has told the relay of its subscription. It is over with the next change that is heard of. */
const LIFECYCLE: Record<string, PushState> = {
  reauthorization_required: RENEWING,
  subscription_removed: unavailable('the provider no longer tells Tavren of this mailbox'),
};

/** The main process writes it into its log, so it names no address. */
const UNKNOWN = 'unknown account';

interface Listener {
  relayAccountId: string;
  ownState?: PushState | undefined;
}

const isRefused = ({ status }: StreamEnd) => status === 401 || status === 403;

function stateAfter(end: StreamEnd, failures: number): PushState {
  if (isRefused(end)) return unavailable(`${RELAY_AUTH_FAILED_PREFIX} (HTTP ${end.status})`);
  // Lines break, and mostly the next one stands at once.
  return failures === 1 ? RENEWING : unavailable('Tavren push service unreachable');
}

export function createPushFamily(engine: Engine, silentMs = SILENT_MS): CommandFamily {
  const { accounts, emit, steadyNow } = engine;
  const listeners = new Map<AccountId, Listener>();
  const told = new Map<AccountId, string>();
  const looks = createLooks(engine);
  const pause = createSignal(engine);
  let credential: RelayCredential | undefined;
  let connection = new AbortController();
  let isListening = false;
  let lineState = RENEWING;
  let failures = 0;
  let refusals = 0;

  function tell(accountId: AccountId, { state, message }: PushState): void {
    if (told.get(accountId) === message) return;
    told.set(accountId, message);
    emit({ event: 'push_status', account_id: accountId, state, message });
  }
  function showLine(state: PushState): void {
    lineState = state;
    for (const [accountId, { ownState }] of listeners) tell(accountId, ownState ?? state);
  }

  function onChange(relayAccountId: string): void {
    for (const [accountId, listener] of listeners) {
      if (listener.relayAccountId !== relayAccountId) continue;
      listener.ownState = undefined;
      tell(accountId, lineState);
      looks.want(accountId);
    }
  }

  async function listen(): Promise<void> {
    if (isListening) return;
    isListening = true;
    for (let current = credential; current && listeners.size > 0; current = credential) {
      connection = new AbortController();
      const { signal } = connection;
      let openedAtMs = Infinity;
      const onOpen = () => {
        openedAtMs = steadyNow();
        refusals = 0;
        showLine(ACTIVE);
      };
      const end = await listenToRelay(current, { onOpen, onChange }, silentMs, signal);
      // Another credential or network, or nobody who listens
      if (signal.aborted) continue;
      failures = steadyNow() - openedAtMs > STEADY_MS ? 1 : failures + 1;
      if (isRefused(end)) refusals += 1;
      showLine(stateAfter(end, failures));
      const pauseMs = Math.max(FIRST_PAUSE_MS * 2 ** (failures - 1), end.retryAfterMs ?? 0);
      // When the relay comes back, not everybody is to be at its door in the same moment.
      await pause.wait(Math.min(pauseMs, LONGEST_PAUSE_MS) * (0.5 + Math.random() / 2));
    }
    isListening = false;
  }

  function forget(accountId: AccountId): void {
    told.delete(accountId);
    if (!listeners.delete(accountId) || listeners.size > 0) return;
    credential = undefined;
    connection.abort();
    pause.wake();
  }

  const stopFollowing = accounts.onMoved(forget);

  return {
    handlers: {
      set_push_relay_credential({ request_id, relay_origin: origin, relay_bearer: bearer }) {
        const url = URL.parse(origin);
        if (url?.protocol !== 'https:' || url.origin !== origin) {
          return taskResult(request_id, 'refused: the push relay needs an https origin');
        }
        // A header that cannot be sent would be repeated in an error.
        if (!/^[\x21-\x7e]+$/.test(bearer)) return taskResult(request_id, 'refused: this opens no push relay');
        if (credential?.origin === origin && credential.bearer === bearer) return taskResult(request_id);
        credential = { origin, bearer };
        connection.abort();
        if (lineState.state === 'unavailable') showLine(RENEWING);
        // A relay that refuses each of them is not asked more often than any other that fails.
        if (refusals < 2) pause.wake();
        return taskResult(request_id);
      },

      start_cloud_push({ request_id, config: { account_id: accountId }, relay_account_id: relayAccountId }) {
        if (!accounts.get(accountId)) return taskResult(request_id, UNKNOWN);
        if (!credential) return taskResult(request_id, 'refused: nothing opens the push relay');
        listeners.set(accountId, { relayAccountId });
        tell(accountId, lineState);
        void listen();
        return taskResult(request_id);
      },

      stop_cloud_push({ request_id, account_id: accountId, reason }) {
        if (!accounts.get(accountId)) return taskResult(request_id, UNKNOWN);
        forget(accountId);
        tell(accountId, unavailable(reason));
        return taskResult(request_id);
      },

      cloud_push_lifecycle({ request_id, account_id: accountId, event }) {
        const listener = listeners.get(accountId);
        if (!listener) return taskResult(request_id, 'refused: nobody listens for this account');
        listener.ownState = LIFECYCLE[event];
        tell(accountId, listener.ownState ?? lineState);
        return taskResult(request_id);
      },
    },
    networkChanged() {
      connection.abort();
      if (refusals === 0) pause.wake();
    },
    stop() {
      stopFollowing();
      looks.stop();
      listeners.clear();
      connection.abort();
      pause.wake();
    },
  };
}
