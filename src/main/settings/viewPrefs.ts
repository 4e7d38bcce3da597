/** What pages say of their muted conversations and important senders, for those who decide on notifications. */
import { IPC, type MailViewPrefsSync } from '../../../bridge/channels.ts';
import { isFilledText, isRecord } from '../../../bridge/values.ts';
import type { AccountId } from '../../engine/accounts.ts';
import type { Channels } from '../channels/channels.ts';

const MOST_ENTRIES = 10_000;
const LONGEST_ENTRY = 512;

const isEntry = (value: unknown): value is string => isFilledText(value) && value.length <= LONGEST_ENTRY;

const copyOfList = (value: unknown = []): string[] | undefined =>
  Array.isArray(value) && value.length <= MOST_ENTRIES && value.every(isEntry) ? [...value] : undefined;

export function parseMailViewPrefsSync(value: unknown): MailViewPrefsSync | undefined {
  if (!isRecord(value) || !isEntry(value['accountId'])) return undefined;
  const mutedThreadIds = copyOfList(value['mutedThreadIds']);
  const vipSenders = copyOfList(value['vipSenders']);
  return mutedThreadIds && vipSenders && { accountId: value['accountId'], mutedThreadIds, vipSenders };
}

export type ViewPrefs = ReturnType<typeof createViewPrefs>;

/** Kept for this start only: each page tells them anew. */
export function createViewPrefs() {
  const latest = new Map<AccountId, MailViewPrefsSync>();
  return {
    /** What cannot be understood changes nothing. */
    take(message: unknown): void {
      const prefs = parseMailViewPrefsSync(message);
      if (prefs) latest.set(prefs.accountId, prefs);
    },
    mutedThreadIds: (accountId: AccountId): readonly string[] => latest.get(accountId)?.mutedThreadIds ?? [],
    vipSenders: (accountId: AccountId): readonly string[] => latest.get(accountId)?.vipSenders ?? [],
  };
}

export const registerViewPrefsChannel = (channels: Channels, viewPrefs: ViewPrefs): void =>
  channels.on(IPC.mailViewPrefsSync, (_event, message) => viewPrefs.take(message));
