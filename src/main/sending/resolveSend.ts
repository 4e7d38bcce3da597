/**
 * Lets the user settle a send of which no answer ever came: "it arrived", or send it once more. What is sent again is the
 * copy that the engine has kept, and the question about it shows that copy.
 */
import * as z from 'zod';
import { IPC } from '../../../bridge/channels.ts';
import type { ResendConfirmRefusal, ResendConfirmResult, ResolveSendResult } from '../../../bridge/outbox.ts';
import type { ListUnfiledSendsResult, UnfiledSendRow } from '../../data/sendJournal.ts';
import type { ResendPreview } from '../../engine/events.ts';
import { isSha256 } from '../../shared/compose/stagedFiles.ts';
import { failureText } from '../../shared/failureText.ts';
import { clipped, neutraliseDialogText, type SendConfirmPrompt } from '../../shared/sending/dialogText.ts';
import { buildResolveSendCommand, isUnconfirmed, type ResolveSendArgs } from '../../shared/sending/resolveSend.ts';
import type { Channels } from '../channels/channels.ts';
import { letterName } from '../channels/schemas.ts';
import type { EngineCommandPort } from '../engine/ports.ts';
import type { Letters } from '../letters/letters.ts';
import type { ConfirmDialogSerializer } from './confirmDialogSerializer.ts';
import { canonicalJson, sha256Hex } from './digests.ts';
import type { IntentNonceStore } from './intentNonceStore.ts';
import type { SavedSendLedger } from './savedSendLedger.ts';

/**
 * Stands in when the engine refuses a preview without giving a usable reason of its own.
 */
export const NO_SAVED_COPY =
  'The mail engine has no saved copy of this message to send again. Check Sent, then send it from Drafts.';
const IS_LEAVING = 'This message is being sent already. Nothing extra was sent.';
const CHANGED_COPY = 'The saved-copy confirmation changed or is invalid. Check Sent, then send from Drafts.';

export interface SendResolveDeps {
  /**
   * One token links the two steps: confirmResend mints it after a yes, and resend must get it
   * validated before the engine is told to send.
   */
  gate: Pick<IntentNonceStore, 'mint' | 'validate'>;
  saved?: Pick<SavedSendLedger, 'forget'>;
  letters: Pick<Letters, 'begin' | 'end' | 'refusalOf'>;
  /**
   * It can fail in two ways, by rejecting or by resolving with ok false; findUnconfirmed turns
   * both into the same refusal.
   */
  readJournal(): Promise<ListUnfiledSendsResult>;
  /** True only for "Send again". */
  confirm(prompt: SendConfirmPrompt): Promise<boolean>;
  /** Shared by everything that asks the user for a consent. */
  serializer?: ConfirmDialogSerializer;
  /** Null when no engine runs. */
  port(): Pick<EngineCommandPort, 'sendCommand'> | null;
  nextRequestId(): number;
  /** The address by which the user knows an account. */
  describeAccount(accountId: string): string;
  audit?(line: string): void;
}

/**
 * The tuple brackets matter: a bare conditional on never distributes over nothing and would make
 * the whole type never. With no reason given, the part added is unknown, which leaves the plain
 * error shape as it is.
 */
type Failure<Reason = never> = { ok: false; error: string } & ([Reason] extends [never] ? unknown : { reason: Reason });
const fail = (error: string) => ({ ok: false, error }) as const;
const refuse = (reason: ResendConfirmRefusal, error: string) => ({ ok: false, reason, error }) as const;

/**
 * Minting and validating must both use this id. The prefix keeps the operation for draft 'd',
 * 'resend:d', distinct from an operation that is named by the draft id alone, as a reschedule's
 * is.
 */
export const resendOperationId = (draftId: string): string => `resend:${draftId}`;

/**
 * Ties a yes to one account, one draft, the Message-ID from the journal and the digest of the
 * engine's copy. If one of them differs when the token comes back, the hash differs too and the
 * old yes no longer fits.
 */
export const resendBind = (accountId: string, draftId: string, messageIdHeader: string, digest: string): string =>
  sha256Hex(canonicalJson({ rail: 'saved_copy', accountId, draftId, messageIdHeader, digest }));

