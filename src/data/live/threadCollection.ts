/** The conversations that a page shows, in memory and patched in place as the engine reports changes. */
import type { ThreadHeader } from '../../engine/mail.ts';
import { compareNewestFirst, type ThreadOrder } from './listRules.ts';

/** "known": headers were only replaced where they stood. "unknown": length or order may differ. */
export type ChangeImpact = 'known' | 'unknown';

export interface CollectionChange {
  version: number;
  upserted: ThreadHeader[];
  removed: string[];
  impact: ChangeImpact;
}

export type CollectionListener = (change: CollectionChange) => void;

/** An ordered list and its index by id. A header that did not change stays the same object, so that its row can too. */
export class MutableQueryResultSet {
  readonly #order: ThreadOrder;
  readonly #byId = new Map<string, ThreadHeader>();
  /** By what they stand where they do, for those that would stand elsewhere now. */
  readonly #places = new Map<string, ThreadHeader>();
  #ordered: ThreadHeader[] = [];

  constructor(order: ThreadOrder = compareNewestFirst) {
    this.#order = order;
  }

  get(threadId: string): ThreadHeader | undefined {
    return this.#byId.get(threadId);
  }

  /** A new list after every change. */
  list(): readonly ThreadHeader[] {
    return this.#ordered;
  }

  /** How many come before `place`. */
  countBefore(place: ThreadHeader): number {
    let from = 0;
    let to = this.#ordered.length;
    while (from < to) {
      const middle = (from + to) >>> 1;
      if (this.#order(this.#placeOf(this.#ordered[middle]!), place) < 0) from = middle + 1;
      else to = middle;
    }
    return from;
  }

  replaceAll(headers: readonly ThreadHeader[]): void {
    this.#byId.clear();
    this.#places.clear();
    for (const header of headers) this.#byId.set(header.thread_id, header);
    this.#ordered = [...this.#byId.values()].sort(this.#order);
  }

  /** Answers with the place of the last one that is kept. */
  keepFirst(count: number): ThreadHeader | undefined {
    for (const { thread_id } of this.#ordered.slice(count)) {
      this.#byId.delete(thread_id);
      this.#places.delete(thread_id);
    }
    this.#ordered = this.#ordered.slice(0, count);
    const last = this.#ordered.at(-1);
    return last && this.#placeOf(last);
  }

  /** Only new mail moves a conversation: what is merely read or starred stays where the reader has it. */
  apply(upserts: Iterable<ThreadHeader>, removed: Iterable<string>): ChangeImpact {
    let impact: ChangeImpact = 'known';
    this.#ordered = [...this.#ordered];
    for (const header of upserts) {
      const stored = this.#byId.get(header.thread_id);
      const place = stored && this.#placeOf(stored);
      if (stored?.last_message_at === header.last_message_at) {
        this.#ordered[this.countBefore(place!)] = header;
        this.#byId.set(header.thread_id, header);
        if (this.#order(place!, header) === 0) this.#places.delete(header.thread_id);
        else this.#places.set(header.thread_id, place!);
        continue;
      }
      if (place) this.#remove(place);
      this.#ordered.splice(this.countBefore(header), 0, header);
      this.#byId.set(header.thread_id, header);
      impact = 'unknown';
    }
    for (const threadId of removed) {
      const stored = this.#byId.get(threadId);
      if (!stored) continue;
      this.#remove(this.#placeOf(stored));
      impact = 'unknown';
    }
    return impact;
  }

  #placeOf(header: ThreadHeader): ThreadHeader {
    return this.#places.get(header.thread_id) ?? header;
  }

  #remove(place: ThreadHeader): void {
    this.#ordered.splice(this.countBefore(place), 1);
    this.#byId.delete(place.thread_id);
    this.#places.delete(place.thread_id);
  }
}

export class ThreadCollection {
  readonly #order: ThreadOrder;
  readonly #threads: MutableQueryResultSet;
  readonly #listeners = new Set<CollectionListener>();
  #version = 0;
  /** Of everything before this, nothing is missing. Changes may also bring single conversations from behind it. */
  #pagedTo: ThreadHeader | undefined;

  constructor(order: ThreadOrder = compareNewestFirst) {
    this.#order = order;
    this.#threads = new MutableQueryResultSet(order);
  }

  hydrate(headers: readonly ThreadHeader[]): void {
    this.#threads.replaceAll(headers);
    this.#pagedTo = this.#threads.list().at(-1);
    this.#announce([...headers], [], 'unknown');
  }

  /** A page that continues the list. What is here already is kept: changes have told of it since. */
  appendPage(headers: readonly ThreadHeader[]): void {
    const last = headers.at(-1);
    if (!last) return;
    if (!this.isPagedTo(last)) this.#pagedTo = last;
    const added = headers.filter(({ thread_id }) => !this.get(thread_id));
    if (added.length > 0) this.applyBatch(added, []);
  }

  /** The first page as it is now. `isWhole`: the list holds no more than that. */
  renewBeginning(page: readonly ThreadHeader[], isWhole: boolean): void {
    const ids = new Set(page.map(({ thread_id }) => thread_id));
    const last = page.at(-1);
    const isInPage = (header: ThreadHeader) => isWhole || (last !== undefined && this.#order(header, last) <= 0);
    const gone = this.list().filter((header) => !ids.has(header.thread_id) && isInPage(header));
    const changed = page.filter((header) => JSON.stringify(this.get(header.thread_id)) !== JSON.stringify(header));
    if (last && !this.isPagedTo(last)) this.#pagedTo = last;
    if (changed.length + gone.length > 0) {
      this.applyBatch(
        changed,
        gone.map(({ thread_id }) => thread_id),
      );
    }
  }

  /** Lets go of those behind; pages bring them back. */
  keepFirst(count: number): void {
    this.#pagedTo = this.#threads.keepFirst(count);
    this.#announce([], [], 'unknown');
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
  readonly isPagedTo = (place: ThreadHeader) => this.#pagedTo !== undefined && this.#order(place, this.#pagedTo) <= 0;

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
