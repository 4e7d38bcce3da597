/** What crosses between a page and the main process about mailboxes that are linked in the Tavren cloud. No address of a file and no token does. */
import type { AccountId } from '../src/engine/accounts.ts';
import type { ThreadHeader } from '../src/engine/mail.ts';

export interface PlatformListThreadsRequest {
  accountId: AccountId;
  limit?: number;
  /** `nextOffset` of the page before. */
  offset?: number;
  /** That of the page before. Where mail was sorted away since, the page begins so much further up. */
  knownUntil?: string;
  search?: string;
  since?: string;
  until?: string;
}

/** The Inbox, newest first. */
export interface PlatformThreadPage {
  accountId: AccountId;
  /** Fewer than asked for, or none, is not the end: between them lies the mail of another mailbox of the same provider. */
  headers: ThreadHeader[];
  /** Of the whole Inbox, as far as the first page tells. */
  total: number;
  /** Absent after the last page. */
  nextOffset?: number;
  /** The date down to which the cloud's list was read, also where it held other mailboxes' mail. */
  knownUntil?: string;
  /** It comes from the store of this computer, and tells nothing about whether the cloud can be reached. */
  isLocal?: true;
  /** The mailbox could not be read, which is not the same as an empty one. */
  unavailable?: true;
  /** Why: "no_jwt", "network:…", "http_503", "bad_response" of the cloud, or "store_unreadable". */
  reason?: string;
}

export interface PlatformThreadMessagesRequest {
  accountId: AccountId;
  threadId: string;
}

export const PLATFORM_TRIAGE_ACTIONS = ['archive', 'star', 'unstar', 'mark_read', 'mark_unread', 'move'] as const;
export type PlatformTriageAction = (typeof PLATFORM_TRIAGE_ACTIONS)[number];

export interface PlatformTriageRequest extends PlatformThreadMessagesRequest {
  action: PlatformTriageAction;
  /** With "move". */
  targetFolderId?: string;
}

/**
 * `detail` says why a question failed that had to be asked first: "no_jwt", "network:…", "http_503". `retryAfterSeconds`: when
 * the cloud wants to be asked again.
 */
export type PlatformRefusal = { ok: false; reason: string; detail?: string; retryAfterSeconds?: number };
export type PlatformTriageResult = { ok: true } | PlatformRefusal;

export const PLATFORM_PERMISSIONS = ['email_send', 'email_modify'] as const;
export type PlatformPermissionCapability = (typeof PLATFORM_PERMISSIONS)[number];

export interface PlatformRequestPermissionsRequest {
  accountId: AccountId;
  capabilities: PlatformPermissionCapability[];
}

/** That the provider's page was opened. What the user decides there, the list of accounts tells. */
export type PlatformRequestPermissionsResult = { ok: true } | PlatformRefusal;

export interface PlatformFileRequest {
  accountId: AccountId;
  /** Of the message that has the file. */
  threadId: string;
  attachmentId: string;
  filename?: string;
  mime?: string;
}

/** How far a letter came that did not surely leave. */
export type PlatformSendPhase =
  /** Nothing left this computer. */
  | 'local_refusal'
  /** The cloud did not answer, and sends nothing at that point. */
  | 'first_post_unanswered'
  /** The same, but this cloud has been seen to send there. */
  | 'unanswered_may_have_sent'
  | 'server_answered'
  | 'confirm_leg';

export type PlatformSendResult =
  | { ok: true; providerMessageId: string | null; idempotentReplay: boolean }
  | (PlatformRefusal & { phase?: PlatformSendPhase });