export async function findUnconfirmed(
  { readJournal }: Pick<SendResolveDeps, 'readJournal'>,
  accountId: string,
  draftId: string,
): Promise<{ ok: true; row: UnfiledSendRow } | Failure<'journal_unreadable' | 'not_unconfirmed'>> {
  // A rejected read is turned into the shape of a failed one, so the single check below covers
  // both.
  const journal = await readJournal().catch((error: unknown) =>
    fail(failureText(error, 'the send journal could not be read')),
  );
  if (!journal.ok) return { ok: false, reason: 'journal_unreadable', error: journal.error };
  // Account and draft alone are not enough: a row for the same draft whose outcome is already
  // known must not match, or a settled send could be sent again.
  const row = journal.rows.find((one) => one.accountId === accountId && one.draftId === draftId && isUnconfirmed(one));
  return row
    ? { ok: true, row }
    : {
        ok: false,
        reason: 'not_unconfirmed',
        error: 'That send is no longer waiting on an answer. Nothing was sent.',
      };
}

const texts = z.array(z.string());
/**
 * Checks the engine's reply before anything of it is shown or hashed. A copy with to, cc and bcc
 * all empty is rejected, while one with a single bcc entry passes.
 */
const PREVIEW: z.ZodType<ResendPreview> = z
  .object({
    digest: z.string().refine(isSha256),
    message_id_header: z.string(),
    from: texts,
    to: texts,
    cc: texts,
    bcc: texts,
    subject: z.string(),
  })
  .refine(({ to, cc, bcc }) => to.length + cc.length + bcc.length > 0);

/**
 * The intent may hold anything here, because the gate judges it later. For 'delivered' it is not
 * looked at.
 */
const RESOLVE = letterName.extend({ action: z.enum(['delivered', 'resend']), intent: z.unknown().optional() });

/**
 * Runs twice for one resend: before the question, to show the copy, and again when the token is
 * redeemed, to learn whether the engine still holds the same one. Failures come back as values, so
 * callers need no try of their own.
 */
export async function readSavedSend(
  { port, nextRequestId }: Pick<SendResolveDeps, 'port' | 'nextRequestId'>,
  accountId: string,
  draftId: string,
  row: UnfiledSendRow,
): Promise<{ ok: true; saved: ResendPreview } | Failure> {
  const engine = port();
  if (!engine) return fail('The mail engine is not running. The record was kept.');
  // Kept in a variable because the answer has to carry the same id; an answer to another request
  // must not be taken for this preview.
  const requestId = nextRequestId();
  try {
    const answer = await engine.sendCommand({
      command: 'preview_send_submission',
      request_id: requestId,
      account_id: accountId,
      draft_id: draftId,
    });
    // A refusal arrives as a failed task_result, not as a preview. A task_result that says ok
    // carries no preview, so it falls through to the next check and fails there.
    if (answer.event === 'task_result' && answer.request_id === requestId && !answer.ok) {
      return fail(failureText(answer.error, NO_SAVED_COPY).trim());
    }
    if (answer.event !== 'resend_preview' || answer.request_id !== requestId) {
      return fail('The engine did not return the saved-copy confirmation. The record was kept.');
    }
    // When the schema rejects the preview, data is undefined and its header cannot equal the one
    // in the journal. A malformed copy and a copy of another message therefore end in the same
    // refusal.
    const saved = PREVIEW.safeParse(answer.preview).data;
    // What could show one message and send another is refused.
    return saved?.message_id_header === row.messageIdHeader ? { ok: true, saved } : fail(CHANGED_COPY);
  } catch (error) {
    return fail(failureText(error, 'The saved copy could not be read. The record was kept.'));
  }
}

/**
 * The Message-ID and the time come from the journal row, the people and the subject from the
 * engine's copy; readSavedSend has already made sure that both carry the same Message-ID. An empty
 * recipient list gets no line, and an empty From list falls back to the account's label.
 */
