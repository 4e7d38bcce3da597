/** One calendar account of the list: how it is doing, whether it may be changed from here, and the way to remove it. */
import { useRef, useState, useSyncExternalStore } from 'react';
import type { CalendarWriteAccount } from '../../../bridge/calendar.ts';
import { plainWords } from '../../engine/failures.ts';
import type { CalendarAccountsBridge } from '../accounts/calendarAccount.ts';
import { Banner } from '../design/Banner.tsx';
import { Button, IconButton } from '../design/Button.tsx';
import { Switch } from '../design/Choice.tsx';
import { FeedbackLine } from '../design/FeedbackLine.tsx';
import { useFocusHeir } from '../design/focusHeir.ts';
import { Inset } from '../design/Inset.tsx';
import { Card } from '../design/ListRow.tsx';
import { Tag } from '../design/Tag.tsx';
import { deviceNoun } from '../deviceNoun.ts';
import { TavrenIcon } from '../graphics/TavrenIcon.tsx';
import { shownFailure } from '../shownFailure.ts';
import { useClock } from '../useClock.ts';
import { calendarLabel } from './accountLooks.ts';
import type { CalendarListStore } from './calendarList.ts';
import { calendarSyncs, syncBadgeText } from './calendarSyncs.ts';

/**
 * Partial makes a lookup possibly undefined, so the compiler asks for a fallback. A provider that
 * is not listed is shown by its raw name.
 */
const PROVIDERS: Partial<Record<string, string>> = { caldav: 'CalDAV', proton: 'Proton Calendar' };
/**
 * A state without an entry gives undefined, and the dot is then drawn without a data-tone.
 */
const TONES: Partial<Record<string, string>> = {
  ok: 'success',
  syncing: 'active',
  backoff: 'warning',
  error: 'danger',
};

/**
 * The bridge carries out a change and the list holds what is shown, so each action here has to
 * tell both.
 */
export interface CalendarCardProps {
  account: CalendarWriteAccount;
  bridge: CalendarAccountsBridge;
  list: CalendarListStore;
}

export function CalendarCard({ account, bridge, list }: CalendarCardProps) {
  const { accountId, email, provider, writeEnabled, readOnlyProvider } = account;
  const name = calendarLabel(account);
  // Whether the question before a removal is open. The delete button toggles it, and is drawn only
  // if the bridge can remove at all.
  const [isAsking, setAsking] = useState(false);
  const cardRef = useRef<HTMLDivElement>(null);
  // Of a calendar that was removed, the keyboard goes on to the way to add one.
  useFocusHeir(cardRef, 'button.tavren-row');
  const [fault, setFault] = useState<string | null>(null);

  // Asks the bridge to allow or forbid writing. The switch shows writeEnabled from the account and
  // not the click, so it moves only when the list passes down a changed account; after a refusal
  // it stays where it was.
  const change = async (isOn: boolean) => {
    setFault(null);
    // If the bridge has no such method, the optional call skips the catch as well and answer is
    // undefined. That is told as “no answer”, just as a refusal without a reason would be.
    const answer = await bridge
      .setWriteEnabled?.({ accountId, writeEnabled: isOn })
      .catch((error: unknown) => ({ ok: false as const, reason: shownFailure(error, 'no answer') }));
    // The account from the answer is put into the list, not one patched here, so what is shown is
    // what was really stored. With isOn true and no answer the message reads “Calendar writes
    // weren’t turned on: no answer”.
    if (answer?.ok) list.put(answer.account);
    else setFault(`Calendar writes weren’t turned ${isOn ? 'on' : 'off'}: ${answer?.reason ?? 'no answer'}`);
  };

  return (
    <Card label={name}>
      <div ref={cardRef} className="tavren-account-card">
        <span className="tavren-calendar-sign">
          <TavrenIcon name="calendar" size={20} />
        </span>
        <div className="tavren-account-heading">
          <div>
            <h2>{name}</h2>
            <Tag>{PROVIDERS[provider] ?? provider}</Tag>
          </div>
          {email && email !== name && <p>{email}</p>}
        </div>
        <div className="tavren-account-actions">
          {bridge.remove && (
            <IconButton icon="delete" size="small" label={`Remove ${name}`} onClick={() => setAsking(!isAsking)} />
          )}
        </div>
        <div className="tavren-account-state">
          <SyncLine accountId={accountId} />
          <Switch
            label="Enable calendar writes"
            hint={
              readOnlyProvider
                ? 'Calendars of this provider can only be read.'
                : 'Each change is still confirmed by you.'
            }
            isChecked={writeEnabled}
            isDisabled={readOnlyProvider}
            onChange={change}
          />
          <FeedbackLine feedback={fault === null ? null : { isFault: true, text: fault }} />
        </div>
        {isAsking && <RemoveCalendar {...{ accountId, name, bridge, list }} onClose={() => setAsking(false)} />}
      </div>
    </Card>
  );
}

