/** What pages may ask of the files in messages. */
import { IPC } from '../../../bridge/channels.ts';
import type { AccountId } from '../../engine/accounts.ts';
import type { Channels } from '../channels/channels.ts';
import {
  fetchEngineAttachmentContent,
  openEngineAttachment,
  parseEngineDownloadAttachmentRequest,
  parseEngineFetchAttachmentContentRequest,
  type EngineOpenPorts,
} from './engineAttachments.ts';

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
}