export function describeResend(
  accountLabel: string,
  { messageIdHeader, submittedAt }: UnfiledSendRow,
  { from, to, cc, bcc, subject }: ResendPreview,
): SendConfirmPrompt {
  // No recipient is ever cut off.
  const people = (label: string, entries: string[]) =>
    entries.length > 0 ? [`${label}: ${entries.map(neutraliseDialogText).join(', ')}`] : [];
  const lines = [
    `From: ${clipped(from.join(', ') || accountLabel)}`,
    ...people('To', to),
    ...people('Cc', cc),
    ...people('Bcc', bcc),
    `Subject: ${clipped(subject) || '(no subject)'}`,
    `Message-ID: ${clipped(messageIdHeader) || '(none recorded)'}`,
    `Handed to the mail server: ${clipped(submittedAt)}`,
    '',
    'Check your Sent folder first. If the first copy was delivered, sending again gives the recipients a second copy.',
  ];
  return {
    title: 'Send this message again?',
    message: 'Tavren Mail never learned whether this message was delivered.',
    detail: lines.join('\n'),
    confirmLabel: 'Send again',
  };
}

/** Success is the engine's word alone. */
export async function resolveUncertainSend(
  port: Pick<EngineCommandPort, 'sendCommand'>,
  args: ResolveSendArgs,
): Promise<ResolveSendResult> {
  // Arguments that make no valid command are refused here, before the engine hears of them.
  const built = buildResolveSendCommand(args);
  if (!built.ok) return built;
  try {
    const answer = await port.sendCommand(built.command);
    // Both the event and the request id must fit. Another request's success would otherwise settle
    // this send.
    if (answer.event !== 'task_result' || answer.request_id !== args.requestId) {
      return fail(`The mail engine answered with '${answer.event}' instead of a result for this send.`);
    }
    if (answer.ok) return { ok: true };
    return fail(failureText(answer.error, 'The mail engine refused this, and did not say why.').trim());
  } catch (error) {
    return fail(failureText(error, 'The mail engine did not answer.'));
  }
}

/**
 * Sending again takes two calls: confirmResend asks the user and returns a token, then resolve
 * with action 'resend' redeems it. Both compute the bind through bindOf, so a field added there
 * counts on both sides at once. 'delivered' needs no token.
 */
