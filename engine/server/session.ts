/**
 * One account that is kept in step with its server. One connection watches the Inbox and is told of new mail; a second
 * fetches the rest when there is much to fetch; a third carries out what the user changes, so that neither waits.
 */
import { setImmediate as nextTurn } from 'node:timers/promises';
import type { ImapFlow } from 'imapflow';
import type { AccountConfig } from '../../src/engine/accounts.ts';
import type { SyncState } from '../../src/engine/events.ts';
import { isEnding } from '../oauth/accessToken.ts';
import { ServerFailure, type AccountSession, type Engine, type MailTokens, type ServerFailureKind } from '../types.ts';
import { createAccountReader } from './accountReader.ts';
import { INBOX } from './mailboxReader.ts';
import { factsOf, isServerError, networkFailure, toServerFailure } from './failures.ts';
import { connectImap, inMailbox, isAlive, tokenOf, within } from './imapClient.ts';
import { createLine } from './line.ts';
import { createSignal } from './signal.ts';

const SECOND = 1000;
const MINUTE = 60 * SECOND;

/** Waits between attempts: the first, doubled each time up to the longest. */
const RETRY_MS: Record<ServerFailureKind, [first: number, longest: number]> = {
  offline: [2 * SECOND, 5 * MINUTE],
  // Providers lock accounts after a few wrong passwords.
  auth_required: [2 * MINUTE, 60 * MINUTE],
  tls: [30 * SECOND, 10 * MINUTE],
  throttled: [30 * SECOND, 15 * MINUTE],
  busy: [10 * SECOND, 5 * MINUTE],
  full: [MINUTE, 10 * MINUTE],
  not_found: [10 * SECOND, 10 * MINUTE],
  refused: [10 * SECOND, 10 * MINUTE],
};

/** Between two looks at all folders while somebody reads mail, and while nobody does. */
const LOOK_MS = { active: MINUTE, inactive: 5 * MINUTE };
/** A server that needs long for a look is asked less often. */
const LOOK_SHARE = 20;
/** How long after each look marks are mended, as long as there are folders whose turn it is. */
const MEND_MS = 5 * SECOND;

/** What decides how often the server is asked. */
export interface Pace {
  /** Somebody reads mail. */
  isActive: boolean;
  /** The user's own choice; zero leaves it to us. */
  intervalMs: number;
}

function pauseAfterLook({ isActive, intervalMs }: Pace, tookMs: number): number {
  // The choice holds, though no server works for us more than half of the time.
  if (intervalMs > 0) return Math.max(intervalMs, tookMs);
  return Math.max(isActive ? LOOK_MS.active : LOOK_MS.inactive, tookMs * LOOK_SHARE);
}

/** How often another connection is tried while the present one still stands. */
const CHANGEOVER_TRIES = 5;

const CLOSE_UNUSED_MS = 2 * MINUTE;
/** Waiting changes go first, but a change that hangs does not keep new mail away. */
const WAITING_WORK_MS = 10 * SECOND;

export interface RunningSession extends AccountSession {
  /** Tries again now; a standing connection is first tested. */
  networkChanged(): void;
  /** Drops every connection and signs in anew. */
  reconnect(): void;
  setActive(isActive: boolean): void;
  setInterval(intervalMs: number): void;
}

/**
 * `onServerChanged` runs after a first sign-in with another login or to another server, before anything is done there. It runs, too,
 * once a server turns out to have been brought back from a copy.
 */
