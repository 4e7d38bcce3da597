/**
 * Words what the user is asked before an agent changes something: what the main process has read about it, and what the
 * change will do. What an agent merely adds is not shown, and what can't be shown whole is not asked at all.
 */
import { fieldsOf, isFilledText, isRecord } from '../../../bridge/values.ts';
import { isPlausibleEmail } from '../../shared/calendarLimits.ts';
import { localTimeFormat } from '../../shared/localTime.ts';
import { clipped, MOST_RECIPIENTS, neutraliseDialogText, wholeDaysOf } from '../../shared/sending/dialogText.ts';
import type { ToolArguments } from '../auth/toolRequest.ts';
import { isLabelRemoved } from './batchGrants.ts';
import { resolveCreatedFolder, resolveFolderKey, resolveNewFolderName } from './engineStore.ts';
import { BATCH_APPROVAL_TTL_MS } from './executor.ts';
import type { BatchScope } from './mailTool.ts';

export interface AgentActionPrompt {
  title: string;
  message: string;
  /** Several lines. */
  detail: string;
}

/** What the main process has read about the message that is to be changed. Empty where it does not say. */
export interface TargetMessageView {
  subject: string;
  from: string;
  date: string;
}

/**
 * Holds for the guests and for those left out separately, not for their sum.
 */
export const MAX_DIALOG_RECIPIENTS = MOST_RECIPIENTS;
export const MAX_DIALOG_ADDRESS_CHARS = 320;
/** What a setting says may go to others later, without another question. */
const DETAIL_MAX = 4000;

/** Others may hear of these, so all of them are listed. */
const RECIPIENT_TOOLS = new Set(['cal_create_event', 'cal_update_event']);

/**
 * Keyed by the full tool name. A tool without an entry gets a general title and its own name in
 * the message.
 */
const ACTION_COPY: Record<string, Pick<AgentActionPrompt, 'title' | 'message'>> = {
  mail_archive: { title: 'Confirm archiving', message: 'Archive this message?' },
  mail_quarantine: { title: 'Confirm quarantine', message: 'Set this message aside?' },
  mail_move: { title: 'Confirm move', message: 'Move this message?' },
  mail_label: { title: 'Confirm label change', message: 'Change the labels of this message?' },
  settings_set: { title: 'Confirm settings change', message: 'Change the settings of this mailbox?' },
  mail_create_folder: { title: 'Confirm new folder', message: 'Create this folder?' },
  mail_rename_folder: { title: 'Confirm folder change', message: 'Rename this folder?' },
  mail_delete_folder: { title: 'Confirm folder change', message: 'Delete this folder?' },
  cal_create_event: { title: 'Confirm calendar change', message: 'Create this event?' },
  cal_update_event: { title: 'Confirm calendar change', message: 'Change this event? It will be as follows.' },
  cal_delete_event: { title: 'Confirm calendar change', message: 'Delete this event?' },
};

/**
 * The short names get the same question as the full ones, since describeAgentAction translates
 * them before it looks anything up.
 */
const FOLDER_ALIASES: Record<string, string> = {
  create_folder: 'mail_create_folder',
  rename_folder: 'mail_rename_folder',
  delete_folder: 'mail_delete_folder',
};

/**
 * The lines come in this order, whatever the order of the arguments: a call that names
 * out_of_office first and the signature last still shows the signature first.
 */
const SETTINGS = {
  signature_html: 'New signature',
  autonomy_level: 'Autonomy for this account',
  rules_scope_granted: 'Allow rules access',
  out_of_office: 'Out-of-office',
  auto_archive: 'Auto-archive (not supported — will be refused)',
};

type Field = [label: string, value: unknown];

/**
 * Null and undefined both become empty text, which lets callers put "(none given)" or "(no title)"
 * in its place.
 */
function textOf(value: unknown): string {
  if (typeof value === 'string') return value;
  try {
    return value === null ? '' : (JSON.stringify(value) ?? '');
  } catch {
    // JSON.stringify throws on a value that contains itself and on a BigInt.
    return '(unreadable value)';
  }
}

const show = (value: unknown): string => clipped(textOf(value));

/** A role such as "inbox", or the folder that the user made under this name. */
const folderOf = (value: unknown): unknown => fieldsOf(value)['custom'] ?? value;

