/**
 * Hides messages until a time that the user chose, and brings them back into the Inbox then. On the server they stay where
 * they are. So the user may deal with one on another device meanwhile, and it does not come back.
 */
import { SNOOZED_PREFIX } from '../../src/engine/tasks.ts';
import { INBOX } from '../server/mailboxReader.ts';
import type { ServerCopy } from '../store/types.ts';
import type { Engine } from '../types.ts';

// Timers stop while a laptop sleeps, so each check compares clocks instead of counting ticks.
const CHECK_EVERY_MS = 15_000;

interface SnoozeRow {
  message_id: string;
  account_id: string;
  wake_ms: number;
  places_json: string;
}

type SnoozePorts = Pick<Engine, 'store' | 'database' | 'queue' | 'publish' | 'now' | 'after' | 'log'>;

/** A message that wakes up, with where the user saw it when he snoozed it. */
interface Awake {
  messageId: string;
  places: ServerCopy[];
}

/** `toInbox` is asked for what lay elsewhere when it was snoozed. What lay in the Inbox is there, or where the user has put it. */
export function createSnoozes(
  { store, database, queue: db, publish, now, after, log }: SnoozePorts,
  toInbox: (accountId: string, messages: Awake[]) => void,
) {
  const keep = db.prepare(
    'INSERT OR REPLACE INTO snooze (message_id, account_id, wake_ms, places_json) VALUES (?, ?, ?, ?)',
  );
  const shownPlaces = database.prepare<[string], ServerCopy>(
    `SELECT path, coalesce(uid_validity, '') AS uidValidity, uid FROM message
     JOIN copy ON message_row = row_id JOIN mailbox USING (mailbox_id) WHERE message_id = ?`,
  );
  const remove = db.prepare('DELETE FROM snooze WHERE message_id = ?');
  const all = db.prepare<[], SnoozeRow>('SELECT * FROM snooze ORDER BY wake_ms');
  const one = db.prepare<[string], SnoozeRow>('SELECT * FROM snooze WHERE message_id = ?');
  /** They stay in the list until they are shown again, so that a crash hides none for good. */
  const released = new Set<string>();
  let cancelCheck = () => {};
  let soon: Promise<void> | undefined;

  /** A conversation may have thousands of messages, which have to change their places together. */
  const checkSoon = () =>
    (soon ??= new Promise((done) => {
      setImmediate(() => {
        if (soon) check();
        done();
      });
    }));

  function check(): void {
    cancelCheck();
    soon = undefined;
    try {
      hideAndShow();
    } catch (error) {
      // A full disk, most likely. The next check finds everything as it was.
      log(`snoozed messages have to wait: ${error instanceof Error ? error.name : 'error'}`);
    }
    const waiting = all.all().map(({ wake_ms }) => wake_ms - now());
    if (waiting.length === 0) return;
    // What is due and still here could not be shown; it has the longest wait.
    cancelCheck = after(Math.min(CHECK_EVERY_MS, ...waiting.filter((waitMs) => waitMs > 0)), check);
  }

  function hideAndShow(): void {
    for (const [accountId, snoozed] of Map.groupBy(all.all(), (row) => row.account_id)) {
      const shownAs = new Map(store.localFolders(accountId, SNOOZED_PREFIX).map((one) => [one.messageId, one.key]));
      const places = new Map<string, string | null>();
      const awake: Awake[] = [];
      const isInboxKnown = store.progress({ accountId, path: INBOX })?.isComplete;
      for (const { message_id: messageId, wake_ms, places_json } of snoozed) {
        // Mail of a rebuilt store comes back from the server bit by bit; until then there is nothing to hide or show.
        if (store.accountOf(messageId) === undefined) continue;
        const present = shownPlaces.all(messageId);
        const noted = JSON.parse(places_json) as ServerCopy[];
        // Whoever looks for it in the folder into which another device has put it finds it there.
        const wasFiled = isInboxKnown && isInInbox(noted) && !isInInbox(present);
        const isAwake = wake_ms <= now() || released.has(messageId) || wasFiled;
        if (isAwake) awake.push({ messageId, places: noted.length > 0 ? noted : present });
        const key = isAwake ? null : SNOOZED_PREFIX + new Date(wake_ms).toISOString();
        if ((shownAs.get(messageId) ?? null) !== key) places.set(messageId, key);
      }
      if (places.size > 0) publish(store.setLocalFolders(accountId, places));
      const due = awake.filter(({ messageId }) => !released.has(messageId));
      const away = due.filter(({ places }) => !isInInbox(places));
      if (away.length > 0) toInbox(accountId, away);
      // Last, so that a crash before it repeats the rest and leaves no message hidden.
      for (const { messageId } of awake) {
        released.delete(messageId);
        remove.run(messageId);
      }
    }
  }

  return {
    start: check,
    stop(): void {
      if (soon) check();
      cancelCheck();
    },
    /** Settles when it is hidden. */
    async snooze(accountId: string, messageId: string, wakeMs: number): Promise<void> {
      keep.run(messageId, accountId, wakeMs, JSON.stringify(shownPlaces.all(messageId)));
      released.delete(messageId);
      await checkSoon();
    },
    /** The user did something else with the message, so it is no longer hidden. */
    release(messageId: string): void {
      if (!one.get(messageId)) return;
      released.add(messageId);
      void checkSoon();
    },
  };
}

const isInInbox = (places: ServerCopy[]): boolean => places.some(({ path }) => path === INBOX);

/** When a message with this folder key wakes up, or nothing when the key is no snooze. */
export function wakeTimeOf(key: string): number | undefined {
  return key.startsWith(SNOOZED_PREFIX) ? Date.parse(key.slice(SNOOZED_PREFIX.length)) : undefined;
}
