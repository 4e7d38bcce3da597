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
      const isMissing = ({ account_id: id }: ThreadHeader) => waitsFor.includes(id);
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
