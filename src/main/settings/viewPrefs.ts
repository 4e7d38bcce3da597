/** What pages say of their muted conversations and important senders, for those who decide on notifications. */
import * as z from 'zod';
import { IPC, type MailViewPrefsSync } from '../../../bridge/channels.ts';
import { isFilledText } from '../../../bridge/values.ts';
import type { AccountId } from '../../engine/accounts.ts';
import type { Channels } from '../channels/channels.ts';

const MOST_ENTRIES = 10_000;
const LONGEST_ENTRY = 512;

const isEntry = (value: unknown): value is string => isFilledText(value) && value.length <= LONGEST_ENTRY;
/** Looked at in one go: a schema for each of thousands of entries would hold up everybody else. */
const entries = z
  .custom<string[]>((value) => Array.isArray(value) && value.length <= MOST_ENTRIES && value.every(isEntry))
  .transform((list) => [...list])
  .default([]);
const VIEW_PREFS = z.object({ accountId: z.custom<string>(isEntry), mutedThreadIds: entries, vipSenders: entries });

export const parseMailViewPrefsSync = (value: unknown): MailViewPrefsSync | undefined =>
  VIEW_PREFS.safeParse(value).data;

export type ViewPrefs = ReturnType<typeof createViewPrefs>;

/** Kept for this start only: each page tells them anew. */
export function createViewPrefs() {
  const latest = new Map<AccountId, MailViewPrefsSync>();
  const listeners = new Set<(accountId: AccountId) => void>();
  return {
    /** What cannot be understood changes nothing. */
    take(message: unknown): void {
      const prefs = parseMailViewPrefsSync(message);
      if (!prefs) return;
      latest.set(prefs.accountId, prefs);
      for (const listener of listeners) listener(prefs.accountId);
    },
    isKnown: (accountId: AccountId): boolean => latest.has(accountId),
    onTaken(listener: (accountId: AccountId) => void): () => void {
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },
    mutedThreadIds: (accountId: AccountId): readonly string[] => latest.get(accountId)?.mutedThreadIds ?? [],
    vipSenders: (accountId: AccountId): readonly string[] => latest.get(accountId)?.vipSenders ?? [],
  };
}

export const registerViewPrefsChannel = (channels: Channels, viewPrefs: ViewPrefs): void =>
  channels.on(IPC.mailViewPrefsSync, (_event, message) => viewPrefs.take(message));
