/** The dialog in which an event is written or changed. It saves nothing itself: what it accepts goes to whoever opened it. */
import { useId, useRef, useState, type FormEvent, type KeyboardEvent, type MouseEvent, type ReactNode } from 'react';
import { createPortal } from 'react-dom';
import type { CalendarWriteAccount } from '../../../../bridge/calendar.ts';
import { MAX_LOCATION, MAX_NOTES, MAX_TITLE } from '../../../shared/calendarLimits.ts';
import { Button, IconButton } from '../../design/Button.tsx';
import { Checkbox } from '../../design/Choice.tsx';
import { FeedbackLine } from '../../design/FeedbackLine.tsx';
import { useOwnEscape } from '../../design/useOwnEscape.ts';
import { useFocusTrap } from '../../useFocusTrap.ts';
import { accountLabel } from '../calendarData.ts';
import { weekStartKey } from '../calendarModel.ts';
import { countAttendeeTokens, listedGuests } from './attendeeText.ts';
import {
  sanitizeComposerDraft,
  type ComposerDraft,
  type ComposerField,
  type SanitizeComposerError,
  type SanitizeComposerResult,
} from './composerDraft.ts';
import { laidOverNewest, withAllDay, withStart, type MergedField } from './draftChanges.ts';
import { defaultEndLocal, defaultStartLocal, isLocalDate, isLocalMoment, isoToLocalInput } from './localMoments.ts';
import { MomentField, momentLanguageOfPage } from './MomentField.tsx';

/** What a new event or a change begins with; at least the calendar it belongs to. */
export type InitialDraft = Pick<ComposerDraft, 'accountId'> & Partial<ComposerDraft>;

export interface EventComposerProps {
  mode: 'create' | 'edit';
  /** Another one while the composer is open is a newer version: what the user has changed is laid over it. */
  initial: InitialDraft;
  accounts: readonly CalendarWriteAccount[];
  /** A write is running. */
  busy: boolean;
  /** Why the last one did not succeed. */
  fault?: string | null;
  onSave(accepted: SanitizeComposerResult): void;
  onCancel(): void;
}

const wholeDraft = (initial: InitialDraft): ComposerDraft => ({
  title: '',
  location: '',
  notes: '',
  startLocal: defaultStartLocal(initial.zone),
  endLocal: defaultEndLocal(initial.zone),
  allDay: false,
  attendeesText: '',
  ...initial,
});

function useDraft(initial: InitialDraft, isLocked: boolean) {
  const [fields, setFields] = useState(() => {
    const draft = wholeDraft(initial);
    return { initial, base: draft, draft, disputed: [] as MergedField[] };
  });
  if (initial !== fields.initial) {
    const base = wholeDraft(initial);
    setFields({ initial, base, ...laidOverNewest(fields.draft, fields.base, base) });
  }
  return {
    ...fields,
    change(next: Partial<ComposerDraft> | ((draft: ComposerDraft) => ComposerDraft)): void {
      // What is being saved is what stands there.
      if (isLocked) return;
      setFields((before) => {
        const draft = typeof next === 'function' ? next(before.draft) : { ...before.draft, ...next };
        return { ...before, draft };
      });
    },
  };
}

/** From where on the name of a day is looked for: the week that the event lies in, but nothing that is over. */
function firstDayMeant({ startLocal, zone }: ComposerDraft): string {
  const now = isoToLocalInput(Date.now(), zone);
  const day = startLocal.slice(0, 10);
  if (!isLocalDate(day)) return now;
  const week = `${weekStartKey(day)}T00:00`;
  return day >= now.slice(0, 10) && week < now ? now : week;
}

const startOfDay = (moment: string): string => `${moment.slice(0, 10)}T00:00`;

