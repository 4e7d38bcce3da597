/** Shows what a mailbox replies now, and lets the user change it. Unread, it offers no form: that could undo a live reply. */
import { useEffect, useId, useRef, useState, useSyncExternalStore } from 'react';
import type { OutOfOffice } from '../../../engine/commands.ts';
import { localTimeFormat } from '../../../shared/localTime.ts';
import type { AccountSummary } from '../../accountsHub/accountRecord.ts';
import { RichTextEditor } from '../../composer/editor/RichTextEditor.tsx';
import { Button } from '../../design/Button.tsx';
import { Switch, type ChoiceOption } from '../../design/Choice.tsx';
import { FeedbackLine, type Feedback } from '../../design/FeedbackLine.tsx';
import { FieldNote, TextField } from '../../design/Field.tsx';
import { moveFocus } from '../../focus.ts';
import { RetryButton } from '../capabilityGate/ScopeGate.tsx';
import { ChoiceRow } from '../SettingRow.tsx';
import { useKeptFocus } from '../useKeptFocus.ts';
import { showsNothing } from '../signatures/signatureTargets.ts';
import { DateTimeField } from './DateTimeField.tsx';
import { createOooDesk, type OooDesk, type OooSave } from './oooDesk.ts';
import {
  missingText,
  phaseOf,
  scheduleErrorMessage,
  summariseOoo,
  validateOooSchedule,
  type OooAudience,
  type OooFormState,
} from './oooModel.ts';

const timeFormat = localTimeFormat({
  weekday: 'short',
  day: 'numeric',
  month: 'short',
  year: 'numeric',
  hour: '2-digit',
  minute: '2-digit',
});

/**
 * Text that is no readable date is shown as it came, so an invalid date never reaches the
 * formatter.
 */
function wordsOf(instant: string): string {
  const date = new Date(instant);
  return Number.isNaN(date.getTime()) ? instant : timeFormat.format(date);
}

const SCHEDULES: ChoiceOption<OooFormState['scheduleMode']>[] = [
  { value: 'always', label: 'Until I turn it off' },
  { value: 'window', label: 'Between these dates' },
];

/**
 * The values speak of people outside only: `none` still answers colleagues, and it hides the text
 * for outsiders in the form.
 */
const AUDIENCES: ChoiceOption<OooAudience>[] = [
  { value: 'none', label: 'Colleagues only' },
  { value: 'contacts', label: 'Contacts only' },
  { value: 'all', label: 'Everyone external' },
];

const HEADINGS = { before: 'Set for later', during: 'Now', after: 'Over' };
/**
 * The clock is read at each render, so the heading follows the time only when something else makes
 * the page render.
 */
const whenItReplies = (record: OutOfOffice) => HEADINGS[phaseOf(record, Date.now())];

/**
 * Connects one mailbox's desk to the page: a failed reading gives a retry, an unfinished one a
 * waiting line, and only a finished one the form. The provider decides which fields the form has:
 * no subject for `m365`, one shared text for `google`.
 */
export function OutOfOfficeReply({ account }: { account: AccountSummary }) {
  const { oauthProvider } = account;
  // Made once per mount. Another account in the props would not replace the desk, so whoever
  // renders this has to mount it anew for each mailbox.
  const [desk] = useState(() => createOooDesk(account));
  const { read, save, form, unsaved, version } = useSyncExternalStore(desk.subscribe, desk.snapshot);
  useEffect(() => {
    void desk.open();
    // Handed over without a call, to run when the view goes. Like the other desk methods passed on
    // bare, it must not depend on `this`.
    return desk.close;
  }, [desk]);

  if (read.phase === 'failed') {
    return (
      <div className="tavren-gate" role="alert">
        <p>Tavren Mail couldn’t read your out-of-office setting.</p>
        <p className="tavren-field-note">{read.error}</p>
        <p>
          Tavren won’t guess: showing everything as off could overwrite a reply that is being sent right now.
          {save.phase === 'error' && ` ${save.error}`}
        </p>
        <RetryButton onRetry={desk.open} />
      </div>
    );
  }
  // Being ready is not enough: the form is checked too, since everything below needs both the
  // record and the form.
  if (read.phase !== 'ready' || !form) {
    return (
      <p className="tavren-gate-wait" role="status">
        Reading what your mailbox does now…
      </p>
    );
  }
  // The sentence at the top is made from the record that was read, not from the form, so unsaved
  // edits do not change what the mailbox is said to do.
  return (
    <>
      <p className="tavren-ooo-now">
        <strong>{`${whenItReplies(read.record)}: ${summariseOoo(read.record, wordsOf)}`}</strong>
        <span>read from your mailbox just now</span>
      </p>
      <ReplyForm
        desk={desk}
        form={form}
        save={save}
        isUnsaved={unsaved !== null}
        version={version}
        hasSubject={oauthProvider !== 'm365'}
        hasOneText={oauthProvider === 'google'}
      />
    </>
  );
}

