/** Sends the answer to an invitation: from the address that was invited, and as a letter like any other. */
import type { TavrenBridge } from '../../../bridge/bridge.ts';
import { formatAddress } from '../../pim/addresses.ts';
import {
  buildRsvpRfc822,
  resolveRsvpRecipient,
  rsvpBodyText,
  rsvpSubject,
  type RsvpReply,
  type RsvpResponse,
} from '../../pim/rsvpIcs.ts';
import { asciiAddress } from '../../shared/compose/recipientAddress.ts';
import { draftIdOfAnswer, endingOfAnswers } from '../../shared/sending/draftIds.ts';
import { describeRejection, STANDINGS } from '../../shared/sending/sendWords.ts';
import type { AccountSummary } from '../accountsHub/accountRecord.ts';
import { senderNameOf, senderProblemOf } from '../composer/letterSender.ts';
import type { CloudLetter } from '../composer/model/cloudLetter.ts';
import { fromSendabilityHint } from '../composer/model/sendingMailbox.ts';
import { sendFinishedLetter } from '../composer/send/finishedLetter.ts';
import type { ReaderMessageVM } from '../message/viewModels.ts';

export interface InvitationAnswer {
  account: AccountSummary | undefined;
  message: ReaderMessageVM;
  /** All messages of its conversation. */
  conversation: readonly ReaderMessageVM[];
  response: RsvpResponse;
  reply: RsvpReply;
}

export async function answerInvitation(
  { account, message, conversation, response, reply }: InvitationAnswer,
  bridge: TavrenBridge,
): Promise<{ ok: boolean; reason?: string }> {
  const fromAddress = senderOf(account, reply.attendeeEmail);
  const problem = senderProblemOf(account, fromAddress);
  if (problem) return { ok: false, reason: fromSendabilityHint(problem, { accountKnown: account !== undefined }) };
  const to = resolveRsvpRecipient(reply, { reply_to: message.replyTo?.[0], from: message.fromEmail });
  if (!to) return { ok: false, reason: 'This invitation names nobody who could get an answer.' };
  const draftId = await draftIdFor(message, conversation, bridge.live);
  if (!draftId) return { ok: false, reason: STANDINGS.uncertain.invitation };
  const subject = rsvpSubject(response, reply.summary);
  const bodyText = rsvpBodyText(response, reply.summary);
  const inReplyTo = message.messageIdHeader;
  const content =
    account?.source === 'platform'
      ? cloudAnswer(bodyText, reply, inReplyTo)
      : buildRsvpRfc822({
          from: formatAddress(senderNameOf(account, fromAddress), asciiAddress(fromAddress) ?? fromAddress),
          to,
          subject,
          draftId,
          inReplyTo,
          replyIcs: reply.ics,
          bodyText,
        });
  const letter = { accountId: message.accountId, draftId, fromAddress, to, subject, content };
  const { outcome, outboxPersist } = await sendFinishedLetter({ bridge, marks: bridge.compose }, letter);
  if (outcome.fate === 'sent') return { ok: true };
  if (outcome.fate === 'cancelled') return { ok: false };
  if (outboxPersist === 'saved') return { ok: true, reason: STANDINGS.waiting.invitation };
  return { ok: false, reason: describeRejection(outcome, outboxPersist) };
}

/** The cloud makes the message by itself. */
const cloudAnswer = (text: string, { ics }: RsvpReply, inReplyTo: string | null): CloudLetter => ({
  text,
  ...(inReplyTo && { inReplyTo, references: [inReplyTo] }),
  attachments: [
    {
      filename: 'invite-reply.ics',
      mimeType: 'text/calendar; method=REPLY; charset=utf-8',
      base64: btoa(Array.from(new TextEncoder().encode(ics), (byte) => String.fromCharCode(byte)).join('')),
    },
  ],
});

/** Of an alias that the mailbox doesn't list, a server might not take the letter: the answer names it, its sender does not. */
function senderOf(account: AccountSummary | undefined, invited: string): string {
  const identities = account?.sendAsIdentities ?? [];
  const identity =
    identities.find(({ address }) => address.trim().toLowerCase() === invited) ??
    identities.find(({ isDefault }) => isDefault) ??
    identities[0];
  return identity?.address ?? account?.email ?? '';
}

/**
 * An answer that has not left yet makes way for the new one, and the organiser gets only that. Undefined while nobody knows
 * whether an earlier one has left: a second one might contradict it.
 */
async function draftIdFor(
  { accountId, messageId }: ReaderMessageVM,
  conversation: readonly ReaderMessageVM[],
  { listUnfiledSends, outboxList }: Pick<TavrenBridge['live'], 'listUnfiledSends' | 'outboxList'>,
): Promise<string | undefined> {
  // What waits is found by the invitation's own id at its end.
  const ending = endingOfAnswers(messageId);
  const isAnswer = (letter: { accountId: string; draftId: string }) =>
    letter.accountId === accountId && letter.draftId.endsWith(ending);
  const [journal, outbox] = await Promise.all([listUnfiledSends(), outboxList()]);
  const sends = journal.ok ? journal.rows.filter(isAnswer) : [];
  const waiting = outbox.filter(isAnswer);
  const isInDoubt =
    sends.some(({ phase }) => phase === 'unconfirmed') || waiting.some(({ status }) => status === 'uncertain');
  if (isInDoubt) return undefined;
  const drafts = conversation.flatMap((message) => (message.isDraft && draftIdOfAnswer(message.messageIdHeader)) || []);
  const sent = new Set(sends.map(({ draftId }) => draftId));
  const unsent = [...waiting.map(({ draftId }) => draftId), ...drafts].find(
    (draftId) => draftId.endsWith(ending) && !sent.has(draftId),
  );
  return unsent ?? `rsvp-${crypto.randomUUID()}${ending}`;
}
