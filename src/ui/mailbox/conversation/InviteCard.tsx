/** An invitation that came by mail, and the three answers to it. Nothing is sent before a click. */
import { useEffect, useEffectEvent, useId, useLayoutEffect, useMemo, useState, useSyncExternalStore } from 'react';
import { readInvite } from '../../../pim/readInvite.ts';
import {
  buildRsvpReplyIcs,
  invitedAddress,
  responseTo,
  type RsvpReply,
  type RsvpResponse,
} from '../../../pim/rsvpIcs.ts';
import { Button } from '../../design/Button.tsx';
import { inviteAnswers } from './inviteAnswers.ts';
import type { SentReply } from './invitePart.ts';

export interface InviteCardProps {
  ics: string | null;
  /** The mailbox that answers. */
  attendeeEmail: string;
  /** All its addresses: the one that was invited answers. */
  ownAddresses?: readonly string[] | undefined;
  /** Names the letter in this window, which may be left and opened again before its answer is sent. */
  letterKey?: string;
  sentReply?: SentReply | undefined;
  /** With `ok`, the reason says where the reply is if it could not leave at once. */
  onRespond?: ((response: RsvpResponse, reply: RsvpReply) => Promise<{ ok: boolean; reason?: string }>) | undefined;
}

const RESPONSES: [response: RsvpResponse, label: string][] = [
  ['accept', 'Accept'],
  ['tentative', 'Maybe'],
  ['decline', 'Decline'],
];
const GIVEN: Record<RsvpResponse, string> = {
  accept: 'You accepted.',
  tentative: 'You replied tentative.',
  decline: 'You declined.',
};

const NEEDS_ADDRESS = 'Your email address is needed before a reply can be sent.';

export function InviteCard(props: InviteCardProps) {
  const { ics, attendeeEmail, ownAddresses = [], onRespond } = props;
  const read = useMemo(() => readInvite(ics), [ics]);
  const ownKey = useId();
  const key = props.letterKey ?? ownKey;
  const answer = useSyncExternalStore(inviteAnswers.subscribe, () => inviteAnswers.snapshot().get(key));
  // An answer may be given before the browser has a moment for other effects.
  useLayoutEffect(() => inviteAnswers.show(key), [key]);
  const given = useGivenAnswer(ics, props.sentReply);
  if (!read.ok) {
    return (
      <section className="invite-card" aria-label="Calendar invitation" role="note">
        <p>{read.reason}</p>
      </section>
    );
  }
  const { summary, when, location, organizer, organizerEmail, guests, whyNotAnswered } = read.invite;
  const address = invitedAddress(guests, [attendeeEmail, ...ownAddresses]);
  const isOwn = organizerEmail !== null && organizerEmail === address;
  const nothingToAnswer = whyNotAnswered ?? (isOwn ? 'You organise this event.' : undefined);
  const obstacle = !onRespond
    ? 'RSVP is not available from this view. Nothing is sent automatically.'
    : address
      ? undefined
      : NEEDS_ADDRESS;
  const pending = answer?.kind === 'sending' ? answer.response : undefined;

  const respond = (response: RsvpResponse) =>
    inviteAnswers.give(key, { response, title: summary }, async () => {
      try {
        const reply = buildRsvpReplyIcs({ inviteIcs: ics!, response, attendeeEmail: address! });
        const { ok, reason } = await onRespond!(response, reply);
        return ok
          ? { kind: 'sent', text: `${GIVEN[response]} ${reason ?? 'The reply was handed to send.'}` }
          : { kind: 'failed', text: reason || 'The reply was not sent.' };
      } catch (error) {
        return { kind: 'failed', text: (error instanceof Error && error.message) || 'The reply could not be built.' };
      }
    });

  return (
    <section className="invite-card" aria-label="Calendar invitation">
      <h3 dir="auto">{summary}</h3>
      <p className="invite-when">{when}</p>
      {location && <p dir="auto">{location}</p>}
      {organizer && <p>{`From ${organizer}`}</p>}
      {nothingToAnswer ? (
        <p role="status">{nothingToAnswer}</p>
      ) : (
        <>
          <div role="group" aria-label="Reply to invitation" className="invite-responses">
            {RESPONSES.map(([response, label]) => (
              <Button
                key={response}
                size="small"
                disabled={Boolean(obstacle) || (pending !== undefined && pending !== response)}
                aria-disabled={Boolean(obstacle) || pending !== undefined}
                isBusy={pending === response}
                onClick={() => void respond(response)}
              >
                {pending === response ? 'Sending…' : label}
              </Button>
            ))}
          </div>
          {obstacle && <p role="status">{obstacle}</p>}
          {answer?.kind === 'failed' && (
            <p role="alert" className="invite-error">
              {answer.text}
            </p>
          )}
          {answer?.kind === 'sent' && <p role="status">{answer.text}</p>}
          {!answer && given && <p role="status">{GIVEN[given]}</p>}
        </>
      )}
    </section>
  );
}

/** What was answered earlier, by the reply in the conversation. Says nothing where nobody can tell. */
function useGivenAnswer(ics: string | null, sentReply: SentReply | undefined): RsvpResponse | null {
  const [given, setGiven] = useState<{ replyId: string; response: RsvpResponse | null }>();
  const replyId = sentReply?.messageId;
  const read = useEffectEvent(async () => {
    const reply = await sentReply!.read();
    return ics && reply ? responseTo(ics, reply) : null;
  });
  useEffect(() => {
    if (replyId === undefined) return undefined;
    let isOver = false;
    read().then(
      (response) => !isOver && setGiven({ replyId, response }),
      () => {
        // No calendar text at all: it tells nothing.
      },
    );
    return () => {
      isOver = true;
    };
  }, [replyId]);
  return given && given.replyId === replyId ? given.response : null;
}
