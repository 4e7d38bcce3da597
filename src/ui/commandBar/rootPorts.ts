/** What the window hands to the command bar: its way to all mail, and its way to change some. */
import type { AccountId } from '../../engine/accounts.ts';
import type { TavrenBridge } from '../bridge/bridge.ts';
import { isReadInCloud } from '../mailbox/accountLoad.ts';
import type { CommandSink, MailTasks } from '../mailTasks.ts';
import { normalizeMailboxSearchPortResult, type MailboxSearchPort } from './mailboxSearch.ts';

export function rootSearchPort(
  live: Pick<TavrenBridge['live'], 'platformListThreads' | 'search'>,
  isInCloud: (accountId: AccountId) => boolean = isReadInCloud,
): MailboxSearchPort {
  /** The store has nothing of it, and the cloud looks through its Inbox. */
  const searchInCloud = async (search: string, accountId: AccountId, limit: number) => {
    const { headers, unavailable, reason } = await live.platformListThreads({ accountId, search, limit });
    if (unavailable) throw new Error(reason);
    return { headers };
  };
  return {
    search: async (query, accountId, limit) =>
      isInCloud(accountId)
        ? searchInCloud(query, accountId, limit)
        : normalizeMailboxSearchPortResult(await live.search({ accountId, query, limit })),
    searchHere: async (query, accountId, limit) =>
      isInCloud(accountId)
        ? { headers: [] }
        : normalizeMailboxSearchPortResult(await live.search({ accountId, query, limit, localOnly: true })),
  };
}

/** Rejects with the engine's own words when it refuses, be it at once or once it has tried. */
export function rootCommandSink(tasks: Pick<MailTasks, 'run'>): CommandSink {
  return async ({ account_id, request_id, task }) => {
    const outcome = await tasks.run(account_id, task);
    if (!outcome.ok) throw new Error(outcome.error);
    return { accepted: true, requestId: request_id };
  };
}
