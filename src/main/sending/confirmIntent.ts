/**
 * Asks the user before anything is sent. What the dialog shows is read here from the very payload that will leave; a yes
 * becomes a token for exactly that payload, and everything else becomes a refusal.
 */
import * as z from 'zod';
import type { ConfirmIntentResponse } from '../../../bridge/sending.ts';
import { isOneOf } from '../../../bridge/values.ts';
import type { LongText } from '../../engine/longText.ts';
import { formatDate } from '../../pim/headers.ts';
import { canonicalCalendarWrite } from '../../shared/sending/calendarWrite.ts';
import {
  describeCalendar,
  describeSend,
  MOST_RECIPIENTS,
  type SendConfirmPrompt,
  type SendDialogFields,
  type SendSource,
} from '../../shared/sending/dialogText.ts';
import { parseResendSendFields, SEND_ID_PATTERN } from '../../shared/sending/domainSend.ts';
import { headOf, mailboxLabel as shown, parseRfc822Headers } from '../../shared/sending/headerReader.ts';
import { scheduleTimeProblem } from '../../shared/sending/scheduleTime.ts';
import { letterName, table } from '../channels/schemas.ts';
import { attachedBytes, countUndeclaredFiles } from './attachedBytes.ts';
import { type CloudLetterFiles, completeCloudLetter } from './cloudLetter.ts';
import type { ConfirmDialogSerializer } from './confirmDialogSerializer.ts';
import type { ConfirmedSend, ConfirmedSendLedger, NativeSend, SendRail } from './confirmedSendLedger.ts';
import { calendarWriteBind, nativeSendBind, platformSendBind, resendSendBind, sha256OfMessage } from './digests.ts';
import type { IntentNonceStore } from './intentNonceStore.ts';

export interface ConfirmOptions {
  /** In epoch milliseconds. */
  deadline?: number;
  /** Withdraws the question. */
  signal?: AbortSignal;
  isUnexpected?: boolean;
}

export interface ConfirmIntentDeps {
  gate: Pick<IntentNonceStore, 'mint' | 'revoke'>;
  ledger: Pick<ConfirmedSendLedger, 'put' | 'take' | 'takeHeld'>;
  /** Shared by everything that asks the user for a consent. */
  serializer: ConfirmDialogSerializer;
  /** The address by which the user knows an account. */
  describeAccount(accountId: string): string;
  /** Whether the calendar invites the guests of an event with this organiser. Undefined while nobody knows. */
  invitesGuests?(accountId: string, organizer: string | null): boolean | undefined;
  /** How many guests of an event no page knows by name. */
  countUnlistedGuests?(accountId: string, eventId: string): Promise<number>;
  /** Puts the files of a message in the place of their marks; null when one is not there. */
  fillStagedFiles(rfc822: string): Promise<string | LongText | null>;
  stagedFiles: CloudLetterFiles;
  /** True only when the user chose the confirm button, "busy" when another dialog was open and they were not asked. */
  confirm(prompt: SendConfirmPrompt, options: ConfirmOptions): Promise<boolean | 'busy'>;
  inform(prompt: SendConfirmPrompt, isUnexpected: boolean): Promise<void>;
  /** Resolves when nobody is typing. */
  untilPause?(signal: AbortSignal): Promise<void>;
  /** Whether the draft was sent or discarded. */
  hasEnded?(accountId: string, draftId: string): boolean;
  /** Whether it may have left on a way of which no mail server knows. Then nobody is asked. */
  isUnanswered?(accountId: string, draftId: string): boolean;
  /** Why a letter that has waited could not leave now. Then nobody is asked. */
  findObstacle?(letter: NativeSend): Promise<string | undefined>;
  now?: () => number;
  /** Gets a line for each decision, without any address or text. */
  audit?: (line: string) => void;
  /** Never for pages: they may not claim to be the assistant, nor send from a domain by themselves. */
  allowAssistantSource?: boolean;
}

const SOURCES = ['composer', 'outbox', 'voice', 'assistant', 'agent', 'calendar'] as const satisfies SendSource[];
const RAILS = ['native', 'platform', 'calendar_write', 'resend'] as const satisfies SendRail[];

