/** The invitation that a message carries. Its file is fetched with the first look at it. */
import { later } from '../../later.tsx';
import type { ReaderMessageVM } from '../../message/viewModels.ts';
import { sentReplyTo, useInvitation } from './invitePart.ts';
import type { MessageReaderProps } from './readerProps.ts';

const InviteCard = later(async () => (await import('./InviteCard.tsx')).InviteCard);

const FAILURES = {
  offline: 'You’re offline — the invitation shows when you’re back online',
  error: 'Couldn’t download this invitation',
};

export function Invitation({ message, services }: { message: ReaderMessageVM; services: MessageReaderProps }) {
  const { state, retry } = useInvitation(message, services.fetchAttachmentContent);
  const { onInviteRespond } = services;
  switch (state.kind) {
    case 'none':
      return null;
    case 'coming':
      return <div className="invite-card invite-card--coming" aria-busy="true" />;
    case 'failed':
      return (
        <section className="invite-card" aria-label="Calendar invitation" role="note">
          <p>
            {FAILURES[state.reason]}{' '}
            <button type="button" className="text-button msg-body-state-action" onClick={retry}>
              Retry
            </button>
          </p>
        </section>
      );
    case 'here':
      return (
        <InviteCard
          ics={state.ics}
          attendeeEmail={message.accountEmail ?? ''}
          ownAddresses={services.mailboxAddresses}
          letterKey={`${message.accountId} ${message.messageId}`}
          sentReply={sentReplyTo(message, services)}
          onRespond={onInviteRespond && ((response, reply) => onInviteRespond(message, response, reply))}
        />
      );
  }
}
