/** What the Tavren cloud does with the mailboxes that are linked there. Every outcome is a value. */
import type {
  PlatformListThreadsRequest,
  PlatformRefusal,
  PlatformRequestPermissionsRequest,
  PlatformSendResult,
  PlatformThreadMessagesRequest,
  PlatformThreadPage,
  PlatformTriageRequest,
  PlatformTriageResult,
} from '../../../bridge/cloud.ts';
import type { AccountId } from '../../engine/accounts.ts';
import type { MessageModel } from '../../engine/mail.ts';
import type { PlatformSendRequest } from '../sending/platformSend.ts';

/** A file as the cloud offers it, under an address that is good for a short while. */
export interface PlatformDownload {
  id: string;
  filename: string;
  mime_type: string;
  size_bytes: number;
  url: string;
}

export type PlatformDownloadsResult = { ok: true; downloads: PlatformDownload[] } | { ok: false; reason: string };

export interface PlatformMail {
  /** With `isAnywhere` each message by itself, also what was sent or has left the Inbox. */
  list(request: PlatformListThreadsRequest & { isAnywhere?: boolean }): Promise<PlatformThreadPage>;
  /** Oldest first; empty where nothing could be read. */
  getThreadMessages(request: PlatformThreadMessagesRequest): Promise<MessageModel[]>;
  resolveAttachmentDownloads(request: PlatformThreadMessagesRequest): Promise<PlatformDownloadsResult>;
  send(request: PlatformSendRequest): Promise<PlatformSendResult>;
  triage(request: PlatformTriageRequest): Promise<PlatformTriageResult>;
  /** The address of the provider's page on which the user gives the permission. */
  requestSendPermissions(
    request: PlatformRequestPermissionsRequest,
  ): Promise<{ ok: true; url: string } | PlatformRefusal>;
  /** "google", "m365", "proton"…; null while nobody knows. */
  resolveProvider(accountId: AccountId): Promise<string | null>;
  /** What was last heard, without asking. */
  cachedSendCapability(accountId: AccountId): boolean;
}
