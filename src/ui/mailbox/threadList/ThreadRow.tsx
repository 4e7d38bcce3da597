/** One conversation in the list. Its actions take the place of its time, so nothing moves under the pointer. */
import { memo, useState, useSyncExternalStore, type CSSProperties, type KeyboardEvent, type MouseEvent } from 'react';
import { TavrenIcon, type TavrenIconProps } from '../../graphics/TavrenIcon.tsx';
import { Menu, type MenuEntry } from '../../design/Menu.tsx';
import { RowButton } from '../../design/RowButton.tsx';
import { absoluteTimeTitle, subjectOf, type ThreadRowVM } from '../../message/viewModels.ts';
import { MAIL_ACTION_IDS, MAIL_ACTIONS, takesAway, type MailActionId } from '../triage/mailActions.ts';
import type { ThreadListStore } from './listState.ts';

export interface AccountChip {
  initials: string;
  color: string;
  label: string;
}

interface RowContentProps {
  row: ThreadRowVM;
  isPinned: boolean;
  isMuted: boolean;
  isVip: boolean;
  chip: AccountChip | undefined;
  list: ThreadListStore;
  onAction(action: MailActionId, threadId: string): void;
}

export interface ThreadRowProps extends RowContentProps {
  id: string;
  /** From the top of the list, in pixels. */
  offsetPx: number;
  position: number;
  count: number;
  isOpen: boolean;
  isDraggable: boolean;
  onPress(event: MouseEvent, threadId: string): void;
}

const numberText = new Intl.NumberFormat();

/** What takes the row away stands last, so nobody meets it on the way to another. */
const ROW_BUTTONS = MAIL_ACTION_IDS.filter((id) => MAIL_ACTIONS[id].rowButton).toSorted(
  (one, other) => Number(takesAway(one)) - Number(takesAway(other)),
);

function isOnIn({ row, isPinned, isMuted, isVip }: RowContentProps, action: MailActionId): boolean | undefined {
  const { toggles } = MAIL_ACTIONS[action];
  return toggles && { starred: row.starred, pinned: isPinned, muted: isMuted, vip: isVip }[toggles];
}

/** Its place changes with every row that comes or goes above it, so what it shows is drawn apart. */
export const ThreadRow = memo(function ThreadRow(props: ThreadRowProps) {
  const { id, offsetPx, position, count, isOpen, isDraggable, onPress, ...content } = props;
  const { row, isMuted, list } = content;
  const { threadId } = row;
  const isSelected = useSyncExternalStore(list.subscribe, () => list.snapshot().selected.has(threadId));
  // The open conversation is marked as it is. Where the cursor stands elsewhere, the next key would act unseen.
  const hasCursor = useSyncExternalStore(list.subscribe, () => {
    const { cursorId, isByKeyboard } = list.snapshot();
    return cursorId === threadId && (isByKeyboard || !isOpen);
  });
  const marks = { unread: row.unread, starred: row.starred, muted: isMuted, selected: isSelected, cursor: hasCursor };
  const classes = Object.entries(marks).flatMap(([name, isOn]) => (isOn ? [name] : []));
  return (
    // oxlint-disable-next-line jsx-a11y/click-events-have-key-events, jsx-a11y/interactive-supports-focus -- the list has the keys and the focus
    <div
      id={id}
      className={['thread', ...classes].join(' ')}
      role="option"
      aria-label={spokenRow(content)}
      aria-selected={isSelected}
      aria-current={isOpen || undefined}
      aria-posinset={position}
      aria-setsize={count}
      draggable={isDraggable}
      style={{ transform: `translateY(${offsetPx}px)` }}
      onClick={(event) => {
        // A click in the row's menu arrives here too, though the menu lies elsewhere.
        if (event.currentTarget.contains(event.target as Node)) onPress(event, threadId);
      }}
    >
      <RowContent {...content} />
    </div>
  );
});

