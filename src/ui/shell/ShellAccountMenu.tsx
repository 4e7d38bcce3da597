/** The menu behind the user's initials: how everything is connected, which mailbox is active, and where to add one. */
import { Popover } from 'radix-ui';
import { createContext, useContext, useEffect, useRef, useState, type KeyboardEvent, type ReactNode } from 'react';
import type { AccountId } from '../../engine/accounts.ts';
import { knownHealth, type AccountStatusesInput } from '../accountStatus/bannerModel.ts';
import { classifyShellFreshness } from '../accountStatus/freshness.ts';
import { AccountAvatar } from '../accountsHub/AccountAvatar.tsx';
import { cloudConnection, type AccountSummary } from '../accountsHub/accountRecord.ts';
import { useAfterClosing } from '../design/afterClosing.ts';
import { Button } from '../design/Button.tsx';
import type { IconName } from '../graphics/names.ts';
import { TavrenIcon } from '../graphics/TavrenIcon.tsx';
import { useClock } from '../useClock.ts';
import type { ConnectionAction, ConnectionStatus } from './connectionStatus.ts';
import { freshnessIcon } from './freshnessIcon.ts';
import { modKeyHere } from '../modifierKey.ts';
import { moveFocus } from '../focus.ts';

/** A step whose handler is missing leads nowhere yet, and is not offered. */
export interface ConnectionActions {
  onAddMail?(): void;
  onOpenAccounts?(): void;
  onSignInToTavren?(): void;
  onOpenAiSettings?(): void;
}

/**
 * Travels through the context below, so whoever draws the account menu need not pass it along.
 */
interface ConnectionSummaryProps {
  status: ConnectionStatus;
  actions: ConnectionActions;
}

/**
 * Null where no provider stands above. The menu then leaves out the connection lines and shows the
 * mailboxes alone.
 */
const ConnectionStatusContext = createContext<ConnectionSummaryProps | null>(null);

/**
 * All props except the children become the context value. That is a new object at each drawing, so
 * the menus reading it are drawn along with the provider.
 */
export function ShellConnectionStatusProvider({
  children,
  ...summary
}: ConnectionSummaryProps & { children: ReactNode }) {
  return <ConnectionStatusContext value={summary}>{children}</ConnectionStatusContext>;
}

/**
 * The mailboxes and what can be done with them. An optional handler that is missing removes its
 * item from the menu; selecting a mailbox has to be possible, so that one is required.
 */
export interface ShellAccountMenuProps {
  accounts: readonly AccountSummary[];
  activeAccountId: AccountId | null;
  /**
   * Labels the avatar on the button as long as no active mailbox is known.
   */
  fallbackInitials: string;
  onSelectAccount(accountId: AccountId): void;
  onAddAccount?(): void;
  onOpenAccounts?(): void;
  onOpenSettings?(): void;
  accountStatuses: AccountStatusesInput;
  /** In milliseconds. */
  now?: number;
}

/**
 * Takes the mailboxes from its props and the connection lines from the context, and shows both in
 * one popover. It holds whether that is open; whatever is chosen inside goes through closeAnd.
 */
export function ShellAccountMenu(props: ShellAccountMenuProps) {
  const { accounts, activeAccountId, fallbackInitials } = props;
  const [isOpen, setOpen] = useState(false);
  const menuRef = useRef<HTMLDivElement>(null);
  const summary = useContext(ConnectionStatusContext);
  // Both come from one hook and belong together: choose takes the action, and onCloseAutoFocus is
  // called by the popover when it has closed and is about to hand the focus back.
  const { choose, onCloseAutoFocus } = useAfterClosing();
  // Undefined when no mailbox is active, and also when the active id is not in the list, so each
  // use below has a fallback.
  const active = accounts.find(({ accountId }) => accountId === activeAccountId);
  // With ada active this reads 'Account: ada. Switch account or mailbox', otherwise just the
  // second sentence. The window's tests find the button by the beginning 'Account: '.
  const label = `${active ? `Account: ${active.displayName}. ` : ''}Switch account or mailbox`;

  useEffect(() => {
    // Listens just while the menu is open; the cleanup takes the listener away when it closes or
    // is unmounted.
    if (!isOpen) return undefined;
    // A click into a letter, which is a document of its own, is one beside the menu too.
    const close = () => setOpen(false);
    // The popover notices presses in its own document, and one inside a letter's frame does not
    // get there. What the window does see is that it loses the focus. Going to another application
    // closes the menu in the same way.
    window.addEventListener('blur', close);
    return () => window.removeEventListener('blur', close);
  }, [isOpen]);

  // The action is handed over before the menu is closed, because the closing is what leads to
  // onCloseAutoFocus. The other way round, the hook might not know of the action in time.
  const closeAnd = (action: () => void) => {
    choose(action);
    setOpen(false);
  };
  // Left to itself the popover would focus its first element in the tab order. The menu items have
  // a tabIndex of -1 and are not in it, so a button in the connection lines could get the focus
  // instead. Without any items, moveFocus is given undefined.
  const focusFirstItem = (event: Event) => {
    event.preventDefault();
    moveFocus(itemsIn(menuRef.current)[0]);
  };

  return (
    <Popover.Root open={isOpen} onOpenChange={setOpen}>
      <Popover.Trigger
        className="tavren-account-trigger"
        aria-label={label}
        data-tooltip={active?.displayName ?? 'Accounts'}
      >
        <AccountAvatar accountId={activeAccountId} label={active?.displayName ?? fallbackInitials} />
      </Popover.Trigger>
      <Popover.Portal>
        <Popover.Content
          className="tavren-menu tavren-account-menu"
          aria-label="Accounts and connections"
          align="end"
          sideOffset={5}
          collisionPadding={8}
          onOpenAutoFocus={focusFirstItem}
          onCloseAutoFocus={onCloseAutoFocus}
        >
          {summary && <ConnectionSummary {...summary} onChoose={closeAnd} />}
          <AccountMenuItems {...props} menuRef={menuRef} onChoose={closeAnd} />
        </Popover.Content>
      </Popover.Portal>
    </Popover.Root>
  );
}

