/** Remembers which conversations the user has starred in the cloud, which takes stars and tells of none. */
import type { AccountId } from '../../engine/accounts.ts';
import type { PlatformMessage } from './cloudMessages.ts';

export type CloudStars = ReturnType<typeof createCloudStars>;

type Named = Pick<PlatformMessage, 'id' | 'chat_external_id'>;

export function createCloudStars() {
  const starred = new Set<string>();
  /** A conversation has another message's id as soon as it is answered. */
  const nameOf = (accountId: AccountId, { id, chat_external_id: chatId }: Named) =>
    JSON.stringify([accountId, chatId || id]);
  return {
    has: (accountId: AccountId, message: Named): boolean => starred.has(nameOf(accountId, message)),
    note(accountId: AccountId, message: Named, isStarred: boolean): void {
      if (isStarred) starred.add(nameOf(accountId, message));
      else starred.delete(nameOf(accountId, message));
    },
  };
}
