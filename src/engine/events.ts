/** Everything that the mail engine says: answers carry the `request_id` of their command, pushes come unasked. */
import type { LocalRule, MailRule } from './rules.ts';
import type { AccountId, AccountSummary, SendAsIdentityWire } from './accounts.ts';
import type { CalendarAccountRow, CalendarEventWire } from './calendar.ts';
import type { ContactWire, OAuthTokensWire, OutOfOffice, SettingsPatch } from './commands.ts';
import type { Evidence, MessageTimeline } from './evidence.ts';
import type { EmailAddress, FolderRole, MessageModel, ThreadHeader } from './mail.ts';

export interface OfflineOpFailure {
  op_id: number;
  account_id: AccountId;
  /** The mail task that failed. */
  kind: string;
  message_id: string;
  status: string;
  error: string;
}

export interface SyncState {
  state: 'idle' | 'syncing' | 'connecting' | 'offline' | 'error';
  message?: string;
  /** With "syncing": null before the server has done any work. */
  progress?: number | null;
  /** The account has another server or login: what was known of the former is forgotten, and all is fetched anew. */
  starts_over?: true;
}

export type MailboxQuota =
  | { status: 'reported'; used_bytes: number; limit_bytes?: number; resource: string }
  | { status: 'unavailable'; reason: string };

export type ProbeFailureKind = 'connect' | 'tls' | 'auth' | 'timeout' | 'protocol' | 'certificate';

/** The verdict on one server of an account. */
export interface ProbeLeg {
  leg: 'incoming' | 'outgoing';
  status: 'ok' | 'failed' | 'not_applicable' | 'inconclusive';
  /** With "failed", as is `detail`, the server's own words. */
  kind?: ProbeFailureKind;
  detail?: string;
  /** With "not_applicable". */
  reason?: string;
}

export interface ScheduledSendInfo {
  account_id: AccountId;
  draft_id: string;
  op_id: number;
  subject: string;
  recipients: string[];
  /** Anything but "scheduled", "sending" and "not_sent" counts as uncertain. */
  state: string;
  error?: string;
  send_at_ms: number;
  rfc822: string;
  from_identity?: string;
}

export interface ResendPreview {
  digest: string;
  message_id_header: string;
  from: string[];
  to: string[];
  cc: string[];
  bcc: string[];
  subject: string;
}

export interface SearchMeta {
  source: string;
  query: string;
  status: string;
  hits: number;
  answered_at_ms: number;
  error?: string;
  scope?: unknown;
  control?: unknown;
}

export interface LocalSearchHit {
  thread_id: string;
  account_id: AccountId;
  subject: string | null;
  snippet: string | null;
  last_message_at_ms: number;
  primary_folder: string;
  labels: FolderRole[];
  matched: string[];
  attachment_names: string[];
}

export interface AttachmentIndexItem {
  account_id: AccountId;
  thread_id: string;
  message_id: string;
  attachment_id: string;
  filename: string;
  mime_type: string;
  size_bytes: number;
  subject: string | null;
  from_email: string;
  from_name: string | null;
  date_ms: number;
}

export interface LabelCatalog {
  kind: string;
  labels: { id: string; name: string }[];
}

export interface AccountSettings extends SettingsPatch {
  /** By the provider's ids of rules that have no names there. */
  rule_names?: Record<string, string>;
  /** The names of Google's labels that its list of labels does not show. */
  hidden_labels?: string[];
}

export interface FileAnswer {
  ok: boolean;
  data_base64: string;
  /** Never travels: the same characters, where the main process has left a long file as it came. */
  base64_bytes?: Uint8Array;
  size_bytes: number;
  error?: string;
}

export interface ExtractedFile {
  /** Of the file itself, in lower-case hex. */
  sha256: string;
  filename: string;
  attachment_id: string;
  declared_mime: string;
  /** As its first bytes tell. Null where they say nothing. */
  detected_mime: string | null;
  mime_mismatch: boolean;
}

/** A letter is one draft of one mailbox. */
export interface LetterName {
  account_id: AccountId;
  draft_id: string;
}

