/** The accounts that the engine runs, and the commands that add, test, wake and remove them. */
import { setTimeout as sleep } from 'node:timers/promises';
import { isDeepStrictEqual } from 'node:util';
import type { AccountConfig, AccountSummary, SendAsIdentityWire, ServerConfig } from '../../src/engine/accounts.ts';
import type { EventOf, ProbeLeg } from '../../src/engine/events.ts';
import { withOtherSecurity } from '../../src/engine/failures.ts';
import { parseAccountTrust } from '../../src/shared/accountTrust.ts';
import { withProviderServers } from '../oauth/providers.ts';
import { createSignIns } from '../oauth/signIns.ts';
import { probeKind, toServerFailure } from '../server/failures.ts';
import { probeImap, within } from '../server/imapClient.ts';
import { createSession, type Pace, type RunningSession } from '../server/session.ts';
import { probeSmtp } from '../server/smtp.ts';
import { taskResult } from '../taskResult.ts';
import type { Accounts, AccountSession, CommandFamily, Engine, MailTokens } from '../types.ts';
import { createAccountChanges } from './accountChanges.ts';

/** Every request is answered within 30 seconds. What takes longer goes on. */
const ANSWER_MS = 25_000;
/** What else a removal may have waited for. */
const NOTED_ANSWER_MS = 20_000;

/**
 * Commands that add, remove or rename accounts go through `inTurn`, which first ends what is noted
 * in the store for the same ids. Only within such a turn are sessions started and stopped, so the
 * map and the store agree for the next turn. The remaining commands work on the sessions that run
 * at that moment and wait for no turn.
 */
