/** The accounts that the engine runs, and the commands that add, test, wake and remove them. */
import type { AccountConfig, AccountSummary } from '../../src/engine/accounts.ts';
import type { EventOf, ProbeLeg } from '../../src/engine/events.ts';
import { parseAccountTrust } from '../../src/shared/accountTrust.ts';
import { probeKind, toServerFailure } from '../server/failures.ts';
import { probeImap, within } from '../server/imapClient.ts';
import { createSession, type RunningSession } from '../server/session.ts';
import { probeSmtp } from '../server/smtp.ts';
import type { Accounts, AccountSession, CommandFamily, Engine } from '../types.ts';
import { taskResult } from './taskResult.ts';

/** Every request is answered within 30 seconds. What takes longer goes on. */
const ANSWER_MS = 25_000;

export function createAccountFamily(engine: Engine): { accounts: Accounts; family: CommandFamily } {
  const { store, emit, publish } = engine;
  const sessions = new Map<string, RunningSession>();
  const startListeners = new Set<(session: AccountSession) => void>();
  const moveListeners = new Set<(from: string, to: string | undefined) => void>();
  let isActive = true;

  let latestChange: Promise<unknown> = Promise.resolve();
  /** Accounts change one after another: two changes to one at once would leave a session that nobody can stop. */
  function inTurn<Answer>(change: () => Promise<Answer>): Promise<Answer> {
    const turn = latestChange.then(change);
    latestChange = turn.catch(() => {});
    return turn;
  }

  async function stop(accountId: string): Promise<void> {
    const session = sessions.get(accountId);
    sessions.delete(accountId);
    await session?.stop();
  }

  function start(config: AccountConfig) {
    const session = createSession(engine, config, isActive);
    sessions.set(config.account_id, session);
    for (const listener of startListeners) listener(session);
  }

  const family: CommandFamily = {
    handlers: {
      async add_account({ request_id, config }) {
        const fault = configFault(config);
        if (fault) return taskResult(request_id, fault);
        return inTurn(async () => {
          const isKnown = sessions.has(config.account_id);
          await stop(config.account_id);
          start(config);
          emit({
            event: 'account_state',
            account_id: config.account_id,
            state: { state: isKnown ? 'updated' : 'added', summary: summaryOf(config) },
          });
          return taskResult(request_id);
        });
      },

      async test_account({ request_id, config }) {
        const fault = configFault(config);
        if (fault) return { event: 'account_probe_result', request_id, ok: false, legs: [], error: fault };
        const legs = await Promise.all([
          probe('incoming', config.imap.host, probeImap(config)),
          probe('outgoing', config.smtp.host, probeSmtp(config)),
        ]);
        const error = legs.find(({ status }) => status === 'failed')?.detail;
        return {
          event: 'account_probe_result',
          request_id,
          ok: error === undefined,
          legs,
          ...(error === undefined ? {} : { error }),
        };
      },

      remove_account({ request_id, account_id }) {
        const removal = inTurn(async () => {
          await stop(account_id);
          publish(await store.removeAccount(account_id));
          for (const listener of moveListeners) listener(account_id, undefined);
          emit({ event: 'account_state', account_id, state: { state: 'removed' } });
          return taskResult(request_id);
        });
        const late = new Promise<EventOf<'task_result'>>((resolve) => {
          const answer = taskResult(request_id, 'There is so much mail that deleting it takes a while.');
          setTimeout(resolve, ANSWER_MS, answer).unref();
        });
        return Promise.race([removal, late]);
      },

      rekey_account: ({ request_id, from_account_id, to_account_id }) =>
        inTurn(async () => {
          if (from_account_id === to_account_id) return taskResult(request_id);
          const [source, target] = [from_account_id, to_account_id].map((id) => sessions.get(id)?.config);
          await Promise.all([stop(from_account_id), stop(to_account_id)]);
          try {
            store.rekeyAccount(from_account_id, to_account_id);
            for (const listener of moveListeners) listener(from_account_id, to_account_id);
          } catch (error) {
            if (source) start(source);
            throw error;
          } finally {
            if (target) start(target);
          }
          return taskResult(request_id);
        }),

      list_accounts: ({ request_id }) => ({
        event: 'accounts',
        request_id,
        accounts: [...sessions.values()].map(({ config }) => summaryOf(config)),
      }),

      async wake_account({ request_id, account_id }) {
        const session = sessions.get(account_id);
        if (!session) return taskResult(request_id, `wake_account: unknown account ${account_id}`);
        // A first synchronisation takes longer than any answer may: it is under way, and `sync_status` tells the rest.
        const look = session.synchronise().then(
          () => null,
          (error: unknown) => toServerFailure(error, session.config.imap.host).message,
        );
        const error = await within(ANSWER_MS, look, session.config.imap.host).catch(() => null);
        return taskResult(request_id, error);
      },

      reconnect({ request_id, account_id }) {
        const session = sessions.get(account_id);
        if (!session) return taskResult(request_id, `reconnect: unknown account ${account_id}`);
        session.reconnect();
        return taskResult(request_id);
      },

      set_app_activity({ request_id, active }) {
        isActive = active;
        for (const session of sessions.values()) session.setActive(active);
        return taskResult(request_id);
      },

      network_changed() {
        for (const session of sessions.values()) session.networkChanged();
        return undefined;
      },
    },
    stop: () =>
      inTurn(async () => {
        await Promise.all([...sessions.keys()].map(stop));
      }),
  };
  return {
    accounts: {
      get: (accountId) => sessions.get(accountId),
      all: () => [...sessions.values()],
      onStarted(listener) {
        startListeners.add(listener);
        for (const session of sessions.values()) listener(session);
        return () => startListeners.delete(listener);
      },
      onMoved(listener) {
        moveListeners.add(listener);
        return () => moveListeners.delete(listener);
      },
    },
    family,
  };
}

/** Why an account cannot be run at all, whatever its servers say. */
function configFault({ account_id, oauth, imap, smtp, trust }: AccountConfig): string | undefined {
  if (!account_id) return 'the account has no id';
  if (oauth) return `unsupported: accounts that sign in with OAuth (${oauth.mode})`;
  for (const { host, port, security } of [imap, smtp]) {
    if (!host || !Number.isInteger(port) || port < 1 || port > 65_535) return 'a server needs a host and a port';
    if (security !== 'tls' && security !== 'starttls') {
      return 'provider rejected the request: plaintext connections are disabled; use TLS or STARTTLS';
    }
  }
  const parsed = parseAccountTrust(trust, { imap: imap.host, smtp: smtp.host });
  return parsed.ok ? undefined : parsed.reason;
}

function summaryOf({ account_id, email, display_name, mailbox_address }: AccountConfig): AccountSummary {
  return { account_id, email, display_name, ...(mailbox_address ? { kind: 'shared' as const } : {}) };
}

async function probe(leg: ProbeLeg['leg'], host: string, work: Promise<void>): Promise<ProbeLeg> {
  try {
    await within(ANSWER_MS, work, host);
    return { leg, status: 'ok' };
  } catch (error) {
    const failure = toServerFailure(error, host);
    return { leg, status: 'failed', kind: probeKind(failure), detail: failure.message.replace(/^\w+: /, '') };
  }
}
