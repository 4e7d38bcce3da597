/** What the toolbar above an open conversation offers, and what of it has room. */
import type { ExportOutcome } from '../../bridge/exportHandlers.ts';
import type { IconName } from '../../graphics/names.ts';
import type { ActionItem } from './ActionMenu.tsx';
import { EDIT_DRAFT, MAIL_ACTIONS, RESPONSES, type ResponseId } from './mailActions.ts';

export type StripActionId = ResponseId | 'edit-draft' | 'archive' | 'delete' | 'snooze';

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
  const responses = (['reply', 'reply-all', 'forward'] as const).map((id): StripAction => {
    const { text: label, icon, keys } = RESPONSES[id];
    const tooltip = `${label} (${keys.toUpperCase()})`;
    return { id, group: 'respond', icon, label, name: `${label} (${keys})`, tooltip, keys };
  });
  const { text: editDraft, icon: editIcon } = EDIT_DRAFT;
  const writing: StripAction = {
    id: 'edit-draft',
    group: 'respond',
    icon: editIcon,
    label: editDraft,
    name: editDraft,
    tooltip: editDraft,
  };
  const { archive, delete: remove, snooze } = MAIL_ACTIONS;
  const filing: StripAction[] = [
    { id: 'archive', group: 'file', ...named(archive), name: 'Archive (e)', tooltip: 'Archive (E)' },
    { id: 'delete', group: 'file', ...named(remove), name: 'Delete (#)', tooltip: 'Delete — move to Trash (#)' },
    { id: 'snooze', group: 'file', ...named(snooze), name: 'Snooze', tooltip: 'Snooze' },
  ];
  return [writing, ...responses, ...filing].flatMap((action) =>
    callbacks[action.id] ? [{ ...action, run: callbacks[action.id] }] : [],
  );
}

const named = ({ text: label, icon, keys }: { text: string; icon: IconName; keys?: string }) => ({ label, icon, keys });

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
  return new Set(FIRST_TO_LEAVE.filter((id) => offered.includes(id)).slice(0, excess));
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
