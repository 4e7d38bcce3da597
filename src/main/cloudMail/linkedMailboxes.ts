/** Knows by which provider and address the cloud serves a mailbox. What was once heard is asked again only for a write. */
import type { AccountId } from '../../engine/accounts.ts';
import { platformNumericId } from '../../shared/cloudIds.ts';
import type { PlatformApiClient } from '../auth/platformApiClient.ts';
import {
  channelTypeForProvider,
  type PlatformAccountCapabilities,
  readProviderRows,
  resolveCapabilities,
} from '../cloudAccounts/accountSource.ts';

export interface LinkedMailbox {
  provider: string;
  /** Null for what holds no mail. */
  channelType: string | null;
  /** In lower case; empty when the cloud tells none. */
  email: string;
  capabilities: PlatformAccountCapabilities;
}

/** One in which mail can be read. */
export type MailChannel = LinkedMailbox & { channelType: string };

export const isMailChannel = (mailbox: LinkedMailbox): mailbox is MailChannel => mailbox.channelType !== null;

export type FoundMailbox =
  | { ok: true; mailbox: LinkedMailbox }
  | { ok: false; reason: string; retryAfterSeconds?: number | null };

export type LinkedMailboxes = ReturnType<typeof createLinkedMailboxes>;

export function createLinkedMailboxes(
  api: Pick<PlatformApiClient, 'get'>,
  onProviderResolved: (accountId: AccountId, provider: string) => void,
) {
  const known = new Map<AccountId, LinkedMailbox>();

  async function findAnew(accountId: AccountId): Promise<FoundMailbox> {
    const id = platformNumericId(accountId);
    if (id === null) return { ok: false, reason: 'not_platform_account' };
    const read = await readProviderRows(api);
    if (!read.ok) return read;
    const row = read.rows.find((one) => one.id === id);
    if (!row) {
      // It may have been linked a moment ago, so whoever asks next looks again.
      known.delete(accountId);
      return { ok: false, reason: 'account_unresolved' };
    }
    const { provider, account_email: email } = row;
    const mailbox = {
      provider,
      channelType: channelTypeForProvider(provider),
      email: email.toLowerCase(),
      capabilities: resolveCapabilities(row),
    };
    const isNews = known.get(accountId)?.provider !== provider;
    known.set(accountId, mailbox);
    if (isNews && provider) {
      try {
        onProviderResolved(accountId, provider);
      } catch {
        // Who could not note it hears it again after the next start.
      }
    }
    return { ok: true, mailbox };
  }

  return {
    /** As it was last heard, without asking. */
    recall: (accountId: AccountId): LinkedMailbox | undefined => known.get(accountId),
    async find(accountId: AccountId): Promise<FoundMailbox> {
      const mailbox = known.get(accountId);
      return mailbox ? { ok: true, mailbox } : findAnew(accountId);
    },
    /** What it may do can have changed since. */
    findAnew,
  };
}