export function EventComposer({ mode, initial, accounts, busy, fault, onSave, onCancel }: EventComposerProps) {
  const { base, draft, disputed, change } = useDraft(initial, busy);
  const [refusal, setRefusal] = useState<SanitizeComposerError | null>(null);
  const dialogRef = useRef<HTMLFormElement>(null);
  const titleRef = useRef<HTMLInputElement>(null);
  const id = useId();
  useFocusTrap(dialogRef, { initialFocus: titleRef });
  const cancel = () => {
    if (!busy) onCancel();
  };
  useOwnEscape(dialogRef, cancel);

  const save = (event: FormEvent) => {
    event.preventDefault();
    if (busy) return;
    const answer = sanitizeComposerDraft(draft);
    setRefusal(answer.ok ? null : answer);
    if (answer.ok) onSave(answer);
    else document.getElementById(`${id}-${answer.field}`)?.focus();
  };
  const saveByKeys = (event: KeyboardEvent) => {
    if (event.key !== 'Enter' || !(event.ctrlKey || event.metaKey)) return;
    event.preventDefault();
    dialogRef.current?.requestSubmit();
  };

  const { original, zone = '', allDay } = draft;
  const account = accounts.find(({ accountId }) => accountId === draft.accountId);
  const isSilent = account?.sendsInvitations === false && countAttendeeTokens(draft.attendeesText) > 0;
  const unlisted = original ? original.attendeeCount - listedGuests(original.attendees).length : 0;
  const from = firstDayMeant(base);
  const field = (name: ComposerField) => ({
    id: `${id}-${name}`,
    'aria-invalid': refusal?.field === name || undefined,
    'aria-describedby': refusal?.field === name ? `${id}-refusal` : undefined,
  });
  const moment = (name: 'start' | 'end') => ({
    id: `${id}-${name}`,
    isInvalid: refusal?.field === name,
    describedBy: refusal?.field === name ? `${id}-refusal` : undefined,
    isWholeDay: allDay,
    zone,
  });
  const theirs = (name: MergedField, text: string) =>
    disputed.includes(name) && <p className="tavren-field-note event-theirs">Theirs: “{text}”</p>;

  // A click beside the dialog neither closes it nor takes the focus out of it: typed text would be lost too easily.
  const keepFocus = (event: MouseEvent) => {
    if (event.target === event.currentTarget) event.preventDefault();
  };

  return createPortal(
    <div className="tavren-scrim" role="presentation" onMouseDown={keepFocus}>
      <form
        ref={dialogRef}
        className="tavren-dialog tavren-dialog--medium event-composer"
        role="dialog"
        aria-modal="true"
        aria-labelledby={`${id}-heading`}
        noValidate
        onSubmit={save}
        onKeyDown={saveByKeys}
      >
        <header>
          <h2 id={`${id}-heading`}>{mode === 'edit' ? 'Edit event' : 'New event'}</h2>
          <IconButton icon="close" label="Cancel" hasTooltip={false} onClick={cancel} />
        </header>
        <div className="event-title">
          <input
            {...field('title')}
            ref={titleRef}
            aria-label="Event title"
            placeholder="Event title"
            autoComplete="off"
            maxLength={MAX_TITLE}
            value={draft.title}
            onChange={({ target }) => change({ title: target.value })}
          />
          {theirs('title', base.title)}
          {original?.repeats && (
            <p className="tavren-field-note">Only this meeting changes. The others of its series stay as they are.</p>
          )}
        </div>
        <div className="event-fields">
          <Row label="Calendar" id={`${id}-account`}>
            <select
              {...field('account')}
              className="tavren-input tavren-select"
              aria-label="Calendar account"
              disabled={mode === 'edit'}
              value={draft.accountId}
              onChange={({ target }) => change({ accountId: target.value })}
            >
              {accounts.map((each) => (
                <option key={each.accountId} value={each.accountId}>
                  {accountLabel(each)}
                </option>
              ))}
            </select>
          </Row>
          <Row label="Starts" id={`${id}-start`}>
            <div className="event-start">
              <MomentField
                {...moment('start')}
                value={draft.startLocal}
                from={allDay ? startOfDay(from) : from}
                onChange={(start) => change((before) => withStart(before, start))}
              />
              <Checkbox
                label="All day"
                isChecked={allDay}
                onChange={(isAllDay) => change((before) => withAllDay(before, isAllDay, timesOf(base)))}
              />
            </div>
          </Row>
          <Row label="Ends" id={`${id}-end`}>
            <MomentField
              {...moment('end')}
              value={draft.endLocal}
              isEnd
              from={allDay ? startOfDay(draft.startLocal) : isLocalMoment(draft.startLocal) ? draft.startLocal : from}
              onChange={(endLocal) => change({ endLocal })}
            />
            {theirs('times', `${shownTime(base.startLocal)} – ${shownTime(base.endLocal)}`)}
          </Row>
          <Row label="Location" id={`${id}-location`}>
            <input
              id={`${id}-location`}
              className="tavren-input"
              autoComplete="off"
              maxLength={MAX_LOCATION}
              value={draft.location}
              onChange={({ target }) => change({ location: target.value })}
            />
            {theirs('location', base.location)}
          </Row>
          <Row label="Attendees" id={`${id}-attendees`}>
            <textarea
              {...field('attendees')}
              className="tavren-input"
              rows={2}
              spellCheck={false}
              value={draft.attendeesText}
              onChange={({ target }) => change({ attendeesText: target.value })}
            />
            {unlisted > 0 && <p className="tavren-field-note">and {unlisted} more</p>}
            {isSilent && <p className="tavren-field-note">This calendar’s server sends no invitations.</p>}
          </Row>
          <Row label="Notes" id={`${id}-notes`}>
            <textarea
              id={`${id}-notes`}
              className="tavren-input"
              rows={2}
              maxLength={MAX_NOTES}
              aria-describedby={`${id}-notes-help`}
              value={draft.notes}
              onChange={({ target }) => change({ notes: target.value })}
            />
            <p className="tavren-field-note" id={`${id}-notes-help`}>
              Notes are saved with the event.
            </p>
            {theirs('notes', base.notes)}
          </Row>
        </div>
        <footer>
          <div id={`${id}-refusal`}>
            <FeedbackLine feedback={toldFault(refusal?.reason ?? fault)} />
          </div>
          <Button look="quiet" disabled={busy} onClick={cancel}>
            Cancel
          </Button>
          <Button look="primary" type="submit" isBusy={busy}>
            Save
          </Button>
        </footer>
      </form>
    </div>,
    document.body,
  );
}

const toldFault = (text: string | null | undefined) => (text ? { isFault: true, text } : null);

const shownTime = (local: string): string => momentLanguageOfPage().write(local);

/** The hours for an event that has none yet. */
const timesOf = (base: ComposerDraft) =>
  base.allDay ? { startLocal: defaultStartLocal(base.zone), endLocal: defaultEndLocal(base.zone) } : base;

function Row({ label, id, children }: { label: string; id: string; children: ReactNode }) {
  return (
    <>
      <label htmlFor={id}>{label}</label>
      <div>{children}</div>
    </>
  );
}
