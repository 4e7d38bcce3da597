/**
 * Runs one tool for an agent. The log has it before it begins and after it has ended, and of a send there is a receipt that
 * keeps it from happening twice.
 */
import { randomUUID } from 'node:crypto';
import { fieldsOf, isNonEmptyText, isRecord } from '../../../bridge/values.ts';
import { failureText } from '../../shared/failureText.ts';
import { isEngineDraftId } from '../../shared/sending/draftIds.ts';
import type { MailToolResult, MailToolRunner, ToolArguments } from '../auth/toolRequest.ts';
import type { AgentSendEnvelope } from '../mailTools/sendEnvelope.ts';
import type { AgentActionJournal, AgentCaller } from './actionJournal.ts';
import { refusal, type Answer } from './loopbackServer.ts';
import { withAgentSendReceipts, type AgentSendJournal } from './sendJournal.ts';

/** Within this time a question has to be answered. */
const CALL_LIFETIME_MS = 3 * 60_000;

export type AgentMailSeam = MailToolRunner;

/**
 * What the HTTP side hands over for one run. `actor` is narrowed to a string here, since both
 * journals are given it with what they record.
 */
export interface ToolCall {
  tool: string;
  args: ToolArguments;
  caller: AgentCaller & { actor: string };
  /** Aborted once the caller's token is worth nothing any more. */
  signal: AbortSignal;
  /**
   * Called once the action is in the log and before the tool runs, so the request's own entry can
   * name the action even if the tool then throws.
   */
  onBegun(actionId: string): void;
}

export interface ToolCallPorts {
  mail: AgentMailSeam | null;
  actionJournal: AgentActionJournal | null;
  sendJournal: AgentSendJournal | null;
  log(line: string): void;
  now(): number;
}

/**
 * `unknown` is for a run that may have had its effect: it keeps a send from being repeated, while
 * `refused` leaves it open to another try.
 */
type Outcome = 'ok' | 'refused' | 'unknown';

/**
 * Wider than what `claimSend` takes: `mail_rsvp` can have its envelope logged, but it claims no
 * receipt.
 */
const SENDING_TOOLS: ReadonlySet<string> = new Set(['mail_send_draft', 'mail_send_domain', 'mail_rsvp']);
const SEND_OUTCOMES = { ok: 'sent', refused: 'refused', unknown: 'unknown' } as const;
/** A send has one account as its key, and one from a domain of the user's own has none. */
const DOMAIN_SENDS = 'resend';

/**
 * Just for what stops a call before `mail.execute`; after that, the end of the sentence would be
 * untrue.
 */
const unavailable = (message: string) => refusal(503, 'mail_unavailable', `${message}; nothing was done`);

const CLAIM_REFUSALS = {
  in_progress: 'this send is already under way',
  already_sent: 'this was already sent',
  outcome_unknown: 'this may have been sent before, so it is not sent again; a person has to look',
};

/**
 * The order matters: claim the send, write the beginning to the log, run the tool, then close both
 * records. Each step before the run can still end the call with nothing done.
 */
export async function runTool(call: ToolCall, ports: ToolCallPorts): Promise<Answer> {
  const { tool, args, caller, signal } = call;
  const { mail, actionJournal, log } = ports;
  if (!mail) return unavailable('mail is not available');
  if (!actionJournal) return unavailable('the log of what agents do is not available');
  const send = claimSend(call, ports);
  if (send?.refused) return send.refused;

  let actionId: string;
  try {
    actionId = actionJournal.begin(caller.actor, tool, args, caller);
  } catch (error) {
    log(`agent action not begun: ${failureText(error, 'unknown')}`);
    // The claim is already written. Closing it as `refused` records that this draft did not leave,
    // so it can be sent once the log works again.
    attempt(log, () => send?.finish('refused'));
    return unavailable('the log of what agents do can’t be written');
  }
  call.onBegun(actionId);

  /** False when it could not be written. */
  const finish = (outcome: Outcome, result?: MailToolResult): boolean => {
    // The receipt and the log are written independently: `attempt` catches a failure, so
    // `keepOutcome` runs even when the receipt could not be written. Without a send there is
    // nothing to write, and that counts as written.
    const isReceipted = attempt(log, () => send?.finish(outcome, providerIdIn(result)));
    return keepOutcome(actionJournal, actionId, outcome, result, log) && isReceipted;
  };

  let result: MailToolResult;
  try {
    result = await mail.execute({
      id: randomUUID(),
      correlation_id: randomUUID(),
      tool_use_id: randomUUID(),
      tool,
      surface: 'mail',
      args,
      expires_at: new Date(ports.now() + CALL_LIFETIME_MS).toISOString(),
      signal,
    });
  } catch (error) {
    // A throw says nothing about how far the tool got. A send is answered here, because the caller
    // must not simply repeat it; for other tools the error goes on to whoever called `runTool`.
    finish('unknown');
    if (send) return refusal(500, 'outcome_unknown', 'the send broke off, and may have left');
    throw error;
  }

  const outcome = outcomeOf(result);
  if (!finish(outcome, result)) {
    return refusal(503, 'outcome_unknown', 'the tool has run, but the log of what agents do could not say so');
  }
  if (tool === 'mail_send_delivery' && result.success) keepDelivery(args, result.output, ports);
  const isTimeline = tool === 'mail_message_timeline' && result.success;
  const output = isTimeline ? withAgentSendReceipts(result.output, ports.sendJournal?.recent() ?? null) : result.output;
  const error = result.success ? null : (result.error ?? 'failed');
  // A tool that declines is still a call that worked: status 200 with `ok: false`, while `outcome`
  // tells the log how it ended.
  return { status: 200, outcome, body: { ok: result.success, output, error } };
}

