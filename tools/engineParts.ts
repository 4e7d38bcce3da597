/** The engine's server and store in the process of a test, over a database that may outlive them. */
import { join } from 'node:path';
import { mkdtempSync } from 'node:fs';
import { createAccountFamily } from '../engine/commands/accounts.ts';
import { parseAll } from '../engine/mime/parsers.ts';
import { createMailStore } from '../engine/store/mailStore.ts';
import { openKeyed, type KeyedDatabase } from '../engine/store/open.ts';
import { SCHEMA } from '../engine/store/schema.ts';
import type { Engine } from '../engine/types.ts';
import type { AccountConfig } from '../src/engine/accounts.ts';
import type { EngineEvent } from '../src/engine/events.ts';
import { createFailureLog } from '../src/engine/failureLog.ts';
import { createTrialClock } from './trialClock.ts';

export { completed, readOutgoing } from '../engine/outbound/outgoing.ts';
export { until } from './until.ts';

/**
 * Runs the account commands over a store in the calling process and keeps a record of what comes
 * out. Events and deltas go into one list in the order in which they happen, and whole messages
 * are noted on their way into the store. The same `ports` object links store, clock and account
 * family, and is handed out as `parts`. The database comes from the caller, for example from
 * openNewStore.
 */
export type EngineParts = ReturnType<typeof startEngineParts>;

export function startEngineParts(db: KeyedDatabase) {
  const events: EngineEvent[] = [];
  /** Each whole message that the server was asked for, as "uid mailbox". */
  const fetched: string[] = [];
  const clock = createTrialClock();
  // The store reads real time, while `ports` gets the trial clock: moving that clock does not
  // change the store's `now`.
  const store = createMailStore({
    db,
    now: Date.now,
    parse: parseAll,
    onContactsLearned: () => {},
  });
  const ports = {
    store: {
      ...store,
      // Noted before the store takes the messages, so a failing ingest leaves its entries too, and
      // a message fetched twice is listed twice, such as "7 INBOX".
      ingest(mailbox, uidValidity, messages, newsFrom) {
        for (const { uid, part } of messages) if (part === 'whole') fetched.push(`${uid} ${mailbox.path}`);
        return store.ingest(mailbox, uidValidity, messages, newsFrom);
      },
    },
    emit: (event) => void events.push(event),
    publish: ({ accountId, ...delta }) => void events.push({ event: 'delta', account_id: accountId, ...delta }),
    ...clock,
    log: () => {},
    failures: createFailureLog(() => {}),
  } as Partial<Engine> as Engine;
  const { accounts, family } = createAccountFamily(ports);
  // The family needs `ports` to be made and `ports` needs its accounts, so they are filled in
  // afterwards. Until this line `ports.accounts` is undefined, which the cast above hides from the
  // type check.
  ports.accounts = accounts;
  const states = () => events.filter((event) => event.event === 'sync_status').map(({ state }) => state);
  return {
    db,
    clock,
    store,
    accounts,
    parts: ports,
    events,
    fetched,
    states,
    handlers: family.handlers as Required<typeof family.handlers>,
    networkChanged: () => family.networkChanged!(),
    stop: () => family.stop!(),
    add: (config: AccountConfig) => family.handlers.add_account!({ command: 'add_account', request_id: 1, config }),
    /** What each folder holds: "subject, read or not, starred or not", sorted. */
    folder(key: string) {
      const rows = db
        .prepare(`SELECT subject, is_read, is_starred, labels_json FROM message ORDER BY subject`)
        .all() as {
        subject: string;
        is_read: number;
        is_starred: number;
        labels_json: string;
      }[];
      // The quotes make the key match a whole label: "inbox" does not find "inbox-old". Parsing
      // and writing again evens out spaces and escapes in the stored text.
      return rows
        .filter(({ labels_json }) => JSON.stringify(JSON.parse(labels_json)).includes(`"${key}"`))
        .map((row) => `${row.subject}${row.is_read ? '' : ' unread'}${row.is_starred ? ' starred' : ''}`);
    },
    // count(fingerprint) passes over rows whose fingerprint is NULL.
    countMessages: () => (db.prepare('SELECT count(fingerprint) AS n FROM message').get() as { n: number }).n,
  };
}

/** An empty store in a folder of its own below this one. */
export function openNewStore(folder: string): KeyedDatabase {
  // mkdtempSync adds random characters, so several stores can lie in one folder, which must exist
  // already. The key is the one that EngineProcess uses by default.
  const db = openKeyed(join(mkdtempSync(join(folder, 'store-')), 'mail.db'), 'ab'.repeat(32));
  db.exec(SCHEMA);
  return db;
}