export function createAccountFamily(engine: Engine): { accounts: Accounts; family: CommandFamily } {
  const { store, emit } = engine;
  // By account id. An account that waits for mail or is being changed is not in here.
  const sessions = new Map<string, RunningSession>();
  /** Those that are to get the mail of another account, which goes on reading their mailbox until then. */
  const waiting = new Map<string, AccountConfig>();
  const startListeners = new Set<(session: AccountSession) => void>();
  const moveListeners = new Set<(from: string, to: string | undefined) => Promise<void> | void>();
  const serverListeners = new Set<(accountId: string) => void>();
  const signIns = createSignIns(engine, async (config, tokens) => {
    await probeImap(config, tokens).catch((error: unknown) => {
      throw toServerFailure(error, config.imap.host);
    });
  });
  // One object for all sessions, changed in place, so that a session started later begins with the
  // present values.
  const pace: Pace = { isActive: true, intervalMs: 0 };
  // Kept apart from the sessions, so it outlasts the restart of one.
  const sendAs = new Map<string, SendAsIdentityWire[]>();

  // `kind` and the identities are left out where there is nothing to say, not sent as empty
  // values.
  const summaryOf = ({ account_id, email, display_name, mailbox_address }: AccountConfig): AccountSummary => {
    const identities = sendAs.get(account_id);
    return {
      account_id,
      email,
      display_name,
      ...(mailbox_address ? { kind: 'shared' as const } : {}),
      ...(identities ? { send_as_identities: identities } : {}),
    };
  };

  // One listener after another, each awaited. The change is marked as ended only after the last of
  // them, so if one fails it stays noted and is carried out again.
  const changes = createAccountChanges(engine, async (from, to) => {
    for (const listener of moveListeners) await listener(from, to);
  });

  // The end of the latest turn of each account. These promises do not reject.
  const turns = new Map<string, Promise<unknown>>();
  /**
   * Changes to an account come one after another: two at once would leave a session that nobody can stop. What an
   * earlier one has begun ends first.
   */
  function inTurn<Answer>(accountIds: string[], change: () => Promise<Answer>): Promise<Answer> {
    // A turn with two ids waits for the latest of both, and later turns of either wait for it. The
    // map is read and set without a pause in between, so turns follow the order of the calls.
    const turn = Promise.all(accountIds.map((id) => turns.get(id) ?? Promise.resolve()))
      .then(() => changes.finish(accountIds))
      .then(change);
    // The caller hears of a failure, but the next turn starts all the same.
    const ended = turn.catch(() => {});
    for (const id of accountIds) turns.set(id, ended);
    return turn;
  }

  /** Whatever is noted ends for certain, so after a while it is answered before its end. */
  function answerNoted(
    requestId: number,
    work: (onNoted: () => void) => Promise<void>,
  ): Promise<EventOf<'task_result'>> {
    // Whatever comes first settles it: the end of the work, or 20 seconds after `onNoted`. Work
    // noted after 3 seconds that takes 40 is answered at 23, and a failure after that changes
    // nothing. Work that notes nothing is answered only at its end.
    return new Promise((resolve, reject) => {
      const answer = () => resolve(taskResult(requestId));
      work(() => setTimeout(answer, NOTED_ANSWER_MS).unref()).then(answer, reject);
    });
  }

  async function stop(accountId: string): Promise<void> {
    const session = sessions.get(accountId);
    // Taken out before the wait, so that no command finds a session that is about to end.
    sessions.delete(accountId);
    await session?.stop();
  }

  // An earlier session of this account must have been stopped before: its place in the map is
  // overwritten, and nobody could reach it any more.
  function start(config: AccountConfig, tokens = signIns.tokensFor(config)) {
    const onServerChanged = () => {
      for (const listener of serverListeners) listener(config.account_id);
    };
    const session = createSession(engine, config, pace, onServerChanged, tokens);
    sessions.set(config.account_id, session);
    for (const listener of startListeners) listener(session);
  }

  const announce = (config: AccountConfig, state: 'added' | 'updated') =>
    emit({ event: 'account_state', account_id: config.account_id, state: { state, summary: summaryOf(config) } });

  /** Answers why the account does not run. `takesOver` is null after a sign-in for its own sake. */
  const add = (config: AccountConfig, tokens?: MailTokens, takesOver?: string | null) => {
    const accountId = config.account_id;
    // The account that gives its mail is held too, so it cannot be removed or renamed while this
    // is decided.
    return inTurn(takesOver ? [accountId, takesOver] : [accountId], async () => {
      if (store.accountMail.isGone(accountId)) return 'refused: another account has this mailbox now';
      // Asked before `stop`, which takes the session out of the map.
      const isKnown = sessions.has(accountId);
      const isHere = (id: string) => sessions.has(id) || store.accountMail.hasMail(id);
      // Three cases: null drops an expectation from before, an id may set one, and undefined, as
      // from `add_account`, leaves it as it is.
      if (takesOver === null) store.accountMail.expectNothing(accountId);
      else if (takesOver !== undefined && isHere(takesOver) && !isHere(accountId)) {
        // Only where the other account has something to give and this one has neither a session
        // nor mail of its own.
        store.accountMail.expect(takesOver, accountId);
      }
      // No session yet, but no refusal either: `startWaiting` starts and announces it later.
      if (store.accountMail.isExpecting(accountId)) {
        waiting.set(accountId, config);
        return undefined;
      }
      waiting.delete(accountId);
      await stop(accountId);
      start(config, tokens);
      announce(config, isKnown ? 'updated' : 'added');
      return undefined;
    });
  };

  /** They have their mail, or nobody is left who could give it. */
  function startWaiting(): void {
    // Runs after a removal or a change of id, since both can end an expectation. Deleting from a
    // map during its own loop is allowed.
    for (const [accountId, config] of waiting) {
      if (store.accountMail.isExpecting(accountId)) continue;
      waiting.delete(accountId);
      start(config);
      announce(config, 'added');
    }
  }

  const family: CommandFamily = {
    handlers: {
      ...signIns.handlers,

      async add_account({ request_id, config: given }) {
        const config = withProviderServers(given);
        const fault = configFault(config);
        if (fault) return taskResult(request_id, fault);
        // Its earlier mail may still be going away. It is added after that, and must not pass for refused.
        const refusal = await Promise.race([add(config), sleep(NOTED_ANSWER_MS, undefined, { ref: false })]);
        // Undefined, whether from `add` or from the sleep that ran out, is answered as success.
        return taskResult(request_id, refusal);
      },

      // The configuration is checked before the user is sent to sign in. The new tokens go
      // straight to the session.
      async begin_standalone_oauth({ request_id, config: given, takes_over: takesOver = null }) {
        const config = withProviderServers(given);
        const fault = configFault(config);
        if (fault) return taskResult(request_id, fault);
        const tokens = await signIns.begin(config, (url) => emit({ event: 'oauth_authorize_url', request_id, url }));
        const refusal = await add(config, tokens, takesOver);
        return taskResult(request_id, refusal);
      },

      async test_account({ request_id, config: given }) {
        const config = withProviderServers(given);
        const tokens = signIns.tokensFor(config);
        const fault = configFault(config);
        if (fault) return { event: 'account_probe_result', request_id, ok: false, legs: [], error: fault };
        // Both at once, and neither can spoil the other, because `probe` turns a failure into a
        // result.
        const legs = await Promise.all([
          probe('incoming', config.imap, probeImap(config, tokens)),
          probe('outgoing', config.smtp, probeSmtp(config, tokens)),
        ]);
        // The first failed leg in this order, so incoming comes before outgoing when both fail.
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
        // At once: by its turn, the user may have signed in there anew.
        signIns.forget(account_id);
        sendAs.delete(account_id);
        return answerNoted(request_id, (onNoted) =>
          inTurn([account_id], async () => {
            // First the session, so that it adds no mail to what is being removed.
            await stop(account_id);
            waiting.delete(account_id);
            // For an account that is gone already nothing is noted, and only its state is told.
            if (!store.accountMail.isGone(account_id)) {
              store.accountMail.note(account_id, null);
              onNoted();
              // `inTurn` has ended older changes. This ends the one noted just now.
              await changes.finish([account_id]);
              startWaiting();
              // Awaited, unlike after a change of id, so that `removed` is told after the tidying.
              await changes.tidy();
            }
            // Who hears this may end the program at once.
            emit({ event: 'account_state', account_id, state: { state: 'removed' } });
          }),
        );
      },

      rekey_account: ({ request_id, from_account_id: from, to_account_id: to }) =>
        answerNoted(request_id, (onNoted) =>
          inTurn([from, to], async () => {
            if (from === to) return;
            // Read before both are stopped, because `stop` empties their places in the map.
            const [source, target] = [from, to].map((id) => sessions.get(id)?.config);
            await Promise.all([stop(from), stop(to)]);
            try {
              store.accountMail.note(from, to);
            } catch (error) {
              // Nothing was noted, so both go on as before, each under its own id.
              for (const config of [source, target]) if (config) start(config);
              throw error;
            }
            onNoted();
            await changes.finish([from, to]);
            signIns.forget(from);
            void changes.tidy();
            // The old id is not started again. The new one runs if it ran before, or if it was
            // waiting for this mail.
            if (target) start(target);
            startWaiting();
          }),
        ),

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
        // A failure within 25 seconds arrives here as text. Running out of time gives null, which
        // counts as success.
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
        pace.isActive = active;
        for (const session of sessions.values()) session.setActive(active);
        return taskResult(request_id);
      },

      set_sync_interval({ request_id, seconds }) {
        // Also keeps out NaN and infinity. Zero is allowed.
        if (!Number.isFinite(seconds) || seconds < 0) return taskResult(request_id, 'not an interval');
        const intervalMs = seconds * 1000;
        // The sessions are not told again of an interval they already have.
        if (intervalMs === pace.intervalMs) return taskResult(request_id);
        pace.intervalMs = intervalMs;
        for (const session of sessions.values()) session.setInterval(intervalMs);
        return taskResult(request_id);
      },
    },
    networkChanged() {
      for (const session of sessions.values()) session.networkChanged();
    },
    async stop() {
      signIns.stop();
      // Aborts the changes first: a turn that waits for room on the disk would otherwise hold up
      // the next line.
      await changes.stop();
      // Before the sessions, because a turn that is still under way may start one.
      await Promise.all(turns.values());
      await Promise.all([...sessions.keys()].map(stop));
    },
    settled: signIns.settled,
  };

  // Begun by an engine of before. The other parts of this one are there when it goes on.
  const begun = store.accountMail.noted();
  for (const { accountId, newId } of begun) {
    const accountIds = newId === null ? [accountId] : [accountId, newId];
    // The work is empty because the turn itself ends what was noted. Commands for these accounts
    // queue up behind it.
    inTurn(accountIds, async () => {}).then(changes.tidy, changes.report);
  }

  return {
    accounts: {
      get: (accountId) => sessions.get(accountId),
      all: () => [...sessions.values()],
      // Hears at once of the sessions that run already, so it does not matter how late a listener
      // is added.
      onStarted(listener) {
        startListeners.add(listener);
        for (const session of sessions.values()) listener(session);
        return () => startListeners.delete(listener);
      },
      onMoved(listener) {
        moveListeners.add(listener);
        return () => moveListeners.delete(listener);
      },
      onServerChanged(listener) {
        serverListeners.add(listener);
        return () => serverListeners.delete(listener);
      },
      showSendAs(account_id, identities) {
        const config = sessions.get(account_id)?.config;
        // Compared by content, so the same identities in a new array cause no event.
        if (!config || isDeepStrictEqual(sendAs.get(account_id), identities)) return;
        sendAs.set(account_id, identities);
        emit({ event: 'account_state', account_id, state: { state: 'updated', summary: summaryOf(config) } });
      },
    },
    family,
  };
}

