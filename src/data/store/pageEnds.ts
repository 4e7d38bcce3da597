/**
 * Remembers where the last page of a list ended. Whoever reads on begins there, and need not pass all that comes before.
 */
import type { ThreadRow } from './rows.ts';
import type { ListPlace, PlaceRow } from './threadListSql.ts';

interface PageEnd extends ListPlace {
  /** How many rows come before. */
  index: number;
  storeVersion: number;
}

const KEPT_LISTS = 32;

export class PageEnds {
  readonly #ends = new Map<string, PageEnd>();

  /** None once the store has changed: as many rows may then lead elsewhere. */
  before(list: string, offset: number, storeVersion: number): PageEnd | undefined {
    const end = this.#ends.get(list);
    return end && end.index <= offset && end.storeVersion === storeVersion ? end : undefined;
  }

  keep(list: string, offset: number, rows: readonly (ThreadRow & PlaceRow)[], storeVersion: number): void {
    const last = rows.at(-1);
    if (!last) return;
    const { place_key: key, place_ms: timeMs, thread_id: threadId } = last;
    this.#ends.delete(list);
    this.#ends.set(list, { key, timeMs, threadId, index: offset + rows.length - 1, storeVersion });
    if (this.#ends.size > KEPT_LISTS) this.#ends.delete(this.#ends.keys().next().value!);
  }
}