export function createSendResolution(deps: SendResolveDeps) {
  const { gate, saved, letters, confirm, serializer, port, nextRequestId, describeAccount } = deps;
  const audit = (line: string) => deps.audit?.(line);
  const bindOf = ({ accountId, draftId, messageIdHeader }: UnfiledSendRow, { digest }: ResendPreview) =>
    resendBind(accountId, draftId, messageIdHeader, digest);

  // Each step can end the attempt before the next one: ids, journal, saved copy, question, token.
  // The token is minted last, so a refusal or a cancel leaves none behind.
  async function confirmResend(request: unknown): Promise<ResendConfirmResult> {
    const { data } = letterName.safeParse(request);
    if (!data) return refuse('bad_request', 'That send has no account or draft id.');
    const { accountId, draftId } = data;
    const found = await findUnconfirmed(deps, accountId, draftId);
    if (!found.ok) return found;
    const copy = await readSavedSend(deps, accountId, draftId, found.row);
    if (!copy.ok) {
      // Only the first eight characters of the draft id go into the audit line.
      audit(`resend-confirm refused no_saved_copy draft=${draftId.slice(0, 8)}`);
      return refuse('no_saved_copy', copy.error);
    }

    const prompt = describeResend(describeAccount(accountId), found.row, copy.saved);
    const show = () => confirm(prompt);
    // Without a serializer the answer is wrapped in the same shape that tryRun gives, so the code
    // below knows one form. A rejection becomes undefined, which keeps a box that failed apart
    // from a user who said no (value false) and from a box that never ran (ran false).
    const box = await (serializer?.tryRun(show) ?? show().then((value) => ({ ran: true as const, value }))).catch(
      () => undefined,
    );
    if (!box) {
      audit('resend-confirm decision=dialog_failed');
      return refuse('dialog_failed', 'The confirmation could not be shown. Nothing was sent.');
    }
    if (!box.ran) return refuse('busy', 'Another confirmation is already open.');
    audit(`resend-confirm decision=${box.value ? 'send' : 'cancel'}`);
    if (!box.value) return refuse('user_cancelled', 'Cancelled. Nothing was sent.');
    // Built from the row and the copy that the box showed, not from a new read. A change made
    // while the box was open then shows up as a mismatch in resend.
    const bind = bindOf(found.row, copy.saved);
    return { ok: true, token: gate.mint({ operationId: resendOperationId(draftId), kind: 'send', bind }).token };
  }

  // Journal and saved copy are both read anew, since time has passed since the question. The token
  // is spent on each way out of these checks, so a failed attempt needs a new confirmation.
  async function resend(accountId: string, draftId: string, token: unknown): Promise<ResolveSendResult> {
    /** Whatever comes of it, the token is good for no later attempt. */
    const spend = (bind?: string) => gate.validate(token, resendOperationId(draftId), 'send', bind);
    const found = await findUnconfirmed(deps, accountId, draftId);
    if (!found.ok) {
      // No bind can be computed without a row; this call is made only to use up the token, and its
      // verdict is ignored.
      spend();
      return fail(found.error);
    }
    const copy = await readSavedSend(deps, accountId, draftId, found.row);
    if (!copy.ok) {
      spend();
      return copy;
    }
    // The bind comes from what is there now. If the user agreed to a copy with digest A and the
    // engine now holds one with digest B, the two hashes differ and nothing is sent.
    const verdict = spend(bindOf(found.row, copy.saved));
    if (!verdict.ok) {
      audit(`resend refused by gate: ${verdict.reason}`);
      return fail('The send confirmation was not accepted (it may have expired). Nothing was sent.');
    }
    // Asked for again because the engine can have stopped during the reads above. By now the token
    // is spent.
    const engine = port();
    if (!engine) return fail('The mail engine is not running. Nothing was changed.');
    // Nothing is awaited between this check and begin, so no other request can slip in and start
    // the same letter.
    if (letters.refusalOf('settle', accountId, draftId)) return fail(IS_LEAVING);
    const stop = letters.begin(accountId, draftId, 'leaving');
    try {
      // The engine gets the token and the digest in one string: token 't' and digest 'ab12' give
      // 't;sha256=ab12'. The cast follows the gate's approval of the token.
      const intent = `${token as string};sha256=${copy.saved.digest}`;
      const args = { requestId: nextRequestId(), accountId, draftId, action: 'resend', intent } as const;
      const result = await resolveUncertainSend(engine, args);
      // Only a confirmed success drops the remembered summary and ends the letter as sent. After a
      // refusal or a lost answer both stay as they were, so the user can still settle the send.
      if (result.ok) {
        saved?.forget(accountId, draftId);
        letters.end(accountId, draftId, 'sent');
      }
      return result;
    } finally {
      // Runs on success, failure and throw alike, so the draft does not stay marked as leaving.
      stop();
    }
  }

  return {
    confirmResend,

    async resolve(request: unknown): Promise<ResolveSendResult> {
      const { data } = RESOLVE.safeParse(request);
      if (!data) return fail('That request was not understood. Nothing was changed.');
      const { accountId, draftId, action, intent } = data;
      const engine = port();
      // Comes before the branch so that a resend without an engine returns early and its token is
      // not used up.
      if (!engine) return fail('The mail engine is not running. Nothing was changed.');
      // This branch makes its own 'settle' check, after the token is spent and right before it
      // begins the letter.
      if (action === 'resend') return resend(accountId, draftId, intent);
      // What becomes of this send nobody knows before it has ended.
      if (letters.refusalOf('settle', accountId, draftId)) return fail(IS_LEAVING);
      // The user's word that the message arrived is passed to the engine, and the letter ends as
      // sent only if the engine accepts it.
      const result = await resolveUncertainSend(engine, { requestId: nextRequestId(), accountId, draftId, action });
      if (result.ok) letters.end(accountId, draftId, 'sent');
      return result;
    },
  };
}

/**
 * The handlers take the raw request as unknown; the schemas inside do the checking.
 */
export function registerSendResolveIpc(channels: Channels, deps: SendResolveDeps): void {
  const { confirmResend, resolve } = createSendResolution(deps);
  channels.handle(IPC.resolveSendConfirm, (_event, request) => confirmResend(request));
  channels.handle(IPC.resolveSend, (_event, request) => resolve(request));
}
