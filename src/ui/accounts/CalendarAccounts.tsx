/** The calendars with an address of their own: which may be changed from here, and the form that adds one. */
import { useEffect, useState } from 'react';
import { fieldsOf, isFilledText } from '../../../bridge/values.ts';
import type { AccountId } from '../../engine/accounts.ts';
import { Banner } from '../design/Banner.tsx';
import { Button } from '../design/Button.tsx';
import { Switch } from '../design/Choice.tsx';
import { FeedbackLine } from '../design/FeedbackLine.tsx';
import { Card } from '../design/ListRow.tsx';
import { shownFailure } from '../shownFailure.ts';
import { calendarAccountsBridge, type CalendarAccountsBridge } from './calendarAccount.ts';
import { CalendarAccountSetup } from './CalendarAccountSetup.tsx';

/**
 * Lists the calendar accounts, lets each be switched between read-only and changeable, and opens
 * the form that adds another. The bridge's answers are taken as unknown and checked field by field
 * before they become a CalendarList, whose kind decides what is drawn. The list is read when the
 * section appears, on a retry and after an account was added. Each card keeps its own switch state
 * and asks the bridge by itself, without reading the list again.
 */
interface CalendarAccount {
  accountId: AccountId;
  name: string;
  writeEnabled: boolean;
}

/**
 * The kinds exclude each other. While loading, only the heading shows; absent means that the call
 * threw, and unreadable that an answer came but held no list.
 */
type CalendarList =
  | { kind: 'loading' }
  | { kind: 'absent' }
  | { kind: 'unreadable'; reason: string }
  | { kind: 'ready'; accounts: CalendarAccount[] };

function accountOf(raw: unknown): CalendarAccount[] {
  const { accountId, displayName, email, writeEnabled } = fieldsOf(raw);
  if (!isFilledText(accountId)) return [];
  const name = [displayName, email].find(isFilledText) ?? accountId;
  return [{ accountId, name, writeEnabled: writeEnabled === true }];
}

/** A refusal names its reason by a code; a call that failed brought an error. */
const reasonOf = (reason: unknown) => (isFilledText(reason) ? reason : shownFailure(reason, 'no answer'));

/**
 * Settles on a value for failures of the call too, so callers can pass the result straight to
 * setList without a catch.
 */
async function readCalendars({ listAccounts }: CalendarAccountsBridge): Promise<CalendarList> {
  let answer: unknown;
  try {
    answer = await listAccounts?.();
  } catch {
    // What can go wrong is answered with a reason; only a build without calendars doesn't answer.
    return { kind: 'absent' };
  }
  const { ok, accounts, reason } = fieldsOf(answer);
  // Both must hold: an ok answer without an array counts as unreadable, not as an empty list.
  if (ok === true && Array.isArray(accounts)) return { kind: 'ready', accounts: accounts.flatMap(accountOf) };
  return { kind: 'unreadable', reason: reasonOf(reason) };
}

export function CalendarAccounts({ bridge }: { bridge?: CalendarAccountsBridge }) {
  // The first bridge is kept for as long as the section is shown. The effect depends on it, so a
  // new object on each render would set off one read after another.
  const [calendars] = useState(() => bridge ?? calendarAccountsBridge());
  const [list, setList] = useState<CalendarList>({ kind: 'loading' });
  const [isAdding, setAdding] = useState(false);
  // Doesn't go back to loading, so the old list or banner stays until the new answer is there.
  const read = () => readCalendars(calendars).then(setList);
  useEffect(() => {
    // Cleared when the section goes away or the effect runs anew, so that a late answer to an old
    // read is dropped.
    let isShown = true;
    void readCalendars(calendars).then((found) => isShown && setList(found));
    return () => {
      isShown = false;
    };
  }, [calendars]);

  return (
    <section className="tavren-calendars" aria-label="Calendar accounts">
      <h2>Calendars</h2>
      {list.kind === 'absent' && <p>This version can’t connect calendars yet.</p>}
      {list.kind === 'unreadable' && (
        <Banner
          tone="danger"
          actions={
            <Button size="small" onClick={() => void read()}>
              Try again
            </Button>
          }
        >{`Couldn’t load your calendars: ${list.reason}`}</Banner>
      )}
      {list.kind === 'ready' && (
        <>
          {list.accounts.map((account) => (
            <CalendarCard key={account.accountId} account={account} bridge={calendars} />
          ))}
          {!calendars.add ? (
            <Banner tone="danger">
              {calendars.unavailableReason ?? 'Calendar account add is unavailable (bridge not wired).'}
            </Banner>
          ) : isAdding ? (
            <CalendarAccountSetup
              bridge={calendars}
              onAdded={() => {
                // The form closes at once; the new card follows when the list has been read again.
                setAdding(false);
                void read();
              }}
            />
          ) : (
            <Button icon="calendar-add" onClick={() => setAdding(true)}>
              Add a calendar
            </Button>
          )}
        </>
      )}
    </section>
  );
}

function CalendarCard({ account, bridge }: { account: CalendarAccount; bridge: CalendarAccountsBridge }) {
  const { accountId, name } = account;
  // Takes only its first value from the list. After that, the answers to change move the switch.
  const [isEnabled, setEnabled] = useState(account.writeEnabled);
  const [isBusy, setBusy] = useState(false);
  const [fault, setFault] = useState<string | null>(null);

  const change = async (writeEnabled: boolean) => {
    setBusy(true);
    setFault(null);
    // A rejected call is turned into an object with a reason, so it takes the same path as a
    // refusal that was answered.
    const answer = fieldsOf(
      await bridge.setWriteEnabled?.({ accountId, writeEnabled }).catch((error: unknown) => ({ reason: error })),
    );
    setBusy(false);
    // The switch follows what the answer says is now in force, not what was asked. If on was asked
    // and the account comes back with writeEnabled false, the switch stays off.
    if (answer.ok === true) return setEnabled(fieldsOf(answer.account).writeEnabled === true);
    setFault(`Calendar writes weren’t turned ${writeEnabled ? 'on' : 'off'}: ${reasonOf(answer.reason)}`);
  };

  return (
    <Card label={name}>
      <div className="tavren-calendar">
        <strong>{name}</strong>
        <Switch
          label="Enable calendar writes"
          hint="Each change is still confirmed by you."
          isChecked={isEnabled}
          isBusy={isBusy}
          onChange={(isOn) => void change(isOn)}
        />
        <FeedbackLine feedback={fault === null ? null : { isFault: true, text: fault }} />
      </div>
    </Card>
  );
}
