/** Hides messages until a time that the user chose, and brings them back into the Inbox then. */
import { SNOOZED_PREFIX } from '../../src/engine/tasks.ts';
import type { Engine } from '../types.ts';

// Timers stop while a laptop sleeps, so each check compares clocks instead of counting ticks.
const CHECK_EVERY_MS = 15_000;

interface SnoozeRow {
  message_id: string;
  account_id: string;
  wake_ms: number;
}

/** `toInbox` is asked for each message that wakes up. */
export function createSnoozes(
  { store, queue: db, publish, now, after, log }: Pick<Engine, 'store' | 'queue' | 'publish' | 'now' | 'after' | 'log'>,
  toInbox: (accountId: string, messageId: string) => void,
) {
  const keep = db.prepare('INSERT OR REPLACE INTO snooze (message_id, account_id, wake_ms) VALUES (?, ?, ?)');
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
      const awake: string[] = [];
      for (const { message_id: messageId, wake_ms } of snoozed) {
        // Mail of a rebuilt store comes back from the server bit by bit; until then there is nothing to hide or show.
        if (store.accountOf(messageId) === undefined) continue;
        const isAwake = wake_ms <= now() || released.has(messageId);
        if (isAwake) awake.push(messageId);
        const key = isAwake ? null : SNOOZED_PREFIX + new Date(wake_ms).toISOString();
        if ((shownAs.get(messageId) ?? null) !== key) places.set(messageId, key);
      }
      if (places.size > 0) publish(store.setLocalFolders(accountId, places));
      for (const messageId of awake) {
        if (!released.delete(messageId)) toInbox(accountId, messageId);
        // Last, so that a crash before it repeats the rest and leaves no message hidden.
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
      keep.run(messageId, accountId, wakeMs);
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

/** When a message with this folder key wakes up, or nothing when the key is no snooze. */
export function wakeTimeOf(key: string): number | undefined {
  return key.startsWith(SNOOZED_PREFIX) ? Date.parse(key.slice(SNOOZED_PREFIX.length)) : undefined;
}
