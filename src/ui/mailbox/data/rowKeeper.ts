/** Keeps the rows of a mailbox whose mail is read from somewhere else by now, until they are there. */
import type { ThreadOrder } from '../../../data/live/listRules.ts';
import type { AccountId } from '../../../engine/accounts.ts';
import type { ThreadHeader } from '../../../engine/mail.ts';
import { mergeHeadersByRecency } from './mergedFeeds.ts';

export function createRowKeeper() {
  let last: { listKey: string; headers: readonly ThreadHeader[] } = { listKey: '', headers: [] };
  return {
    /** `waitsFor` are the mailboxes that are still being read. */
    take(
      read: readonly ThreadHeader[],
      listKey: string,
      waitsFor: readonly AccountId[],
      order: ThreadOrder,
    ): readonly ThreadHeader[] {
      // A mailbox that was moved onto this computer has its conversations under the same names.
      const there = new Set(waitsFor.length > 0 ? read.map(({ thread_id }) => thread_id) : []);
      const isMissing = (header: ThreadHeader) => waitsFor.includes(header.account_id) && !there.has(header.thread_id);
      const kept = last.listKey === listKey ? last.headers.filter(isMissing) : [];
      const parts = new Map([
        ['read', read],
        ['kept', kept],
      ]);
      last = { listKey, headers: kept.length > 0 ? mergeHeadersByRecency(parts, order) : read };
      return last.headers;
    },
  };
}
