/** Whose mail is shown: that of all mailboxes, or of one. Here a mailbox also gets the name that its user likes. */
import { useEffect, useId, useRef, useState, type KeyboardEvent } from 'react';
import type { AccountId } from '../../../engine/accounts.ts';
import { AccountAvatar } from '../../accountsHub/AccountAvatar.tsx';
import type { AccountSummary } from '../../accountsHub/accountRecord.ts';
import { TavrenIcon } from '../../graphics/TavrenIcon.tsx';
import type { AccountLoadStatus, AccountLoadStatuses } from '../accountLoad.ts';
import { AccountLabelEditor } from './AccountLabelEditor.tsx';
import { moveFocus } from '../../focus.ts';

type SwitchedAccount = Pick<AccountSummary, 'accountId' | 'displayName' | 'importedDisplayName'> &
  Partial<Pick<AccountSummary, 'email'>>;

export interface AccountSwitcherProps {
  accounts: readonly SwitchedAccount[];
  /** Null for all. */
  activeFilter: AccountId | null;
  onSelect(accountId: AccountId | null): void;
  /** A blank label brings the imported name back. Rejects when it was not kept. */
  onRename(accountId: AccountId, label: string): Promise<void>;
  statusByAccount: AccountLoadStatuses;
}

const ALL = 'All accounts';

const countMailboxes = (count: number): string => `${count} ${count === 1 ? 'mailbox' : 'mailboxes'}`;

/**
 * The trigger tells the present choice, and the panel exists only while it is open. Closing by a
 * choice or Escape returns the focus to the trigger; closing because the user went elsewhere
 * leaves it there.
 */
export function AccountSwitcher(props: AccountSwitcherProps) {
  const { accounts, activeFilter, statusByAccount } = props;
  const [isOpen, setOpen] = useState(false);
  const placeRef = useRef<HTMLDivElement>(null);
  const triggerRef = useRef<HTMLButtonElement>(null);
  // Undefined for null, but also for an id that is not among the accounts; both are shown as all
  // accounts.
  const chosen = accounts.find(({ accountId }) => accountId === activeFilter);
  const scope = chosen?.displayName ?? ALL;
  // Undefined for a chosen mailbox whose status has no badge. The spoken label drops it, so no
  // stray comma remains.
  const detail = chosen ? badgeOf(statusByAccount[chosen.accountId]) : countMailboxes(accounts.length);

  useEffect(() => {
    if (!isOpen) return;
    // The place includes the trigger. If a press on it counted as outside, this would close the
    // panel and the click that follows would open it again.
    const closeBeside = ({ target }: Event) => {
      if (!placeRef.current?.contains(target as Node)) setOpen(false);
    };
    document.addEventListener('pointerdown', closeBeside);
    // Catches those who leave with the keyboard, which no pointer event tells.
    document.addEventListener('focusin', closeBeside);
    return () => {
      document.removeEventListener('pointerdown', closeBeside);
      document.removeEventListener('focusin', closeBeside);
    };
  }, [isOpen]);

  const close = () => {
    setOpen(false);
    moveFocus(triggerRef.current);
  };
  return (
    <div ref={placeRef} className="account-switcher-place">
      <button
        ref={triggerRef}
        type="button"
        className="account-switcher"
        aria-label={`Filter by account, currently ${[scope, detail].filter(Boolean).join(', ')}`}
        aria-haspopup="dialog"
        aria-expanded={isOpen}
        onClick={() => setOpen(!isOpen)}
      >
        <strong>{scope}</strong>{' '}
        {chosen ? <StatusBadge status={statusByAccount[chosen.accountId]} /> : <small>{detail}</small>}
        <TavrenIcon name={isOpen ? 'chevron-up' : 'chevron-down'} />
      </button>
      {isOpen && <SwitcherPanel {...props} onClose={close} />}
    </div>
  );
}

/**
 * A status that is not listed here gets no badge, so loading is not announced by one.
 */
const BADGES: Partial<Record<AccountLoadStatus, string>> = { error: 'Couldn’t load', empty: 'No messages' };

const badgeOf = (status: AccountLoadStatus | undefined) => status && BADGES[status];

function StatusBadge({ status }: { status: AccountLoadStatus | undefined }) {
  const text = badgeOf(status);
  return text ? (
    <small className="account-badge" data-status={status}>
      {text}
    </small>
  ) : null;
}

/**
 * Focus stays in the search field while the arrow keys move a marked option, which Enter chooses.
 * Since the panel is mounted anew at each opening, search text, marked option and editing do not
 * outlast it.
 */
