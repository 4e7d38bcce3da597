/** An invitation that came by mail, and the three answers to it. Nothing is sent before a click. */
import { useId, useMemo, useState } from 'react';
import { readInvite } from '../../../pim/readInvite.ts';
import { buildRsvpReplyIcs, type RsvpReply, type RsvpResponse } from '../../../pim/rsvpIcs.ts';
import { Button } from '../../design/Button.tsx';

export interface InviteCardProps {
  ics: string | null;
  /** The mailbox that answers. */
  attendeeEmail: string;
  onRespond?: ((response: RsvpResponse, reply: RsvpReply) => Promise<{ ok: boolean; reason?: string }>) | undefined;
}

const RESPONSES: [response: RsvpResponse, label: string, done: string][] = [
  ['accept', 'Accept', 'You accepted. The reply was handed to send.'],
  ['tentative', 'Maybe', 'You replied tentative. The reply was handed to send.'],
  ['decline', 'Decline', 'You declined. The reply was handed to send.'],
];

const NEEDS_ADDRESS = 'Your email address is needed before a reply can be sent.';

export function InviteCard({ ics, attendeeEmail, onRespond }: InviteCardProps) {
  const read = useMemo(() => readInvite(ics), [ics]);
  const [pending, setPending] = useState<RsvpResponse>();
  const [outcome, setOutcome] = useState<{ text: string; isError: boolean }>();
  const headingId = useId();
  if (!read.ok) {
    return (
      <section className="invite-card" aria-label="Calendar invitation" role="note">
        <p>{read.reason}</p>
      </section>
    );
  }
  const { summary, when, location, organizer, isCanceled } = read.invite;
  const address = attendeeEmail.trim();
  const obstacle = !onRespond
    ? 'RSVP is not available from this view. Nothing is sent automatically.'
    : address.includes('@')
      ? undefined
      : NEEDS_ADDRESS;

  async function respond(response: RsvpResponse, done: string): Promise<void> {
    if (pending || !onRespond || obstacle) return;
    setPending(response);
    setOutcome(undefined);
    try {
      const reply = buildRsvpReplyIcs({ inviteIcs: ics!, response, attendeeEmail: address });
      const answer = await onRespond(response, reply);
      setOutcome(
        answer.ok
          ? { text: done, isError: false }
          : { text: answer.reason || 'The reply was not sent.', isError: true },
      );
    } catch (error) {
      const text = (error instanceof Error && error.message) || 'The reply could not be built.';
      setOutcome({ text, isError: true });
    }
    setPending(undefined);
  }

  return (
    <section className="invite-card" aria-label="Calendar invitation">
      <h3 id={headingId}>{summary}</h3>
      <p className="invite-when">{when}</p>
      {location && <p>{location}</p>}
      {organizer && <p>{`From ${organizer}`}</p>}
      {isCanceled ? (
        <p className="invite-canceled" role="status">
          This event was cancelled.
        </p>
      ) : (
        <>
          <div role="group" aria-label="Reply to invitation" className="invite-responses">
            {RESPONSES.map(([response, label, done]) => (
              <Button
                key={response}
                size="small"
                disabled={Boolean(obstacle) || (pending !== undefined && pending !== response)}
                aria-disabled={Boolean(obstacle) || pending !== undefined}
                isBusy={pending === response}
                onClick={() => void respond(response, done)}
              >
                {pending === response ? 'Sending…' : label}
              </Button>
            ))}
          </div>
          {obstacle && <p role="status">{obstacle}</p>}
        </>
      )}
      {outcome && (
        <p role={outcome.isError ? 'alert' : 'status'} className={outcome.isError ? 'invite-error' : undefined}>
          {outcome.text}
        </p>
      )}
    </section>
  );
}