/** With the digest of what it has sent. False when it could not be written. */
export function keepOutcome(
  journal: AgentActionJournal,
  actionId: string,
  outcome: Outcome,
  result: MailToolResult | undefined,
  log: (line: string) => void,
): boolean {
  const isSend = result !== undefined && outcome === 'ok' && SENDING_TOOLS.has(result.tool);
  const envelope = isSend ? outputObject(result.output, 'envelope') : null;
  // A lost envelope is logged but does not change the result, which speaks for the outcome alone.
  if (envelope) attempt(log, () => journal.recordEnvelope(actionId, envelope as unknown as AgentSendEnvelope));
  return attempt(log, () => journal.finish(actionId, outcome));
}

/**
 * Rests on the error text: "explicit user confirmation required" gives `refused`, "send outcome
 * unknown" anywhere in it gives `unknown`, and a failure without a text gives `refused`.
 */
export function outcomeOf({ success, error = '' }: MailToolResult): Outcome {
  if (success) return 'ok';
  return error.includes('send outcome unknown') ? 'unknown' : 'refused';
}

/** Undefined for what sends nothing. Before any question to the user it is certain that this was not sent already. */
function claimSend(
  { tool, args, caller: { actor } }: ToolCall,
  { sendJournal, log }: ToolCallPorts,
): { refused: Answer } | { refused?: never; finish(outcome: Outcome, providerId?: string): void } | undefined {
  const isDomainSend = tool === 'mail_send_domain';
  if (!isDomainSend && tool !== 'mail_send_draft') return undefined;
  const accountId = isDomainSend ? DOMAIN_SENDS : args['account_id'];
  const sendId = isDomainSend ? args['send_id'] : args['draft_id'];
  if (!sendJournal) return { refused: unavailable('the send journal is unavailable') };
  if (!isNonEmptyText(accountId) || !isEngineDraftId(sendId)) {
    const needed = isDomainSend ? 'a send_id' : 'an account_id and a draft_id';
    return { refused: refusal(400, 'bad_request', `a send needs ${needed}; nothing was sent`) };
  }
  try {
    // The spread leaves the last argument out altogether for a draft, rather than passing
    // `undefined`.
    const claim = sendJournal.claim(actor, accountId, sendId, ...(isDomainSend ? (['resend'] as const) : []));
    if (!claim.ok) return { refused: refusal(409, claim.reason, CLAIM_REFUSALS[claim.reason]) };
    return {
      finish: (outcome: Outcome, providerId?: string) =>
        sendJournal.finish(claim.id, actor, accountId, sendId, SEND_OUTCOMES[outcome], providerId),
    };
  } catch (error) {
    log(`agent send not begun: ${failureText(error, 'unknown')}`);
    return { refused: unavailable('the send journal can’t be written') };
  }
}

/**
 * Ties a delivery event to the receipt of its send by the provider's id. It looks among the recent
 * receipts marked `sent`; without a match, or with an event that isn't text, the journal stays as
 * it is.
 */
function keepDelivery(args: ToolArguments, output: string, { sendJournal, log }: ToolCallPorts): void {
  const event = outputObject(output, 'delivery')?.['event'];
  const providerId = args['provider_id'];
  const sent = sendJournal?.recent().find((one) => one.outcome === 'sent' && one.providerId === providerId);
  if (!sent || !isNonEmptyText(event) || !isNonEmptyText(providerId)) return;
  attempt(log, () => sendJournal?.recordDelivery(sent.id, providerId, event));
}

/**
 * Tools answer with JSON as text. What doesn't parse counts as an empty object, so it costs the
 * record a detail and not the caller the answer.
 */
function outputOf(output: string): Record<string, unknown> {
  try {
    return fieldsOf(JSON.parse(output));
  } catch {
    return {};
  }
}

/** The named member, when it is an object. */
export function outputObject(output: string, name: string): Record<string, unknown> | null {
  const member = outputOf(output)[name];
  return isRecord(member) ? member : null;
}

function providerIdIn(result?: MailToolResult): string | undefined {
  const id = result?.success ? outputOf(result.output)['provider_id'] : undefined;
  return isNonEmptyText(id) ? id : undefined;
}

/**
 * Turns a failed write into a log line and `false`, because after a run there is still the other
 * record to close and an answer to give.
 */
function attempt(log: (line: string) => void, write: () => void): boolean {
  try {
    write();
    return true;
  } catch (error) {
    log(`agent journal not written: ${failureText(error, 'unknown')}`);
    return false;
  }
}
