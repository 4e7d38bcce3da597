/*
 * Lets the user pick the reminder lead: the store's number is shown as a string option, and a
 * choice goes back as a number through the store, which rerenders the select.
 */
import { useSyncExternalStore } from 'react';
import { Select } from '../../design/Field.tsx';
import { REMINDER_LEADS, reminderLead } from './reminderLead.ts';

const OPTIONS = REMINDER_LEADS.map((minutes) => ({
  value: String(minutes),
  label: minutes === 0 ? 'None' : minutes === 60 ? '1 hour before' : `${minutes} minutes before`,
}));

export function ReminderChoice() {
  const minutes = useSyncExternalStore(reminderLead.subscribe, reminderLead.snapshot);
  return (
    <Select
      label="Reminders"
      value={String(minutes)}
      options={OPTIONS}
      onChange={(value) => reminderLead.choose(Number(value))}
    />
  );
}
