/**
 * A day and a time, typed as they are shown or in fewer words. What was understood appears when the field is left. The arrow
 * keys move the time by a quarter of an hour; with Shift, or where the day stands, they move the day.
 */
import { useEffectEvent, useLayoutEffect, useRef, useState, type KeyboardEvent } from 'react';
import { FieldNote } from '../../design/Field.tsx';
import { shiftDayKey } from '../calendarModel.ts';
import { DAY_MS, MINUTE_MS } from '../zoneClock.ts';
import { isLocalDate, isLocalMoment, isoToLocalInput, movedLocal, shownLocal } from './localMoments.ts';
import { createMomentLanguage, type MomentLanguage } from './momentLanguage.ts';
import { readMoment } from './readMoment.ts';

const QUARTER = 15;

let language: MomentLanguage | undefined;
/** Made when first needed, since it asks for the names of all days and months. */
export const momentLanguageOfPage = (): MomentLanguage => (language ??= createMomentLanguage());

export interface MomentFieldProps {
  id: string;
  /** As `localMoments.ts` has it; what was not understood stands there as it was typed. */
  value: string;
  isWholeDay: boolean;
  zone: string;
  /** The name of a day means the first from here on. */
  from: string;
  isEnd?: boolean;
  'aria-invalid'?: true;
  'aria-describedby'?: string;
  onChange(value: string): void;
}

function oneStep(local: string, isLater: boolean, isByDay: boolean, zone: string): string {
  const direction = isLater ? 1 : -1;
  if (isLocalDate(local)) return shiftDayKey(local, direction);
  if (isByDay) return movedLocal(local, direction * DAY_MS, zone);
  // To the next full quarter.
  const past = Number(local.slice(14)) % QUARTER;
  return movedLocal(local, (isLater ? QUARTER - past : -(past || QUARTER)) * MINUTE_MS, zone);
}

export function MomentField(props: MomentFieldProps) {
  const { id, value, isWholeDay, zone, from, isEnd, onChange } = props;
  const [typed, setTyped] = useState<string | null>(null);
  const inputRef = useRef<HTMLInputElement>(null);
  /** What stays marked after a step with the arrow keys. */
  const markRef = useRef<[start: number, end: number] | null>(null);
  const words = momentLanguageOfPage();
  const isRead = isWholeDay ? isLocalDate(value) : isLocalMoment(value);
  const shown = isRead ? words.write(value) : value;
  const isPuzzling = !isRead && value !== '' && typed === null;
  const noteId = `${id}-note`;

  useLayoutEffect(() => {
    if (markRef.current) inputRef.current?.setSelectionRange(...markRef.current);
    markRef.current = null;
  });

  const understand = (): string => {
    const text = typed?.trim();
    if (text === undefined || text === shown) return value;
    if (text === '') return '';
    const now = isoToLocalInput(Date.now(), zone);
    const moment = readMoment(text, { value: isRead ? value : '', isWholeDay, now, from, isEnd }, words);
    return moment ? shownLocal(moment, zone) : text;
  };
  const settle = () => {
    const next = understand();
    setTyped(null);
    if (next !== value) onChange(next);
  };
  const leave = useEffectEvent(settle);
  // A field that goes away loses the focus without a word.
  useLayoutEffect(() => () => leave(), []);
  const step = (event: KeyboardEvent<HTMLInputElement>) => {
    const start = understand();
    if (!isLocalMoment(start) && !isLocalDate(start)) return;
    event.preventDefault();
    const { selectionStart, selectionEnd } = event.currentTarget;
    const [timeStart, timeEnd] = words.timeRange(value);
    const isInDay = typed === null && (selectionEnd! < timeStart || selectionStart! > timeEnd);
    const isByDay = isWholeDay || event.shiftKey || isInDay;
    const next = oneStep(start, event.key === 'ArrowUp', isByDay, zone);
    markRef.current = isByDay ? [selectionStart!, selectionEnd!] : words.timeRange(next);
    setTyped(null);
    onChange(next);
  };

  return (
    <>
      <input
        ref={inputRef}
        id={id}
        type="text"
        className="tavren-input moment-field"
        autoComplete="off"
        spellCheck={false}
        aria-invalid={props['aria-invalid'] || isPuzzling || undefined}
        aria-describedby={isPuzzling ? noteId : props['aria-describedby']}
        value={typed ?? shown}
        onFocus={({ target }) => target.select()}
        onChange={({ target }) => setTyped(target.value)}
        onBlur={settle}
        onKeyDown={(event) => {
          if (event.key === 'Enter') settle();
          if (event.key === 'ArrowUp' || event.key === 'ArrowDown') step(event);
        }}
      />
      {isPuzzling && (
        <FieldNote
          id={noteId}
          error={
            isWholeDay
              ? `Not a day: “${value}”. Try “tomorrow”, “fri” or “10 Oct”.`
              : `Not a time: “${value}”. Try “14:30”, “tomorrow 9” or “10 Oct 14:00”.`
          }
        />
      )}
    </>
  );
}
