/** Everything that the main process may ask of the mail engine: one JSON object a frame, tagged by `command`. */
import type { LocalRule, MailRule } from './rules.ts';
import type { AccountConfig, AccountId, SendResolution } from './accounts.ts';
import type { CalendarAccountWire, CalendarCredential, CalendarEventWire } from './calendar.ts';
import type { EvidenceQuery } from './evidence.ts';
import type { MailTaskWire } from './tasks.ts';

export interface OAuthTokensWire {
  access_token: string;
  refresh_token?: string;
  expires_at: string;
  scopes?: string[];
  subject_tenant_id?: string;
  subject_object_id?: string;
}

export interface ContactWire {
  account_id: string;
  contact_id?: string;
  /** The first of `emails`, in answers only. */
  email?: string;
  display_name: string | null;
  [field: string]: unknown;
}

export type AutonomyLevel = 'observe' | 'propose' | 'confirm' | 'auto';

export interface OutOfOffice {
  enabled: boolean;
  start?: string;
  end?: string;
  internal_html?: string;
  external_html?: string;
  external_audience: 'none' | 'contacts' | 'all';
  subject?: string;
}

export interface SettingsPatch {
  signature_html?: string;
  autonomy_level?: AutonomyLevel;
  rules_scope_granted?: boolean;
  out_of_office?: OutOfOffice;
}

/** The fields of each command beside its tag and its `request_id`. */
interface CommandFields {
  add_account: { config: AccountConfig };
  test_account: { config: AccountConfig };
  remove_account: { account_id: AccountId };
  rekey_account: { from_account_id: AccountId; to_account_id: AccountId };
  list_accounts: object;
  /** With `takes_over`, the account reads nothing before `rekey_account` has given it the mail of that one. */
  begin_standalone_oauth: { config: AccountConfig; takes_over?: AccountId };
  provide_token: { account_id: AccountId; token: string | null; error: string | null };
  provide_stored_oauth_tokens: { account_id: AccountId; tokens: OAuthTokensWire | null; read_error: boolean };
  probe_store_write: object;
  /** How often to ask the mail servers; zero leaves that to the engine. It is not kept beyond the engine's end. */
  set_sync_interval: { seconds: number };

  list_threads: { account_id: AccountId; folder: string | null; limit: number; offset: number };
  fetch_thread: { thread_id: string; account_id?: AccountId };
  fetch_message: { message_id: string };
  search: { account_id: AccountId; query: string };
  search_local: { query: string; account_id?: AccountId; control_query?: string; limit?: number };
  query_evidence: { account_id: AccountId; query: EvidenceQuery };
  get_message_timeline: { account_id: AccountId; message_id: string };
  list_label_catalog: { account_id: AccountId };
  list_snoozed: { account_id: AccountId };

  execute_task: { account_id: AccountId; task: MailTaskWire };
  /**
   * The same for an agent, who may do less: nothing that deletes or hides mail. A draft it only saves again, and not once
   * somebody else has touched it.
   */
  execute_automated_task: { account_id: AccountId; task: MailTaskWire };
  schedule_send: {
    account_id: AccountId;
    draft_id: string;
    rfc822: string;
    intent: string;
    send_at_ms: number;
    confirm_expires_ms: number;
    subject: string;
    recipients: string[];
    from_identity?: string;
  };
  get_scheduled_send: { account_id: AccountId; draft_id: string };
  list_scheduled_sends: object;
  cancel_scheduled_send: { account_id: AccountId; draft_id: string };
  preview_send_submission: { account_id: AccountId; draft_id: string };
  resolve_send_submission: { account_id: AccountId; draft_id: string; action: SendResolution; intent?: string };
  list_offline_ops: object;
  dismiss_offline_op: { account_id: AccountId; op_id: number };
  /**
   * What would be lost if all mail on this computer were erased, beside the scheduled sends. `person` is signed in to the
   * Tavren cloud, by the name that it has for them.
   */
  list_only_here: { person?: string };

