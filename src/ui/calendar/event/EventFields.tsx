/** The fields of the event composer, below its title. */
import type { ReactNode } from 'react';
import type { CalendarWriteAccount } from '../../../../bridge/calendar.ts';
import { MAX_LOCATION, MAX_NOTES } from '../../../shared/calendarLimits.ts';
import { calendarLabel } from '../../accountsHub/accountLooks.ts';
import { Checkbox } from '../../design/Choice.tsx';
import { weekStartKey } from '../calendarModel.ts';
import { computerZone } from '../zoneClock.ts';
import { zoneName } from '../zoneOptions.ts';
import { countAttendeeTokens, listedGuests } from './attendeeText.ts';
import type { ComposerDraft, ComposerField } from './composerDraft.ts';
import { withStart } from './draftChanges.ts';
import { isLocalDate, isLocalMoment, isoToLocalInput } from './localMoments.ts';
import { MomentField, momentLanguageOfPage } from './MomentField.tsx';
import type { ComposerFields } from './useComposerDraft.ts';

/**
 * What the composer hands down. The fields keep no state of their own: each value comes from the
 * draft in `fields`, and each edit goes back through its setters.
 */
export interface EventFieldsProps {
  fields: ComposerFields;
  /**
   * Fills the choice of calendars, and tells whether the chosen one sends invitations.
   */
  accounts: readonly CalendarWriteAccount[];
  /** An event stays in its calendar. */
  isAccountFixed: boolean;
  /** What a field is found by, and described by when it has to be put right. */
  naming(name: ComposerField): { id: string; 'aria-invalid'?: true; 'aria-describedby'?: string };
}

/** From where on the name of a day is looked for: the week that the event lies in, but nothing that is over. */
function firstDayMeant({ startLocal, zone }: ComposerDraft): string {
  // The present as wall-clock text in the zone of the event. These texts have a fixed width with
  // the year first, so comparing them as strings compares them in time.
  const now = isoToLocalInput(Date.now(), zone);
  const day = startLocal.slice(0, 10);
  // Without a readable start there is no week to begin from, so the search begins now.
  if (!isLocalDate(day)) return now;
  const week = `${weekStartKey(day)}T00:00`;
  // Say it is Wednesday the 15th, 10:00, with weeks from Monday. A start on Friday the 17th gives
  // now, because its week began on the 13th. One on the 29th gives Monday the 27th, 00:00. One on
  // the 8th, before today, gives the start of its own week, the 6th.
  return day >= now.slice(0, 10) && week < now ? now : week;
}

/**
 * Takes a bare day as well as a day with a time, since both begin with the same ten characters.
 */
const startOfDay = (moment: string): string => `${moment.slice(0, 10)}T00:00`;

/**
 * Shows the draft and, beside a field in dispute, the value that `base` has for it. Start and end
 * count as one dispute, named `times`, so their note shows both moments together.
 */
