/** What pages may ask of the mailboxes that are linked in the cloud. */
import * as z from 'zod';
import { PLATFORM_READ_IPC } from '../../../bridge/channels.ts';
import {
  PLATFORM_PERMISSIONS,
  type PlatformFileRequest,
  type PlatformListThreadsRequest,
  type PlatformRequestPermissionsRequest,
  type PlatformThreadMessagesRequest,
  type PlatformTriageRequest,
} from '../../../bridge/cloud.ts';
import type { Channels } from '../channels/channels.ts';
import { lenientObject, listOf, perhaps, present, trimmedName, trimmedText } from '../channels/schemas.ts';
import type { CloudMail } from './cloudMail.ts';

/**
 * A missing value or one of another type turns into an empty string instead of throwing, so the
 * request still reaches the mail service, and that gives the answer.
 */
const text = z.string().catch('');

/**
 * A bad optional field does not fail the whole request: a limit of "all" still yields a list, and
 * a search of blanks counts as no search.
 */
const LIST = lenientObject({
  accountId: text,
  limit: perhaps(z.number()),
  offset: perhaps(z.number()),
  knownUntil: perhaps(trimmedName),
  search: perhaps(trimmedName),
  since: perhaps(trimmedName),
  until: perhaps(trimmedName),
}).transform(present);
const CONVERSATION = lenientObject({ accountId: text, threadId: text });
/** The client of the cloud judges the action. */
const TRIAGE = lenientObject({
  accountId: text,
  threadId: text,
  action: text,
  targetFolderId: perhaps(z.string()),
}).transform(present);
const PERMISSIONS = lenientObject({ accountId: text, capabilities: listOf(z.enum(PLATFORM_PERMISSIONS)) });
/**
 * One shape serves both opening and downloading. The names are optional, because the cloud's own
 * list of files supplies them.
 */
const FILE = lenientObject({
  accountId: trimmedText,
  threadId: trimmedText,
  attachmentId: trimmedText,
  filename: perhaps(trimmedName),
  mime: perhaps(trimmedName),
}).transform(present);

export const parsePlatformListThreadsRequest = (raw: unknown): PlatformListThreadsRequest => LIST.parse(raw);
export const parsePlatformThreadMessagesRequest = (raw: unknown): PlatformThreadMessagesRequest =>
  CONVERSATION.parse(raw);
/**
 * The cast promises more than was checked: the action is still whatever string the page sent.
 * Whoever takes this request must be ready for an unknown one, which is answered with
 * invalid_action.
 */
export const parsePlatformTriageRequest = (raw: unknown) => TRIAGE.parse(raw) as PlatformTriageRequest;
export const parsePlatformRequestPermissionsRequest = (raw: unknown): PlatformRequestPermissionsRequest =>
  PERMISSIONS.parse(raw);
export const parsePlatformOpenAttachmentRequest = (raw: unknown): PlatformFileRequest => FILE.parse(raw);

/**
 * Each handler parses its raw input before the service sees it, so the service can rely on the
 * shape but not on the ids being real.
 */
export function registerCloudMailChannels(
  channels: Channels,
  mail: Omit<CloudMail, 'observe' | 'registerChannels'>,
): void {
  const { platformListThreads, platformGetThreadMessages, platformTriage, platformRequestSend } = PLATFORM_READ_IPC;
  channels.handle(platformListThreads, (_event, input) => mail.listThreads(parsePlatformListThreadsRequest(input)));
  channels.handle(platformGetThreadMessages, (_event, input) =>
    mail.getThreadMessages(parsePlatformThreadMessagesRequest(input)),
  );
  channels.handle(platformTriage, (_event, input) => mail.triage(parsePlatformTriageRequest(input)));
  // Despite the channel's name, it carries a list of permissions and not just the one to send.
  channels.handle(platformRequestSend, (_event, input) =>
    mail.requestPermissions(parsePlatformRequestPermissionsRequest(input)),
  );
  // Both channels end in the same call, so a change to openFile changes opening and downloading
  // alike.
  for (const channel of [PLATFORM_READ_IPC.platformOpenAttachment, PLATFORM_READ_IPC.platformDownloadAttachment]) {
    channels.handle(channel, (_event, input) => mail.openFile(parsePlatformOpenAttachmentRequest(input)));
  }
}
