/** What the bulk bar can do with the selected conversations, each action once for its icon, its menu entry and its key. */
import type { IconName } from '../../graphics/names.ts';
import { countText } from './bulkActions.ts';
import { BULK_ACTION_KEYSHORTCUTS, type BulkKeyHandlers } from './bulkKeys.ts';
import { MAIL_ACTIONS } from './mailActions.ts';
import type { BulkActionBarProps } from './BulkActionBar.tsx';

const KEYED = ['archive', 'delete', 'move', 'label', 'star', 'mark-read', 'mark-unread'] as const;
type KeyedAction = (typeof KEYED)[number];

export interface BulkBarAction {
  key: KeyedAction | 'mark-all-read';
  text: string;
  icon: IconName;
  /** With the count, for the icon alone. */
  name: string;
  keys?: string;
  tier: 'primary' | 'secondary' | 'menu';
  handler?: (() => void) | undefined;
  disabledReason?: string;
}

const PRIMARY: ReadonlySet<KeyedAction> = new Set(['archive', 'delete', 'move']);

export function bulkBarActions(props: BulkActionBarProps): BulkBarAction[] {
  const { count, folderTotal, labelUnavailableReason, onMarkAllReadInFolder } = props;
  const handlers: Record<KeyedAction, (() => void) | undefined> = {
    archive: props.onArchive,
    delete: props.onDelete,
    move: props.onMove,
    label: props.onLabel,
    star: props.onStar,
    'mark-read': props.onMarkRead,
    'mark-unread': props.onMarkUnread,
  };
  const actions = KEYED.map((key): BulkBarAction => {
    const { text, icon } = MAIL_ACTIONS[key];
    const disabledReason = key === 'label' && !handlers.label ? labelUnavailableReason : null;
    return {
      key,
      text,
      icon,
      name: `${text} ${countText(count)}`,
      keys: BULK_ACTION_KEYSHORTCUTS[key],
      tier: PRIMARY.has(key) ? 'primary' : 'secondary',
      handler: handlers[key],
      ...(disabledReason && { disabledReason }),
    };
  }).filter(({ handler, disabledReason }) => handler || disabledReason);
  if (!onMarkAllReadInFolder || folderTotal === null) return actions;
  const text = `Mark all ${countText(folderTotal)} in folder read`;
  const markAll = { key: 'mark-all-read', text, icon: 'mark-all-read', name: text, tier: 'menu' } as const;
  return [...actions, { ...markAll, handler: onMarkAllReadInFolder }];
}

/** Of several keys the first one is shown. */
export const shortcutHint = (keys: string | undefined): string | undefined =>
  keys?.split(' ')[0]?.replace('Delete', 'Del');

export const bulkKeyHandlers = (props: BulkActionBarProps, actions: readonly BulkBarAction[]): BulkKeyHandlers => ({
  ...Object.fromEntries(actions.map(({ key, handler }) => [key, handler])),
  'select-all-loaded': props.onSelectAllLoaded,
  clear: props.onClear,
  'select-by-sender': props.selectBySenderLabel ? props.onSelectBySender : undefined,
  'select-similar-domain': props.selectSimilarDomainLabel ? props.onSelectSimilarDomain : undefined,
  'select-similar-subject': props.selectSimilarSubjectLabel ? props.onSelectSimilarSubject : undefined,
  'select-all-matches': props.beyondLoadedHint ? props.onSelectAllMatches : undefined,
});