/**
 * A success is described from the record that came back with the save, not from what was typed. In
 * any other phase, such as saving, there is nothing to tell.
 */
function feedbackOn(save: OooSave): Feedback | null {
  if (save.phase === 'error') return { isFault: true, text: save.error };
  if (save.phase !== 'saved') return null;
  return { isFault: false, text: `Saved. Your mailbox now reports: ${summariseOoo(save.record, wordsOf)}` };
}

interface ReplyFormProps {
  desk: OooDesk;
  form: OooFormState;
  save: OooSave;
  /** Something else was written before and never saved. */
  isUnsaved: boolean;
  /**
   * Part of the key of both editors. A new number mounts them again, the only way for text that
   * was not typed into them to appear there.
   */
  version: number;
  hasSubject: boolean;
  /** The provider sends the same text to everybody. */
  hasOneText: boolean;
}

/**
 * Keeps no copy of the fields: each edit goes to the desk and comes back through `form`. With
 * `hasOneText`, an edit of the colleagues' text writes the external one too, so the two cannot
 * drift apart.
 */
function ReplyForm({ desk, form, save, isUnsaved, version, hasSubject, hasOneText }: ReplyFormProps) {
  const saveRef = useRef<HTMLDivElement>(null);
  useKeptFocus(saveRef, isUnsaved);
  const schedule = validateOooSchedule(form);
  const missing = missingText(form, hasOneText);
  /** The text for want of which the last try to save was refused. */
  const [refused, setRefused] = useState<{ field: typeof missing }>();
  // Both conditions are needed. Before a try to save nothing is marked, and once the text is
  // written `missing` changes and the mark goes without another try.
  const faultOf = (field: typeof missing) =>
    refused?.field === field && missing === field ? 'Write what people are told while you are away.' : undefined;
  // Runs after the render that marked the field, so `data-missing` is already in the page to be
  // found. The search starts at the parent because the editors stand beside the save area, not in
  // it.
  useEffect(() => {
    const place = saveRef.current?.parentElement;
    if (refused) moveFocus(place?.querySelector<HTMLElement>('[data-missing] [contenteditable]'));
  }, [refused]);
  const submit = () => {
    // A new object each time, so a second refusal over the same field runs the effect again and
    // moves the focus back there.
    if (missing) setRefused({ field: missing });
    else void desk.save();
  };
  // A window that is only half filled in is told as a hint and not as a fault. Saving stays
  // disabled in both cases, since that depends on `schedule.ok`.
  const isUnfinished = !schedule.ok && (schedule.reason === 'window_incomplete' || schedule.reason === 'one_present');
  // The computed key keeps the compiler from matching value and field, so this is for fields that
  // hold text; `enabled` is a boolean and has its own handler.
  const edit = (field: keyof OooFormState) => (value: string) => desk.edit({ [field]: value });
  return (
    <>
      <Switch label="Automatic replies" isChecked={form.enabled} onChange={(enabled) => desk.edit({ enabled })} />
      <ChoiceRow label="When" options={SCHEDULES} value={form.scheduleMode} onChange={edit('scheduleMode')} />
      {form.scheduleMode === 'window' && (
        <div className="tavren-ooo-window">
          <DateTimeField label="Start" usualTime="00:00" value={form.startLocal} onChange={edit('startLocal')} />
          <DateTimeField label="End" usualTime="23:59" value={form.endLocal} onChange={edit('endLocal')} />
          {!schedule.ok && (
            <FeedbackLine feedback={{ isFault: !isUnfinished, text: scheduleErrorMessage(schedule.reason) }} />
          )}
        </div>
      )}
      {hasSubject && (
        <TextField
          label="Subject"
          className="tavren-ooo-subject"
          dir="auto"
          autoComplete="off"
          value={form.subject}
          onChange={({ target }) => desk.edit({ subject: target.value })}
        />
      )}
      <ReplyText
        key={version}
        label="Reply to colleagues"
        fault={faultOf('internalHtml')}
        html={form.internalHtml}
        onChange={(html) => desk.edit({ internalHtml: html, ...(hasOneText && { externalHtml: html }) })}
      />
      <ChoiceRow
        label="Who gets a reply"
        options={AUDIENCES}
        value={form.externalAudience}
        onChange={edit('externalAudience')}
      />
      {form.externalAudience !== 'none' &&
        (hasOneText ? (
          <p className="tavren-field-note">Google sends people outside the same reply.</p>
        ) : (
          <ExternalText
            key={`external ${version}`}
            form={form}
            fault={faultOf('externalHtml')}
            onChange={edit('externalHtml')}
          />
        ))}
      <p className="tavren-field-note">Your mail provider sends the reply. Tavren never sends it.</p>
      <div ref={saveRef} className="tavren-settings-save" tabIndex={-1}>
        <div className="tavren-settings-actions">
          <Button look="primary" disabled={!schedule.ok} isBusy={save.phase === 'saving'} onClick={submit}>
            Save out of office
          </Button>
          <FeedbackLine feedback={feedbackOn(save)} />
        </div>
        {isUnsaved && (
          <div className="tavren-settings-actions">
            <p>What you wrote here was not saved.</p>
            <Button size="small" onClick={desk.takeUpUnsaved}>
              Bring it back
            </Button>
            <Button size="small" look="quiet" onClick={desk.forgetUnsaved}>
              Discard it
            </Button>
          </div>
        )}
      </div>
    </>
  );
}