/** What the tool is going to act on; null for a tool that nobody here knows. */
function actedFields(tool: string, args: ToolArguments): Field[] | null {
  // An empty list and null differ: archiving has nothing to add to the lines about the message,
  // while null makes describeAgentAction list every argument as the agent's own words.
  switch (tool) {
    case 'mail_archive':
      return [];
    case 'mail_quarantine':
      return [['Move to folder', 'Tavren Quarantine (created if missing; recoverable)']];
    case 'mail_move':
      return [['Move to folder', folderOf(args['to'])]];
    case 'mail_label':
      return [[isLabelRemoved(args) ? 'Remove label' : 'Add label', folderOf(args['label'])]];
    case 'settings_set':
      // Goes by the presence of the key, not by its value, so emptying the signature is shown too,
      // as "New signature: (none given)".
      return Object.entries(SETTINGS).flatMap(([key, label]): Field[] => (key in args ? [[label, args[key]]] : []));
    case 'mail_create_folder': {
      const { name, parent } = resolveCreatedFolder(args);
      return [['Folder name', name], ...(parent ? [['Inside', parent] satisfies Field] : [])];
    }
    case 'mail_rename_folder':
      return [
        ['Folder', resolveFolderKey(args)],
        ['New name', resolveNewFolderName(args)],
      ];
    case 'mail_delete_folder':
      return [['Folder', resolveFolderKey(args)]];
    default:
      return null;
  }
}

/**
 * Being a type guard, it also lets calendarWriteLines treat the guests as strings once all of them
 * have passed.
 */
const isShownAddress = (value: unknown): value is string =>
  typeof value === 'string' && value.length <= MAX_DIALOG_ADDRESS_CHARS && isPlausibleEmail(value);

const eventTime = localTimeFormat({ dateStyle: 'full', timeStyle: 'short' });

/**
 * Text that is no date is shown as it came, so the user sees what the agent wrote and not an
 * invalid time.
 */
function timeOf(value: unknown): string {
  const text = show(value);
  const ms = Date.parse(text);
  return Number.isNaN(ms) ? text || '(none given)' : eventTime.format(ms);
}

interface EventGuests {
  /** Whether the calendar tells them. */
  isInviting: boolean;
  /** Who is a guest now and will be none. */
  leftOut: readonly string[];
}

/** Null where somebody could not be shown. */
function calendarWriteLines(tool: string, args: ToolArguments, { isInviting, leftOut }: EventGuests): string[] | null {
  // The fields may stand under event or directly in the arguments. The event id is read from the
  // arguments in both cases.
  const event = args['event'] ?? args;
  if (!isRecord(event)) return null;
  const { subject, start, end, location, rrule, organizer_email: organizer = null, notes } = event;
  const attendees = event['attendees'] ?? [];
  if (!Array.isArray(attendees) || Math.max(attendees.length, leftOut.length) > MAX_DIALOG_RECIPIENTS) return null;
  const guests = attendees.map((guest) => fieldsOf(guest)['email']);
  // One guest without a showable address refuses the whole question. Leaving only that line out
  // would hide somebody who may hear of the event.
  if (!guests.every(isShownAddress) || (organizer !== null && !isShownAddress(organizer))) return null;

  const isAllDay = event['all_day'] === true;
  // From 7 January to 9 January, both at midnight, gives 7 as the first day and 8 as the last.
  // Where no whole days come out, the times are shown as for any other event.
  const days = isAllDay ? wholeDaysOf(start, end) : null;
  const isDeletion = tool === 'cal_delete_event';
  // A deletion, or a change of which the calendar tells nobody, must not speak of invitations.
  const lead = isInviting && !isDeletion ? 'Invitations go to' : 'Guests';
  // A deletion without guests says nothing about them, while a new or changed event says
  // "Invitations: none".
  return [
    ...(tool === 'cal_create_event' ? [] : [`Event id: ${show(args['event_id']) || '(none given)'}`]),
    `Title: ${show(subject) || '(no title)'}`,
    `Starts: ${days ? days.first : timeOf(start)}`,
    `Ends: ${days ? days.last : timeOf(end)}`,
    ...(isAllDay ? ['All day: yes'] : []),
    ...(isFilledText(location) ? [`Where: ${show(location)}`] : []),
    ...(isFilledText(rrule) ? [`Repeats: ${show(rrule)}`] : []),
    ...(event['repeats'] === true ? ['The other meetings of its series stay.'] : []),
    `Organizer: ${organizer === null ? '(not set — your calendar account)' : neutraliseDialogText(organizer)}`,
    ...(guests.length > 0 ? [`${lead} (${guests.length}):`] : isDeletion ? [] : ['Invitations: none']),
    ...guests.map((email) => `  • ${neutraliseDialogText(email)}`),
    ...(leftOut.length > 0 ? [`No longer among the guests (${leftOut.length}):`] : []),
    ...leftOut.map((email) => `  • ${clipped(email)}`),
    // Guests get them too. They come last, where they push nobody out of sight.
    ...(isFilledText(notes) ? [`Notes: ${neutraliseDialogText(notes)}`] : []),
  ];
}

