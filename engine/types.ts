/**
 * What the engine's parts know of each other. `store/` alone writes conversations and calendars, `server/` connects to mail
 * servers, `rules/` says what is to happen to new mail, `outbound/` carries out what the user changes and sends, `providers/`
 * speaks to the interfaces that Google and Microsoft have beside their mail servers, `push/` hears from the Tavren cloud that
 * something has changed there, `calendars/` keeps calendars in step with their servers, `import/` takes in old mail, `export/`
 * writes mail into files, `commands/` answers the main process.
 */
import type { Database } from 'better-sqlite3-multiple-ciphers';
import type { ImapFlow, SearchObject } from 'imapflow';
import type { AccountConfig, SendAsIdentityWire } from '../src/engine/accounts.ts';
import type { Command, CommandName } from '../src/engine/commands.ts';
import type { EngineEvent } from '../src/engine/events.ts';
import type { FailureLog } from '../src/engine/failureLog.ts';
import type { ServerFailureKind, ServerFailureWords } from '../src/engine/failures.ts';
import type { WellKnownRole } from '../src/engine/mail.ts';
import type { LocalRules } from './rules/localRules.ts';
import type { Checkpoints } from './store/checkpoints.ts';
import type { Delta, MailStore, MessageFlags } from './store/types.ts';
import type { Clock } from './system/clock.ts';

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
  /** The server's own number for it, where it gave one. */
  status?: number;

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
  /** Searches a mailbox that is open and locked, and answers the newest hits once they are in the store, if only with their headers. */
  findMessages(client: ImapFlow, path: string, query: SearchObject, most: number): Promise<number[]>;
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
  /** For whatever does not work: it writes into the same log. */
  failures: FailureLog;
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
  /** The user wants to see what others have changed in calendars. */
  lookAtCalendars?(): void;
  stop?(): Promise<void> | void;
  /** What others still owe an answer to, once all else has stopped. The process may end before it comes. */
  settled?(): Promise<unknown>;
}
