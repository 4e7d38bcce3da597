/** Which calendars may be changed from here. Each is off until its user switches it on. */
import { useId, useRef, useSyncExternalStore, type CSSProperties } from 'react';
import type { CalendarWriteAccount } from '../../../../bridge/calendar.ts';
import { calendarLabel } from '../../accountsHub/accountLooks.ts';
import { Button } from '../../design/Button.tsx';
import { FeedbackLine } from '../../design/FeedbackLine.tsx';
import { useFocusHeir } from '../../design/focusHeir.ts';
import { useLastPress } from '../../design/lastPress.ts';
import { isWritable } from '../calendarData.ts';
import type { CalendarLooks } from '../calendarLooks.ts';
import type { CalendarStore } from '../calendarStore.ts';
import { useEventDesk, useIsCalendarThere } from './useEventDesk.ts';

/**
 * Follows the state of the account list: a notice with a retry when loading failed, nothing while
 * it loads or when it is empty, otherwise a row per account. The hooks stand above these early
 * returns, so they run in the same order in every render.
 */
export function WriteAccess({ store, looks }: { store: CalendarStore; looks: CalendarLooks }) {
  const { desk, fault } = useEventDesk(store);
  const { accounts } = useSyncExternalStore(store.subscribe, store.snapshot);
  const isThere = useIsCalendarThere(store);
  const id = useId();

  if (accounts.kind === 'failed') return <Unlisted onRetry={() => void store.listAccounts()} />;
  // The kind is asked before the accounts are read, and past this line there is at least one row
  // to show.
  if (accounts.kind === 'loading' || accounts.accounts.length === 0) return null;
  // A missing calendar or an unwired desk turns off all rows at once. The line below them shows
  // faults placed at `access`; those of a composer appear in the composer.
  return (
    <section className="write-access" aria-labelledby={id}>
      <h3 id={id}>Local calendars — write access</h3>
      <ul>
        {accounts.accounts.map((account) => (
          <AccountRow
            key={account.accountId}
            account={account}
            color={looks(account.accountId).color}
            isOff={!isThere || !desk.isWired()}
            onSwitch={(isOn) => desk.switchWrites(account.accountId, isOn)}
          />
        ))}
      </ul>
      {fault?.place === 'access' && <FeedbackLine feedback={{ isFault: true, text: fault.text }} />}
    </section>
  );
}

/**
 * Stands in for the list after a failure. It goes once the accounts have another state, and the
 * selector for the focus then leaves out disabled switches.
 */
function Unlisted({ onRetry }: { onRetry(): void }) {
  const ref = useRef<HTMLDivElement>(null);
  useFocusHeir(ref, 'button:enabled, input:enabled');
  return (
    <div ref={ref} className="write-access" role="alert">
      <p>Your local calendars couldn’t be loaded.</p>
      <Button size="small" onClick={onRetry}>
        Retry
      </Button>
    </div>
  );
}

interface AccountRowProps {
  account: CalendarWriteAccount;
  color: string;
  /**
   * Holds for the whole list, whereas a read-only provider disables just its own row.
   */
  isOff: boolean;
  /**
   * Its promise is passed on to `useLastPress`, which also supplies the busy state.
   */
  onSwitch(isOn: boolean): Promise<void>;
}

/**
 * The checkbox shows what `useLastPress` reports, while the words at the end of the row follow the
 * account itself, so the two can differ during a switch. With a provider and no write support the
 * small print reads as the provider, a dot and "read-only provider"; with one of them, the visible
 * dot is left out.
 */
function AccountRow({ account, color, isOff, onSwitch }: AccountRowProps) {
  const { provider, readOnlyProvider } = account;
  // Used unchanged for the spoken name; the invisible break before the @ goes into the visible
  // text alone.
  const label = calendarLabel(account);
  const isOn = isWritable(account);
  const { shown, isBusy, press } = useLastPress(isOn, onSwitch);
  return (
    <li style={{ '--account-color': color } as CSSProperties}>
      <label>
        <input
          type="checkbox"
          aria-label={`Allow writes for ${label}`}
          checked={shown}
          disabled={isOff || readOnlyProvider}
          aria-busy={isBusy || undefined}
          onChange={({ target }) => press(target.checked)}
        />
        <span>
          {/* A long address breaks before its domain. */}
          {label.replace('@', '\u200B@')}
          <small>
            {(provider || readOnlyProvider) && <span className="tavren-visually-hidden"> · </span>}
            {provider}
            {provider && readOnlyProvider && ' · '}
            {readOnlyProvider && <b>read-only provider</b>}
          </small>
        </span>
      </label>
      <span>{isOn ? 'Writes on' : 'Writes off'}</span>
    </li>
  );
}
