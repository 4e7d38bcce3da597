/**
 * Events as they stand in the agenda, in the hours, above them and in a month. Each opens its details. The name is their one text,
 * so that they are called what can be read there; the styles write the rest (`data-text`).
 */
import { memo, type CSSProperties } from 'react';
import { continuation, type EventsOfDay, type Place, type PlacedEvent } from './arrangement.ts';
import type { CalendarLooks } from './calendarLooks.ts';
import {
  accountColorIndex,
  formatClock,
  formatDay,
  formatSpan,
  GRID_TOTAL_HOURS,
  sameEvent,
  titleOf,
} from './calendarModel.ts';
import type { Chip } from './monthCells.ts';
import type { DisplayEvent } from './types.ts';

/** What all events of a period are drawn by. */
export interface EventScene {
  looks: CalendarLooks;
  /** What the clock shows, to the minute. */
  nowMs: number;
  zone: string;
  /** Events of several calendars stand there, so each says whose it is. */
  isMixed: boolean;
  onSelect(event: DisplayEvent): void;
}

export interface EventButtonProps {
  placed: PlacedEvent;
  day: Pick<EventsOfDay, 'day' | 'startMs'>;
  scene: EventScene;
  isSelected: boolean;
}

export const eventKey = ({ account, eventId }: Pick<DisplayEvent, 'account' | 'eventId'>): string =>
  `${account} ${eventId}`;

export const isSelectedBy = (selected: DisplayEvent | null, { event }: PlacedEvent): boolean =>
  selected !== null && sameEvent(selected, event);

export const drawnBy = (measures: Record<`--${string}`, string | number>): CSSProperties => measures;

/** Said after the time, since only a look at the days around would tell it. */
function continuationText({ placed, day }: EventButtonProps): string {
  const { isFromBefore, goesOn } = continuation(placed, day);
  if (isFromBefore && goesOn) return ', continues from the day before and into the next';
  if (isFromBefore) return ', continues from the day before';
  return goesOn ? ', continues into the next day' : '';
}

function timeOf({ placed }: EventButtonProps): string {
  const time = placed.event.isAllDay ? 'All day' : formatSpan(placed);
  return placed.event.isDeclined ? `${time}, declined` : time;
}

function sharedProps(props: EventButtonProps, time = timeOf(props)) {
  const { placed, day, scene, isSelected } = props;
  const { event, untilMs } = placed;
  return {
    type: 'button' as const,
    // The arrows lead from one to the next; the calendar lets Tab reach one of them.
    tabIndex: -1,
    'aria-label': `${titleOf(event)}, ${time}${continuationText(props)}`,
    'data-day': day.day,
    'data-event': eventKey(event),
    'data-past': untilMs <= scene.nowMs || undefined,
    'data-declined': event.isDeclined || undefined,
    'data-selected': isSelected || undefined,
    onClick: () => scene.onSelect(event),
  };
}

/** For buttons whose day only a look at the heads would tell. */
export const describedByDay = (day: string) => ({ 'aria-description': formatDay(day) });

/** Among the days of a period there is less room for its name. */
function propsAmongDays(props: EventButtonProps) {
  const time = timeOf(props);
  return {
    ...sharedProps(props, time),
    title: `${titleOf(props.placed.event)} – ${time}`,
    // Without it the tooltip would be read out, which says the name again.
    ...describedByDay(props.day.day),
  };
}

const colorOf = ({ placed, scene }: EventButtonProps) => scene.looks(placed.event.account).color;

function Initials({ placed, scene }: EventButtonProps) {
  return scene.isMixed && <em data-text={scene.looks(placed.event.account).initials} />;
}

/** When it is on this one day. */
function timeOnDay({ placed, day }: EventButtonProps): string {
  const { isFromBefore, goesOn } = continuation(placed, day);
  if (placed.event.isAllDay || (isFromBefore && goesOn)) return 'All day';
  if (isFromBefore) return `until ${formatClock(placed.untilMs)}`;
  return placed.isBand ? `from ${formatClock(placed.fromMs)}` : formatSpan(placed);
}

export const AgendaEvent = memo(function AgendaEvent(props: EventButtonProps) {
  const { event } = props.placed;
  return (
    <button className="agenda-event" {...sharedProps(props)} style={drawnBy({ '--account-color': colorOf(props) })}>
      <time data-text={timeOnDay(props)} />
      <strong>{titleOf(event)}</strong>
      <span data-text={event.location} />
      <Initials {...props} />
    </button>
  );
});

/** Shorter ones have room for one line. */
const TWO_LINES_HOURS = 0.75;

const percent = (share: number) => `${share * 100}%`;

/** Where it stands in its day. Plain shares: whatever has to be reckoned for each event takes its time. */
export const drawnInDay = ({ fromHour, hours, lane, width, lanes }: Place): CSSProperties => ({
  top: percent(fromHour / GRID_TOTAL_HOURS),
  height: percent(hours / GRID_TOTAL_HOURS),
  insetInlineStart: percent(lane / lanes),
  width: percent(width / lanes),
});

interface HourEventProps extends EventButtonProps, Place {
  /** It has room for its name and nothing else. */
  isNarrow: boolean;
}

export const HourEvent = memo(function HourEvent({ isNarrow, ...props }: HourEventProps) {
  const { placed, day } = props;
  const { event, fromMs, untilMs } = placed;
  const isShort = props.hours < TWO_LINES_HOURS;
  const time = fromMs < day.startMs ? `until ${formatClock(untilMs)}` : formatClock(fromMs);
  return (
    <button
      className="calendar-event"
      {...propsAmongDays(props)}
      data-short={isShort || undefined}
      style={{ ...drawnBy({ '--account-color': colorOf(props) }), ...drawnInDay(props) }}
    >
      {isShort ? (
        titleOf(event)
      ) : (
        <span data-text={isNarrow ? undefined : `\n${event.location ? `${time} · ${event.location}` : time}`}>
          {titleOf(event)}
          {!isNarrow && <Initials {...props} />}
        </span>
      )}
    </button>
  );
});

export const BandEvent = memo(function BandEvent({ gridArea, ...props }: EventButtonProps & { gridArea: string }) {
  return (
    <button
      className="calendar-event band"
      {...propsAmongDays(props)}
      style={{ ...drawnBy({ '--account-color': colorOf(props) }), gridArea }}
    >
      <strong>{titleOf(props.placed.event)}</strong>
      <Initials {...props} />
    </button>
  );
});

export const MonthChip = memo(function MonthChip({ nameDays, ...props }: EventButtonProps & Pick<Chip, 'nameDays'>) {
  const { placed, day } = props;
  const { isFromBefore, goesOn } = continuation(placed, day);
  return (
    <button
      className={placed.isBand ? 'month-chip band' : 'month-chip'}
      {...propsAmongDays(props)}
      data-account-color={accountColorIndex(placed.event.account)}
      data-from-before={(placed.isBand && isFromBefore) || undefined}
      data-text={placed.isBand || isFromBefore ? undefined : formatClock(placed.fromMs)}
      data-goes-on={(placed.isBand && goesOn) || undefined}
      style={drawnBy({ '--account-color': colorOf(props), ...(placed.isBand && { '--name-days': nameDays }) })}
    >
      {placed.isBand ? <span>{nameDays > 0 && titleOf(placed.event)}</span> : titleOf(placed.event)}
    </button>
  );
});
