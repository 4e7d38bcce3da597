/** Asks the engine for what a mailbox's provider keeps, or to change it. What was not plainly answered is a failure. */
import type { MailboxSettingsCommand, MailboxSettingsReply, Rejection } from '../../../../bridge/gates.ts';
import type { EventOf } from '../../../engine/events.ts';
import { failureText } from '../../../shared/failureText.ts';
import { getBridge } from '../../bridge/bridge.ts';
import { nextRequestId } from '../../bridge/requestIds.ts';

export const mailboxSettingsRequestId = nextRequestId;

type WithoutId<Command> = Command extends unknown ? Omit<Command, 'request_id'> : never;
export type MailboxQuestion = WithoutId<MailboxSettingsCommand>;

/** A question that never reached the engine. */
export type Unasked = { ok: false; rejection: Rejection };

export async function sendMailboxQuestion(
  question: MailboxQuestion,
): Promise<{ ok: true; event: MailboxSettingsReply } | Unasked> {
  try {
    return await getBridge().live.mailboxSettings({ ...question, request_id: mailboxSettingsRequestId() });
  } catch (error) {
    return {
      ok: false,
      rejection: { code: 'no_engine', message: failureText(error, 'the application did not answer') },
    };
  }
}

export type MailboxAnswer<Name extends MailboxSettingsReply['event']> =
  | { ok: true; event: EventOf<Name> }
  | { ok: false; error: string };

/** Only the event that belongs to the question answers it. */
export async function askMailbox<Name extends MailboxSettingsReply['event']>(
  question: MailboxQuestion,
  expected: Name,
): Promise<MailboxAnswer<Name>> {
  const answer = await sendMailboxQuestion(question);
  if (!answer.ok) return { ok: false, error: answer.rejection.message };
  const { event } = answer;
  if (event.event === 'task_result' && !event.ok) {
    return { ok: false, error: event.error || `${question.command} refused` };
  }
  if (event.event !== expected) return { ok: false, error: `unexpected engine response: ${event.event}` };
  return { ok: true, event: event as unknown as EventOf<Name> };
}

/** For what is answered with nothing worth reading: all but a refusal means that it was done. */
export async function tellMailbox(question: MailboxQuestion): Promise<{ ok: true } | { ok: false; error: string }> {
  const answer = await sendMailboxQuestion(question);
  if (!answer.ok) return { ok: false, error: answer.rejection.message };
  const { event } = answer;
  return 'ok' in event && !event.ok ? { ok: false, error: event.error || `${question.command} refused` } : { ok: true };
}
