/** What the other parts of the engine know of the mail store. */
import type { GoogleTab, MessageModel, ThreadHeader } from '../../src/engine/mail.ts';
import type { MessageTask } from '../../src/engine/tasks.ts';
import type { LargeBody } from '../mime/largeBody.ts';
import type { AccountMail } from './accountMail.ts';
import type { Rules } from './ruledMail.ts';

/**
 * Mailboxes of our own begin with this; no server has them, and no synchronisation touches them. After it stands the
 * folder that lists their mail, unless they have one of their own.
 */
export const LOCAL_MAILBOX_PREFIX = 'local:';

/**
 * Numbers up to this one are our own too: a mailbox of the server has them for what it shows before the server has it. No
 * synchronisation takes those copies away.
 */
export const LAST_OWN_UID = -(2 ** 40);

/** A mailbox as the server names it. */
export interface MailboxRef {
  accountId: string;
  path: string;
}

export interface DiscoveredFolder {
  path: string;
  parentPath: string | null;
  displayName: string;
  /** Under which membership and counts are kept: a well-known role, or the path itself. */
  key: string;
  selectable: boolean;
  sortOrder: number;
}

export interface MessageFlags {
  isRead: boolean;
  isStarred: boolean;
  isDraft: boolean;
}

/**
 * What Google says of a message beside its folders. It belongs to the message, whichever copy tells it; what an answer leaves
 * out stays as it was.
 */
export interface GoogleFacts {
  /** The same in every copy. */
  id?: string | undefined;
  isImportant?: boolean | undefined;
  /** Where it stands while it lies in the Inbox. */
  tab?: GoogleTab | undefined;
}

/** One copy of a message on the server. The same message may lie in several mailboxes. */
export interface ServerCopy {
  path: string;
  uidValidity: string;
  uid: number;
}

export interface IncomingMessage {
  uid: number;
  flags: MessageFlags;
  receivedMs: number;
  /** The whole message, or its header block alone while the body is still to come. */
  part: 'whole' | 'header';
  source: Uint8Array;
  google?: GoogleFacts;
  /** With it, the source holds the first bytes of a whole message. */
  large?: LargeBody;
}

/** How far a mailbox has been read. Kept with the mail, so an interrupted synchronisation goes on where it stopped. */
export interface MailboxProgress {
  uidValidity: string;
  uidNext: number;
  highestModseq: string | null;
  /** Every message that the mailbox held when it was first seen is in the store, with its body. */
  isComplete: boolean;
  /** When a look began after which all that the server had was here. To save none keeps the one before. */
  lookedMs?: number | undefined;
}

/** What rules can see of a message. */
export interface RuledMail {
  senderAddress: string;
  subject: string | null;
  /** Not known while only its header is here. */
  hasAttachment: boolean | undefined;
}

/** One that newly arrives in the Inbox. */
export interface NewMail extends RuledMail {
  messageId: string;
}

/** What a rule wants to be done. */
export interface RuledTask {
  accountId: string;
  messageId: string;
  ruleId: number;
  task: MessageTask;
}

/** The conversations that one transaction changed: exactly what the `delta` event carries. */
export interface Delta {
  accountId: string;
  added: ThreadHeader[];
  updated: ThreadHeader[];
  removed: string[];
  /** Those among them that new mail has just reached. */
  arrived?: string[];
}

/**
 * The only writer of mail. Each call is one transaction that leaves threads, membership, counts and search text in
 * agreement; the returned delta is published by the caller's `publish`, after the commit.
 */
export interface MailStore {
  /** With an error (a class word such as "network") the known folders stay. A folder that changes its key takes its mail along. */
  saveFolders(accountId: string, folders: DiscoveredFolder[], error?: string): Delta;
  /** The server's folders. */
  folders(accountId: string): DiscoveredFolder[];
  /** Lists a mailbox of our own among the folders, if it is not there yet. */
  showLocalFolder(accountId: string, path: string, displayName: string): void;

  progress(mailbox: MailboxRef): MailboxProgress | undefined;
  /** Comes after `ingest` has taken what lies below `uidNext`: a moved copy that was not among it is given up. */
  saveProgress(mailbox: MailboxRef, progress: MailboxProgress): Delta;
  /** The paths of all in which messages of the server lie here, whether they are listed or not. */
  filledMailboxes(accountId: string): string[];
  /** The server renumbered or deleted the mailbox: its copies are forgotten. */
  forgetMailbox(mailbox: MailboxRef): Delta;
  /** Whose folders are known: of which server, and by which login. */
  servedBy(accountId: string): string | undefined;
  saveServedBy(accountId: string, login: string): void;
  /** All that any server has said of the account's folders is forgotten, a little with each step. */
  forgetServer(accountId: string): Generator<Delta>;

