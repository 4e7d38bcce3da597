/** The pages of the menus that the reading toolbar opens. */
import { iconOfFolder } from '../folders/sidebarModel.ts';
import { joinGroups, type ActionEntry, type ActionItem, type ActionMenuPage } from './ActionMenu.tsx';
import { keyHint, MAIL_ACTION_IDS, MAIL_ACTIONS, type MailActionId } from './mailActions.ts';
import { buildMoveMenu, MOVE_TARGETS, type MoveMenuEntry } from './moveMenu.ts';
import type { ReadingToolbarProps } from './ReadingToolbar.tsx';
import { snoozesAt, wakeTimeText } from './snoozePresets.ts';
import type { StripAction } from './toolbarActions.ts';

export type ToolbarPage = 'more' | 'move' | 'snooze';

/**
 * Stands first on the pages reached from "more". It has `opens` in place of `onSelect`, so
 * choosing it changes the page and runs no action.
 */
const BACK: ActionItem = {
  label: 'Back',
  name: 'Back to more actions',
  icon: 'arrow-back',
  opens: 'more',
  isBack: true,
};

/** `moved` are the actions that have no room in the strip. */
export const morePage = (
  moved: readonly StripAction[],
  props: ReadingToolbarProps,
  exports: readonly ActionItem[],
): ActionMenuPage => ({
  id: 'more',
  label: 'More actions',
  entries: joinGroups(moved.map(movedItem), menuOnlyItems(props), exports),
});

/**
 * Snooze needs a time first, so its entry opens the snooze page and its own `run` is left aside.
 * Where `run` is undefined the spread adds nothing, and the entry has no `onSelect`.
 */
const movedItem = ({ id, label, name, icon, keys, run }: StripAction): ActionItem => ({
  key: id,
  label,
  name,
  icon,
  keys,
  shortcut: keyHint(keys),
  ...(id === 'snooze' ? { opens: 'snooze' } : run && { onSelect: run }),
});

/** What asks for more stands last: it leads to a page of its own. */
function menuOnlyItems(props: ReadingToolbarProps): ActionItem[] {
  const items = MAIL_ACTION_IDS.flatMap((id): ActionItem[] => {
    const { text: label, icon, keys, toolbar, asks, menuItem } = MAIL_ACTIONS[id];
    const run = handlerOf(id, props);
    // An action with any `toolbar` value is left out here. Those of the strip that lack room come
    // in through `moved`, so none stands in the menu twice.
    if (toolbar || !run) return [];
    const leads = asks ? { opens: id } : { shortcut: keyHint(keys), onSelect: run };
    // What `menuItem` returns is spread last and so wins over the label, icon and handler before
    // it.
    return [{ key: id, label, icon, keys, ...leads, ...menuItem?.(props) }];
  });
  // `toSorted` is stable: within the entries that open a page, and within those that don't, the
  // order of `MAIL_ACTION_IDS` remains.
  return items.toSorted((one, other) => Number(!!one.opens) - Number(!!other.opens));
}

/** Undefined where the action can't be done, or would change nothing. */
export function handlerOf(id: MailActionId, props: ReadingToolbarProps): (() => void) | undefined {
  const { change, isPossible } = MAIL_ACTIONS[id];
  // Only an explicit `false` rules an action out. One without an `isPossible` test counts as
  // possible.
  if ((props.composeOnly && change) || isPossible?.(props) === false) return undefined;
  return props.actions[id];
}

/** What would only be refused is not asked for. */
const refusedPage = (id: ToolbarPage, label: string, disabledReason: string, isInMore: boolean): ActionMenuPage => ({
  id,
  label,
  entries: [
    ...(isInMore ? [BACK] : []),
    { label: MAIL_ACTIONS[id === 'move' ? 'move' : 'snooze'].text, disabledReason },
  ],
});

export function movePage(props: ReadingToolbarProps): ActionMenuPage {
  const { moveFolders, onMove, onChooseFolder, placesUnavailableReason } = props;
  if (placesUnavailableReason) return refusedPage('move', 'Move to', placesUnavailableReason, true);
  const choose: ActionItem[] = onChooseFolder
    ? [
        {
          label: 'Choose folder…',
          icon: 'search',
          shortcut: 'V',
          keys: MAIL_ACTIONS.move.keys,
          onSelect: onChooseFolder,
        },
      ]
    : [];
  const known = buildMoveMenu(moveFolders);
  // Without a menu built from the mailbox's own folders, the fixed targets stand in, all at depth
  // 0 and with their role as key.
  const targets =
    known ??
    MOVE_TARGETS.map(({ label, role }): MoveMenuEntry => {
      return { kind: 'folder', key: role, label, name: label, role, depth: 0 };
    });
  const destinations = targets.map((target): ActionEntry => {
    if (target.kind === 'separator') return target;
    const { key, label, depth } = target;
    // A container only groups the folders below it, so it becomes a heading that can't be chosen.
    if (target.kind === 'container') return { kind: 'heading', key, label, depth };
    const { name, role } = target;
    // A role that is an object, such as `{ custom: 'Work' }`, gets the plain folder icon.
    const icon = typeof role === 'string' ? iconOfFolder({ role, wellKnown: true }) : 'folder';
    return { key, label, name, icon, depth, onSelect: () => onMove?.(role, label) };
  });
  return { id: 'move', label: 'Move to', entries: [BACK, ...choose, ...destinations] };
}

/** As a page of the larger menu it leads back there. */
export function snoozePage(
  { onSnooze, placesUnavailableReason }: ReadingToolbarProps,
  now: () => Date,
  parent?: 'more',
): ActionMenuPage | null {
  if (!onSnooze) return null;
  if (placesUnavailableReason) {
    return refusedPage('snooze', 'Snooze until', placesUnavailableReason, parent !== undefined);
  }
  // One moment serves all presets, so the times shown beside them agree with each other.
  const opened = now();
  const presets = snoozesAt(opened).map(({ id, label, wake, wakeAt }): ActionItem => {
    return {
      key: id,
      label,
      detail: wakeTimeText(wake, opened),
      // The clock is read again on the click, so a page that has stood open for a while doesn't
      // count from the moment it was opened.
      onSelect: () => onSnooze(wakeAt(now())),
    };
  });
  return { id: 'snooze', label: 'Snooze until', entries: parent ? [BACK, ...presets] : presets };
}
