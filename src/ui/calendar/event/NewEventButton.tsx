/*
 * Draws the button that begins a new event, as an icon or with its name, both from one set of
 * props. It is absent while the desk is not wired, and disabled without a calendar or a writable
 * account.
 */
import { useSyncExternalStore } from 'react';
import { Button, IconButton } from '../../design/Button.tsx';
import { isWritable } from '../calendarData.ts';
import { listedAccounts, type CalendarStore } from '../calendarStore.ts';
import { useEventDesk, useIsCalendarThere } from './useEventDesk.ts';

export interface NewEventButtonProps {
  store: CalendarStore;
  /** Without its name, where there is no room for it. */
  isSmall?: boolean;
  className?: string;
}

export function NewEventButton({ store, isSmall = false, className }: NewEventButtonProps) {
  const { desk } = useEventDesk(store);
  const state = useSyncExternalStore(store.subscribe, store.snapshot);
  // The hook stands first in the condition on purpose: behind the `||` it would be skipped in some
  // renders, which React does not allow.
  const isOff = !useIsCalendarThere(store) || !listedAccounts(state).some(isWritable);
  if (!desk.isWired()) return null;
  const shared = { className, disabled: isOff, 'aria-disabled': isOff || undefined, onClick: () => desk.openNew() };
  if (isSmall) return <IconButton {...shared} look="plain" icon="calendar-add" label="New event" shortcut="N" />;
  return (
    <Button {...shared} icon="calendar-add" data-tooltip="New event" data-tooltip-shortcut="N">
      New event
    </Button>
  );
}
