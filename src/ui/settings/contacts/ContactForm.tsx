/** The form in which a contact is entered or changed. */
import { useEffect, useEffectEvent, useId, useRef, type KeyboardEvent, type SubmitEvent } from 'react';
import { Button } from '../../design/Button.tsx';
import { FeedbackLine, type Feedback } from '../../design/FeedbackLine.tsx';
import { FieldNote, TextField } from '../../design/Field.tsx';
import { useOwnEscape } from '../../design/useOwnEscape.ts';
import { moveFocus } from '../../focus.ts';
import { markWaiting, useUnusedWords, WORDS_ARE_BACK } from '../../unusedWords.ts';
import type { ContactsDesk } from './contactsDesk.ts';
import { contactsSurface, fieldsOfContact, wrongAddressIn, type ContactsListItem } from './contactsModel.ts';

/**
 * Edits the fields of a contact, or of a new one when `base` is null. The words live in
 * `useUnusedWords` under a key made from the whole contact, so they can outlast the form. Saving
 * hands them to the desk: fields that come back replace those in the form, and if none come back
 * the kept words are given up. Escape leaves the words waiting, while Cancel gives them up first.
 */
export interface ContactFormProps {
  desk: ContactsDesk;
  base: ContactsListItem | null;
  feedback: Feedback | null;
  isBusy: boolean;
}

export function ContactForm({ desk, base, feedback, isBusy }: ContactFormProps) {
  // Written for the contact as it stands; one that was changed elsewhere begins anew.
  const {
    words: fields,
    change,
    done,
    isTakenUp,
  } = useUnusedWords(`contact ${JSON.stringify(base)}`, fieldsOfContact(base), {
    // The name under which waiting words are listed: the typed name, else the address, else a
    // fixed label, so it is never blank.
    nameOf: ({ displayName, email }) => displayName.trim() || email.trim() || 'New contact',
  });
  const addressesRef = useRef<HTMLTextAreaElement>(null);
  const addressesId = useId();
  const formRef = useRef<HTMLFormElement>(null);

  // Refs are attached before effects run, so the Name field has already been passed to `moveFocus`
  // when the active element is read. As an effect event it reads `base` without becoming a
  // dependency, and so runs for the mounting alone.
  const begin = useEffectEvent(() => {
    if (!base) markWaiting(document.activeElement);
  });
  useEffect(() => begin(), []);

  const save = async () => {
    // Yields the text of the wrong address, or undefined if there is none; the selection below
    // needs that text exactly as it was typed.
    const wrong = wrongAddressIn(fields.email, base?.emails);
    const saved = await desk.save(fields);
    if (saved) change(saved);
    else done();
    if (wrong === undefined && fields.email.trim()) return;
    // Among many addresses nobody finds the wrong one by eye.
    const start = fields.email.indexOf(wrong ?? '');
    moveFocus(addressesRef.current);
    addressesRef.current?.setSelectionRange(start, start + (wrong?.length ?? 0));
  };
  const submit = (event: SubmitEvent) => {
    // Otherwise the browser would submit the form itself and load the page anew.
    event.preventDefault();
    void save();
  };
  const leave = () => desk.goTo(base ? { kind: 'detail', contact: base, isAskingToDelete: false } : { kind: 'list' });
  useOwnEscape(formRef, leave);
  const onKeyDown = ({ key, ctrlKey, metaKey }: KeyboardEvent) => {
    // In the address field a plain Enter starts a new line, so saving from there takes Ctrl or Cmd
    // with it.
    if (key === 'Enter' && (ctrlKey || metaKey)) void save();
  };
  return (
    // oxlint-disable-next-line jsx-a11y/no-noninteractive-element-interactions -- keys that its fields pass on
    <form
      ref={formRef}
      className="contact-form"
      aria-label={base ? 'Edit contact' : contactsSurface.addLabel}
      onSubmit={submit}
      onKeyDown={onKeyDown}
    >
      <TextField
        ref={moveFocus}
        label="Name"
        dir="auto"
        autoComplete="off"
        readOnly={isBusy}
        value={fields.displayName}
        onChange={({ target }) => change({ displayName: target.value })}
      />
      <div className="tavren-field">
        <label className="tavren-field-label" htmlFor={addressesId}>
          Email
        </label>
        <textarea
          ref={addressesRef}
          id={addressesId}
          className="tavren-input"
          rows={1}
          spellCheck={false}
          autoComplete="off"
          readOnly={isBusy}
          aria-describedby={`${addressesId}-note`}
          value={fields.email}
          onChange={({ target }) => change({ email: target.value })}
        />
        <FieldNote id={`${addressesId}-note`} hint="Several addresses stand on a line each." />
      </div>
      <TextField
        label="Organisation"
        dir="auto"
        autoComplete="off"
        readOnly={isBusy}
        value={fields.org}
        onChange={({ target }) => change({ org: target.value })}
      />
      <FeedbackLine feedback={feedback ?? (base && isTakenUp ? { isFault: false, text: WORDS_ARE_BACK } : null)} />
      <div className="tavren-settings-actions">
        <Button type="submit" look="primary" isBusy={isBusy}>
          Save contact
        </Button>
        <Button
          look="quiet"
          onClick={() => {
            // Must come along with leaving: `leave` alone, as Escape uses it, keeps the words, and
            // they would be back at the next opening.
            done();
            leave();
          }}
        >
          Cancel
        </Button>
      </div>
    </form>
  );
}
