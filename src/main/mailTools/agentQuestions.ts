/**
 * Asks the user whether an agent may do something. A question shows what the main process has read itself; closing it, a
 * passed deadline and another question that is open all mean "no".
 */
import { randomUUID } from 'node:crypto';
import { setTimeout as delay } from 'node:timers/promises';
import type { ConfirmIntentResponse } from '../../../bridge/sending.ts';
import { fieldsOf, isRecord } from '../../../bridge/values.ts';
import { honestName } from '../../data/render/senderSignals.ts';
import type { AccountId } from '../../engine/accounts.ts';
import type { IntentPreviewToken } from '../../engine/tasks.ts';
import { localTimeFormat } from '../../shared/localTime.ts';
import { type AgentSource, MOST_RECIPIENTS } from '../../shared/sending/dialogText.ts';
import { mintIntentPreviewToken } from '../../shared/sending/intentPreview.ts';
import type { ToolArguments } from '../auth/toolRequest.ts';
import type { AgentLetter, Sending } from '../sending/sending.ts';
import type { ShowAbortableBox } from '../window/abortableBox.ts';
import { batchAllowLabel, describeAgentAction, type TargetMessageView } from './dialogs.ts';
import { resolveScopedAccountId } from './engineStore.ts';
import type { ConfirmActionOptions, ConfirmedAction, MailImapStore, MailIntentPreviewUI } from './mailTool.ts';
import type { AgentCalendarChange, MailCalendarStore } from './platformBackedCalendarStore.ts';

export interface AgentQuestionsPorts {
  /** By which the user knows it. */
  describeAccount(accountId: AccountId): string;
  getMessage: MailImapStore['getMessage'];
  /**
   * The two belong together: plan works out what the event will be before the question, and
   * confirm ties that plan to the token after a yes.
   */
  calendar: Pick<MailCalendarStore, 'confirm' | 'plan'>;
  /**
   * The serializer is shared by letters and other actions, so that one question at a time is open.
   */
  sending: Pick<Sending['forAgents'], 'confirm' | 'confirmDomain' | 'serializer'>;
  showBox: ShowAbortableBox;
  /** Settles when nobody is in the middle of a word or a row of clicks, at the latest with the signal. */
  untilPause(signal: AbortSignal): Promise<void>;
}

/**
 * A tool that is not listed here gets no plan and is described from its arguments and its message
 * alone.
 */
const CALENDAR_CHANGES: Record<string, AgentCalendarChange> = {
  cal_create_event: 'create',
  cal_update_event: 'update',
  cal_delete_event: 'delete',
};

/** Why nobody was asked. The agent hears it, and takes it for no answer of the user's. */
const OBSTACLES: Record<string, string> = {
  busy: 'another question is open, so the user was not asked',
  too_late: 'there was no moment for a question, so the user was not asked',
  refused_unreadable_target: 'what the user would have to agree to can’t be shown whole, so nobody was asked',
  unreadable_recipients: 'its recipients can’t be read, so nobody was asked',
  too_many_recipients: `more than ${MOST_RECIPIENTS} recipients can’t be shown, so nobody was asked`,
  dialog_failed: 'the question could not be shown',
  no_account: 'this mailbox cannot send from here',
  engine_unavailable: 'the mail engine is not running',
  taken: 'this draft is in the user’s hands, or on its way',
};

const ASKED_BY_AGENT = 'Asked for by: another program on this computer';

/** For requests without a deadline. */
const LONGEST_PAUSE_MS = 60_000;
/** After a no, so that whoever is asked again and again gets to the settings. It doubles with each further one. */
const FIRST_REST_MS = 2000;
const messageTime = localTimeFormat({ dateStyle: 'full', timeStyle: 'short' });
const textOf = (value: unknown): string => (typeof value === 'string' ? value : '');

