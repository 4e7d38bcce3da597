/** The dialog in which an event is written or changed. It saves nothing itself: what it accepts goes to whoever opened it. */
import { useId, useRef, useState, type FormEvent, type KeyboardEvent, type MouseEvent } from 'react';
import { createPortal } from 'react-dom';
import type { CalendarWriteAccount } from '../../../../bridge/calendar.ts';
import { MAX_TITLE } from '../../../shared/calendarLimits.ts';
import { commandKey } from '../../../shared/commandKey.ts';
import { typedAhead } from '../../composer/typedAhead.ts';
import { Button, IconButton } from '../../design/Button.tsx';
import { FeedbackLine } from '../../design/FeedbackLine.tsx';
import { useOwnEscape } from '../../design/useOwnEscape.ts';
import { moveFocus } from '../../focus.ts';
import { useFocusTrap } from '../../useFocusTrap.ts';
import { takeNewEventKey } from '../wantedEvent.ts';
import {
  sanitizeComposerDraft,
  type ComposerField,
  type InitialDraft,
  type SanitizeComposerError,
  type SanitizeComposerResult,
} from './composerDraft.ts';
import { EventFields, Theirs } from './EventFields.tsx';
import { useComposerDraft, type WrittenFields } from './useComposerDraft.ts';

export interface EventComposerProps {
  mode: 'create' | 'edit';
  /** Another one while the composer is open is a newer version: what the user has changed is laid over it. */
  initial: InitialDraft;
  /** Where what is written stays when the composer goes. */
  written?: WrittenFields;
  accounts: readonly CalendarWriteAccount[];
  /** It is being saved. */
  busy: boolean;
  /** Why the last one did not succeed. */
  fault?: string | null;
  onSave(accepted: SanitizeComposerResult): void;
  onCancel(): void;
  /** While a write is running, which goes on. */
  onLeave?(): void;
}

export const NO_CALENDAR: SanitizeComposerError = {
  ok: false,
  field: 'account',
  reason: 'There is no calendar yet that could take this event.',
};

export function EventComposer(props: EventComposerProps) {
  const { mode, initial, written, accounts, busy, fault, onSave, onCancel, onLeave } = props;
  const fields = useComposerDraft(initial, busy, written);
  const { base, draft, disputed, set } = fields;
  // One that was begun before anybody knew the calendars goes where new ones usually go.
  if (!draft.accountId && accounts[0]) set({ accountId: accounts[0].accountId });
  const [refusal, setRefusal] = useState<SanitizeComposerError | null>(null);
  const dialogRef = useRef<HTMLFormElement>(null);
  const titleRef = useRef<HTMLInputElement>(null);
  const id = useId();
  const cancel = () => {
    if (!busy) onCancel();
  };
  useFocusTrap(dialogRef, { initialFocus: titleRef });
  useOwnEscape(dialogRef, cancel);

  const save = (event: FormEvent) => {
    event.preventDefault();
    if (busy) return;
    const answer = accounts.length > 0 ? sanitizeComposerDraft(draft) : NO_CALENDAR;
    setRefusal(answer.ok ? null : answer);
    if (!answer.ok) return moveFocus(document.getElementById(`${id}-${answer.field}`));
    isInWordRef.current = false;
    onSave(answer);
  };
  /** In the middle of a word it begins no event. */
  const isInWordRef = useRef(false);
  /** What is being saved takes no letter. Whoever begins with this one goes on with the next event. */
  const beginNext = (event: KeyboardEvent) => {
    if (!busy || !onLeave || event.altKey || event.key.length > 1) return;
    if (commandKey(event) !== 'n' || isInWordRef.current) return void (isInWordRef.current = true);
    onLeave();
    takeNewEventKey(event);
  };
  const handleKey = (event: KeyboardEvent) => {
    if (!event.ctrlKey && !event.metaKey) return beginNext(event);
    // Those that lead to other places would take what was typed along.
    event.stopPropagation();
    // Saves also from a field where Enter begins a line.
    if (event.key !== 'Enter') return;
    event.preventDefault();
    // A time that is being typed is understood first.
    queueMicrotask(() => dialogRef.current?.requestSubmit());
  };
  const naming = (name: ComposerField) => ({
    id: `${id}-${name}`,
    ...(refusal?.field === name && { 'aria-invalid': true as const, 'aria-describedby': `${id}-refusal` }),
  });
  // A click beside the dialog neither closes it nor takes the focus out of it: typed text would be lost too easily.
  const keepFocus = (event: MouseEvent) => {
    if (event.target === event.currentTarget) event.preventDefault();
  };
  const text = refusal?.reason ?? fault;

  return createPortal(
    <div className="tavren-scrim" role="presentation" onMouseDown={keepFocus}>
      <div className="event-dialog" role="dialog" aria-modal="true" aria-labelledby={`${id}-heading`}>
        {/* oxlint-disable-next-line jsx-a11y/no-noninteractive-element-interactions -- keys from all of its fields */}
        <form
          ref={dialogRef}
          className="tavren-dialog tavren-dialog--medium event-composer"
          tabIndex={-1}
          noValidate
          onSubmit={save}
          onKeyDown={handleKey}
        >
          <div className="event-head">
            <h2 id={`${id}-heading`}>{mode === 'edit' ? 'Edit event' : 'New event'}</h2>
            {busy && onLeave ? (
              <IconButton icon="close" label="Close, and go on saving" onClick={onLeave} />
            ) : (
              <IconButton icon="close" label="Cancel" hasTooltip={false} onClick={cancel} />
            )}
          </div>
          <div className="event-title">
            <input
              {...naming('title')}
              ref={titleRef}
              aria-label="Event title"
              placeholder="Event title"
              autoComplete="off"
              maxLength={MAX_TITLE}
              value={draft.title}
              onFocus={typedAhead.deliver}
              onChange={({ target }) => set({ title: target.value })}
            />
            <Theirs isShown={disputed.includes('title')}>{() => base.title}</Theirs>
            {draft.original?.repeats && (
              <p className="tavren-field-note">Only this meeting changes. The others of its series stay as they are.</p>
            )}
          </div>
          <EventFields fields={fields} accounts={accounts} isAccountFixed={mode === 'edit'} naming={naming} />
          <footer>
            <div id={`${id}-refusal`}>
              <FeedbackLine feedback={text ? { isFault: true, text } : null} />
            </div>
            <Button look="quiet" disabled={busy} onClick={cancel}>
              Cancel
            </Button>
            <Button look="primary" type="submit" isBusy={busy}>
              Save
            </Button>
          </footer>
        </form>
      </div>
    </div>,
    document.body,
  );
}
