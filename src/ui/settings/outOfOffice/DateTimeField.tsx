/**
 * A day and a time of day as one value: "2026-08-01T09:00". The browser's own field would ask for "AM" or "PM" where
 * everything else in the window has 24 hours.
 */
import { useId, useState } from 'react';
import { readClockTime } from './clockTime.ts';

export interface DateTimeFieldProps {
  label: string;
  value: string;
  /** For a day that is chosen before a time is. */
  usualTime: string;
  onChange(value: string): void;
}

export function DateTimeField({ label, value, usualTime, onChange }: DateTimeFieldProps) {
  const id = useId();
  const [typedTime, setTypedTime] = useState<string | null>(null);
  const [date = '', time = ''] = value.split('T');
  const join = (nextDate: string, nextTime: string) => onChange(nextDate || nextTime ? `${nextDate}T${nextTime}` : '');

  return (
    <div className="tavren-field tavren-date-time" role="group" aria-labelledby={id}>
      <span className="tavren-field-label" id={id}>
        {label}
      </span>
      <div>
        <input
          type="date"
          className="tavren-input"
          aria-label={`${label} date`}
          max="9999-12-31"
          value={date}
          onChange={({ target }) => {
            // While another day is typed there is none, and the time that was chosen stays.
            join(target.value, target.value ? time || usualTime : time === usualTime ? '' : time);
          }}
        />
        <input
          type="text"
          className="tavren-input"
          aria-label={`${label} time`}
          inputMode="numeric"
          autoComplete="off"
          placeholder={usualTime}
          value={typedTime ?? time}
          onFocus={({ target }) => target.select()}
          onChange={({ target }) => {
            setTypedTime(target.value);
            const readable = readClockTime(target.value);
            if (readable) join(date, readable);
          }}
          onBlur={() => {
            // Half a time is no fault until its field is left.
            if (typedTime !== null) join(date, readClockTime(typedTime) ?? typedTime.trim());
            setTypedTime(null);
          }}
        />
      </div>
    </div>
  );
}
