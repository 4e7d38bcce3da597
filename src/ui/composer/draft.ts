/** The letter that is being written, and the ways in which one begins. Nothing here can send: a mode says only what to open. */
import type { AccountId } from '../../engine/accounts.ts';
import type { ComposerDraftSnapshot, DraftFile, DraftInlinePart } from '../../shared/compose/draftSnapshot.ts';
import type { MailtoDraft } from '../../shared/mailto.ts';
import type { FocusClaim } from '../focus.ts';

/** Fills a new letter. It never names a sender. */
export type MailtoSeed = MailtoDraft;

/** A picture within the letter that is answered. Without a digest its bytes could not be had, or are on their way. */
export interface SourceInlineImage {
  cid: string;
  mime: string;
  filename: string;
  sizeBytes?: number;
  sha256?: string;
  isComing?: true;
}

/** The letter that is answered or forwarded. */
export interface SourceMessage {
  messageId: string;
  subject: string;
  /** "Name <address>", or the bare address. */
  from: string;
  to?: string[];
  cc?: string[];
  /** Where answers go instead of to the sender. */
  replyTo?: string[];
  /** The user's own addresses, of all mailboxes. */
  self?: string[];
  /** ISO 8601, or a date as it is to be shown. */
  date: string;
  bodyHtml: string;
  /** Something was written: an empty quotation would lose it. */
  sourceHadBody?: true;
  inlineAttachments?: SourceInlineImage[];
  messageIdHeader?: string | null;
  rfcMessageId?: string;
  rfcReferences?: string[];
  /** For a forward. */
  attachments?: DraftFile[];
  /** Some files or pictures could not come along. */
  originalAttachmentsOmitted?: true;
}

/**
 * What the answered letter brings along and the main process still has to get. The composer opens without it; `joinArrived`
 * puts it into the draft. Until then the letter is not complete, and must not leave.
 */
export interface ComingFiles {
  count: number;
  /** Never rejects. */
  arrived: Promise<ArrivedFiles>;
}

/** What the user has added and the letter does not have yet. */
export interface FileBeingRead {
  id: string;
  name: string;
}

export interface ArrivedFiles {
  pictures: SourceInlineImage[];
  attachments: DraftFile[];
  /** Something could not be had. */
  areSomeMissing: boolean;
}

/** Whoever opens a composer. It never sends. */
export type OnCompose = (mode: ComposeMode, coming?: ComingFiles, claim?: FocusClaim) => void;

/** A draft as it was saved or kept, with its files and its place in the conversation. */
export type DraftReopenSeed = Omit<
  ComposerDraftSnapshot,
  'draftId' | 'accountId' | 'savedAt' | 'revision' | 'writerId' | 'serverSavedAt'
>;

/** `accountId` is the mailbox that the source or the draft lies in: the letter leaves from there. */
export type ComposeMode =
  | { kind: 'new' }
  | { kind: 'mailto'; seed: MailtoSeed }
  | { kind: 'reply'; toAll: boolean; source: SourceMessage; accountId: AccountId }
  | { kind: 'forward'; source: SourceMessage; accountId: AccountId }
  | DraftMode;

/** Where its writer begins. */
export function firstFieldOf(mode: ComposeMode): 'to' | 'body' {
  if (mode.kind === 'reply') return 'body';
  if (mode.kind === 'draft' || mode.kind === 'mailto') return mode.seed.to.length > 0 ? 'body' : 'to';
  return 'to';
}

export interface DraftMode {
  kind: 'draft';
  draftId: string;
  accountId: AccountId;
  seed: DraftReopenSeed;
  /** As the main process knows this version, which may wait in the outbox. */
  revision?: number;
  /** The message of another program that the draft was made of: once saved, the draft stands in its place. */
  replaces?: string;
  /** There are words in it that its mailbox does not have yet. */
  unsaved?: Pick<ComposerDraftSnapshot, 'savedAt' | 'serverSavedAt'>;
}

export type RecipientKind = 'to' | 'cc' | 'bcc';

export interface RecipientChip {
  /** What the user typed or chose. */
  raw: string;
  email: string;
  name?: string;
  /** False for what is no address: it stays in sight until the user mends it. */
  valid: boolean;
}

export type AttachmentRef = DraftFile;
export type InlinePart = DraftInlinePart;

export interface ComposerDraft {
  /** Under which the mail engine saves and sends it. */
  draftId: string;
  mode: ComposeMode;
  to: RecipientChip[];
  cc: RecipientChip[];
  bcc: RecipientChip[];
  subject: string;
  /** Pictures stand in it as `cid:` and lie in `inlineParts`. */
  bodyHtml: string;
  /** Absent means `html`. */
  bodyFormat?: 'html' | 'plain';
  fromAddress: string;
  /** As recipients see it beside the address. */
  fromName?: string;
  attachments: AttachmentRef[];
  inlineParts?: InlinePart[];
  /** Pictures of the quotation that are on their way: as the draft calls them, and as the answered letter did. */
  comingPictures?: { cid: string; sourceCid: string }[];
}
