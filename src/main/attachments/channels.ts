/** What pages may ask of the files in messages. */
import { type AttachmentContentResult } from '../../../bridge/attachments.ts';
import { IPC } from '../../../bridge/channels.ts';
import type { AccountId } from '../../engine/accounts.ts';
import type { Channels } from '../channels/channels.ts';
import {
  fetchEngineAttachmentContent,
  openEngineAttachment,
  openFetchedFile,
  parseEngineDownloadAttachmentRequest,
  parseEngineFetchAttachmentContentRequest,
  type EngineOpenPorts,
  type EngineOpenRequest,
} from './engineAttachments.ts';

/** Files of messages that the engine has not. */
export interface FilesElsewhere {
  /** Whether the file lies there. */
  has(file: EngineOpenRequest): boolean;
  /**
   * The filename in the answer is used when the request brings none.
   */
  fetchBytes(
    file: EngineOpenRequest,
  ): Promise<{ ok: true; bytes: Uint8Array; filename: string } | { ok: false; reason: string }>;
  /**
   * Gives the content to the page itself, where the method above gives bytes for a copy that
   * another program opens.
   */
  fetchPlatformAttachmentContent(file: EngineOpenRequest): Promise<AttachmentContentResult>;
}

export interface AttachmentChannelPorts extends EngineOpenPorts {
  /** Whether the user has the account here, be it to read alone. */
  isReadable(accountId: AccountId): boolean;
  /**
   * Asked first for each request; whatever it doesn't have goes to the engine.
   */
  cloudFiles: FilesElsewhere;
}

const NOT_OWNED = { ok: false, reason: 'not_owned' } as const;

/**
 * Both handlers turn the page's raw input into a request first, and the account is checked before
 * any file is looked for.
 */
export function registerAttachmentChannels(channels: Channels, ports: AttachmentChannelPorts): void {
  channels.handle(IPC.engineDownloadAttachment, (_event, input) =>
    openAttachment(ports, parseEngineDownloadAttachmentRequest(input)),
  );
  channels.handle(IPC.fetchAttachmentContent, async (_event, input) => {
    const request = parseEngineFetchAttachmentContentRequest(input);
    // Must come before the lookup, so that a page learns nothing about files of an account that
    // the user doesn't have here.
    if (isForeign(ports, request)) return NOT_OWNED;
    const { cloudFiles } = ports;
    return cloudFiles.has(request)
      ? cloudFiles.fetchPlatformAttachmentContent(request)
      : fetchEngineAttachmentContent(ports, request);
  });
}

/**
 * An empty account id is let through to the source of the file; only a named account that isn't
 * readable is turned away here.
 */
const isForeign = ({ isReadable }: AttachmentChannelPorts, { accountId }: EngineOpenRequest) =>
  accountId !== '' && !isReadable(accountId);

/** From wherever it lies. */
export async function openAttachment(ports: AttachmentChannelPorts, request: EngineOpenRequest) {
  if (isForeign(ports, request)) return NOT_OWNED;
  if (!ports.cloudFiles.has(request)) return openEngineAttachment(ports, request);
  const fetched = await ports.cloudFiles.fetchBytes(request);
  if (!fetched.ok) return fetched;
  // The name in the request wins over the one that came with the bytes. An empty name in the
  // request stays too, as only a missing one is replaced.
  return openFetchedFile(ports, { ...request, filename: request.filename ?? fetched.filename }, fetched.bytes);
}
