/** Writes an agent's answer to an invitation, from the mailbox that was invited. Nothing is saved or sent here. */
import { randomUUID } from 'node:crypto';
import { fieldsOf, isFilledText, isRecord } from '../../../bridge/values.ts';
import type { AccountId } from '../../engine/accounts.ts';
import { readInvite } from '../../pim/readInvite.ts';
import {
  buildRsvpReplyIcs,
  buildRsvpRfc822,
  emailFromValue,
  extractIcsFromMessage,
  extractIcsText,
  findIcsAttachmentRef,
  ICS_ATTACHMENT_MAX_BYTES,
  invitedAddress,
  parseRsvpResponse,
  resolveAttendeeEmail,
  resolveRsvpRecipient,
  rsvpBodyText,
  rsvpSubject,
  type ParticipationStatus,
} from '../../pim/rsvpIcs.ts';
import { endingOfAnswers } from '../../shared/sending/draftIds.ts';
import type { ToolAnswer, ToolArguments } from '../auth/toolRequest.ts';
import type { MailImapStore } from './mailTool.ts';
import { failed, failureIn, type Failed } from './toolFailure.ts';

export interface InvitationReply {
  ok: true;
  accountId: AccountId;
  draftId: string;
  fromIdentity: string;
  rfc822: string;
  partstat: ParticipationStatus;
}

/**
 * Each refusal in this module goes through here, so the caller can always tell that no answer went
 * out.
 */
const nothingSent = (why: string): Failed => failed(`mail_rsvp: ${why} — nothing was sent`);

/** `message` is what `args` name, as the store has read it. */
export async function writeInvitationReply(
  store: MailImapStore,
  args: ToolArguments,
  message: ToolAnswer,
): Promise<InvitationReply | Failed> {
  // Checked before the store is asked for anything, so a wrong word costs no fetch.
  const response = parseRsvpResponse(args['response']);
  if (!response) return nothingSent('response must be accept, decline or tentative');
  const accountId = String(args['account_id']);

  // A string is the calendar text; anything else is the refusal, passed on as it is.
  const inviteIcs = await invitationIn(store, accountId, message);
  if (typeof inviteIcs !== 'string') return inviteIcs;
  const read = readInvite(inviteIcs);
  if (!read.ok) return nothingSent('this invitation can’t be read');
  // Its sentence may name people.
  if (read.invite.whyNotAnswered) return nothingSent('this event asks for no answer');

  const accounts = await store.listAccounts();
  if (failureIn(accounts)) return nothingSent('the mailboxes could not be listed');
  const own = addressesOf(accountId, accounts);
  // `account_id` is blanked so that it can't be taken for the guest's address. Where the arguments
  // name nobody, the guest list is matched against the mailbox's own addresses instead.
  const named = resolveAttendeeEmail({ ...args, account_id: undefined }, undefined);
  const attendeeEmail = named ?? invitedAddress(read.invite.guests, own);
  const mailbox = own[0];
  if (!attendeeEmail || !mailbox) return nothingSent('this mailbox has no address that could answer');
  // Nobody answers for another guest.
  if (named && invitedAddress([named], own) !== named) return nothingSent('that address is none of this mailbox');

  const built = buildRsvpReplyIcs({ inviteIcs, response, attendeeEmail });
  const to = resolveRsvpRecipient(built, message);
  if (!to) return nothingSent('this invitation names nobody who could get an answer');
  // The invited address may be one that isn't literally in `own`. The letter then goes out from
  // the mailbox's usual address, while the calendar answer inside still names the invited guest.
  const fromIdentity = own.includes(attendeeEmail) ? attendeeEmail : mailbox;
  // The random part keeps two answers to one invitation apart. The ending depends on the message
  // alone, and `isAnswerInDoubt` looks for it to find an earlier answer whose sending was never
  // confirmed.
  const draftId = `rsvp-${randomUUID()}${endingOfAnswers(String(args['message_id']))}`;
  const { comment } = args;
  // Without a header that is text, the letter is written as no reply to another one.
  const { message_id_header: inReplyTo } = fieldsOf(message['message']);
  const rfc822 = buildRsvpRfc822({
    from: fromIdentity,
    to,
    subject: rsvpSubject(response, built.summary),
    draftId,
    inReplyTo: typeof inReplyTo === 'string' ? inReplyTo : null,
    replyIcs: built.ics,
    bodyText: rsvpBodyText(response, built.summary, typeof comment === 'string' ? comment : null),
  });
  return { ok: true, accountId, draftId, fromIdentity, rfc822, partstat: built.partstat };
}

/**
 * Calendar text within the message is taken first, and a file is fetched only where there is none.
 */
async function invitationIn(store: MailImapStore, accountId: AccountId, message: ToolAnswer): Promise<string | Failed> {
  const within = extractIcsFromMessage(message);
  if (within) return within;
  const file = findIcsAttachmentRef(message);
  if (!file) return nothingSent('this message holds no invitation');
  // A store may lack this method. The answer is then undefined and ends in the same refusal as a
  // failed fetch.
  const answer = await store.fetchAttachmentBytes?.({
    account_id: accountId,
    message_id: file.message_id,
    attachment_id: file.attachment_id,
    max_bytes: ICS_ATTACHMENT_MAX_BYTES,
  });
  const bytes = answer?.['bytes'];
  // A Buffer passes this check too, being a Uint8Array.
  if (answer?.['ok'] !== true || !(bytes instanceof Uint8Array)) {
    return nothingSent('the fetch of the invitation’s file failed');
  }
  // The decoder puts replacement characters for malformed UTF-8 and doesn't throw, so a file of
  // another kind ends in the refusal here.
  return (
    extractIcsText(new TextDecoder().decode(bytes)) ?? nothingSent('the invitation’s file holds no VCALENDAR data')
  );
}

/** The mailbox's usual address first. */
export function addressesOf(accountId: AccountId, { accounts }: ToolAnswer): string[] {
  // A listing that is no array counts as empty. No address is found then, and
  // `writeInvitationReply` refuses.
  const rows = Array.isArray(accounts) ? accounts.filter(isRecord) : [];
  // `id` is looked at only where a row has no `account_id`.
  const account = rows.find((row) => (row['account_id'] ?? row['id']) === accountId);
  const identities = account?.['send_as_identities'];
  const aliases = Array.isArray(identities) ? identities.map((identity) => fieldsOf(identity)['address']) : [];
  return [account?.['email'], ...aliases].map(emailFromValue).filter(isFilledText);
}
