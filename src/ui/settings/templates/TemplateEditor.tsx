/** The form in which a template is written or changed. */
import { useEffect, useId, useRef, type FormEvent } from 'react';
import { Button } from '../../design/Button.tsx';
import { FeedbackLine } from '../../design/FeedbackLine.tsx';
import { FieldNote, TextField } from '../../design/Field.tsx';
import { leaveFocus, moveFocus } from '../../focus.ts';
import { templateDesk, type TemplateFields, type TemplateForm } from './templateDesk.ts';

/**
 * Looks for the control by its `name` attribute, so each control must carry the name of its field.
 * Without a form the result is undefined.
 */
const fieldIn = (form: HTMLFormElement | null, field: keyof TemplateFields) =>
  form?.querySelector<HTMLElement>(`[name=${field}]`);

/**
 * Keeps no text of its own: each keystroke goes to `templateDesk`, and the new text comes back
 * through `form`.
 */
export function TemplateEditor({ form, onClosed }: { form: TemplateForm; onClosed(): void }) {
  const { id, fields, fault } = form;
  const formRef = useRef<HTMLFormElement>(null);
  const bodyId = useId();
  // The button that led here is gone. Whoever only comes past this section keeps the focus where it is.
  useEffect(() => leaveFocus(null, fieldIn(formRef.current, 'name')), []);
  // The desk makes a new fault object for each refused save, so saving twice with the same mistake
  // moves the focus twice. Typing clears the fault, and the effect then does nothing.
  useEffect(() => {
    if (fault?.field) moveFocus(fieldIn(formRef.current, fault.field));
  }, [fault]);

  const errorOf = (field: keyof TemplateFields) => (fault?.field === field ? fault.text : undefined);
  // The body is left out because it needs a textarea, which is built by hand below with its own
  // label and note.
  const input = (field: Exclude<keyof TemplateFields, 'body'>, label: string) => {
    const error = errorOf(field);
    return (
      <TextField
        name={field}
        label={label}
        dir="auto"
        autoComplete="off"
        value={fields[field]}
        onChange={(event) => templateDesk.type(field, event.target.value)}
        {...(error !== undefined && { error })}
      />
    );
  };
  // The browser's own submit would load a page, so it is stopped first. `templateDesk.save`
  // finishes before it returns, so the snapshot already tells the outcome: no form means stored,
  // while a refused save keeps the form with its fault. The `form` prop is still the one from
  // before the save and can't be asked.
  const save = (event: FormEvent) => {
    event.preventDefault();
    templateDesk.save();
    if (!templateDesk.snapshot().form) onClosed();
  };
  const bodyError = errorOf('body');

  return (
    <form
      ref={formRef}
      className="tavren-template-form"
      aria-label={id ? 'Edit template' : 'New template'}
      onSubmit={save}
    >
      {input('name', 'Name')}
      {input('to', 'To')}
      <div className="tavren-template-copies">
        {input('cc', 'Cc')}
        {input('bcc', 'Bcc')}
      </div>
      {input('subject', 'Subject')}
      <div className="tavren-field">
        <label className="tavren-field-label" htmlFor={bodyId}>
          Body
        </label>
        <textarea
          id={bodyId}
          name="body"
          className="tavren-input"
          dir="auto"
          rows={9}
          value={fields.body}
          aria-invalid={bodyError ? true : undefined}
          aria-describedby={bodyError ? `${bodyId}-note` : undefined}
          onChange={(event) => templateDesk.type('body', event.target.value)}
        />
        {bodyError && <FieldNote id={`${bodyId}-note`} error={bodyError} />}
      </div>
      <div className="tavren-settings-actions">
        <Button type="submit" look="primary">
          Save template
        </Button>
        <Button
          look="quiet"
          onClick={() => {
            // The form is dropped first, and what was typed goes with it; `onClosed` then looks
            // for a place for the focus in the list that returns.
            templateDesk.putAway();
            onClosed();
          }}
        >
          Cancel
        </Button>
        <FeedbackLine feedback={fault && !fault.field ? { isFault: true, text: fault.text } : null} />
      </div>
    </form>
  );
}
