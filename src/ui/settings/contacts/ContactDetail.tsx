/** One contact, with all that is known of it. */
import { useRef } from 'react';
import { Button } from '../../design/Button.tsx';
import { FeedbackLine, type Feedback } from '../../design/FeedbackLine.tsx';
import { Tag } from '../../design/Tag.tsx';
import { useOwnEscape } from '../../design/useOwnEscape.ts';
import { leaveFocus, moveFocus } from '../../focus.ts';
import { DeleteQuestion } from '../DeleteQuestion.tsx';
import type { ContactsDesk, ContactsView } from './contactsDesk.ts';
import { contactPrimaryLabel, contactSourceLabel, type ContactsListItem } from './contactsModel.ts';

/**
 * Shows one contact and leads from it to the form, to the question before a deletion and back to
 * the list. Each button only tells the desk which view comes next, and that view returns as props,
 * so nothing but two refs is held here. Without `canEdit` the way back is the only action left.
 */
export interface ContactDetailProps {
  desk: ContactsDesk;
  view: Extract<ContactsView, { kind: 'detail' }>;
  feedback: Feedback | null;
  isBusy: boolean;
  canEdit: boolean;
}

/**
 * Makes one pair of label and value for each address and phone, then adds organisation and title
 * and drops whatever is null or empty. Two addresses, no phones, the organisation “Quay” and no
 * title give three lines.
 */
function linesOf({ emails, phones = [], org, title }: ContactsListItem): [name: string, value: string][] {
  const lines: [string, string | null][] = [
    ...emails.map((email): [string, string] => ['Email', email]),
    ...phones.map((phone): [string, string] => ['Phone', phone]),
    ['Organisation', org],
    ['Title', title],
  ];
  return lines.filter((line): line is [string, string] => Boolean(line[1]));
}

export function ContactDetail({ desk, view, feedback, isBusy, canEdit }: ContactDetailProps) {
  // Whether the question is open is part of the view, so going to any view without it closes the
  // question too.
  const { contact, isAskingToDelete } = view;
  const name = contactPrimaryLabel(contact);
  const ref = useRef<HTMLDivElement>(null);
  const deleteRef = useRef<HTMLButtonElement>(null);

  const goBack = () => desk.goTo({ kind: 'list' });
  // The Delete button is not drawn while the question is open, so its ref is empty at this moment.
  // The focus waits for the next frame, when the button can be there again.
  const keepIt = () => {
    desk.goTo({ ...view, isAskingToDelete: false });
    requestAnimationFrame(() => leaveFocus(null, deleteRef.current));
  };
  useOwnEscape(ref, goBack);
  return (
    <div ref={ref} className="contact">
      <div className="contact-bar">
        <Button ref={moveFocus} look="quiet" icon="arrow-back" aria-label="Back to contacts list" onClick={goBack}>
          Back
        </Button>
        {canEdit && !isAskingToDelete && (
          <>
            <Button onClick={() => desk.goTo({ kind: 'form', base: contact })}>Edit</Button>
            <Button
              ref={deleteRef}
              look="quiet"
              isBusy={isBusy}
              aria-label={`Delete ${name}`}
              onClick={() => desk.goTo({ ...view, isAskingToDelete: true })}
            >
              Delete
            </Button>
          </>
        )}
      </div>
      {canEdit && isAskingToDelete && (
        <DeleteQuestion name={name} onCancel={keepIt} onDelete={() => void desk.delete(contact)} />
      )}
      <FeedbackLine feedback={feedback} />
      <header>
        <h4 dir="auto">{name}</h4>
        <Tag>{contactSourceLabel(contact.source)}</Tag>
      </header>
      <ul aria-label="Contact details">
        {linesOf(contact).map(([label, value]) => (
          <li key={`${label} ${value}`}>
            <span>{label}</span> <bdi>{value}</bdi>
          </li>
        ))}
      </ul>
      {canEdit && contact.source === 'learned-from-mail' && (
        <p className="tavren-field-note">
          Learned from mail is not a full address-book entry — you can delete it if it is noise. It will not be removed
          from the provider.
        </p>
      )}
    </div>
  );
}
