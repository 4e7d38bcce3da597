/**
 * How mailboxes in the cloud and their messages are named here. A mailbox is "platform:7". A conversation that is read in the
 * cloud goes by its newest message, "platform:7::msg:42"; one from the store of this computer has the engine's id.
 */
import type { AccountId } from '../engine/accounts.ts';

/** Null for every other mailbox, which must never reach the cloud. */
export function platformNumericId(accountId: string): number | null {
  const digits = /^platform:(\d+)$/.exec(accountId)?.[1];
  return digits === undefined ? null : Number(digits);
}

const beginningOf = (accountId: AccountId) => `${accountId}::msg:`;

export const threadIdFor = (accountId: AccountId, messageId: number): string => `${beginningOf(accountId)}${messageId}`;

/** Null for what another mailbox or the engine has named. */
export function messageIdFromThreadId(accountId: AccountId, threadId: string): number | null {
  const beginning = beginningOf(accountId);
  const id = threadId.startsWith(beginning) ? threadId.slice(beginning.length) : '';
  return /^\d+$/.test(id) ? Number(id) : null;
}

/** Whether a conversation was listed by the cloud, which alone can read it. The engine has other names. */
export const isNamedByCloud = (threadId: string): boolean => /^platform:\d+::msg:\d+$/.test(threadId);

/** The mailbox of such a conversation. */
export const accountIdOfCloudThread = (threadId: string): AccountId | null =>
  isNamedByCloud(threadId) ? threadId.slice(0, threadId.indexOf('::')) : null;
