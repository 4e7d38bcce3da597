/** How far each mail tool reaches, and how far it may reach at each level of autonomy. */
import type { AutonomyLevel } from '../../engine/commands.ts';

/** They change nothing. */
export const READ_TOOLS: ReadonlySet<string> = new Set([
  'mail_list_threads',
  'mail_get_thread',
  'mail_search',
  'mail_get_message',
  'mail_list_accounts',
  'mail_navigate',
  'settings_get',
  'cal_list_events',
  'cal_get_event',
  'cal_meeting_brief',
  'mail_extract_attachment',
  'mail_search_local',
  'mail_export_raw',
  'mail_message_timeline',
  'mail_was_sent',
  'mail_prove_never_sent',
  'mail_wait_for_otp',
  'mail_domain_send_capability',
  'mail_send_delivery',
]);

/** Nothing leaves the computer by them. */
export const DRAFT_TOOLS: ReadonlySet<string> = new Set(['mail_compose_draft']);

const UNASKED_TOOLS: ReadonlySet<string> = new Set(['mail_mark_read', 'mail_flag']);

/** Whether the user is asked before it is done. */
export const needsYes = (tool: string): boolean =>
  !READ_TOOLS.has(tool) && !DRAFT_TOOLS.has(tool) && !UNASKED_TOOLS.has(tool);

/** They are about one message. */
export const MESSAGE_TOOLS: ReadonlySet<string> = new Set([
  'mail_mark_read',
  'mail_flag',
  'mail_archive',
  'mail_move',
  'mail_label',
  'mail_quarantine',
  'mail_rsvp',
]);

/** Their yes may hold for a while. */
export const BATCHABLE_TOOLS: ReadonlySet<string> = new Set(['mail_archive', 'mail_move', 'mail_label']);

/** They need calendars on this computer. */
export const DEFERRED_P4: ReadonlySet<string> = new Set(['cal_create_event', 'cal_update_event', 'cal_delete_event']);

/** The most restrictive first. */
const LEVELS: readonly AutonomyLevel[] = ['observe', 'propose', 'confirm', 'auto'];

const LIMITS: Partial<Record<AutonomyLevel, string>> = {
  observe: 'Observe (she never acts)',
  propose: 'Propose (drafts only; you act)',
};

export function autonomyRefusal(tool: string, level: AutonomyLevel): string | null {
  const limit = LIMITS[level];
  if (!limit || READ_TOOLS.has(tool) || (level === 'propose' && DRAFT_TOOLS.has(tool))) return null;
  return `${tool}: refused — Tavren's autonomy is set to ${limit}. Change it in Settings › Tavren to allow this.`;
}

/** The settings show the application's level alone. */
export const mailboxRefusal = (tool: string, level: AutonomyLevel): string =>
  `${tool}: refused — this mailbox's own autonomy is set to ${LIMITS[level]}. settings_set with another autonomy_level asks the user to change it.`;

export const mostRestrictiveAutonomy = (app: AutonomyLevel, account: AutonomyLevel | null): AutonomyLevel =>
  account !== null && LEVELS.indexOf(account) < LEVELS.indexOf(app) ? account : app;