export function createSession(
  engine: Engine,
  config: AccountConfig,
  firstPace: Readonly<Pace>,
  onServerChanged: () => void,
  tokens?: MailTokens,
): RunningSession {
  const { after, emit, now, steadyNow, store } = engine;
  const accountId = config.account_id;
  const { host } = config.imap;
  const connectLine = () => connectImap(config, { tokens });
  const bulk = createLine(engine, () => whileOnline(connectLine()), CLOSE_UNUSED_MS);
  const changes = createLine(engine, connectLine, CLOSE_UNUSED_MS);
  const long = createLine(engine, connectLine, CLOSE_UNUSED_MS);
  const onlineListeners = new Set<() => Promise<void>>();
  const lookListeners = new Set<() => void>();
  const retry = createSignal(engine);
  const look = createSignal(engine);
  const inbox = createSignal(engine);
  const changeover = createSignal(engine);

  const stopping = new AbortController();
  /** Fires when the watching connection is lost and no other has taken its place. */
  let lost = new AbortController();
  const pace = { ...firstPace };
  /** Settles when it is known whether the latest try to connect went well. */
  let attempt: Promise<void> = Promise.resolve();
  let forgetting: Promise<void> | undefined;
  let watcher: ImapFlow | undefined;
  let failure: ServerFailure | undefined;
  let failures = 0;
  let isLeaving = false;
  let looks: { resolve(isWhole: boolean): void; reject(error: unknown): void }[] = [];

  const report = (state: SyncState) => {
    if (!stopping.signal.aborted) emit({ event: 'sync_status', account_id: accountId, state });
  };

  const lookAt = (path: string) => withImap((client) => reader.look(client, path), path);
  const lookSoon = (path: string) => void lookAt(path).catch(() => {});
  const reader = createAccountReader(engine, config, { bulk, report, lookSoon, onWentBack: onServerChanged });

  async function run(): Promise<void> {
    while (!stopping.signal.aborted) {
      // A sign-in that ended before another had taken over is no news.
      if (!isSignInOver()) report({ state: 'connecting' });
      let waitMs = 0;
      try {
        const connecting = connect();
        attempt = connecting.then(
          () => {},
          () => {},
        );
        // Whatever fails from now on is news.
        watcher = undefined;
        const client = await connecting;
        if (stopping.signal.aborted) return client.close();
        failure = undefined;
        await stayOnline(client);
      } catch (error) {
        waitMs = fail(error);
      }
      if (!isSignInOver()) watcher = undefined;
      if (!stopping.signal.aborted) await retry.wait(waitMs);
    }
  }

  async function connect(): Promise<ImapFlow> {
    // An earlier version did not note it: its mail came by the login that the account had when this one first began.
    if (store.servedBy(accountId) === undefined) store.saveServedBy(accountId, loginOf(config));
    const client = await connectImap(config, { tokens, watches: true });
    try {
      forgetting = stopping.signal.aborted ? undefined : forgetFormerServer();
      await forgetting;
      return client;
    } catch (error) {
      client.close();
      throw error;
    }
  }

  /** Under the same numbers, another server or login has other messages. */
  async function forgetFormerServer(): Promise<void> {
    const login = loginOf(config);
    if (store.servedBy(accountId) === login) return;
    report({ state: 'connecting', starts_over: true });
    for (const delta of store.forgetServer(accountId)) {
      engine.publish(delta);
      await nextTurn();
      if (stopping.signal.aborted) return;
    }
    // A crash before the next line has all of it done once more.
    onServerChanged();
    store.saveServedBy(accountId, login);
  }

  /** The connection that watched has gone because its token had ended. */
  const isSignInOver = () => {
    const token = watcher && tokenOf(watcher);
    return token !== undefined && isEnding(token, steadyNow());
  };

  /** Says what is wrong, and answers how long to wait. */
  function fail(error: unknown): number {
    if (stopping.signal.aborted || isLeaving || isSignInOver()) {
      isLeaving = false;
      return 0;
    }
    if (isServerError(error)) {
      failure = toServerFailure(error, host);
      engine.failures.note('mailbox', factsOf(failure), accountId);
      reader.noteFailure(failure);
    } else {
      const { name, message } = error instanceof Error ? error : new Error('unknown');
      engine.log(`synchronisation failed: ${name}`);
      failure = new ServerFailure('refused', `mail could not be stored: ${message}`);
    }
    report({ state: 'error', message: failure.message });
    settleLooks(failure);
    const [first, longest] = RETRY_MS[failure.kind];
    const waitMs = Math.min(longest, first * 2 ** Math.min(failures, 16));
    failures++;
    return waitMs * (0.75 + Math.random() / 2);
  }

  /** Ends, always with an error, when the watching connection does and no other has taken its place. */
  async function stayOnline(first: ImapFlow): Promise<void> {
    const closed = Promise.withResolvers<never>();
    closed.promise.catch(() => {});
    const ending = new AbortController();
    lost = ending;
    /** From now on this one watches. */
    const follow = (client: ImapFlow) => {
      watcher = client;
      client.once('close', () => {
        if (client !== watcher) return;
        tokenOf(client)?.hungUp?.();
        closed.reject(networkFailure(host, 'closed'));
        ending.abort();
      });
      const noteChange = () => inbox.raise();
      client.on('exists', noteChange);
      client.on('flags', noteChange);
      // Earlier removals are the answer to a question of ours.
      client.on('expunge', ({ earlier }) => {
        if (!earlier) noteChange();
      });
    };
    const watching = () => watcher!;
    follow(first);
    const tasks: Promise<void>[] = [];
    const work = announce(first).then(() => {
      tasks.push(watchInbox(watching), keepLooking(watching), keepSignedIn(watching, follow));
      return Promise.all(tasks);
    });
    try {
      await Promise.race([closed.promise, work]);
    } finally {
      watching().close();
      bulk.close();
      changes.close();
      long.close();
      inbox.raise();
      look.raise();
      changeover.raise();
      // What was under way may still be writing to the store.
      await Promise.allSettled([work]);
      await Promise.allSettled(tasks);
    }
  }

  async function announce(client: ImapFlow): Promise<void> {
    const work = Promise.allSettled([...onlineListeners].map((listener) => listener()));
    await within(WAITING_WORK_MS, work, host).catch(() => {});
    if (client.usable) report({ state: 'syncing', progress: null });
  }

  async function watchInbox(watching: () => ImapFlow): Promise<void> {
    while (watching().usable) {
      await throughChangeovers(watching, () => reader.lookAtInbox(watching()));
      await inbox.wait(Math.max(LOOK_MS.inactive, pace.intervalMs));
    }
  }

  /** What broke off together with a connection that another has replaced is done once more. */
  async function throughChangeovers<T>(watching: () => ImapFlow, work: () => Promise<T>): Promise<T> {
    for (;;) {
      const before = watching();
      try {
        return await work();
      } catch (error) {
        if (watching() === before || !watching().usable || !isServerError(error)) throw error;
      }
    }
  }

  /**
   * For a connection beside the one that watches. Once that is lost, or the account is stopped, nobody waits any longer for
   * a provider that is silent.
   */
  async function whileOnline(connecting: Promise<ImapFlow>): Promise<ImapFlow> {
    const { signal } = lost;
    const { promise: left, reject } = Promise.withResolvers<never>();
    const leave = () => reject(networkFailure(host, 'closed'));
    signal.addEventListener('abort', leave);
    if (signal.aborted) leave();
    try {
      return await Promise.race([left, connecting]);
    } catch (error) {
      connecting.then(
        (late) => late.close(),
        () => {},
      );
      throw error;
    } finally {
      signal.removeEventListener('abort', leave);
    }
  }

  /** A provider hangs up when a token ends. Another connection takes over before, and nobody notices. */
  async function keepSignedIn(watching: () => ImapFlow, follow: (client: ImapFlow) => void): Promise<void> {
    for (let token = tokenOf(watching()); token && watching().usable; token = tokenOf(watching())) {
      await changeover.wait(Math.max(0, token.endsAtMs - token.leadMs - steadyNow()));
      const before = watching();
      if (!before.usable || !isEnding(token, steadyNow())) continue;
      const next = await whileOnline(connectImap(config, { tokens, watches: true })).catch(() => undefined);
      if (!before.usable || !next) {
        next?.close();
        // It may be better in a moment. Else the end of this one tells what is wrong.
        await changeover.wait(token.leadMs / CHANGEOVER_TRIES);
        continue;
      }
      follow(next);
      inbox.raise();
      after(token.endsAtMs - steadyNow(), () => before.close());
    }
  }

  /** A server that allows few connections has the watching one do other work, away from the Inbox. */
  function returnToInbox() {
    if (watcher?.mailbox && watcher.mailbox.path !== INBOX) inbox.raise();
  }

  async function keepLooking(watching: () => ImapFlow): Promise<void> {
    while (watching().usable) {
      const startedAt = now();
      const waiting = looks;
      looks = [];
      let seen: Awaited<ReturnType<typeof reader.lookAtAll>>;
      try {
        seen = await throughChangeovers(watching, () => reader.lookAtAll(watching));
        returnToInbox();
      } catch (error) {
        looks.push(...waiting);
        throw error;
      }
      failures = 0;
      engine.failures.over('mailbox', accountId);
      for (const { resolve } of waiting) resolve(seen.isWhole);
      for (const listener of lookListeners) listener();
      // What comes but once says nothing about the looks that follow.
      const pauseMs = pauseAfterLook(pace, now() - startedAt - seen.firstFetchMs);
      const mendUntilMs = steadyNow() + MEND_MS;
      while (looks.length === 0 && steadyNow() < mendUntilMs && (await reader.mendNext(watching)));
      returnToInbox();
      await look.wait(pauseMs);
    }
  }

  function settleLooks(error: ServerFailure) {
    for (const { reject } of looks) reject(error);
    looks = [];
  }

  async function withImap<T>(work: (client: ImapFlow) => Promise<T>, path?: string, isLong = false): Promise<T> {
    // While a lost connection is being wound up, another would stand in the way of the next one that watches.
    if (!watcher?.usable) await attempt;
    if (!watcher?.usable) throw failure ?? new ServerFailure('offline', `offline: ${host} is not connected`);
    let hasBegun = false;
    const use = (client: ImapFlow) => {
      hasBegun = true;
      return path === undefined ? work(client) : inMailbox(client, path, () => work(client));
    };
    try {
      if (isLong) {
        try {
          return await long.use(use);
        } catch (error) {
          // Servers refuse one connection too many in different ways; then the others have to wait.
          if (hasBegun) throw error;
        }
      }
      return await changes.use(use, watcher);
    } catch (error) {
      throw isServerError(error) ? toServerFailure(error, host) : error;
    } finally {
      returnToInbox();
    }
  }

  const running = run();

  return {
    config,
    tokens,
    isOnline: () => watcher?.usable === true,
    onOnline(listener) {
      onlineListeners.add(listener);
      return () => onlineListeners.delete(listener);
    },
    onLooked(listener) {
      lookListeners.add(listener);
      return () => lookListeners.delete(listener);
    },
    withImap,

    takeFlags: reader.takeFlags,
    findMessages: reader.findMessages,

    pathOfRole: async (role) => reader.pathOf(role) ?? withImap((client) => reader.findOrMake(client, role)),

    async synchronise(path) {
      if (path !== undefined) {
        await lookAt(path);
        return true;
      }
      const done = new Promise<boolean>((resolve, reject) => looks.push({ resolve, reject }));
      look.raise();
      retry.wake();
      return done;
    },

    networkChanged() {
      if (watcher) {
        const client = watcher;
        void isAlive(client, host).then((stands) => stands || client.close());
      } else if (failure?.kind !== 'auth_required') {
        failures = 0;
        retry.wake();
      }
    },

    reconnect() {
      failures = 0;
      isLeaving = watcher !== undefined;
      watcher?.close();
      retry.wake();
    },

    setActive(isActive) {
      pace.isActive = isActive;
      if (!isActive) return;
      look.raise();
      if (failure?.kind === 'offline') retry.wake();
    },

    setInterval(intervalMs) {
      pace.intervalMs = intervalMs;
      look.raise();
    },

    async stop() {
      const isBusy = watcher !== undefined;
      stopping.abort();
      settleLooks(new ServerFailure('offline', 'offline: the account was stopped'));
      watcher?.close();
      retry.wake();
      // A try to connect may take its time to end: it touches nothing of ours.
      if (isBusy) await running;
      await forgetting?.catch(() => {});
    },
  };
}

/** Several servers may be reached over this computer's own address; there the certificate tells them apart. */
const loginOf = ({ imap: { host, username }, trust }: AccountConfig): string =>
  JSON.stringify([host.toLowerCase(), username, trust?.imap_loopback_cert_sha256 ?? '']);
