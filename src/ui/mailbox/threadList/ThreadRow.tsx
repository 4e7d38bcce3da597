/** One conversation in the list. Its actions take the place of its time, so nothing moves under the pointer. */
import { memo, useState, useSyncExternalStore, type CSSProperties, type MouseEvent, type SyntheticEvent } from 'react';
import { TavrenIcon, type TavrenIconProps } from '../../graphics/TavrenIcon.tsx';
import { Menu, type MenuEntry } from '../../design/Menu.tsx';
import { absoluteTimeTitle, type ThreadRowVM } from '../../message/viewModels.ts';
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

const useHasCursor = (list: ThreadListStore, threadId: string): boolean =>
  useSyncExternalStore(list.subscribe, () => list.snapshot().isByKeyboard && list.snapshot().cursorId === threadId);

const RowContent = memo(function RowContent(props: RowContentProps) {
  const { row, isPinned, isMuted, isVip, chip, list, onAction } = props;
  const { threadId, subject, messageCount } = row;
  const isSelected = useSyncExternalStore(list.subscribe, () => list.snapshot().selected.has(threadId));
  const hasCursor = useHasCursor(list, threadId);
  const isConversation = messageCount > 1;
  return (
    <>
      <span className="thread-select">
        <RowButton
          label={isConversation ? `Select conversation ${subject}` : `Select ${subject}`}
          isPressed={isSelected}
          leavesRangeToRow
          onPress={() => list.toggleId(threadId)}
        >
          <TavrenIcon name="select" isFilled={isSelected} />
        </RowButton>
      </span>
      <span className="thread-from">
        <span dir="auto">{row.from}</span>
        {isVip && (
          <abbr title="VIP sender">
            <TavrenIcon name="vip" isFilled />
          </abbr>
        )}
        {isConversation && <small>{numberText.format(messageCount)}</small>}
      </span>
      <time dateTime={row.wakesAt ?? row.iso} title={absoluteTimeTitle(row.wakesAt ?? row.iso)}>
        {row.wakesAt && <TavrenIcon name="snooze" />}
        {row.time}
      </time>
      <span className="thread-subject">
        <span dir="auto">{subject || '(no subject)'}</span> <small dir="auto">{row.snippet}</small>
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
            aria-label={`Account: ${chip.label}`}
          >
            {chip.initials}
          </span>
        )}
      </span>
      <span className="thread-actions">
        {ROW_BUTTONS.map((id) => {
          const { icon, keys, rowButton } = MAIL_ACTIONS[id];
          const isOn = isOnIn(props, id);
          // Whatever a button here switches on has a drawing for that.
          const look = { name: icon, isFilled: isOn === true } as TavrenIconProps;
          return (
            <RowButton
              key={id}
              label={rowButton!(row, isOn === true)}
              isPressed={isOn}
              isReachable={!keys && hasCursor}
              onPress={() => onAction(id, threadId)}
            >
              <TavrenIcon {...look} />
            </RowButton>
          );
        })}
        <MoreActions {...props} isReachable={hasCursor} />
      </span>
    </>
  );
});

/** What the row shows, without the names of its buttons between. */
function spokenRow({ row, isPinned, isMuted, isVip, chip }: RowContentProps): string {
  const parts = [
    row.unread && 'Unread',
    row.from,
    isVip && 'VIP sender',
    row.subject || '(no subject)',
    row.messageCount > 1 && `${numberText.format(row.messageCount)} messages`,
    row.wakesAt ? `Snoozed until ${row.time}` : row.time,
    row.starred && 'Starred',
    row.hasAttachment && 'Has attachments',
    isPinned && 'Pinned',
    isMuted && 'Muted',
    chip && `Account: ${chip.label}`,
    row.snippet,
  ];
  return parts.filter(Boolean).join(', ');
}

/** Its menu is put together when it is first asked for: few rows need one, and each that scrolls by would pay for it. */
function MoreActions({ isReachable, ...content }: RowContentProps & { isReachable: boolean }) {
  const { row, onAction } = content;
  const { subject, threadId } = row;
  const [isOpen, setOpen] = useState<boolean | null>(null);
  const button = {
    type: 'button' as const,
    tabIndex: isReachable ? 0 : -1,
    'aria-label': `More actions for ${subject}`,
    children: <TavrenIcon name="more" />,
  };
  // Whoever comes by keyboard needs the real one from the start: it then begins on its first entry.
  if (isOpen !== null || isReachable) {
    const entries = MAIL_ACTION_IDS.flatMap((id): MenuEntry[] => {
      const { icon, rowMenuItem } = MAIL_ACTIONS[id];
      const label = rowMenuItem?.(row, isOnIn(content, id) === true);
      return label === undefined ? [] : [{ key: id, label, icon, onSelect: () => onAction(id, threadId) }];
    });
    const trigger = <button {...button} onClick={(event) => event.stopPropagation()} />;
    return <Menu trigger={trigger} entries={entries} align="end" isOpen={isOpen ?? false} onOpenChange={setOpen} />;
  }
  const open = (event: SyntheticEvent) => {
    event.preventDefault();
    event.stopPropagation();
    setOpen(true);
  };
  return (
    <button
      {...button}
      aria-haspopup="menu"
      aria-expanded={false}
      onClick={open}
      onKeyDown={(event) => ['Enter', ' ', 'ArrowDown'].includes(event.key) && open(event)}
    />
  );
}

interface RowButtonProps {
  label: string;
  isPressed?: boolean;
  /** For what the keyboard has no key for: in the row under the cursor, Tab leads there. */
  isReachable?: boolean;
  /** With Shift it means what a click on the row does then: all from the last one to this. */
  leavesRangeToRow?: boolean;
  onPress(): void;
  children: React.ReactNode;
}

function RowButton({ label, isPressed, isReachable = false, leavesRangeToRow, onPress, children }: RowButtonProps) {
  return (
    <button
      type="button"
      tabIndex={isReachable ? 0 : -1}
      aria-label={label}
      aria-pressed={isPressed}
      onClick={(event) => {
        if (leavesRangeToRow && event.shiftKey) return;
        event.stopPropagation();
        onPress();
      }}
    >
      {children}
    </button>
  );
}