/** What is known of the message that an action is for; null when it can't be read. */
export async function readTarget(
  getMessage: MailImapStore['getMessage'],
  { account_id, message_id, thread_id }: ToolArguments,
): Promise<TargetMessageView | null> {
  if (typeof message_id !== 'string' && typeof thread_id !== 'string') return null;
  // Ids that were not given are left out, not passed on as undefined.
  const named = Object.entries({ account_id, message_id, thread_id }).filter(([, value]) => value !== undefined);
  // A rejected call becomes an error answer, so both kinds of failure end in null on the next
  // line.
  const answer = await getMessage(Object.fromEntries(named)).catch(() => ({ error: 'unreadable' }));
  if (!isRecord(answer) || typeof answer['error'] === 'string') return null;
  // Takes the message wrapped in an answer as well as the bare message.
  const message = 'message' in answer ? answer['message'] : answer;
  if (!isRecord(message)) return null;
  const { subject, from, date } = message;
  const { name, display_name, address, email } = fieldsOf(from);
  const [called, reached] = [textOf(name ?? display_name), textOf(address ?? email)];
  const sender = [honestName({ display_name: called, email: reached }), reached].filter(Boolean).join(' ');
  // A date that can't be parsed is shown as it came, and a missing one as empty text.
  const sentMs = Date.parse(textOf(date));
  return {
    subject: textOf(subject),
    from: textOf(from) || sender,
    date: Number.isNaN(sentMs) ? textOf(date) : messageTime.format(sentMs),
  };
}

const note = (tool: string, decision: string) =>
  console.log(`[tavren-mail][agent-gate] tool=${tool} decision=${decision}`);

