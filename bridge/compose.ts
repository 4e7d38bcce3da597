/** What the composer needs from outside its page. None of it can send mail. */
import type { AccountId } from '../src/engine/accounts.ts';
import type { ComposerDraftSnapshot } from '../src/shared/compose/draftSnapshot.ts';
import { EMPTY_MAILTO_DRAFT, type MailtoDraft } from '../src/shared/mailto.ts';
import { Relay } from './relay.ts';
import { fieldsOf, textsOf } from './values.ts';

/** Fills a new composer: from a clicked mail link, or empty from the menu. It never names a sender. */
export type MailtoComposeSeed = MailtoDraft;
export const EMPTY_MAILTO_COMPOSE_SEED: MailtoComposeSeed = EMPTY_MAILTO_DRAFT;

/** A file that will leave with a letter. Its bytes lie in the main process, which knows them by their digest. */
export interface AttachmentPick {
  fileName: string;
  mimeType: string;
  sizeBytes: number;
  /** Lower-case hex digest of exactly these bytes. */
  sha256: string;
  /** What the bytes themselves say; null when they say nothing known. */
  detectedMime?: string | null;
  /** The file's name and its bytes disagree; the user is told. */
  typeMismatch?: boolean;
}

export interface AttachmentDrop {
  name: string;
  reason: 'unreadable' | 'oversize' | 'empty' | 'disk_full';
}

/** A file that the user has chosen and nobody has read yet. The page never learns where it lies. */
export interface ChosenFile {
  id: string;
  name: string;
}

export interface PickAttachmentResult {
  picked: AttachmentPick[];
  dropped: AttachmentDrop[];
}

/** Files of a message that is answered or forwarded. They go from the mail engine to the new letter, past the page. */
export interface StageMessageFilesRequest {
  accountId: AccountId;
  messageId: string;
  files: { attachmentId: string; filename: string; mime: string }[];
}

/** What could not be had is missing from the list. */
export type StagedMessageFile = AttachmentPick & { attachmentId: string };

export interface SavedDraftRequest {
  accountId: AccountId;
  messageId: string;
}

export type SavedDraftResult =
  /** `wasSent`: what lies there is the copy of a letter that has left. It opens as a new one, and the copy stays. */
  | { ok: true; draft: ComposerDraftSnapshot; wasSent?: true }
  | { ok: false; reason: 'unreadable' | 'account_unknown'; error: string };

export type KeepDraftResult = { ok: true } | { ok: false; reason: 'invalid_draft' | 'ended' | 'not_written' };

/** `unreadable` are those on the disk that nobody can open; they stay there. */
export type KeptDraftsResult = { ok: true; drafts: ComposerDraftSnapshot[]; unreadable: number } | { ok: false };

/**
 * What was kept of the open letters may be gone: each is to be kept once more, as it is now. The main process raises it in
 * the page, and waits for what a listener adds to its `detail`.
 */
export const KEEP_AGAIN_EVENT = 'tavren-keep-again';
export type KeepAgainEvent = CustomEvent<Promise<unknown>[]>;

/** What happens to a letter outside of the window that hears of it. */
export type DraftNews =
  | { kind: 'changed'; draft: ComposerDraftSnapshot }
  /** It was confirmed in another window, and stays as it is until it is sent or taken back. */
  | { kind: 'held'; draftId: string; isHeld: boolean }
  /** Its writer has closed it in the window that it was moved to: all of it lies in its mailbox. */
  | { kind: 'put_away'; draftId: string }
  /** The window that it was moved to is gone. */
  | { kind: 'moved_back'; draftId: string }
  /** The user was asked about a held letter as its window was to close. */
  | { kind: 'decided'; draftId: string; how: 'send' | 'undo' }
  /** The user of the mailboxes in the cloud has signed out of Tavren, or somebody else has signed in. */
  | { kind: 'cloud_left' }
  /** Nobody may save or send it any more. */
  | { kind: 'ended'; accountId: AccountId; draftId: string; how: 'sent' | 'discarded' };

export type ComposerPopoutOpenResult = { ok: true } | { ok: false; reason: string };

export interface MailtoDefaultClientState {
  /** The user's stored choice. */
  preferred: boolean;
  /** What the operating system reports at this moment. */
  isDefault: boolean;
}

const asAddressList = (value: unknown) => textsOf(value).filter((entry) => entry.trim() !== '');
const asText = (value: unknown) => (typeof value === 'string' ? value : '');

/** Reads five fields by name and no other, so that nothing else can reach the draft. */
export function sanitizeMailtoComposePayload(raw: unknown): MailtoComposeSeed {
  const { to, cc, bcc, subject, body } = fieldsOf(raw);
  return {
    to: asAddressList(to),
    cc: asAddressList(cc),
    bcc: asAddressList(bcc),
    subject: asText(subject),
    body: asText(body),
  };
}

export function coercePopoutOpenResult(raw: unknown): ComposerPopoutOpenResult {
  const { ok, reason } = fieldsOf(raw);
  return ok === true ? { ok } : { ok: false, reason: asText(reason) };
}

export function asMailtoDefaultClientState(raw: unknown): MailtoDefaultClientState {
  const { preferred, isDefault } = fieldsOf(raw);
  return { preferred: preferred === true, isDefault: isDefault === true };
}

export class ComposeOpenRelay extends Relay<MailtoComposeSeed> {
  constructor() {
    super(sanitizeMailtoComposePayload);
  }
}
