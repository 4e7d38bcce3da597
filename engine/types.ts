/**
 * What the engine's parts know of each other. `store/` alone writes conversations and calendars, `server/` connects to mail
 * servers, `rules/` says what is to happen to new mail, `outbound/` carries out what the user changes and sends, `providers/`
 * speaks to the interfaces that Google and Microsoft have beside their mail servers, `push/` hears from the Tavren cloud that
 * something has changed there, `calendars/` keeps calendars in step with their servers, `import/` takes in old mail, `export/`
 * writes mail into files, `commands/` answers the main process.
 */
import type { Database } from 'better-sqlite3-multiple-ciphers';
import type { ImapFlow } from 'imapflow';
import type { AccountConfig, SendAsIdentityWire } from '../src/engine/accounts.ts';
import type { Command, CommandName } from '../src/engine/commands.ts';
import type { EngineEvent } from '../src/engine/events.ts';
import type { ServerFailureKind, ServerFailureWords } from '../src/engine/failures.ts';
import type { GoogleTab, MessageModel, ThreadHeader, WellKnownRole } from '../src/engine/mail.ts';
import type { Clock } from './clock.ts';
import type { LargeBody } from './mime/largeBody.ts';
import type { RuledMail } from './rules/conditions.ts';
import type { LocalRules } from './rules/localRules.ts';
import type { MessageTask } from '../src/engine/tasks.ts';
import type { AccountMail } from './store/accountMail.ts';
import type { Checkpoints } from './store/checkpoints.ts';
import type { Rules } from './store/ruledMail.ts';

// ------------------------------------------------------------------------------------------- store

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
  sizeBytes: number;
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

/** A message that newly arrives in the Inbox, as rules see it. */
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

  accountOf(messageId: string): string | undefined;
  /** Where it lies on the server, as far as that has been told. A uid below zero stands for one that the server has not told us yet. */
  copies(messageId: string): ServerCopy[];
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

// ------------------------------------------------------------------------------------------ server

export type { ServerFailureKind };

/** How a connection came to nothing. */
export type NetworkFault = 'refused' | 'reset' | 'closed' | 'unknown_name' | 'unreachable' | 'proxy';

/** What more than its kind has to be known of some failures. */
export type FailureCause =
  | NetworkFault
  /** Nothing came in time. */
  | 'silent'
  /** The certificate is at fault, and not the connection. */
  | 'certificate'
  /** The answer cannot be understood. */
  | 'strange'
  /** The user has not given the permission. */
  | 'not_granted';

/** Why a server did not do what was asked. The text is for the user and holds no protocol line and no secret. */
export class ServerFailure extends Error {
  override readonly name = 'ServerFailure';
  readonly kind: ServerFailureKind;
  readonly why: FailureCause | undefined;

  constructor(...[kind, message, why]: [...ServerFailureWords, why?: FailureCause]) {
    super(message);
    this.kind = kind;
    this.why = why;
  }
}

/** What a mailbox may stand for. No server has one for "all". */
export type MailboxRole = Exclude<WellKnownRole, 'all'>;

/** Signs in where a provider wants no password. */
export interface AccessToken {
  readonly text: string;
  /** By the steady clock. */
  readonly endsAtMs: number;
  /** So long before its end it is not used any more. */
  readonly leadMs: number;
  /** What the provider says that it opens. */
  readonly scopes?: readonly string[] | undefined;
  /** For one whose end is a guess: the server has hung up, perhaps because of it. */
  hungUp?(): void;
}

export interface AccessTokens {
  /** One that is good for a while. Rejects with `ServerFailure`. */
  current(): Promise<AccessToken>;
  /** Another one, after a server has refused this. */
  instead(refused: AccessToken): Promise<AccessToken>;
}

/** For the mail servers. */
export interface MailTokens extends AccessTokens {
  /** For the interface that the provider has beside them. */
  readonly forInterface: AccessTokens;
  /** Settles once no renewal is on its way. */
  settled(): Promise<unknown>;
}

/** One running account. */
export interface AccountSession {
  readonly config: AccountConfig;
  /** Absent where a password signs in. */
  readonly tokens?: MailTokens | undefined;
  /** Whether a connection stands, as far as is known now. */
  isOnline(): boolean;
  /** Calls back each time the account has come online, so that waiting work is done first. */
  onOnline(listener: () => Promise<void>): () => void;
  /** Calls back each time all folders were looked at. */
  onLooked(listener: () => void): () => void;
  /**
   * Runs work on a signed-in connection apart from the one that watches for new mail. Rejects with `ServerFailure`.
   * With a path, the mailbox is open and locked during the work. Long work has a connection to itself, where the server
   * gives one.
   */
  withImap<T>(work: (client: ImapFlow) => Promise<T>, path?: string, isLong?: boolean): Promise<T>;
  /** Takes over the flags of messages in a mailbox that is open and locked, and answers those that are there. */
  takeFlags(client: ImapFlow, path: string, uids: number[]): Promise<Map<number, MessageFlags>>;
  /** The mailbox that has this role, created where the server lacks it. */
  pathOfRole(role: MailboxRole): Promise<string>;
  /** Looks at a mailbox, or at all, now. Answers whether all could be read. */
  synchronise(path?: string): Promise<boolean>;
  stop(): Promise<void>;
}

export interface Accounts {
  get(accountId: string): AccountSession | undefined;
  all(): AccountSession[];
  /** Calls back for each account that runs already, and for each later one before it connects for the first time. */
  onStarted(listener: (session: AccountSession) => void): () => void;
  /** Calls back after an account was removed, or got another id, so that what others keep under the old id follows. */
  onMoved(listener: (from: string, to: string | undefined) => Promise<void> | void): () => void;
  /** Calls back when an account has another server or login, where the places that others have noted mean nothing. */
  onServerChanged(listener: (accountId: string) => void): () => void;
  /** Tells windows as whom an account may send, as its provider says. */
  showSendAs(accountId: string, identities: SendAsIdentityWire[]): void;
}

// ---------------------------------------------------------------------------------------- commands

export interface Engine extends Clock {
  store: MailStore;
  /** The store's own connection, for the tables beside mail: `send_submission`, settings, contacts. */
  database: Database;
  /** The database beside the store, for what must outlive it. */
  queue: Database;
  accounts: Accounts;
  localRules: LocalRules;
  /** Writes one event to the main process. */
  emit(event: EngineEvent): void;
  /** Emits the change as a `delta`; an empty one says nothing. */
  publish(delta: Delta): void;
  /** The copying of the store's log into its file. */
  checkpoints: Pick<Checkpoints, 'run' | 'settled'>;
  /** One line on the error output. Fixed texts only: no mail, address, secret or protocol line. */
  log(line: string): void;
}

/** Answers one command with its reply event. A throw becomes `task_result` with ok false. */
export type CommandHandler<Name extends CommandName> = (
  command: Command<Name>,
) => Promise<EngineEvent | undefined> | EngineEvent | undefined;

export type CommandHandlers = { [Name in CommandName]?: CommandHandler<Name> };

/** A family of commands, with what it starts. */
export interface CommandFamily {
  handlers: CommandHandlers;
  /** The computer's network has changed: whoever waits for a server tries again now. */
  networkChanged?(): void;
  stop?(): Promise<void> | void;
  /** What others still owe an answer to, once all else has stopped. The process may end before it comes. */
  settled?(): Promise<unknown>;
}