/**
 * The order of the lines on screen. The first word of each pair is the key into ConnectionStatus,
 * and 'as const' keeps it a literal type, so a misspelt one does not compile.
 */
const LINES = [
  ['mail', 'Mail'],
  ['tavren', 'Tavren'],
  ['ai', 'AI'],
] as const;

/**
 * Leads from the action a status names to the handler that carries it out. Being a Record over
 * ConnectionAction, it fails to compile when a new action is added without a handler name.
 */
const HANDLERS: Record<ConnectionAction, keyof ConnectionActions> = {
  'add-mail': 'onAddMail',
  'open-accounts': 'onOpenAccounts',
  'sign-in-tavren': 'onSignInToTavren',
  'open-ai-settings': 'onOpenAiSettings',
};

/**
 * One line for each connection, with a button where something can be done about it. The button
 * goes through onChoose, so the menu closes with the choice.
 */
function ConnectionSummary({
  status,
  actions,
  onChoose,
}: ConnectionSummaryProps & { onChoose(action: () => void): void }) {
  return (
    <ul className="tavren-connections" aria-label="Connection status">
      {LINES.map(([line, label]) => {
        const { state, reason, action, actionLabel } = status[line];
        // Undefined both when the status names no action and when the provider gave no handler for
        // it; either way no button is drawn. For 'sign-in-tavren' it is onSignInToTavren.
        const act = action && actions[HANDLERS[action]];
        return (
          <li key={line} data-state={state}>
            <span className="tavren-status-dot" data-tone={TONES[state]} aria-hidden="true" />
            <strong>{label}</strong>
            <span className="tavren-connection-reason">{reason}</span>
            {act && (
              <Button size="small" look="quiet" onClick={() => onChoose(act)}>
                {actionLabel}
              </Button>
            )}
          </li>
        );
      })}
    </ul>
  );
}

/**
 * The colour of the dot for each state, so 'attention' shows as 'warning'. The dot is hidden from
 * screen readers, which get the reason in words.
 */
const TONES = { ok: 'success', attention: 'warning', off: 'danger', unknown: 'neutral' };

/**
 * The items in page order. The selector compares the beginning of the role, so it takes in the
 * mailboxes, which are 'menuitemradio', as well as the plain 'menuitem' entries, and passes over
 * the separator. Before the menu is mounted the result is empty.
 */
const itemsIn = (menu: HTMLElement | null) => [...(menu?.querySelectorAll<HTMLElement>('[role^="menuitem"]') ?? [])];

interface AccountMenuItemsProps extends ShellAccountMenuProps {
  menuRef: React.RefObject<HTMLDivElement | null>;
  onChoose(action: () => void): void;
}

/**
 * The mailboxes come first as radio items, then the plain ones whose handlers exist. The separator
 * needs a mailbox above it and either adding or settings below it.
 */