/** Gives the questions for the assistant, and those for other programs: they say who asks. */
export function createAgentQuestions(
  ports: AgentQuestionsPorts,
): (source: AgentSource) => Required<MailIntentPreviewUI> {
  // The port's own untilPause is left out here, since the function of that name below wraps it.
  const { describeAccount, getMessage, calendar, sending, showBox } = ports;

  // Both counters belong to all sources together: a no to another program makes the assistant wait
  // as well, and a yes to either clears the rest.
  let noes = 0;
  let restsUntil = 0;
  function heed(isYes: boolean): void {
    noes = isYes ? 0 : noes + 1;
    // The first no gives 2000 ms, the second 4000, the fifth 32000; the sixth would give 64000 and
    // is cut to 60000. performance.now() keeps the rest independent of changes to the system
    // clock.
    restsUntil = isYes ? 0 : performance.now() + Math.min(FIRST_REST_MS * 2 ** (noes - 1), LONGEST_PAUSE_MS);
  }

  /** False where the question would come too late. */
  async function untilPause(deadline: number | undefined, signal: AbortSignal | undefined): Promise<boolean> {
    // No deadline gives Infinity, which is cut to a minute; a deadline already past gives 0 and
    // not a negative timeout.
    const leftMs = Math.min(Math.max(0, (deadline ?? Infinity) - Date.now()), LONGEST_PAUSE_MS);
    const over = AbortSignal.any([AbortSignal.timeout(leftMs), ...(signal ? [signal] : [])]);
    const restMs = restsUntil - performance.now();
    // An abort makes the delay reject. That is swallowed because the verdict comes from the signal
    // at the end.
    if (restMs > 0) await delay(restMs, undefined, { signal: over }).catch(() => {});
    await ports.untilPause(over);
    return !over.aborted;
  }

  // Has three outcomes that callers must tell apart: it throws where nobody was asked or the
  // change can't be made, gives null for a no, a late click or a withdrawn request, and gives a
  // token for a yes, wrapped with its scope if a batch was allowed.
  async function confirm(
    source: AgentSource,
    tool: string,
    args: ToolArguments,
    options: ConfirmActionOptions,
  ): Promise<ConfirmedAction> {
    const { deadline, signal, offerBatch, batchScope } = options;
    // Returns the error for the caller to throw, so that the compiler sees that the code after it
    // is not reached.
    const refuse = (decision: string) => {
      note(tool, decision);
      return new Error(`${OBSTACLES[decision]} — nothing was done`);
    };
    const accountId = resolveScopedAccountId(args);
    const account = accountId ? describeAccount(accountId) : '';
    const target = await readTarget(getMessage, args);
    let prompt = describeAgentAction(tool, args, account, target);

    // What an event will be stands in the change and in the calendar together.
    const change = CALENDAR_CHANGES[tool];
    // Planning is skipped when the bare arguments could not be described, and that case ends in
    // the refusal below.
    const plan = prompt && change && (await calendar.plan?.(change, args));
    if (plan && !plan.ok) throw new Error(`${plan.reason} — nothing was changed`);
    if (plan) {
      // Described a second time, now with the whole event and the account that the plan settled
      // on, which the arguments need not name.
      prompt = describeAgentAction(tool, { ...args, event: plan.event }, describeAccount(plan.accountId), target, plan);
    }
    if (!prompt) throw refuse('refused_unreadable_target');
    if (source === 'agent') prompt = { ...prompt, detail: `${ASKED_BY_AGENT}\n${prompt.detail}` };

    // Checked before the wait so that an agent hears at once that it is in vain. tryRun looks
    // again afterwards, as another question may have opened meanwhile.
    if (sending.serializer.isBusy()) throw refuse('busy');
    if (!(await untilPause(deadline, signal))) throw refuse('too_late');
    // The order fixes the meaning of the response: 0 is no, 1 is yes, 2 is the batch. The third
    // button needs both an offer and a scope. Cancel is the default as well as the result of
    // closing the box, so a stray Enter permits nothing.
    const buttons = ['Cancel', 'Confirm', ...(offerBatch && batchScope ? [batchAllowLabel(batchScope)] : [])];
    const question = { type: 'question', ...prompt, buttons, defaultId: 0, cancelId: 0, isUnexpected: true } as const;
    const box = await sending.serializer.tryRun(() => showBox({ ...question, ...(signal && { signal }) }, deadline));
    // Thrown before heed, since a box that nobody saw must not lengthen the rest.
    if (!box.ran || box.value.isUnasked) throw refuse('busy');
    const { response } = box.value;
    // Has to come before heed: an answer that is late or no longer wanted neither adds to the noes
    // nor clears them, even if Confirm was clicked.
    if (signal?.aborted || (deadline !== undefined && Date.now() >= deadline)) return null;
    heed(response !== 0);
    if (response === 0) return null;
    const token = mintIntentPreviewToken(`agent-confirm:${randomUUID()}`);
    // The plan is stored under the token before the agent gets it, so that the later write finds
    // exactly what the user saw.
    if (plan) calendar.confirm?.(token, plan);
    return response === 2 ? { token, scope: 'batch' } : token;
  }

  // Does for letters what confirm does for other actions, with the question itself left to the
  // sending side. The rest after a no is shared with confirm.
  async function confirmLetter(
    { deadline, signal }: Pick<AgentLetter, 'deadline' | 'signal'>,
    ask: () => Promise<ConfirmIntentResponse>,
  ): Promise<IntentPreviewToken | null> {
    // While another question is open there is no wait; ask runs at once and its answer decides.
    const isPause = sending.serializer.isBusy() || (await untilPause(deadline, signal));
    const answer = isPause ? await ask() : ({ ok: false, reason: 'too_late' } as const);
    // A cancel at or after the deadline is not counted as the user's no, and neither is any other
    // reason, such as too_late.
    const isAnswered = answer.ok || (answer.reason === 'user_cancelled' && Date.now() < deadline);
    if (isAnswered && !signal?.aborted) heed(answer.ok);
    if (answer.ok) return mintIntentPreviewToken(answer.token);
    note('send', answer.reason);
    // A reason listed among the obstacles becomes an error that tells the agent why nothing was
    // sent. One without an entry, such as user_cancelled, gives null, which stands for a plain no.
    const obstacle = OBSTACLES[answer.reason];
    if (obstacle) throw new Error(`${obstacle} — nothing was sent`);
    return null;
  }

  // The source is bound here and the caller can't pass another, so an agent has no say in whom the
  // question names as asking.
  return (source) => ({
    confirm: (...question) => confirm(source, ...question),
    confirmSend: (letter) => confirmLetter(letter, () => sending.confirm(letter, source)),
    confirmDomainSend: (letter) => confirmLetter(letter, () => sending.confirmDomain(letter, source)),
  });
}