/** Answers. Only these settle a request that waits. */
interface Replies {
  task_result: { ok: boolean; error: string | null };
  account_probe_result: { ok: boolean; legs: ProbeLeg[]; error?: string };
  accounts: { accounts: AccountSummary[] };
  thread_headers: { headers: ThreadHeader[] };
  /** Texts for which there is no room are null; `fetch_message` answers with each of them. */
  messages: { messages: MessageModel[] };
  message_result: { message: MessageModel | null };
  search_results: { headers: ThreadHeader[]; meta?: SearchMeta };
  local_search_results: { hits: LocalSearchHit[]; meta: SearchMeta };
  evidence_results: { ok: boolean; evidence?: Evidence; error?: string };
  message_timeline_result: { ok: boolean; timeline?: MessageTimeline; error?: string };
  raw_message_result: FileAnswer & { source: string };
  /** The rest tells of a file that was asked for by its place in the message. */
  attachment_result: FileAnswer & Partial<ExtractedFile>;
  attachment_index_page: {
    ok: boolean;
    items: AttachmentIndexItem[];
    next_cursor: string | null;
    reason?: string;
  };
  settings: { account_id: AccountId; summary: unknown; settings?: AccountSettings };
  rules: { account_id: AccountId; rules: MailRule[] };
  rule_result: { ok: boolean; rule: MailRule | null; lossy?: boolean; warnings?: string[]; error?: string };
  local_rules: { account_id: AccountId; rules: LocalRule[] };
  out_of_office: { out_of_office: OutOfOffice };
  label_catalog: { catalog: LabelCatalog; error?: string };
  snoozed: { items: { message_id: string; wake_ms: number }[]; error?: string };
  offline_ops: { ops: OfflineOpFailure[] };
  only_here: {
    imported_messages: number;
    /** Those among them that belong to mailboxes of that person's in the Tavren cloud, and are hidden with them. */
    imported_into_cloud: number;
    /** To messages, which no server has got yet. */
    waiting_changes: number;
    /** Those whose latest version, or whose end, no server has got yet. */
    drafts: LetterName[];
  };
  scheduled_send: { send: ScheduledSendInfo | null; error?: string };
  scheduled_sends: { sends: ScheduledSendInfo[] };
  resend_preview: { preview: ResendPreview };
  contacts: { contacts: ContactWire[] };
  /** `mailboxes`: mail accounts whose provider's calendars are kept here too, and can only be read. */
  calendar_accounts: { accounts: CalendarAccountRow[]; mailboxes?: AccountId[] };
  calendar_events: { events: CalendarEventWire[]; error?: string };
  calendar_event_result: { item?: CalendarEventWire; error?: string };
  store_write_probe: { ok: boolean; elapsed_ms: number; error?: string };
}

/** Pushes. Some name the request that they belong to; they never settle it. */
interface Pushes {
  error: { message: string };
  /** By the main process: the engine stops now for an erase, and with it all that it was doing. */
  mail_erasing: object;
  /** By the main process: the store is empty, and the mail comes again from the servers. */
  mail_erased: object;
  account_state: {
    account_id: AccountId;
    state: {
      state: 'added' | 'updated' | 'removed';
      summary?: AccountSummary;
      /** By the main process: the mailbox goes on as this account. */
      moved_to?: AccountId;
      /** By the main process: its user has unlinked the mailbox in the cloud. Else one from there may be listed again. */
      is_unlinked?: true;
    };
  };
  sync_status: {
    account_id: AccountId;
    state: SyncState;
    /** Only in what the main process tells a new page again: when the engine said it. */
    said_ms?: number;
  };
  push_status: { account_id: AccountId; state: 'active' | 'renewing' | 'unavailable'; message: string };
  provider_capability_status: {
    account_id: AccountId;
    capability: 'calendar' | 'contacts';
    state: string;
    last_ok_ms?: number;
    error_class?: string;
    /** The server's number for the error. */
    status?: number;
  };
  delta: {
    account_id: AccountId;
    added: ThreadHeader[];
    updated: ThreadHeader[];
    removed: string[];
    /** Those that new mail has just reached. Without it nobody can tell, and any of them may be news. */
    arrived?: string[];
    cursor?: unknown;
  };
  token_request: { account_id: AccountId; request_id: number };
  oauth_authorize_url: { request_id: number; url: string };
  request_stored_oauth_tokens: { account_id: AccountId; request_id: number };
  persist_oauth_tokens: { account_id: AccountId; tokens: OAuthTokensWire };
  export_progress: { request_id: number; messages_written: number; messages_total: number; bytes_written: number };
  export_finished: {
    request_id: number;
    ok: boolean;
    messages: number;
    bytes_written: number;
    bodies_missing: number;
    reason?: string;
  };
  import_progress: {
    request_id: number;
    phase: string;
    messages_done: number;
    messages_total: number;
    imported: number;
    skipped: number;
    failed: number;
    current_file: string;
    bytes_done: number;
    bytes_total: number;
    eta_secs: number | null;
  };
  local_rule_error: { account_id: AccountId; rule_id: number | null; message_id: string | null; error: string };
  offline_op_failed: OfflineOpFailure;
  /** Another program has sent it or thrown it away, or the user has moved it. */
  draft_gone: { account_id: AccountId; draft_id: string };
  /** `subject` is that of the letter, whose lines name it by its ids. */
  send_warnings: { account_id: AccountId; warnings: unknown[]; request_id?: number; subject?: string };
  contacts_changed: { account_id: AccountId };
  calendar_sync_status: {
    calendar_account_id: AccountId;
    state: string;
    last_ok_ms?: number;
    error_class?: string;
    /** The server's number for the error. */
    status?: number;
    next_retry_ms?: number;
    /** The server was asked, and has nothing that is not here already. */
    is_unchanged?: true;
  };
  /** By the main process: one was added, removed, or may be changed from now on, or no longer. */
  calendar_accounts_changed: object;
  mailbox_quota: { account_id: AccountId; quota: MailboxQuota };
}

export type ReplyName = keyof Replies;
export type PushName = keyof Pushes;

type Events = {
  [Name in ReplyName]: { event: Name; request_id: number } & Replies[Name];
} & {
  [Name in PushName]: { event: Name } & Pushes[Name];
};

export type EngineEventName = keyof Events;
export type EngineEvent = Events[EngineEventName];
export type EventOf<Name extends EngineEventName> = Events[Name];
export type ReplyEvent = Events[ReplyName];

export type BrokeredTokenEvent = EventOf<'token_request'>;
export type { EmailAddress, SendAsIdentityWire };
