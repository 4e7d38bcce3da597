/** The conversations that a page shows, newest first, in memory and patched in place as the engine reports changes. */
import type { ThreadHeader } from '../../engine/mail.ts';

/** "known": headers were only replaced where they stood. "unknown": length or order may differ. */
export type ChangeImpact = 'known' | 'unknown';

export interface CollectionChange {
  version: number;
  upserted: ThreadHeader[];
  removed: string[];
  impact: ChangeImpact;
}

export type CollectionListener = (change: CollectionChange) => void;

type Place = Pick<ThreadHeader, 'last_message_at' | 'thread_id'>;

/** The order in which the store lists an account. Equal times are told apart, so that rows never swap places. */
export function compareNewestFirst(a: Place, b: Place): number {
  if (a.last_message_at !== b.last_message_at) return a.last_message_at > b.last_message_at ? -1 : 1;
  if (a.thread_id === b.thread_id) return 0;
  return a.thread_id < b.thread_id ? -1 : 1;
}

/** An ordered list and its index by id. A header that did not change stays the same object, so that its row can too. */
export class MutableQueryResultSet {
  readonly #byId = new Map<string, ThreadHeader>();
  #ordered: ThreadHeader[] = [];

  get(threadId: string): ThreadHeader | undefined {
    return this.#byId.get(threadId);
  }

  /** A new list after every change. */
  list(): readonly ThreadHeader[] {
    return this.#ordered;
  }

  /** How many come before `place`. */
  countBefore(place: Place): number {
    let from = 0;
    let to = this.#ordered.length;
    while (from < to) {
      const middle = (from + to) >>> 1;
      if (compareNewestFirst(this.#ordered[middle]!, place) < 0) from = middle + 1;
      else to = middle;
    }
    return from;
  }

  replaceAll(headers: readonly ThreadHeader[]): void {
    this.#byId.clear();
    for (const header of headers) this.#byId.set(header.thread_id, header);
    this.#ordered = [...this.#byId.values()].sort(compareNewestFirst);
  }

  apply(upserts: Iterable<ThreadHeader>, removed: Iterable<string>): ChangeImpact {
    let impact: ChangeImpact = 'known';
    this.#ordered = [...this.#ordered];
    for (const header of upserts) {
      const stored = this.#byId.get(header.thread_id);
      this.#byId.set(header.thread_id, header);
      if (stored?.last_message_at === header.last_message_at) {
        this.#ordered[this.countBefore(stored)] = header;
        continue;
      }
      if (stored) this.#ordered.splice(this.countBefore(stored), 1);
      this.#ordered.splice(this.countBefore(header), 0, header);
      impact = 'unknown';
    }
    for (const threadId of removed) {
      const stored = this.#byId.get(threadId);
      if (!stored) continue;
      this.#byId.delete(threadId);
      this.#ordered.splice(this.countBefore(stored), 1);
      impact = 'unknown';
    }
    return impact;
  }
}

export class ThreadCollection {
  readonly #threads = new MutableQueryResultSet();
  readonly #listeners = new Set<CollectionListener>();
  #version = 0;
  /** Of everything newer than this, nothing is missing. Changes also bring single older conversations. */
  #pagedTo: Place | undefined;

  hydrate(headers: readonly ThreadHeader[]): void {
    this.#threads.replaceAll(headers);
    this.#pagedTo = this.#threads.list().at(-1);
    this.#announce([...headers], [], 'unknown');
  }

  /** A page that continues the list. What is here already is kept: changes have told of it since. */
  appendPage(headers: readonly ThreadHeader[]): void {
    const last = headers.at(-1);
    if (!last) return;
    if (!this.#pagedTo || compareNewestFirst(last, this.#pagedTo) > 0) this.#pagedTo = last;
    const added = headers.filter(({ thread_id }) => !this.get(thread_id));
    if (added.length > 0) this.applyBatch(added, []);
  }

  applyBatch(upserts: readonly ThreadHeader[], removed: readonly string[]): CollectionChange {
    const latest = new Map(upserts.map((header) => [header.thread_id, header]));
    const gone = removed.filter((threadId) => latest.has(threadId) || this.get(threadId));
    return this.#announce([...latest.values()], gone, this.#threads.apply(latest.values(), gone));
  }

  readonly get = (threadId: string) => this.#threads.get(threadId);
  readonly size = () => this.#threads.list().length;
  /** The same list until something changes. */
  readonly list = () => this.#threads.list();
  readonly slice = (start: number, end: number) => this.#threads.list().slice(start, end);
  readonly unreadCount = () => this.#threads.list().filter(({ unread_count }) => unread_count > 0).length;
  readonly version = () => this.#version;

  /** How many rows, from the newest on, are here without a gap. */
  readonly pagedCount = () => {
    if (!this.#pagedTo) return 0;
    const before = this.#threads.countBefore(this.#pagedTo);
    return this.list()[before]?.thread_id === this.#pagedTo.thread_id ? before + 1 : before;
  };
  readonly isPagedTo = (place: Place) => this.#pagedTo !== undefined && compareNewestFirst(place, this.#pagedTo) <= 0;

  readonly subscribe = (listener: CollectionListener): (() => void) => {
    this.#listeners.add(listener);
    return () => void this.#listeners.delete(listener);
  };

  #announce(upserted: ThreadHeader[], removed: string[], impact: ChangeImpact): CollectionChange {
    this.#version += 1;
    const change = { version: this.#version, upserted, removed, impact };
    for (const listener of this.#listeners) listener(change);
    return change;
  }
}
