/** Whose words a letter for a mailbox in the Tavren cloud holds: several people may sign in there on one computer. */
import { type AccountId, isPlatformShapedAccountId } from '../../engine/accounts.ts';

export interface CloudReader {
  /** Who is signed in to Tavren, or was until the session ended by itself. Empty after a sign-out. */
  cloudOwner(): string;
  /** Whether the cloud lists the mailbox for them. Another way to sign in may name the same person otherwise. */
  isOfCloudOwner(accountId: AccountId): boolean;
}

export interface CloudWritten {
  accountId: AccountId;
  /** Who was signed in when it was written. */
  owner?: string | undefined;
}

export const isOfOther = ({ accountId, owner }: CloudWritten, reader: CloudReader): boolean =>
  isPlatformShapedAccountId(accountId) &&
  owner !== undefined &&
  owner !== reader.cloudOwner() &&
  !reader.isOfCloudOwner(accountId);