/** What every question says, whatever it is about. */
const QUESTION = z.object({
  source: z.enum(SOURCES),
  operationId: z.string().min(1),
  /** In epoch milliseconds. */
  deadline: z.number().optional(),
  isUnexpected: z.boolean().default(false),
});

const NATIVE = letterName.extend({
  rfc822: z.string().min(1),
  fromIdentity: z.string().catch(''),
  sendAt: z.number().optional(),
});

/** With the name. More is no address, and would push the others out of sight. */
const LONGEST_RECIPIENT_CHARS = 320;

export const UNREADABLE_RECIPIENTS_PROMPT: SendConfirmPrompt = {
  title: 'Message not sent',
  message: 'The recipients of this message could not be read.',
  detail: 'Nothing was sent. Check the addresses in To, Cc and Bcc, then try again.',
};

export const TOO_MANY_RECIPIENTS_PROMPT: SendConfirmPrompt = {
  title: 'Message not sent',
  message: 'This message has more recipients than Tavren Mail can show.',
  detail: `Nothing was sent. To, Cc and Bcc may have up to ${MOST_RECIPIENTS} recipients each.`,
};

/** What a request asks for, ready to be shown and bound. */
interface Asked {
  bind: string;
  prompt: SendConfirmPrompt;
  /** How many recipients it has, for the audit. */
  counts: string;
  confirmed?: Pick<ConfirmedSend, 'native' | 'platform' | 'sendAt' | 'resend'>;
}

type Reading = { ok: true; asked: Asked } | { ok: false; reason: string; notice?: SendConfirmPrompt };

const refuse = (reason: string, notice?: SendConfirmPrompt) => ({ ok: false, reason, notice }) as const;
const BAD_REQUEST = refuse('bad_request');

type Recipients = Pick<SendDialogFields, 'to' | 'cc' | 'bcc' | 'answersTo'>;

const countsOf = ({ to, cc, bcc }: Recipients) => ` to=${to.length} cc=${cc.length} bcc=${bcc.length}`;

/** A message whose recipients cannot all be shown is not sent to any of them. */
function hiddenRecipients({ to, cc, bcc, answersTo = [] }: Recipients): Reading | undefined {
  const lists = [to, cc, bcc, answersTo];
  if (lists.some((list) => list.length > MOST_RECIPIENTS)) {
    return refuse('too_many_recipients', TOO_MANY_RECIPIENTS_PROMPT);
  }
  const isTooLong = lists.flat().some((entry) => entry.length > LONGEST_RECIPIENT_CHARS);
  return isTooLong ? refuse('unreadable_recipients', UNREADABLE_RECIPIENTS_PROMPT) : undefined;
}

/** Its readers sort by it, and are not to see when it was written. */
function datedAt(message: string, atMs: number): string {
  const head = headOf(message);
  const dated = head.replace(/^Date:.*(?:\r?\n[ \t].*)*/im, () => `Date: ${formatDate(new Date(atMs))}`);
  return dated + message.slice(head.length);
}