function SwitcherPanel(props: AccountSwitcherProps & { onClose(): void }) {
  const { accounts, activeFilter, statusByAccount, onSelect, onRename, onClose } = props;
  const [text, setText] = useState('');
  // Kept as an id and not as a position, so the mark stays on its mailbox when typing shortens the
  // list. Null is the row for all accounts.
  const [activeId, setActiveId] = useState(activeFilter);
  const [editedId, setEditedId] = useState<AccountId | null>(null);
  const searchRef = useRef<HTMLInputElement>(null);
  const listRef = useRef<HTMLDivElement>(null);
  const id = useId();
  useEffect(() => moveFocus(searchRef.current), []);

  const wanted = text.trim().toLowerCase();
  // An empty search is part of any text, so it finds every account. Spaces around the words and
  // their case do not matter.
  const found = accounts.filter(({ displayName, email = '' }) =>
    [displayName, email].some((words) => words.toLowerCase().includes(wanted)),
  );
  // Null stands for all accounts and comes first, but it too must match: “acc” keeps it, “work”
  // drops it.
  const options: (AccountId | null)[] = [
    ...(ALL.toLowerCase().includes(wanted) ? [null] : []),
    ...found.map(({ accountId }) => accountId),
  ];
  // A marked id that the search has removed gives -1, which becomes 0: the first option is marked
  // instead. An empty list also gives 0, so its length has to be checked apart.
  const activeAt = Math.max(0, options.indexOf(activeId));
  // Undefined when the row for all accounts is marked or nothing was found; then there is nothing
  // to rename.
  const active = found.find(({ accountId }) => accountId === options[activeAt]);
  // While a name is edited the rows are no longer a listbox, no marked option is announced and the
  // rename button is gone.
  const isList = editedId === null;
  const idAt = (index: number) => `${id}-${index}`;

  // Closes first, so the focus is sent to the trigger before the owner hears of the choice.
  const choose = (accountId: AccountId | null) => {
    onClose();
    onSelect(accountId);
  };
  const moveTo = (index: number) => {
    setActiveId(options[index] ?? null);
    // Works because every option renders exactly one child, in the same order.
    listRef.current?.children[index]?.scrollIntoView({ block: 'nearest' });
  };
  const handleSearchKey = (event: KeyboardEvent) => {
    const count = options.length;
    // Both arrows go round. With three options, up from the first gives (0 + 3 - 1) % 3 = 2, and
    // down from the last gives 3 % 3 = 0.
    const keys: Record<string, () => void> = {
      ArrowDown: () => moveTo((activeAt + 1) % count),
      ArrowUp: () => moveTo((activeAt + count - 1) % count),
      Enter: () => choose(options[activeAt] ?? null),
    };
    const run = keys[event.key];
    // Other keys go on to the field as usual. An empty list must stop here: a remainder by zero is
    // no position, and Enter would choose all accounts.
    if (!run || count === 0) return;
    event.preventDefault();
    run();
  };
  // The field that had the focus goes away with the editor, so the search field takes it back and
  // the arrow keys work again.
  const endEditing = () => {
    setEditedId(null);
    moveFocus(searchRef.current);
  };

  return (
    // oxlint-disable-next-line jsx-a11y/no-noninteractive-element-interactions -- Escape closes it from each of its controls
    <div
      className="account-panel"
      role="dialog"
      aria-label="Accounts"
      onKeyDown={(event) => {
        // An Escape that the label editor has used arrives here already prevented and must not
        // close the panel.
        if (event.key !== 'Escape' || event.defaultPrevented) return;
        event.preventDefault();
        onClose();
      }}
    >
      <div className="account-search">
        <TavrenIcon name="search" />
        <input
          ref={searchRef}
          type="search"
          aria-label="Search accounts"
          placeholder="Search accounts"
          aria-controls={id}
          aria-activedescendant={options.length > 0 && isList ? idAt(activeAt) : undefined}
          autoComplete="off"
          spellCheck={false}
          value={text}
          onChange={(event) => setText(event.target.value)}
          onKeyDown={handleSearchKey}
        />
      </div>
      <div ref={listRef} id={id} className="account-options" role={isList ? 'listbox' : 'group'} aria-label="Accounts">
        {options.map((accountId, index) => {
          const option = {
            id: idAt(index),
            // A list of choices may hold no field.
            ...(isList && { role: 'option', 'aria-selected': accountId === activeFilter }),
            'data-active': index === activeAt || undefined,
            // The pointer moves the same mark as the arrow keys, so Enter and the rename button
            // follow whichever moved last.
            onPointerMove: () => setActiveId(accountId),
            onClick: () => choose(accountId),
          };
          const check = accountId === activeFilter && <TavrenIcon name="accept" />;
          const account = found.find((one) => one.accountId === accountId);
          // Only the null option has no account, since the other ids were taken from the found
          // ones.
          if (!account) {
            return (
              <div key="all" {...option} className="account-option">
                <span className="account-filter">
                  <TavrenIcon name="filter" />
                </span>
                <span className="account-text">
                  <span>{ALL}</span> <small>{countMailboxes(accounts.length)} · unified inbox</small>
                </span>
                {check}
              </div>
            );
          }
          const { displayName, email } = account;
          // The editor replaces the row without its option properties, so a click in the field
          // does not choose the mailbox.
          if (account.accountId === editedId) {
            return <AccountLabelEditor key={accountId} account={account} onRename={onRename} onEnd={endEditing} />;
          }
          return (
            <div key={accountId} {...option} className="account-option">
              <AccountAvatar accountId={accountId} label={displayName} size={24} />
              <span className="account-text">
                <span>{displayName}</span> {email && email !== displayName && <small>{email}</small>}
              </span>{' '}
              <StatusBadge status={statusByAccount[account.accountId]} />
              {check}
            </div>
          );
        })}
      </div>
      {active && isList && (
        // An option may hold no button. This one lies over the one that the arrow keys or the pointer have chosen.
        <button
          type="button"
          className="account-rename"
          aria-label={`Rename ${active.displayName}`}
          data-tooltip="Rename this account (local label)"
          onClick={() => setEditedId(active.accountId)}
        >
          <TavrenIcon name="edit" />
        </button>
      )}
      {options.length === 0 && (
        <p className="account-none" role="status">
          No accounts match
        </p>
      )}
    </div>
  );
}