/** Why an account cannot be run at all, whatever its servers say. */
function configFault({ account_id, oauth, imap, smtp, trust }: AccountConfig): string | undefined {
  if (!account_id) return 'the account has no id';
  if (oauth?.mode === 'standalone' && !oauth.client_id) return 'the account has no client to sign in with';
  for (const server of [imap, smtp] as (ServerConfig | undefined)[]) {
    // A missing port counts as 0 and is refused like 65536 or 993.5.
    const { host, port = 0, security } = server ?? {};
    if (!host || !Number.isInteger(port) || port < 1 || port > 65_535) return 'a server needs a host and a port';
    if (security !== 'tls' && security !== 'starttls') {
      return 'provider rejected the request: plaintext connections are disabled; use TLS or STARTTLS';
    }
  }
  // Only after the loop, which has made sure that both servers are there and have a host.
  const parsed = parseAccountTrust(trust, { imap: imap.host, smtp: smtp.host });
  return parsed.ok ? undefined : parsed.reason;
}

/**
 * Does not reject: whatever goes wrong becomes a failed leg with its kind and a text for the user.
 */
async function probe(leg: ProbeLeg['leg'], { host, security }: ServerConfig, work: Promise<void>): Promise<ProbeLeg> {
  try {
    await within(ANSWER_MS, work, host);
    return { leg, status: 'ok' };
  } catch (error) {
    const failure = toServerFailure(error, host);
    const kind = probeKind(failure);
    // Takes off a leading word with its colon: "timeout: no answer" becomes "no answer".
    const detail = failure.message.replace(/^\w+: /, '');
    // A server that waits for TLS is silent towards somebody who waits for its greeting.
    const isOtherLikely = kind === 'tls' || (kind === 'timeout' && security === 'starttls');
    // A timeout hints at the other security only under STARTTLS, a TLS failure under both.
    return { leg, status: 'failed', kind, detail: isOtherLikely ? withOtherSecurity(detail, security) : detail };
  }
}
