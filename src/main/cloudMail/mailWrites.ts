/** Sorts messages of mailboxes in the cloud, and asks for the permission to. Nothing counts as done before the cloud says so. */
import { PLATFORM_PERMISSIONS, PLATFORM_TRIAGE_ACTIONS } from '../../../bridge/cloud.ts';
import { fieldsOf, isFilledText, isOneOf } from '../../../bridge/values.ts';
import { messageIdFromThreadId, platformNumericId } from '../../shared/cloudIds.ts';
import type { PlatformApiClient } from '../auth/platformApiClient.ts';
import { PROVIDERS_PATH } from '../cloudAccounts/accountSource.ts';
import { ownedBy, parseMessage } from './cloudMessages.ts';
import type { CloudStars } from './cloudStars.ts';
import { isMailChannel, type LinkedMailboxes } from './linkedMailboxes.ts';
import { messagePath } from './mailReads.ts';
import type { PlatformMail } from './platformMail.ts';
import { refusal } from './refusals.ts';

const TRIAGE_PATH = '/api/v1/mail/triage';

/**
 * Keyed by the reasons of failed requests. One that is not listed, such as http_429, passes
 * through reasonForTriagePatch unchanged.
 */
const TRIAGE_REASONS: Partial<Record<string, string>> = {
  http_503: 'triage_disabled',
  http_403: 'forbidden',
  http_404: 'not_found',
  http_400: 'invalid_request',
  http_401: 'unauthorized',
};
export const reasonForTriagePatch = (reason: string): string => TRIAGE_REASONS[reason] ?? reason;

export interface MailWritePorts {
  api: Pick<PlatformApiClient, 'get' | 'patch'>;
  mailboxes: LinkedMailboxes;
  stars: CloudStars;
}

export function createMailWrites({
  api,
  mailboxes,
  stars,
}: MailWritePorts): Pick<PlatformMail, 'triage' | 'requestSendPermissions'> {
  return {
    // Goes from cheap to costly: the request itself, then the mailbox and its rights, then the
    // message, and last the change. Each step returns a refusal of its own, so nothing is patched
    // unless all before it held.
    async triage({ accountId, threadId, action, targetFolderId }) {
      const id = platformNumericId(accountId);
      if (id === null) return refusal('not_platform_account');
      // The type alone does not keep out other actions at run time; delete, for one, is refused
      // here.
      if (!isOneOf(PLATFORM_TRIAGE_ACTIONS, action)) return refusal('invalid_action');
      const target = targetFolderId?.trim();
      if (action === 'move' && !target) return refusal('move_needs_target');
      const messageId = messageIdFromThreadId(accountId, threadId);
      if (messageId === null) return refusal('bad_thread_id');

      // Looked up anew, so that a right withdrawn since the last change already counts for this
      // one.
      const found = await mailboxes.findAnew(accountId);
      if (!found.ok) return refusal('account_unresolved', { ...found, detail: found.reason });
      const { mailbox } = found;
      if (!isMailChannel(mailbox)) return refusal('account_unresolved');
      if (!mailbox.capabilities.triage) return refusal('triage_not_advertised');
      const read = await api.get(messagePath(messageId));
      // The spread hands on what the failed answer carries, such as retryAfterSeconds, while
      // detail keeps the original reason beside the general one.
      if (!read.ok) return refusal('message_read_failed', { ...read, detail: read.reason });
      const message = parseMessage(read.data);
      if (!message) return refusal('message_not_found');
      // The message was fetched by number alone, so it still has to be matched with the mailbox.
      if (!ownedBy(message, mailbox)) return refusal('ownership_mismatch');
      if (!message.external_id) return refusal('no_external_id');
      const answer = await api.patch(TRIAGE_PATH, {
        account_id: id,
        // By which the provider knows it.
        message_id: message.external_id,
        action,
        ...(action === 'move' && { target_folder_id: target }),
      });
      if (!answer.ok) return refusal(reasonForTriagePatch(answer.reason), answer);
      // Noted only after the cloud has accepted the change. The whole message is passed, as the
      // star must also be found from later messages of its conversation.
      if (action === 'star' || action === 'unstar') stars.note(accountId, message, action === 'star');
      return { ok: true };
    },

    async requestSendPermissions({ accountId, capabilities }) {
      const id = platformNumericId(accountId);
      if (id === null) return refusal('not_platform_account');
      // Unknown names are dropped, and only a request with none left is refused.
      const wanted = capabilities.filter((capability) => isOneOf(PLATFORM_PERMISSIONS, capability));
      if (wanted.length === 0) return refusal('no_capabilities');
      const found = await mailboxes.findAnew(accountId);
      // Only account_unresolved is renamed; another failure, such as a network one, keeps its
      // reason.
      if (!found.ok) return refusal(found.reason === 'account_unresolved' ? 'account_not_found' : found.reason, found);
      const { provider } = found.mailbox;
      // The provider becomes part of the path below, so only these two get that far.
      if (provider !== 'google' && provider !== 'm365') return refusal('provider_unsupported');
      const query = new URLSearchParams({ capabilities: wanted.join(',') });
      const answer = await api.get(`${PROVIDERS_PATH}/${provider}/request-permissions?${query}`);
      if (!answer.ok) return refusal(answer.reason, answer);
      const { url } = fieldsOf(answer.data);
      // A blank url counts as none, even though the request itself succeeded.
      return isFilledText(url) ? { ok: true, url } : refusal('no_url');
    },
  };
}