function AccountMenuItems({ menuRef, onChoose, ...props }: AccountMenuItemsProps) {
  const { accounts, activeAccountId, accountStatuses, onSelectAccount, onAddAccount, onOpenAccounts, onOpenSettings } =
    props;
  // Called even when a fixed time is given, since a hook may not depend on a condition. The prop
  // then wins, which lets a caller hold the ages shown still.
  const clock = useClock();
  const now = props.now ?? clock;
  // Compared by identity further down, so exactly one row counts as the first primary even if
  // several have that kind.
  const firstPrimary = accounts.find(({ kind }) => kind === 'Primary');

  // Moves the focus among the items, as they are not in the tab order and the arrow keys are the
  // way to reach them.
  const stepTo = (event: KeyboardEvent<HTMLElement>) => {
    const items = itemsIn(event.currentTarget);
    const current = items.indexOf(document.activeElement as HTMLElement);
    // Positions may run over either end, and the remainder with at() brings them back. With four
    // items, ArrowDown on the last gives 4, and 4 % 4 is 0, the first; ArrowUp on the first gives
    // -1, which at() reads as the last, just as for End.
    const target = { ArrowDown: current + 1, ArrowUp: current - 1, Home: 0, End: -1 }[event.key];
    // Other keys are left untouched, so Escape still reaches the popover and Enter the focused
    // button. 0 is a valid target, hence the comparison with undefined.
    if (target === undefined) return;
    event.preventDefault();
    moveFocus(items.at(target % items.length));
  };

  return (
    // oxlint-disable-next-line jsx-a11y/interactive-supports-focus -- its items take the focus
    <div ref={menuRef} role="menu" aria-label="Switch account or mailbox" onKeyDown={stepTo}>
      {accounts.map((account) => (
        <button
          key={account.accountId}
          type="button"
          role="menuitemradio"
          aria-checked={account.accountId === activeAccountId}
          className="tavren-menu-item tavren-account-item"
          tabIndex={-1}
          onClick={() => onChoose(() => onSelectAccount(account.accountId))}
        >
          <AccountAvatar accountId={account.accountId} label={account.displayName} />
          <AccountItemText
            account={account}
            isFirstPrimary={account === firstPrimary}
            statuses={accountStatuses}
            now={now}
          />
          {account.accountId === activeAccountId && <TavrenIcon name="accept" />}
        </button>
      ))}
      {accounts.length > 0 && (onAddAccount || onOpenSettings) && <hr className="tavren-menu-separator" />}
      {onAddAccount && <PlainItem icon="add" label="Add account" onClick={() => onChoose(onAddAccount)} />}
      {accounts.length > 0 && onOpenAccounts && (
        <PlainItem icon="account" label="Manage mailboxes" onClick={() => onChoose(onOpenAccounts)} />
      )}
      {onOpenSettings && (
        <PlainItem icon="settings" label={`Settings (${modKeyHere()},)`} onClick={() => onChoose(onOpenSettings)} />
      )}
    </div>
  );
}

/**
 * An item that is no mailbox. Its tabIndex of -1 leaves it to the arrow keys like the others, and
 * its role is what makes itemsIn find it.
 */
function PlainItem({ icon, label, onClick }: { icon: IconName; label: string; onClick(): void }) {
  return (
    <button type="button" role="menuitem" className="tavren-menu-item" tabIndex={-1} onClick={onClick}>
      <TavrenIcon name={icon} />
      <span className="tavren-menu-label">{label}</span>
    </button>
  );
}

interface AccountItemTextProps {
  account: AccountSummary;
  isFirstPrimary: boolean;
  statuses: AccountStatusesInput;
  now: number;
}

function AccountItemText({ account, isFirstPrimary, statuses, now }: AccountItemTextProps) {
  const { accountId, displayName, email, kind, source } = account;
  // Only one mailbox is the primary one: a second is told apart by its address.
  const kindLine = [(kind !== 'Primary' || isFirstPrimary) && kind, email !== displayName && email].filter(Boolean);
  // The same moment goes into both steps, so health and age are judged against one clock. The
  // result gives the words, the icon and the data attributes together; a mailbox without a health
  // kind is marked 'unknown'.
  const { freshness, label, healthKind } = classifyShellFreshness(knownHealth(account, statuses, now), now);
  return (
    <span className="tavren-menu-label">
      <span className="tavren-account-name">
        {displayName}
        {source === 'platform' && (
          <span data-tooltip={cloudConnection(account)}>
            <TavrenIcon name="tavren-cloud" />
          </span>
        )}
      </span>
      {kindLine.length > 0 && <span className="tavren-menu-detail">{kindLine.join(' · ')}</span>}
      <span
        className="tavren-menu-detail tavren-freshness"
        data-account-id={accountId}
        data-freshness={freshness}
        data-health={healthKind ?? 'unknown'}
      >
        <TavrenIcon name={freshnessIcon({ freshness, healthKind })} />
        {label}
      </span>
    </span>
  );
}