  fetch_attachment: { account_id: AccountId; message_id: string; attachment_id: string };
  extract_attachment: { account_id: AccountId; message_id: string; part: 'attachment' | 'inline'; index: number };
  list_attachments: { account_id?: AccountId; folder?: string; limit: number; cursor?: string };
  export_raw_message: { account_id: AccountId; message_id: string };
  export_mbox: { account_id: AccountId; folder?: string; dest_path: string };
  start_import: { account_id: AccountId; source: string };
  cancel_import: { account_id: AccountId };

  get_settings: { account_id: AccountId };
  set_settings: { account_id: AccountId; patch: SettingsPatch };
  list_rules: { account_id: AccountId };
  create_rule: { account_id: AccountId; rule: MailRule };
  update_rule: { account_id: AccountId; rule_id: string; rule: MailRule };
  delete_rule: { account_id: AccountId; rule_id: string };
  list_local_rules: { account_id: AccountId };
  upsert_local_rule: { account_id: AccountId; rule: LocalRule };
  delete_local_rule: { account_id: AccountId; rule_id: number };
  reorder_local_rules: { account_id: AccountId; rule_ids: number[] };
  get_out_of_office: { account_id: AccountId };
  apply_out_of_office: { account_id: AccountId };
  set_signature: { account_id: AccountId; identity: string; html: string };

  /** Best first, unless they are to be in the order of their names. With an id only that contact, wherever it is kept. */
  query_contacts: { prefix: string; limit: number; offset?: number; by_name?: boolean; contact_id?: string };
  upsert_contact: { contact: ContactWire };
  delete_contact: { account_id: AccountId; contact_id: string };

  list_calendar_accounts: object;
  /** An empty `config_json` leaves the calendar's address as it is. */
  upsert_calendar_account: {
    account: CalendarAccountWire;
    config_json: string;
    credential?: CalendarCredential;
    /** The user adds it now: it is refused unless its server lets us in. */
    is_new?: true;
  };
  remove_calendar_account: { account_id: AccountId };
  /** Those that touch the period, the earliest first. */
  list_calendar_events: { account_id: AccountId | null; since: string | null; until: string; limit: number };
  fetch_calendar_event: { account_id: AccountId; event_id: string };
  create_calendar_event: { account_id: AccountId; event: CalendarEventWire; intent: string };
  update_calendar_event: { account_id: AccountId; event_id: string; event: CalendarEventWire; intent: string };
  delete_calendar_event: { account_id: AccountId; event_id: string; etag: string | null; intent: string };

  set_push_relay_credential: { relay_origin: string; relay_bearer: string };
  start_cloud_push: { config: AccountConfig; relay_account_id: string };
  stop_cloud_push: { account_id: AccountId; reason: string };
  cloud_push_lifecycle: { account_id: AccountId; event: 'reauthorization_required' | 'subscription_removed' };
}

/** The supervisor numbers these three itself when their sender did not. */
interface AcknowledgedFields {
  wake_account: { account_id: AccountId };
  reconnect: { account_id: AccountId };
  set_app_activity: { active: boolean };
}

type Commands = {
  [Name in keyof CommandFields]: { command: Name; request_id: number } & CommandFields[Name];
} & {
  [Name in keyof AcknowledgedFields]: { command: Name; request_id?: number } & AcknowledgedFields[Name];
} & {
  /** The computer's network changed. Nothing answers it, so it has no `request_id`. */
  network_changed: { command: 'network_changed' };
  /** The user has opened the calendar. Whoever comes back to the program is told by `set_app_activity`. */
  look_at_calendars: { command: 'look_at_calendars' };
};

export type CommandName = keyof Commands;
export type ClientCommand = Commands[CommandName];
export type Command<Name extends CommandName> = Commands[Name];

export type ProvideTokenCommand = Command<'provide_token'>;

/**
 * The number under which a command waits for its answer. A notification has none, and tokens come under a number of the
 * engine's own: an answer to them would settle whatever request of the main process has the same.
 */
export function awaitedRequestId(command: ClientCommand): number | undefined {
  switch (command.command) {
    case 'network_changed':
    case 'look_at_calendars':
    case 'provide_token':
    case 'provide_stored_oauth_tokens':
      return undefined;
    default:
      return command.request_id;
  }
}
