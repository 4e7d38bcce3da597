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
  { store, queue: db, publish, now, log }: Pick<Engine, 'store' | 'queue' | 'publish' | 'now' | 'log'>,
  toInbox: (accountId: string, messageId: string) => void,
) {
  const keep = db.prepare('INSERT OR REPLACE INTO snooze (message_id, account_id, wake_ms) VALUES (?, ?, ?)');
  const remove = db.prepare('DELETE FROM snooze WHERE message_id = ?');
  const all = db.prepare<[], SnoozeRow>('SELECT * FROM snooze ORDER BY wake_ms');
  const one = db.prepare<[string], SnoozeRow>('SELECT * FROM snooze WHERE message_id = ?');
  let timer: NodeJS.Timeout | undefined;

  function check(): void {
    clearTimeout(timer);
    try {
      hideAndShow();
    } catch (error) {
      // A full disk, most likely. The next check finds everything as it was.
      log(`snoozed messages have to wait: ${error instanceof Error ? error.name : 'error'}`);
    }
    const waiting = all.all().map(({ wake_ms }) => wake_ms - now());
    if (waiting.length === 0) return;
    // What is due and still here could not be shown; it has the longest wait.
    timer = setTimeout(check, Math.min(CHECK_EVERY_MS, ...waiting.filter((waitMs) => waitMs > 0)));
    timer.unref();
  }

  function hideAndShow(): void {
    for (const { message_id, account_id, wake_ms } of all.all()) {
      // Mail of a rebuilt store comes back from the server bit by bit; until then there is nothing to hide or show.
      if (store.accountOf(message_id) === undefined) continue;
      const key = SNOOZED_PREFIX + new Date(wake_ms).toISOString();
      if (wake_ms <= now()) {
        publish(store.setLocalFolder(message_id, null));
        toInbox(account_id, message_id);
        // Last, so that a crash before it repeats the rest and leaves no message hidden.
        remove.run(message_id);
      } else if (store.localFolders(account_id, key).every(({ messageId }) => messageId !== message_id)) {
        publish(store.setLocalFolder(message_id, key));
      }
    }
  }

  return {
    start: check,
    stop: () => clearTimeout(timer),
    snooze(accountId: string, messageId: string, wakeMs: number): void {
      keep.run(messageId, accountId, wakeMs);
      check();
    },
    /** The user did something else with the message, so it is no longer hidden. */
    release(messageId: string): void {
      if (!one.get(messageId)) return;
      publish(store.setLocalFolder(messageId, null));
      remove.run(messageId);
    },
  };
}

/** When a message with this folder key wakes up, or nothing when the key is no snooze. */
export function wakeTimeOf(key: string): number | undefined {
  return key.startsWith(SNOOZED_PREFIX) ? Date.parse(key.slice(SNOOZED_PREFIX.length)) : undefined;
}