  /**
   * Adds messages, or completes ones whose header came first. A message that cannot be parsed is stored as far as it
   * can. The engine answers nothing during the write, so hand over some two hundred at a time. Messages numbered from
   * `newsFrom` on have come since the last look at the mailbox; the others have been there for longer.
   */
  ingest(mailbox: MailboxRef, uidValidity: string, messages: IncomingMessage[], newsFrom?: number): Promise<Delta>;
  /** The known copies of a mailbox, all or those among `uids`, with what is still missing. */
  knownUids(mailbox: MailboxRef, uids?: number[]): Map<number, { flags: MessageFlags; hasBody: boolean }>;
  countCopies(mailbox: MailboxRef): number;
  /** By what the server can recognise them, the latest first. */
  latestCopies(mailbox: MailboxRef, below: number, most: number): { uid: number; messageId: string; dateMs: number }[];
  /** In which other mailboxes these lie too, as far as is known. */
  placesBeside(mailbox: MailboxRef, uids: number[]): string[];
  setFlags(mailbox: MailboxRef, flags: Map<number, MessageFlags>): Delta;
  /** Of messages that are here. The others will bring theirs along. */
  setGoogleFacts(mailbox: MailboxRef, facts: Iterable<readonly [uid: number, GoogleFacts]>): Delta;
  /** The tab of each message of the Inbox that has one, and no other has any. Comes in small steps. */
  setTabs(mailbox: MailboxRef, tabs: ReadonlyMap<number, GoogleTab>): Generator<Delta>;
  /** Copies of messages that are here, as Google's ids tell, need not be fetched. Answers those that have to be. */
  linkCopies(
    mailbox: MailboxRef,
    uidValidity: string,
    copies: readonly { uid: number; flags: MessageFlags; google: GoogleFacts }[],
  ): { delta: Delta; missing: number[] };
  removeCopies(mailbox: MailboxRef, uids: number[]): Delta;
  /** After a move on the server. A copy whose new uid is unknown is found again by the next synchronisation. */
  moveCopies(from: MailboxRef, to: MailboxRef, uidValidity: string | null, uids: Map<number, number | null>): Delta;
  /** After the server has put a message, named by its id, into one more mailbox. */
  addCopies(mailbox: MailboxRef, uidValidity: string | null, uids: Iterable<readonly [string, number | null]>): Delta;
  /** From now on messages show as they will be once these tasks are done, whatever the server says meanwhile. */
  followWishes(tasksFor: (messageId: string) => readonly MessageTask[]): void;
  /** From now on these judge what newly arrives in an Inbox, and are told after each time that they wanted something. */
  followRules(rules: Rules): void;
  /** What rules want and no queue has yet; and that it has all of it now. */
  ruledTasks(): RuledTask[];
  endRuledTasks(): void;
  /** The tasks for these messages have changed. */
  showWishes(accountId: string, messageIds: Iterable<string>): Delta;
  /** Goes on to correct who is said to take part in mail of an earlier version, a little with each step. */
  correctSenders(): Generator<Delta[]>;
  /** Goes on to have mail of an earlier version found by plain spellings, a little with each step. */
  spellPlainly(): Generator<void>;
  /** The messages that do not show as the server says. */
  wished(): { messageId: string; accountId: string }[];
  /** The copies in a mailbox that the user sees elsewhere: a change waits for the server, or the message is snoozed. */
  shownElsewhere(mailbox: MailboxRef): number[];
  /** Lets one copy of a mailbox stand for older versions of it that still lie there, so that they are shown no more. */
  supersede(mailbox: MailboxRef, uid: number, olderUids: number[]): Delta;
  /** Hides messages from their folders, each under a key of our own (a snooze), or shows them there again. */
  setLocalFolders(accountId: string, places: Iterable<readonly [messageId: string, key: string | null]>): Delta;
  /** Messages that stand under such a key, for example all whose key begins with "snoozed:". */
  localFolders(accountId: string, keyPrefix: string): { messageId: string; key: string }[];

  /** The messages that came within this time although they are dated earlier, the latest first. Only of this run. */
  cameLate(accountId: string, sinceMs: number, untilMs: number): string[];
  accountOf(messageId: string): string | undefined;
  /** Where it lies on the server, as far as that has been told. A uid below zero stands for one that the server has not told us yet. */
  copies(messageId: string): ServerCopy[];
  /** Google's id of it. Nothing where that is not known, or where Google has the message more than once. */
  googleId(messageId: string): string | undefined;
  message(messageId: string): MessageModel | undefined;
  /** Oldest first. Texts for which one answer has no room are null, the oldest before others; `message` has each of them. */
  thread(threadId: string): MessageModel[];
  threadHeader(threadId: string): ThreadHeader | undefined;
  /** Newest first; without a folder, all of the account. */
  threadHeaders(accountId: string, folder: string | null, limit: number, offset: number): ThreadHeader[];
  /** The conversations of these messages of a mailbox, each once, in the order of the uids. */
  threadsOf(mailbox: MailboxRef, uids: number[]): ThreadHeader[];

  /** What concerns all mail of an account takes many transactions. */
  readonly accountMail: AccountMail;
  close(): void;
}
