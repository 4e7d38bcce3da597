/**
 * The mailboxes that are linked in the cloud, as pages use them. Who answers is decided here: `readRouting.ts` for lists and
 * conversations, `cloudSorting.ts` for what is done to them, `cloudFiles.ts` for their files.
 */
import type { OpenAttachmentResult } from '../../../bridge/attachments.ts';
import type {
  PlatformFileRequest,
  PlatformRequestPermissionsRequest,
  PlatformRequestPermissionsResult,
} from '../../../bridge/cloud.ts';
import { type AccountId, isPlatformShapedAccountId } from '../../engine/accounts.ts';
import type { EngineEvent } from '../../engine/events.ts';
import { isSafeAuthorizeUrl } from '../accounts/oauth/authorizeUrl.ts';
import type { MessageFiles } from '../attachments/messageFiles.ts';
import type { Channels } from '../channels/channels.ts';
import type { EngineCommandPort } from '../engine/ports.ts';
import type { MailNotifications } from '../notifications/mailNotifications.ts';
import { registerCloudMailChannels } from './channels.ts';
import { createCloudSorting } from './cloudSorting.ts';
import { createCloudNames } from './cloudNames.ts';
import type { PlatformMail } from './platformMail.ts';
import { createReadRouting, type StoredMail } from './readRouting.ts';

export interface CloudMailPorts {
  cloud: PlatformMail;
  /** Whether the engine has read the mailbox once and keeps it in step. */
  isServedHere(accountId: AccountId): boolean;
  store(): StoredMail;
  engine: Pick<EngineCommandPort, 'onEvent' | 'sendCommand'>;
  notifications: Pick<MailNotifications, 'forgetReadThrough' | 'handleReadThroughArrivals'>;
  files: Pick<MessageFiles, 'open'>;
  /** False when no browser opened. */
  openPage(url: string): Promise<boolean>;
  env: NodeJS.ProcessEnv;
}

export type CloudMail = ReturnType<typeof createCloudMail>;

export function createCloudMail(ports: CloudMailPorts) {
  const { cloud, isServedHere, store, engine, notifications, files, openPage, env } = ports;
  const findName = createCloudNames(cloud);
  /** Whose new mail the engine announces, and the cloud no more. */
  const announcedHere = new Set<AccountId>();

  /** Of the engine, and of the list of linked mailboxes. */
  function observe(event: EngineEvent): void {
    if (event.event === 'delta') takeOver(event.account_id);
    else if (event.event === 'account_state' && event.state.state === 'removed') {
      announcedHere.delete(event.account_id);
      notifications.forgetReadThrough(event.account_id);
    }
  }
  engine.onEvent(observe);

  function takeOver(accountId: AccountId): void {
    if (announcedHere.has(accountId) || !isPlatformShapedAccountId(accountId)) return;
    announcedHere.add(accountId);
    notifications.forgetReadThrough(accountId);
  }

  const service = {
    ...createReadRouting({
      cloud,
      store,
      findName,
      isServedHere,
      onStorePage: takeOver,
      onCloudPage(accountId, headers) {
        if (announcedHere.has(accountId)) return;
        try {
          notifications.handleReadThroughArrivals(accountId, headers);
        } catch (error) {
          console.warn('[tavren-mail][cloud-mail] new mail was not announced', error);
        }
      },
      debug(line) {
        // Read each time: it may be switched on while the program runs.
        if (env['TAVREN_DEBUG_ENGINE_RAIL'] === '1') console.log(`[engine-oauth-rail] ${line}`);
      },
    }),

    triage: createCloudSorting({ cloud, store, findName, isServedHere, engine }),

    /** What the user decides on the provider's page, the next list of accounts tells. */
    async requestPermissions(request: PlatformRequestPermissionsRequest): Promise<PlatformRequestPermissionsResult> {
      const answer = await cloud.requestSendPermissions(request);
      if (!answer.ok) return answer;
      const isOpen = isSafeAuthorizeUrl(answer.url) && (await openPage(answer.url));
      return isOpen ? { ok: true } : { ok: false, reason: 'bad_authorize_url' };
    },

    async openFile({ threadId, ...file }: PlatformFileRequest): Promise<OpenAttachmentResult> {
      if (!file.accountId || !threadId) return { ok: false, reason: 'missing_fields' };
      if (!file.attachmentId) return { ok: false, reason: 'missing_id' };
      return files.open({ ...file, messageId: threadId });
    },
  };

  return {
    ...service,
    observe,
    registerChannels(channels: Channels): void {
      registerCloudMailChannels(channels, service);
    },
  };
}
