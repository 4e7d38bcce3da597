import type { ImapFlow } from 'imapflow';
import type { MailboxRef } from '../store/types.ts';
import { ServerFailure, type Accounts, type AccountSession } from '../types.ts';

/** Works in a mailbox of the server for a reader, to whom a server that lets nobody in is as good as away. */
export const createServerWork =
  (accounts: Accounts) =>
  async <T>(
    { accountId, path }: MailboxRef,
    work: (client: ImapFlow, session: AccountSession) => Promise<T>,
    isLong = false,
  ): Promise<T> => {
    const session = accounts.get(accountId);
    if (!session) throw new ServerFailure('offline', 'offline: the account is not connected');
    try {
      return await session.withImap((client) => work(client, session), path, isLong);
    } catch (error) {
      if (!(error instanceof ServerFailure) || !['tls', 'throttled'].includes(error.kind)) throw error;
      throw new ServerFailure('offline', `offline: ${error.message}`);
    }
  };