/**
 * Subscribes apart from the card, so news of a synchronisation redraws this line and leaves the
 * switch and the open question alone.
 */
function SyncLine({ accountId }: { accountId: string }) {
  // Picks the entry of this calendar; undefined means that nothing was heard of it, which gives a
  // dot without tone and “Not synced yet”. An entry must stay the same object until it changes, or
  // React would draw again on each look.
  const sync = useSyncExternalStore(calendarSyncs.subscribe, () => calendarSyncs.snapshot().get(accountId));
  const now = useClock();
  return (
    <>
      <p className="tavren-status-line">
        <span className="tavren-status-dot" data-tone={sync && TONES[sync.state]} aria-hidden="true" />
        <span>{sync ? syncBadgeText(sync, now) : 'Not synced yet'}</span>
      </p>
      {sync?.errorClass === 'auth' && (
        <p>To mend it, add this calendar again with the same address and its new password. Nothing is lost by that.</p>
      )}
    </>
  );
}

interface RemoveCalendarProps extends Pick<CalendarCardProps, 'bridge' | 'list'> {
  accountId: string;
  name: string;
  onClose(): void;
}

/**
 * Asks before it removes. It lives only while the card's question is open, so a fault is forgotten
 * once it is closed.
 */
function RemoveCalendar({ accountId, name, bridge, list, onClose }: RemoveCalendarProps) {
  const [isRemoving, setRemoving] = useState(false);
  const [fault, setFault] = useState<string | null>(null);
  // The keyboard begins at Cancel, so pressing Enter straight after opening deletes nothing.
  const cancelRef = useRef<HTMLButtonElement>(null);

  // The button stays busy through both the removal and the new reading of the list. The card is
  // keyed by its account, so once the list no longer holds it, this question disappears with the
  // card.
  const remove = async () => {
    setRemoving(true);
    setFault(null);
    // A rejection becomes a refusal with a reason, so the list is read again after a failed call
    // too. Without a remove method answer is undefined and ends as “no answer”.
    const answer = await bridge
      .remove?.({ accountId })
      .catch((error: unknown) => ({ ok: false as const, reason: shownFailure(error, 'no answer') }));
    // Whatever was answered, the list knows whether it is still there.
    await list.read();
    setRemoving(false);
    // Set after the reading, so the reason appears beside a card that reflects the current list.
    // Cancel or another try can follow, and a new try clears it first.
    if (!answer?.ok) setFault(`The calendar was not removed: ${plainWords(answer?.reason ?? 'no answer')}`);
  };

  return (
    <Inset
      label={`Confirm removing ${name}`}
      className="tavren-account-inset"
      initialFocus={cancelRef}
      onClose={onClose}
    >
      <strong>{`Remove ${name}?`}</strong>
      <p>{`Its events and its password are deleted from ${deviceNoun()}. The calendar on its server stays as it is.`}</p>
      {fault && <Banner tone="danger">{fault}</Banner>}
      <div className="tavren-account-answers">
        <Button ref={cancelRef} onClick={onClose}>
          Cancel
        </Button>
        <Button look="danger" isBusy={isRemoving} onClick={() => void remove()}>
          {isRemoving ? 'Removing…' : 'Remove'}
        </Button>
      </div>
    </Inset>
  );
}