const RowContent = memo(function RowContent(props: RowContentProps) {
  const { row, isPinned, isMuted, isVip, chip, list, onAction } = props;
  const { threadId, messageCount } = row;
  const subject = subjectOf(row);
  const isSelected = useSyncExternalStore(list.subscribe, () => list.snapshot().selected.has(threadId));
  const isConversation = messageCount > 1;
  return (
    <>
      <span className="thread-select">
        <RowButton
          label={isConversation ? `Select conversation ${subject}` : `Select ${subject}`}
          aria-pressed={isSelected}
          leavesRangeToRow
          icon={{ name: 'select', isFilled: isSelected }}
          onPress={() => list.toggleId(threadId)}
        />
      </span>
      <span className="thread-from">
        <span dir="auto">{row.from}</span>
        {isVip && (
          <abbr title="VIP sender">
            <TavrenIcon name="vip" isFilled />
          </abbr>
        )}
        {isConversation && <small data-drawn={numberText.format(messageCount)} />}
      </span>
      <time dateTime={row.wakesAt ?? row.iso} title={absoluteTimeTitle(row.wakesAt ?? row.iso)}>
        {row.wakesAt && <TavrenIcon name="snooze" />}
        {` ${row.time} `}
      </time>
      <span className="thread-subject">
        <span dir="auto">{subject}</span> <small dir="auto">{row.snippet}</small>
      </span>
      <span className="thread-marks">
        {isMuted && (
          <abbr title="Muted">
            <TavrenIcon name="mute" />
          </abbr>
        )}
        {isPinned && (
          <abbr title="Pinned">
            <TavrenIcon name="pin" isFilled />
          </abbr>
        )}
        {row.hasAttachment && (
          <abbr title="Has attachments">
            <TavrenIcon name="attachments" />
          </abbr>
        )}
        {row.starred && (
          <abbr title="Starred">
            <TavrenIcon name="star" isFilled />
          </abbr>
        )}
        {chip && (
          <span
            className="account-chip"
            style={{ '--account-color': chip.color } as CSSProperties}
            role="img"
            aria-label={`Account: ${chip.label}`}
            data-drawn={chip.initials}
          />
        )}
      </span>
      <span className="thread-actions">
        {ROW_BUTTONS.map((id) => (
          <RowButton key={id} {...lookOf(id, props)} onPress={() => onAction(id, threadId)} />
        ))}
        <MoreActions {...props} />
      </span>
    </>
  );
});

/** First what marks it, then all that the row shows in its own words and their order, without the names of its buttons. */
function spokenRow({ row, isPinned, isMuted, isVip, chip }: RowContentProps): string {
  const parts = [
    row.unread && 'Unread',
    row.wakesAt && 'Snoozed',
    row.starred && 'Starred',
    isVip && 'VIP sender',
    isPinned && 'Pinned',
    isMuted && 'Muted',
    row.hasAttachment && 'Has attachments',
    row.messageCount > 1 && `${numberText.format(row.messageCount)} messages`,
    row.from,
    row.time,
    subjectOf(row),
    row.snippet,
    chip && `Account: ${chip.label}`,
  ];
  return parts.filter(Boolean).join(', ');
}

function lookOf(action: MailActionId, content: RowContentProps) {
  const { icon, rowButton } = MAIL_ACTIONS[action];
  const isPressed = isOnIn(content, action);
  // Whatever a button here switches on has a drawing for that.
  const look = { name: icon, isFilled: isPressed === true } as TavrenIconProps;
  return { label: rowButton!(content.row, isPressed === true), 'aria-pressed': isPressed, icon: look };
}

const moreLabel = ({ row }: RowContentProps) => `More actions for ${subjectOf(row)}`;

const menuOf = (content: RowContentProps): MenuEntry[] =>
  MAIL_ACTION_IDS.flatMap((id): MenuEntry[] => {
    const { icon, rowMenuItem } = MAIL_ACTIONS[id];
    const label = rowMenuItem?.(content.row, isOnIn(content, id) === true);
    return label === undefined
      ? []
      : [{ key: id, label, icon, onSelect: () => content.onAction(id, content.row.threadId) }];
  });

/** Its menu is put together when it is first asked for: few rows need one, and each that scrolls by would pay for it. */
function MoreActions(content: RowContentProps) {
  const [isOpen, setOpen] = useState<boolean | null>(null);
  const button = { label: moreLabel(content), icon: { name: 'more' } } as const;
  if (isOpen === null) return <RowButton {...button} aria-haspopup="menu" onPress={() => setOpen(true)} />;
  const trigger = <RowButton {...button} />;
  return <Menu trigger={trigger} entries={menuOf(content)} align="end" isOpen={isOpen} onOpenChange={setOpen} />;
}

export interface CursorActionsProps extends RowContentProps {
  /** As in the list itself. */
  onKeyDown(event: KeyboardEvent): void;
}

/** What the cursor's row offers and no key does. Tab leads there from the list, and it is drawn over the row then. */
export function CursorActions({ onKeyDown, ...content }: CursorActionsProps) {
  const { row, onAction } = content;
  return (
    // oxlint-disable-next-line jsx-a11y/no-noninteractive-element-interactions -- its buttons have the focus
    <div className="cursor-actions thread-actions" role="group" aria-label={subjectOf(row)} onKeyDown={onKeyDown}>
      {ROW_BUTTONS.filter((id) => !MAIL_ACTIONS[id].keys).map((id) => {
        const { label, icon, ...state } = lookOf(id, content);
        return (
          <button key={id} type="button" aria-label={label} {...state} onClick={() => onAction(id, row.threadId)}>
            <TavrenIcon {...icon} />
          </button>
        );
      })}
      <Menu
        trigger={
          <button type="button" aria-label={moreLabel(content)}>
            <TavrenIcon name="more" />
          </button>
        }
        entries={menuOf(content)}
        align="end"
      />
    </div>
  );
}