/** Null for an action that is refused without a question. */
export function describeAgentAction(
  tool: string,
  args: ToolArguments,
  account: string,
  target: TargetMessageView | null,
  { isInviting = true, leftOut = [] }: Partial<EventGuests> = {},
): AgentActionPrompt | null {
  // Everything below goes by this name, except the general message, which shows the name that was
  // called.
  const canonical = FOLDER_ALIASES[tool] ?? tool;
  const copy = ACTION_COPY[canonical] ?? {
    title: 'Confirm mailbox change',
    message: `Tavren wants to run: ${show(tool)}`,
  };
  const lines = account ? [`Account: ${show(account)}`] : [];
  if (typeof args['message_id'] === 'string' || typeof args['thread_id'] === 'string') {
    // Whatever the tool, a message that has not been read can't be described, so the user isn't
    // asked about it.
    if (!target) return null;
    lines.push(`Message: ${show(target.subject) || '(no subject)'}`);
    if (target.from) lines.push(`From: ${show(target.from)}`);
    if (target.date) lines.push(`Date: ${show(target.date)}`);
  }

  // Deleting an event is worded like the other two only if the event came along. Without it,
  // actedFields knows no fields either, and the bare arguments are listed as the agent's words.
  const isOnCalendar = RECIPIENT_TOOLS.has(canonical) || (canonical === 'cal_delete_event' && isRecord(args['event']));
  const fields = isOnCalendar ? null : actedFields(canonical, args);
  if (isOnCalendar) {
    const event = calendarWriteLines(canonical, args, { isInviting, leftOut });
    if (!event) return null;
    lines.push(...event);
  } else if (fields) {
    // Neutralised but not clipped, so that a value which is too long reaches the length check
    // below instead of being shortened unnoticed.
    for (const [label, value] of fields)
      lines.push(`${label}: ${neutraliseDialogText(textOf(value)) || '(none given)'}`);
  } else {
    lines.push('', 'Details supplied by Tavren (the AI) — check each one:');
    for (const [key, value] of Object.entries(args)) lines.push(`${show(key)}: ${show(value)}`);
  }
  lines.push('', 'Choose Confirm only if this is what you want Tavren to do.');

  const detail = lines.join('\n');
  // An event is returned at any length, its guests having been limited above. Otherwise known
  // fields over 4000 characters give null, as an out-of-office text of 5000 does, and the listing
  // for an unknown tool is cut to 3999 and an ellipsis.
  if (isOnCalendar || detail.length <= DETAIL_MAX) return { ...copy, detail };
  return fields ? null : { ...copy, detail: `${detail.slice(0, DETAIL_MAX - 1)}…` };
}

/** Allows the same for a while. */
export function batchAllowLabel({ action, target }: BatchScope): string {
  // The target is neutralised as well, since it becomes part of the label of a choice.
  const name = `“${neutraliseDialogText(target)}”`;
  const what = {
    archive: `archiving to ${name}`,
    move: `moves to ${name}`,
    add_label: `adding the label ${name}`,
    remove_label: `removing the label ${name}`,
  }[action];
  // The minutes come from the lifetime of the approval itself, so the label follows when that
  // changes: 600,000 ms reads as 10 min.
  return `Allow ${what} for this chat (${Math.round(BATCH_APPROVAL_TTL_MS / 60_000)} min)`;
}
