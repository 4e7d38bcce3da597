/** How long before an event its reminder comes. This device keeps the choice; 0 is none at all. */
import { createStore } from '../../createStore.ts';
import { pageStorage, readText, writeText, type ListStorage } from '../../storedList.ts';

export const REMINDER_LEADS = [0, 5, 10, 15, 30, 60] as const;
const USUAL_LEAD = 10;
const STORAGE_KEY = 'tavren.calendar.reminder-minutes';

export type ReminderLead = ReturnType<typeof createReminderLead>;

export function createReminderLead(storage: ListStorage | undefined) {
  // Nothing stored gives 10. A stored "7" or "abc" matches no entry and gives 10 too, while "0" is
  // found and kept, since ?? replaces only null and undefined.
  const stored = Number(readText(STORAGE_KEY, storage) ?? USUAL_LEAD);
  const { snapshot, subscribe, set } = createStore<number>(
    REMINDER_LEADS.find((minutes) => minutes === stored) ?? USUAL_LEAD,
  );
  return {
    snapshot,
    subscribe,
    choose(minutes: number): void {
      set(minutes);
      writeText(STORAGE_KEY, String(minutes), storage);
    },
  };
}

/**
 * Shared by the select and the reminders, so that a choice is heard by both at once.
 */
export const reminderLead = createReminderLead(pageStorage());
