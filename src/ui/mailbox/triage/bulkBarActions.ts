/** What the bulk bar can do with the selected conversations, each action once for its icon, its menu entry and its key. */
import type { IconName } from '../../graphics/names.ts';
import { countText } from './bulkActions.ts';
import type { BulkKeyHandlers } from './bulkKeys.ts';
import { MAIL_ACTION_IDS, MAIL_ACTIONS, takesAway, type MailActionId } from './mailActions.ts';
import type { BulkActionBarProps } from './BulkActionBar.tsx';

export interface BulkBarAction {
  key: MailActionId | 'mark-all-read';
  text: string;
  icon: IconName;
  /** With the count, for the icon alone. */
  name: string;
  /**
   * Listed as in `aria-keyshortcuts`, with spaces between alternatives; `shortcutHint` shows just
   * the first.
   */
  keys?: string | undefined;
  tier: 'primary' | 'secondary' | 'menu';
  /**
   * Missing only on an entry that stays visible to give its `disabledReason`.
   */
  handler?: (() => void) | undefined;
  disabledReason?: string;
}

/**
 * Sorting by this rank is stable, so actions of equal rank keep their order from
 * `MAIL_ACTION_IDS`.
 */
const placeOf = (id: MailActionId) => (takesAway(id) ? 0 : MAIL_ACTIONS[id].asks ? 1 : 2);

/** What puts mail away comes first, then what asks where to. */
const IN_BAR = MAIL_ACTION_IDS.filter((id) => MAIL_ACTIONS[id].bulkBar !== 'key').toSorted(
  (one, other) => placeOf(one) - placeOf(other),
);

/**
 * An action appears if the props hold a handler for it. Without one it is dropped, unless it has a
 * reason to show for being disabled.
 */
export function bulkBarActions(props: BulkActionBarProps): BulkBarAction[] {
  const { count, folderTotal, labelUnavailableReason, onMarkAllReadInFolder } = props;
  const actions = IN_BAR.map((key): BulkBarAction => {
    const { text, icon, keys, bulkBar } = MAIL_ACTIONS[key];
    const handler = props.actions[key];
    // Labelling alone can stay in the bar without a handler, and only while a reason is given. A
    // null or empty reason lets the filter below remove it too.
    const disabledReason = key === 'label' && !handler ? labelUnavailableReason : null;
    return {
      key,
      text,
      icon,
      name: `${text} ${countText(count)}`,
      keys,
      tier: bulkBar === 'always' ? 'primary' : 'secondary',
      handler,
      ...(disabledReason && { disabledReason }),
    };
  }).filter(({ handler, disabledReason }) => handler || disabledReason);
  // The entry states the folder's size, so it is left out while that is unknown. A total of 0
  // still passes.
  if (!onMarkAllReadInFolder || folderTotal === null) return actions;
  const text = `Mark all ${countText(folderTotal)} in folder read`;
  // Its number is the folder's total, not the selected `count`: with 3 selected of 1,200 it says
  // 1,200.
  const markAll = { key: 'mark-all-read', text, icon: 'mark-all-read', name: text, tier: 'menu' } as const;
  return [...actions, { ...markAll, handler: onMarkAllReadInFolder }];
}

/** Of several keys the first one is shown. */
export const shortcutHint = (keys: string | undefined): string | undefined =>
  keys?.split(' ')[0]?.replace('Delete', 'Del');

/**
 * An undefined handler makes `dispatchBulkKey` return false, so the key press goes on its way.
 * With nothing selected, the mail actions are not spread in at all, while selecting and clearing
 * still work. All of `props.actions` is passed, so actions kept out of the bar as `'key'` still
 * answer to their key.
 */
export const bulkKeyHandlers = (props: BulkActionBarProps): BulkKeyHandlers => ({
  ...(props.count > 0 && props.actions),
  'select-all-loaded': props.onSelectAllLoaded,
  clear: props.onClear,
  'select-by-sender': props.selectBySenderLabel ? props.onSelectBySender : undefined,
  'select-similar-domain': props.selectSimilarDomainLabel ? props.onSelectSimilarDomain : undefined,
  'select-similar-subject': props.selectSimilarSubjectLabel ? props.onSelectSimilarSubject : undefined,
  'select-all-matches': props.beyondLoadedHint ? props.onSelectAllMatches : undefined,
});
