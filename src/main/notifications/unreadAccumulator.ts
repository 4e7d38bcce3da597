/** Counts the unread conversations that new mail has reached since the user last looked. */
import type { EventOf } from '../../engine/events.ts';
import type { ThreadHeader } from '../../engine/mail.ts';
import { newsIn } from './notificationRules.ts';

export class UnreadAccumulator {
  /**
   * A set, so a conversation reached twice counts once.
   */
  readonly #threadIds = new Set<string>();

  get count(): number {
    return this.#threadIds.size;
  }

  applyDelta(event: EventOf<'delta'>, isMuted: (thread: ThreadHeader) => boolean = () => false): void {
    const isNews = newsIn(event);
    for (const thread of [...event.added, ...event.updated]) {
      // Comes first, so read or muted ones leave even when new mail has arrived. Unread ones
      // without news stay as they were.
      if (thread.unread_count === 0 || isMuted(thread)) this.#threadIds.delete(thread.thread_id);
      else if (isNews(thread)) this.#threadIds.add(thread.thread_id);
    }
    // Last, so removal wins within one event.
    for (const threadId of event.removed) this.#threadIds.delete(threadId);
  }

  /**
   * Checks nothing: the caller leaves out read and muted ones.
   */
  addUnread(threadIds: Iterable<string>): void {
    for (const threadId of threadIds) this.#threadIds.add(threadId);
  }

  clear(): void {
    this.#threadIds.clear();
  }
}
