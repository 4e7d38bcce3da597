/** What the toolbar above an open conversation offers, and what of it has room. */
import type { ExportOutcome } from '../../bridge/exportHandlers.ts';
import type { IconName } from '../../graphics/names.ts';
import type { ActionItem } from './ActionMenu.tsx';
import {
  EDIT_DRAFT,
  keyHint,
  MAIL_ACTION_IDS,
  MAIL_ACTIONS,
  RESPONSES,
  type ActionLook,
  type MailAction,
  type MailActionId,
  type ResponseId,
} from './mailActions.ts';

export type StripActionId = ResponseId | 'edit-draft' | MailActionId;

export interface StripAction {
  id: StripActionId;
  group: 'respond' | 'file';
  icon: IconName;
  label: string;
  /** With its key, for assistive technology. */
  name: string;
  tooltip: string;
  keys?: string | undefined;
  run?: (() => void) | undefined;
}

export type StripCallbacks = Partial<Record<StripActionId, (() => void) | undefined>>;

/** In the order of the strip. What has no callback is not offered. */
export function stripActions(callbacks: StripCallbacks): StripAction[] {
  const responses = (['reply', 'reply-all', 'forward'] as const).map((id) => buttonOf(id, 'respond', RESPONSES[id]));
  const filing = MAIL_ACTION_IDS.filter((id) => MAIL_ACTIONS[id].toolbar === 'button').map((id) =>
    buttonOf(id, 'file', MAIL_ACTIONS[id]),
  );
  return [buttonOf('edit-draft', 'respond', EDIT_DRAFT), ...responses, ...filing].flatMap((action) =>
    callbacks[action.id] ? [{ ...action, run: callbacks[action.id] }] : [],
  );
}

function buttonOf(
  id: StripActionId,
  group: StripAction['group'],
  { text: label, icon, keys, hint }: ActionLook & Pick<MailAction, 'hint'>,
): StripAction {
  const key = keys?.split(' ')[0];
  const name = key ? `${label} (${key})` : label;
  const tooltip = (hint ? `${label} — ${hint}` : label) + (key ? ` (${keyHint(key)})` : '');
  return { id, group, icon, label, name, tooltip, keys };
}

/** A button without its label, and its share of the gaps. */
const CONTROL_PX = 36;
const FIRST_TO_LEAVE: readonly StripActionId[] = [
  'snooze',
  'forward',
  'reply-all',
  'delete',
  'archive',
  'reply',
  'edit-draft',
];

/** From these widths on there is room for the labels of the first group, and of both. */
const RESPOND_LABELS_PX = 432;
const ALL_LABELS_PX = 652;
export const STRIP_STEPS = [0, 1, 2, 3, 4, 5, 6, 7, 8]
  .map((controls) => controls * CONTROL_PX)
  .concat(RESPOND_LABELS_PX, ALL_LABELS_PX);

/** A draft among other letters takes the room that the labels of the second group have elsewhere. */
export function hasRoomForLabels(
  group: StripAction['group'],
  offered: readonly StripActionId[],
  stripPx: number | undefined,
): boolean {
  if (stripPx === undefined) return true;
  const isCrowded = offered.includes('edit-draft') && offered.includes('reply');
  if (group === 'file') return stripPx >= ALL_LABELS_PX && !isCrowded;
  return stripPx >= (isCrowded ? ALL_LABELS_PX : RESPOND_LABELS_PX);
}

/** The actions that have no room beside the button of the menu that takes them in. */
export function actionsWithoutRoom(
  offered: readonly StripActionId[],
  stripPx: number | undefined,
  hasMenu: boolean,
): ReadonlySet<StripActionId> {
  if (stripPx === undefined) return new Set();
  const room = Math.floor(stripPx / CONTROL_PX);
  if (offered.length + (hasMenu ? 1 : 0) <= room) return new Set();
  const excess = offered.length - Math.max(0, room - 1);
  const leaving = offered.toSorted((one, other) => FIRST_TO_LEAVE.indexOf(one) - FIRST_TO_LEAVE.indexOf(other));
  return new Set(leaving.slice(0, excess));
}

export type ExportId = 'print' | 'printConversation' | 'printToPdf' | 'saveAsEml' | 'saveAllAttachments' | 'viewSource';

export const EXPORT_OVERFLOW_LABELS: Readonly<Record<ExportId, string>> = {
  print: 'Print',
  printConversation: 'Print conversation',
  printToPdf: 'Print to PDF',
  saveAsEml: 'Save as .eml',
  saveAllAttachments: 'Save all attachments',
  viewSource: 'View source',
};

const EXPORTS: readonly { id: ExportId; icon: IconName; name?: string }[] = [
  { id: 'print', icon: 'print', name: 'Print message' },
  { id: 'printConversation', icon: 'thread' },
  { id: 'printToPdf', icon: 'file-text' },
  { id: 'saveAsEml', icon: 'save', name: 'Save message as eml' },
  { id: 'saveAllAttachments', icon: 'attachments' },
  { id: 'viewSource', icon: 'view-source', name: 'View message source' },
];

/** Whoever has nothing to tell answers nothing. */
export type RunExport = () => Promise<ExportOutcome | undefined> | ExportOutcome | Promise<void> | void;

export const exportItems = (
  handlers: Partial<Record<ExportId, RunExport | undefined>>,
  onRun: (run: RunExport) => void,
): ActionItem[] =>
  EXPORTS.flatMap(({ id, ...look }) => {
    const run = handlers[id];
    return run ? [{ label: EXPORT_OVERFLOW_LABELS[id], ...look, onSelect: () => onRun(run) }] : [];
  });