export function EventFields({ fields, accounts, isAccountFixed, naming }: EventFieldsProps) {
  const { base, draft, disputed, change, set, setAllDay } = fields;
  const { original, zone = '', allDay, startLocal } = draft;
  const account = accounts.find(({ accountId }) => accountId === draft.accountId);
  // Compared with false itself, so an account that is not found brings no note. Whatever is typed
  // counts as a guest here, even before it is a full address.
  const isSilent = account?.sendsInvitations === false && countAttendeeTokens(draft.attendeesText) > 0;
  // Guests that the text can't name. With a count of 12 and ten guests in the list, one of them
  // without a plausible address, nine are listed and the note says "and 3 more". A new event has
  // no original and gives 0.
  const unlisted = original ? original.attendeeCount - listedGuests(original.attendees).length : 0;
  // Taken from `base` and not from the draft, so typing another start does not shift the point
  // from which its own day names are looked up.
  const from = firstDayMeant(base);
  // A day name in the end field is looked for from the start onwards, once that is a full moment.
  // Whole days don't use this value: their end field tests for a bare day instead and begins at
  // midnight.
  const endFrom = isLocalMoment(startLocal) ? startLocal : from;
  // Derived from the id of the notes field, so that the textarea can point to its help text.
  const helpId = `${naming('notes').id}-help`;

  // A new start is passed as a function of the draft before it, because `withStart` needs the
  // whole draft; the other text fields replace just their own value.
  return (
    <div className="event-fields">
      <Row label="Calendar" id={naming('account').id}>
        <select
          {...naming('account')}
          className="tavren-input tavren-select"
          aria-label="Calendar account"
          disabled={isAccountFixed}
          value={draft.accountId}
          onChange={({ target }) => set({ accountId: target.value })}
        >
          {accounts.map((each) => (
            <option key={each.accountId} value={each.accountId}>
              {calendarLabel(each)}
            </option>
          ))}
        </select>
      </Row>
      <Row label="Starts" id={naming('start').id}>
        <div className="event-start">
          <MomentField
            {...naming('start')}
            value={startLocal}
            isWholeDay={allDay}
            zone={zone}
            from={allDay ? startOfDay(from) : from}
            onChange={(start) => change((before) => withStart(before, start))}
          />
          <Checkbox label="All day" isChecked={allDay} onChange={setAllDay} />
        </div>
      </Row>
      <Row label="Ends" id={naming('end').id}>
        <MomentField
          {...naming('end')}
          value={draft.endLocal}
          isWholeDay={allDay}
          isEnd
          zone={zone}
          from={allDay ? startOfDay(isLocalDate(startLocal) ? startLocal : from) : endFrom}
          onChange={(endLocal) => set({ endLocal })}
        />
        {/* The calendar's choice may be out of sight, or long ago, and the computer in another place by now. */}
        {zone && zone !== computerZone() && !allDay && <p className="tavren-field-note">Times in {zoneName(zone)}.</p>}
        <Theirs isShown={disputed.includes('times')}>
          {() => [base.startLocal, base.endLocal].map(momentLanguageOfPage().write).join(' – ')}
        </Theirs>
      </Row>
      <Row label="Location" id={naming('location').id}>
        <input
          {...naming('location')}
          className="tavren-input"
          autoComplete="off"
          maxLength={MAX_LOCATION}
          value={draft.location}
          onChange={({ target }) => set({ location: target.value })}
        />
        <Theirs isShown={disputed.includes('location')}>{() => base.location}</Theirs>
      </Row>
      <Row label="Attendees" id={naming('attendees').id}>
        <textarea
          {...naming('attendees')}
          className="tavren-input"
          rows={2}
          spellCheck={false}
          value={draft.attendeesText}
          onChange={({ target }) => set({ attendeesText: target.value })}
        />
        {unlisted > 0 && <p className="tavren-field-note">and {unlisted} more</p>}
        {isSilent && <p className="tavren-field-note">This calendar’s server sends no invitations.</p>}
      </Row>
      <Row label="Notes" id={naming('notes').id}>
        <textarea
          {...naming('notes')}
          className="tavren-input"
          rows={2}
          maxLength={MAX_NOTES}
          aria-describedby={helpId}
          value={draft.notes}
          onChange={({ target }) => set({ notes: target.value })}
        />
        <p className="tavren-field-note" id={helpId}>
          Notes are saved with the event.
        </p>
        <Theirs isShown={disputed.includes('notes')}>{() => base.notes}</Theirs>
      </Row>
    </div>
  );
}

/**
 * The id must be the one that `naming` gives to the control inside, or the label loses its field.
 * The fragment leaves label and content as direct children of the `event-fields` element.
 */
function Row({ label, id, children }: { label: string; id: string; children: ReactNode }) {
  return (
    <>
      <label htmlFor={id}>{label}</label>
      <div>{children}</div>
    </>
  );
}

/** What somebody else has written where the user wrote too: neither is lost. */
export function Theirs({ isShown, children }: { isShown: boolean; children(): string }) {
  // The text comes as a function, so it is put together only when it is shown. An empty value of
  // theirs still appears, as empty quotation marks.
  return isShown && <p className="tavren-field-note">Theirs: “{children()}”</p>;
}