export function createConfirmIntentHandler(deps: ConfirmIntentDeps) {
  const { gate, ledger, serializer, describeAccount, now = Date.now, audit = () => {} } = deps;

  async function readNative(request: Record<string, unknown>, source: SendSource): Promise<Reading> {
    const { data } = NATIVE.safeParse(request);
    if (!data) return BAD_REQUEST;
    const { accountId, draftId, fromIdentity, sendAt } = data;
    if (sendAt !== undefined && scheduleTimeProblem(sendAt, now()) !== null) return BAD_REQUEST;
    const rfc822 = sendAt === undefined ? data.rfc822 : datedAt(data.rfc822, sendAt);
    // Read before the files are put in: that is much faster, and no file can bring a header or a line of its own.
    const read = parseRfc822Headers(rfc822);
    if (!read.ok) return refuse('unreadable_recipients', UNREADABLE_RECIPIENTS_PROMPT);
    const { from, subject, isReply, attachments } = read.headers;
    const recipients = {
      to: read.headers.to.map(shown),
      cc: read.headers.cc.map(shown),
      bcc: read.headers.bcc.map(shown),
      answersTo: read.headers.answersTo.map(shown),
    };
    const hidden = hiddenRecipients(recipients);
    if (hidden) return hidden;
    const message = await deps.fillStagedFiles(rfc822);
    if (message === null) return refuse('file_missing');

    const undeclared = Array<string>(countUndeclaredFiles(rfc822)).fill('(unnamed file)');
    const names = [...attachments.map(({ filename }) => filename), ...undeclared];
    const native = { accountId, draftId, fromIdentity, sha256: await sha256OfMessage(message), rfc822: message };
    const later = sendAt === undefined ? {} : { sendAt };
    const prompt = describeSend(source, {
      ...recipients,
      ...later,
      from: from.map(shown).join(', ') || fromIdentity || describeAccount(accountId),
      sendAs: fromIdentity,
      subject,
      attachments: names,
      attachmentBytes: attachedBytes(rfc822, names.length, deps.stagedFiles.sizeOf),
      isReply,
    });
    const confirmed = { native, ...later };
    return {
      ok: true,
      asked: { bind: nativeSendBind(native, later.sendAt), prompt, counts: countsOf(recipients), confirmed },
    };
  }

  async function readPlatform(
    request: Record<string, unknown>,
    source: SendSource,
    operationId: string,
  ): Promise<Reading> {
    const read = await completeCloudLetter({ ...table.parse(request['send']), operationId }, deps.stagedFiles);
    if (!read.ok) return refuse(read.reason);
    const { written, filled, fileBytes } = read;
    const { accountId, from, subject = '', to, cc, bcc, inReplyTo = '', attachments = [] } = written;
    if (!accountId || to.length + cc.length + bcc.length === 0) return BAD_REQUEST;
    const hidden = hiddenRecipients({ to, cc, bcc });
    if (hidden) return hidden;
    const account = describeAccount(accountId);
    const prompt = describeSend(source, {
      to,
      cc,
      bcc,
      from: from && from.toLowerCase() !== account.toLowerCase() ? `${from}, through ${account}` : account,
      sendAs: '',
      subject,
      attachments: attachments.map(({ filename }) => filename),
      attachmentBytes: fileBytes,
      isReply: inReplyTo.trim() !== '',
    });
    const confirmed = { platform: filled };
    return { ok: true, asked: { bind: platformSendBind(written), prompt, counts: countsOf(written), confirmed } };
  }

  async function readCalendar(request: Record<string, unknown>): Promise<Reading> {
    const write = canonicalCalendarWrite(request['op'], request);
    if (!write) return BAD_REQUEST;
    const { accountId } = write;
    const isInviting = (organizer: string | null) => deps.invitesGuests?.(accountId, organizer) !== false;
    const unlisted = write.op === 'update' ? await deps.countUnlistedGuests?.(accountId, write.eventId) : 0;
    const prompt = describeCalendar(write, describeAccount(accountId), isInviting, unlisted);
    return { ok: true, asked: { bind: calendarWriteBind(write), prompt, counts: '' } };
  }

  function readResend(request: Record<string, unknown>, source: SendSource, sendId: string): Reading {
    const parsed = parseResendSendFields(request['send']);
    if (!parsed.ok || !SEND_ID_PATTERN.test(sendId) || request['deadline'] === undefined) return BAD_REQUEST;
    const { fields } = parsed;
    const recipients = { ...fields, answersTo: fields.reply_to };
    const hidden = hiddenRecipients(recipients);
    if (hidden) return hidden;
    const prompt = describeSend(source, {
      ...recipients,
      from: `${fields.from} — domain send through your Resend account`,
      sendAs: '',
      attachments: [],
      attachmentBytes: null,
      isReply: false,
    });
    const confirmed = { resend: fields };
    return { ok: true, asked: { bind: resendSendBind(sendId, fields), prompt, counts: countsOf(fields), confirmed } };
  }

  async function answer(
    request: unknown,
    isWanted: () => boolean,
    signal?: AbortSignal,
  ): Promise<ConfirmIntentResponse> {
    const fields = table.parse(request);
    const { rail, op, token } = fields;
    if (rail === undefined && op === 'withdraw') {
      ledger.take(token);
      gate.revoke(token);
      return { ok: false, reason: 'withdrawn' };
    }
    if (rail === undefined) return { ok: false, reason: 'bad_request' };
    if (!isOneOf(RAILS, rail)) return { ok: false, reason: 'unsupported_rail' };
    const { data: question } = QUESTION.safeParse(fields);
    if (!question) return { ok: false, reason: 'bad_request' };
    const { source, operationId, deadline, isUnexpected } = question;
    const isOwnRequest = deps.allowAssistantSource === true;
    const isAdmitted =
      (source === 'calendar') === (rail === 'calendar_write') &&
      (isOwnRequest || (source !== 'assistant' && source !== 'agent' && rail !== 'resend')) &&
      (rail === 'native' || fields['sendAt'] === undefined);
    if (!isAdmitted) return { ok: false, reason: 'bad_request' };

    const read = {
      native: () => readNative(fields, source),
      platform: () => readPlatform(fields, source, operationId),
      calendar_write: () => readCalendar(fields),
      resend: () => readResend(fields, source, operationId),
    };
    const reading = await read[rail]();
    if (!reading.ok) {
      const { reason, notice } = reading;
      // Beside an open question it would only be in the way; the page is told in any case.
      if (notice) await serializer.tryRun(() => deps.inform(notice, isUnexpected)).catch(() => {});
      return { ok: false, reason };
    }
    const { bind, prompt, counts, confirmed } = reading.asked;
    const { native, platform } = confirmed ?? {};
    const letter = native ?? (platform && { accountId: platform.accountId, draftId: operationId });
    if (letter && deps.isUnanswered?.(letter.accountId, letter.draftId)) return { ok: false, reason: 'unanswered' };
    const decide = (decision: string) => audit(`decision=${decision} rail=${rail}${counts}`);

    const grant = (heldUntil?: number): ConfirmIntentResponse => {
      const minted = gate.mint({ operationId, kind: 'send', bind });
      const { expiresAt } = minted;
      ledger.put(minted.token, { rail, operationId, bind, source, expiresAt, heldUntil, ...confirmed });
      return { ok: true, ...minted };
    };
    const mayBeHeld = source === 'outbox' && (rail === 'native' || rail === 'platform');
    const held = mayBeHeld ? ledger.takeHeld(operationId, bind) : null;
    if (held) {
      decide('replay');
      return grant(held.heldUntil);
    }

    const hasWaited = source === 'outbox' && native && confirmed?.sendAt === undefined;
    const obstacle = hasWaited ? await deps.findObstacle?.(native) : undefined;
    if (obstacle) {
      decide(obstacle);
      return { ok: false, reason: obstacle };
    }

    const askUser = async () => {
      // Much may have happened while other questions were answered.
      if (signal?.aborted || !isWanted() || (letter && deps.hasEnded?.(letter.accountId, letter.draftId)))
        return undefined;
      return deps.confirm(prompt, {
        ...(deadline !== undefined && { deadline }),
        ...(signal && { signal }),
        ...(isUnexpected && { isUnexpected }),
      });
    };
    if (isUnexpected) await deps.untilPause?.(signal ?? new AbortController().signal);
    // What the user has begun waits for its turn, and whoever else asks does so again.
    const asked =
      isOwnRequest || isUnexpected ? serializer.tryRun(askUser) : serializer.runInTurn(operationId, askUser);
    const box = await asked.catch(() => undefined);
    if (!box?.ran || box.value === 'busy') {
      const reason = box ? 'busy' : 'dialog_failed';
      decide(reason);
      return { ok: false, reason };
    }
    if (box.value === undefined) {
      decide('withdrawn');
      return { ok: false, reason: 'withdrawn' };
    }
    decide(box.value ? 'confirm' : 'cancel');
    return box.value ? grant() : { ok: false, reason: 'user_cancelled' };
  }

  /** `isWanted` tells when its turn has come whether it is still to be asked, and `signal` withdraws it at any time. */
  return async function confirmIntent(
    request: unknown,
    isWanted = () => true,
    signal?: AbortSignal,
  ): Promise<ConfirmIntentResponse> {
    try {
      return await answer(request, isWanted, signal);
    } catch (error) {
      console.error('[tavren-mail][send] a confirmation broke off before it was shown', error);
      return { ok: false, reason: 'dialog_failed' };
    }
  };
}
