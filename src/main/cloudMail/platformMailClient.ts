/** The mailboxes that the user has linked in the Tavren cloud, as the rest of the program reads, sorts and sends with them. */
import type { AccountId } from '../../engine/accounts.ts';
import type { PlatformApiClient } from '../auth/platformApiClient.ts';
import { createCloudStars } from './cloudStars.ts';
import { createLinkedMailboxes } from './linkedMailboxes.ts';
import { createMailReads } from './mailReads.ts';
import { createMailSend } from './mailSend.ts';
import { createMailWrites } from './mailWrites.ts';
import type { PlatformMail } from './platformMail.ts';

export interface PlatformMailPorts {
  api: Pick<PlatformApiClient, 'get' | 'patch' | 'postRaw'>;
  /** Whether the user has the mailbox here. Nobody fetches files of another. */
  isOwned(accountId: AccountId): boolean;
  /** Whether its letters may go out under the present sign-in. Without any, the cloud's client says so itself. */
  mayLeave?(accountId: AccountId): boolean;
  /** Once for each mailbox whose provider is heard. */
  onProviderResolved?(accountId: AccountId, provider: string): void;
}

export function createPlatformMailClient({
  api,
  isOwned,
  mayLeave = isOwned,
  onProviderResolved,
}: PlatformMailPorts): PlatformMail {
  const mailboxes = createLinkedMailboxes(api, (accountId, provider) => onProviderResolved?.(accountId, provider));
  const stars = createCloudStars();
  return {
    ...createMailReads({ api, mailboxes, stars, isOwned }),
    ...createMailWrites({ api, mailboxes, stars }),
    send: createMailSend(api, mayLeave),
    async resolveProvider(accountId) {
      const found = await mailboxes.find(accountId);
      return found.ok ? found.mailbox.provider || null : null;
    },
    cachedSendCapability: (accountId) => mailboxes.recall(accountId)?.capabilities.send ?? false,
  };
}
