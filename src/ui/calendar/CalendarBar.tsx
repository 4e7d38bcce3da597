/** The period by its name, and the ways to another one. */
import type { KeyboardEvent, ReactNode } from 'react';
import { Button, IconButton } from '../design/Button.tsx';
import { moveFocus } from '../focus.ts';
import { periodLabel, type CalendarGridMode } from './calendarModel.ts';
import type { CalendarState, CalendarStore } from './calendarStore.ts';

/**
 * The order counts twice: the tabs are drawn in it, and the arrow keys go through it by index.
 */
const MODES: [mode: CalendarGridMode, label: string][] = [
  ['agenda', 'Agenda'],
  ['day', 'Day'],
  ['week', 'Week'],
  ['month', 'Month'],
];

export interface CalendarBarProps {
  store: CalendarStore;
  state: CalendarState;
  /**
   * Must give a different id for each mode, and the same one each time, because the key handler
   * finds the tab to focus by it.
   */
  tabIdOf(mode: CalendarGridMode): string;
  goToToday(): void;
  /** Stands before everything else. */
  start: ReactNode;
  end: ReactNode;
}

export function CalendarBar({ store, state, tabIdOf, goToToday, start, end }: CalendarBarProps) {
  return (
    <div className="calendar-bar">
      {start}
      <IconButton icon="chevron-start" label="Previous" onClick={() => store.step(-1)} />
      <IconButton icon="chevron-end" label="Next" onClick={() => store.step(1)} />
      <Button look="quiet" data-tooltip="Today" data-tooltip-shortcut="T" onClick={goToToday}>
        Today
      </Button>
      <h3 className="calendar-period" aria-live="polite">
        {periodLabel(state)}
      </h3>
      <Modes {...{ store, tabIdOf }} mode={state.mode} />
      {end}
    </div>
  );
}

/**
 * Only the chosen tab can be reached with Tab; the arrows, Home and End lead to the others.
 */
function Modes({ store, mode, tabIdOf }: Pick<CalendarBarProps, 'store' | 'tabIdOf'> & Pick<CalendarState, 'mode'>) {
  function move(event: KeyboardEvent<HTMLElement>): void {
    const at = MODES.findIndex(([name]) => name === mode);
    const last = MODES.length - 1;
    // Both ends wrap: from Month, at index 3, ArrowRight gives 0, which is Agenda, and ArrowLeft
    // from there gives 3 again.
    const places: Partial<Record<string, number>> = {
      ArrowRight: at === last ? 0 : at + 1,
      ArrowLeft: at === 0 ? last : at - 1,
      Home: 0,
      End: last,
    };
    const place = places[event.key];
    // Compared with undefined, since 0 is a valid place. With Ctrl, Meta or Alt held, the key is
    // left to whatever else listens for it.
    if (place === undefined || event.ctrlKey || event.metaKey || event.altKey) return;
    event.preventDefault();
    const [next] = MODES[place]!;
    store.setMode(next);
    // All tabs are drawn in every mode, so the next one can be found at once, and a `tabIndex` of
    // -1 doesn't keep a script from focusing it.
    moveFocus(document.getElementById(tabIdOf(next)));
  }
  return (
    <div className="calendar-modes" role="tablist" aria-label="Calendar view" tabIndex={-1} onKeyDown={move}>
      {MODES.map(([name, label]) => (
        <button
          key={name}
          id={tabIdOf(name)}
          type="button"
          role="tab"
          aria-selected={name === mode}
          tabIndex={name === mode ? 0 : -1}
          onClick={() => store.setMode(name)}
        >
          {label}
        </button>
      ))}
    </div>
  );
}
