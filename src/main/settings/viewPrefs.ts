/** What pages say of their muted conversations and important senders, for those who decide on notifications. */
import * as z from 'zod';
import { IPC, type MailViewPrefsSync } from '../../../bridge/channels.ts';
import type { AccountId } from '../../engine/accounts.ts';
import { filledText } from '../schemas.ts';
import type { Channels } from '../channels/channels.ts';

const MOST_ENTRIES = 10_000;
const LONGEST_ENTRY = 512;

const entry = filledText.max(LONGEST_ENTRY);
const entries = z.array(entry).max(MOST_ENTRIES).default([]);
const VIEW_PREFS = z.object({ accountId: entry, mutedThreadIds: entries, vipSenders: entries });

export const parseMailViewPrefsSync = (value: unknown): MailViewPrefsSync | undefined =>
  VIEW_PREFS.safeParse(value).data;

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
