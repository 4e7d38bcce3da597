/** Which new mail is told of, and when. */
import { useRef } from 'react';
import type { NotificationLevel } from '../../../bridge/notifications.ts';
import { localTimeFormat } from '../../shared/localTime.ts';
import { useAccounts } from '../accountsHub/accountsHub.ts';
import { SegmentedControl, Switch, type ChoiceOption } from '../design/Choice.tsx';
import { Select } from '../design/Field.tsx';
import { FeedbackLine } from '../design/FeedbackLine.tsx';
import { useNotificationPrefs } from './notificationPrefs.ts';
import { NothingToSet, SettingGroup } from './SettingRow.tsx';

/**
 * Shows the notification preferences and writes each change through the hook that holds them,
 * which also gives the loading state and the text of a failure. There is no stored flag for quiet
 * hours: they are on when their two ends differ, and the switch is worked out from that. The level
 * of each mailbox is looked up by its account id, and the table here gives both the words on the
 * buttons and the hint below the name.
 */
const LEVELS: Record<NotificationLevel, { label: string; hint: string }> = {
  all: { label: 'All', hint: 'Every new message' },
  important: { label: 'Important', hint: 'Only what its sender marked as important, and VIPs' },
  none: { label: 'None', hint: 'Silent, except for VIPs' },
};

const hourFormat = localTimeFormat({ hour: '2-digit', minute: '2-digit' });
/**
 * Only the hour of the date is shown; the day is arbitrary but fixed, so the labels don't depend
 * on today. The date is made in local time, so hour 7 gets the label for seven o'clock. The values
 * run from "0" to "23".
 */
const hours = () =>
  Array.from({ length: 24 }, (_, hour) => ({
    value: String(hour),
    label: hourFormat.format(new Date(2030, 0, 7, hour)),
  }));

/** From when to when it is quiet, once somebody wants that. */
const USUAL_NIGHT = { quietStart: 22, quietEnd: 7 };

export function NotificationsSection() {
  const { accounts } = useAccounts();
  const { prefs, loading, failure, set, setAccountLevel } = useNotificationPrefs();
  const { notificationsEnabled, soundEnabled, dndEnabled, quietStart, quietEnd, accountLevels } = prefs;
  // Equal ends mean no quiet hours. That is why each of the two lists below leaves out the hour
  // chosen in the other: picking it would make the ends equal, turn the quiet hours off and take
  // both lists away. An end before the start, as in 22 to 7, counts as on.
  const isQuietAtTimes = quietStart !== quietEnd;
  // Kept in a ref because nothing is drawn from it. It lasts only while the section is mounted;
  // after that, turning the switch on begins with the usual night again.
  const lastNight = useRef(USUAL_NIGHT);
  const setQuietHours = (isOn: boolean) => {
    // The hours must be remembered before they are overwritten with 0 and 0. With 23 to 6 set,
    // turning off stores 0 and 0, and turning on again brings back 23 to 6.
    if (!isOn) lastNight.current = { quietStart, quietEnd };
    return set(isOn ? lastNight.current : { quietStart: 0, quietEnd: 0 });
  };
  // Built once for all mailboxes, since the choices are the same for each. They can't be pressed
  // until the preferences are loaded.
  const levels = Object.entries(LEVELS).map(([value, { label }]): ChoiceOption<NotificationLevel> => ({
    value: value as NotificationLevel,
    label,
    isDisabled: loading,
  }));

  return (
    <>
      <FeedbackLine feedback={failure === null ? null : { isFault: true, text: failure }} />
      <Switch
        label="Notify me of new mail"
        hint="While this is off, nobody reaches you, not even VIPs."
        isChecked={notificationsEnabled}
        isDisabled={loading}
        onChange={(isOn) => set({ notificationsEnabled: isOn })}
      />
      <Switch
        label="Play a sound"
        isChecked={soundEnabled}
        isDisabled={loading}
        onChange={(isOn) => set({ soundEnabled: isOn })}
      />
      <Switch
        label="Do not disturb"
        hint="While this is on, only VIPs reach you."
        isChecked={dndEnabled}
        isDisabled={loading}
        onChange={(isOn) => set({ dndEnabled: isOn })}
      />
      <Switch
        label="Quiet hours"
        hint="At times that you choose, every day, only VIPs reach you."
        isChecked={isQuietAtTimes}
        isDisabled={loading}
        onChange={setQuietHours}
      />
      {isQuietAtTimes && (
        <div className="tavren-quiet-hours">
          <Select
            label="From"
            options={hours().filter(({ value }) => value !== String(quietEnd))}
            value={String(quietStart)}
            onChange={(hour) => set({ quietStart: Number(hour) })}
          />
          <Select
            label="To"
            options={hours().filter(({ value }) => value !== String(quietStart))}
            value={String(quietEnd)}
            onChange={(hour) => set({ quietEnd: Number(hour) })}
          />
        </div>
      )}
      <SettingGroup title="Mailboxes">
        {accounts.length === 0 && <NothingToSet>Each mailbox you connect can be set here.</NothingToSet>}
        {accounts.map(({ accountId, displayName, email }) => {
          // A mailbox without an entry of its own counts as "all", so a newly connected one needs
          // nothing stored.
          const level = accountLevels[accountId] ?? 'all';
          // The address stands before the hint only if the name isn't already the address.
          const address = email && email !== displayName ? `${email} — ` : '';
          return (
            <div key={accountId} className="tavren-setting">
              <div className="tavren-setting-text">
                <span className="tavren-setting-label">{displayName}</span>
                <p className="tavren-field-note">{`${address}${LEVELS[level].hint}`}</p>
              </div>
              <SegmentedControl
                label={displayName}
                options={levels}
                value={level}
                onChange={(chosen) => setAccountLevel(accountId, chosen)}
              />
            </div>
          );
        })}
      </SettingGroup>
    </>
  );
}
