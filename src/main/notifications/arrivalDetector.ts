/**
 * Tells new mail from old in the lists of a mailbox that only the cloud reads, of which no event ever speaks. What the first
 * list of a start shows was there before; later, whatever is newer than anything seen so far has arrived.
 */
import type { AccountId } from '../../engine/accounts.ts';
import type { ThreadHeader } from '../../engine/mail.ts';
import { isWatermark, type WatermarkStore } from './watermarkStore.ts';

type Listed = Pick<ThreadHeader, 'thread_id' | 'last_message_at'>;

const timeOf = ({ last_message_at }: Listed) => Date.parse(last_message_at);

export class ReadThroughArrivalDetector {
  readonly #store: WatermarkStore | undefined;
  readonly #seen = new Map<AccountId, Set<string>>();
  /** The time of the newest mail of each account, which only ever rises. */
  readonly #watermarks: Map<AccountId, number>;

  constructor(store?: WatermarkStore) {
    this.#store = store;
    this.#watermarks = new Map(Object.entries(store?.loadAll() ?? {}).filter(([, ms]) => isWatermark(ms)));
  }

  observe<Header extends Listed>(accountId: AccountId, headers: readonly Header[]): Header[] {
    const known = this.#seen.get(accountId);
    const seen = known ?? new Set();
    this.#seen.set(accountId, seen);
    const watermark = this.#watermarks.get(accountId) ?? 0;
    const newer = headers.filter((header) => {
      if (seen.has(header.thread_id)) return false;
      seen.add(header.thread_id);
      return timeOf(header) > watermark;
    });
    if (newer.length > 0) {
      const newest = newer.reduce((latest, header) => Math.max(latest, timeOf(header)), watermark);
      this.#watermarks.set(accountId, newest);
      this.#store?.save(accountId, newest);
    }
    return known ? newer : [];
  }

  /** The next list is a first one again. */
  forget(accountId: AccountId): void {
    this.#seen.delete(accountId);
    this.#watermarks.delete(accountId);
    this.#store?.forget(accountId);
  }
}
