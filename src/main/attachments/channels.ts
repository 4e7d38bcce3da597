/** What pages may ask of the files in messages, and of messages as they travelled. */
import { IPC, MESSAGE_EXPORT_RAW_IPC } from '../../../bridge/channels.ts';
import type { FetchRawResult } from '../../../bridge/export.ts';
import { fieldsOf, isFilledText } from '../../../bridge/values.ts';
import type { AccountId } from '../../engine/accounts.ts';
import type { Channels } from '../channels/channels.ts';
import {
  fetchEngineAttachmentContent,
  openEngineAttachment,
  parseEngineDownloadAttachmentRequest,
  parseEngineFetchAttachmentContentRequest,
  type EngineOpenPorts,
} from './engineAttachments.ts';
import { engineFetchRaw } from './engineFetch.ts';

export interface AttachmentChannelPorts extends EngineOpenPorts {
  /** Whether the engine on this computer holds the account. */
  isEngineAccount(accountId: AccountId): boolean;
}

const NOT_OWNED = { ok: false, reason: 'not_owned' } as const;

export function registerAttachmentChannels(channels: Channels, ports: AttachmentChannelPorts): void {
  const isForeign = (accountId: AccountId) => accountId !== '' && !ports.isEngineAccount(accountId);
  channels.handle(IPC.engineDownloadAttachment, async (_event, input) => {
    const request = parseEngineDownloadAttachmentRequest(input);
    return isForeign(request.accountId) ? NOT_OWNED : openEngineAttachment(ports, request);
  });
  channels.handle(IPC.fetchAttachmentContent, async (_event, input) => {
    const request = parseEngineFetchAttachmentContentRequest(input);
    return isForeign(request.accountId) ? NOT_OWNED : fetchEngineAttachmentContent(ports, request);
  });
  channels.handle(MESSAGE_EXPORT_RAW_IPC, async (_event, input): Promise<FetchRawResult> => {
    const { accountId, messageId } = fieldsOf(input);
    if (!isFilledText(accountId) || !isFilledText(messageId)) return { ok: false, reason: 'bad_payload' };
    // What the cloud holds was never on this computer as it travelled.
    if (accountId.startsWith('platform:')) return { ok: false, reason: 'raw_unavailable_platform' };
    return engineFetchRaw(ports.port, () => ports.nextId(), accountId, messageId);
  });
}