interface ReplyTextProps {
  label: string;
  fault: string | undefined;
  html: string;
  onChange(html: string): void;
}

/** The editor reads its text when it appears, and owns it from then on. */
function ReplyText({ label, fault, html, onChange }: ReplyTextProps) {
  const faultId = useId();
  // Holds the first `html` for the life of this instance. What is typed returns as a new `html`
  // prop, which must not be handed to the editor as a new beginning; other text gets in only
  // through a new `key`.
  const [initialHtml] = useState(html);
  return (
    <div className="tavren-ooo-text" data-missing={fault && ''}>
      <span className="tavren-field-label" aria-hidden="true">
        {label}
      </span>
      <RichTextEditor
        ariaLabel={label}
        initialHtml={initialHtml}
        onChange={(next) => onChange(showsNothing(next) ? '' : next)}
      />
      <FieldNote id={faultId} error={fault} />
    </div>
  );
}

interface ExternalTextProps extends Pick<ReplyTextProps, 'fault' | 'onChange'> {
  form: OooFormState;
}

function ExternalText({ form, fault, onChange }: ExternalTextProps) {
  // Counts the copies made and does two jobs: as `key` it replaces the editor, and as dependency
  // it starts the move of focus.
  const [copies, setCopies] = useState(0);
  const placeRef = useRef<HTMLDivElement>(null);
  // Offered only while the outside text is empty, so copying never overwrites anything written
  // there.
  const canCopy = form.internalHtml !== '' && form.externalHtml === '';
  // The button has done its work and is gone.
  useEffect(() => {
    // Zero on the first mount, so opening the form or raising `version` does not pull the focus
    // here; only a click on the button does.
    if (copies > 0) moveFocus(placeRef.current?.querySelector<HTMLElement>('[contenteditable=true]'));
  }, [copies]);
  return (
    <div ref={placeRef} className="tavren-ooo-text">
      <ReplyText
        key={copies}
        label="Reply to people outside"
        fault={fault}
        html={form.externalHtml}
        onChange={onChange}
      />
      {canCopy && (
        <div className="tavren-settings-actions">
          <Button
            size="small"
            onClick={() => {
              // The text is passed on in the same click that changes the key, so the editor that
              // then appears starts with the copy. Without the new key the old one would stay
              // empty on screen while the form already held the text.
              onChange(form.internalHtml);
              setCopies(copies + 1);
            }}
          >
            Use the same text as for colleagues
          </Button>
        </div>
      )}
    </div>
  );
}
