/**
 * Notes each failure that a window is told of: in the answer to what it asked, in an event of the engine, or by a handler that
 * broke off. Whoever adds a channel has nothing to do for it.
 */
import { IPC } from '../../../bridge/channels.ts';
import { EXECUTABLE_TASK_OPS, MAILBOX_SETTINGS_COMMANDS } from '../../../bridge/gates.ts';
import { fieldsOf, isFilledText, isOneOf, textsOf } from '../../../bridge/values.ts';
import type { EngineEvent, EventOf } from '../../engine/events.ts';
import { cloudFailureKind, failureCause, failureKind, isRefusedRecipient, likelyKind } from '../../engine/failures.ts';
import { needsNoPush, refusalsIn } from '../../engine/failures.ts';
import { asCode, type Code, type FailureLog } from '../../engine/failureLog.ts';
import { noticeKind } from '../../engine/notices.ts';
import { statusOfSendReason } from '../../shared/sending/cloudStatus.ts';
import { outcomeOfCloudSend, outcomeOfSend, type SendAnswer, type SendFate } from '../../shared/sending/sendOutcome.ts';
import type { ChannelHandler, ChannelRegistrar } from '../../runtime/desktop.ts';

/** Somebody has changed their mind, or nothing was to be done. */
const NO_FAILURES = new Set(['cancelled', 'canceled', 'user_cancelled', 'withdrawn', 'The import was cancelled.']);
/** Pages ask for all that there may be, also before any mail is here and where nobody uses the Tavren cloud. */
const NOTHING_THERE = new Set(['no_jwt', 'no_local_store']);

/** What is certain of a letter. One that may have left is never called unsent. */
const FATES = {
  sent: 'sent',
  sent_before: 'sent_before',
  uncertain: 'may_have_left',
  perhaps_scheduled: 'perhaps_scheduled',
  leaving: 'already_leaving',
  unreached: 'not_sent',
  refused: 'not_sent',
  stopped: 'not_sent',
  unasked: 'not_sent',
  cancelled: 'not_sent',
} as const satisfies Record<SendFate, string>;

/** Where a server's number stands in what the program says: before the server's words, or behind the name of the protocol. */
const NUMBER = /(?:^|: |\()([45]\d\d)(?=[ -]|$)|\bhttp[_ ]([45]\d\d)\b/i;
function numberIn(text: string): number | undefined {
  const [, before, behind] = NUMBER.exec(text) ?? [];
  return before || behind ? Number(before ?? behind) : undefined;
}

/** Of all words only the kind of failure that they are known for. */
function kindIn(text: string) {
  const kinds = [failureKind(text), cloudFailureKind(text), likelyKind(text)];
  return kinds.find((kind) => kind !== undefined && kind !== 'unknown');
}

/** Nothing where the words are known for no kind, code or number. */
function factsIn(answers: readonly string[]) {
  const texts = answers.map((text) => text.replace(/^post_transport_uncertain: ?/, ''));
  const codes = texts.map(asCode).filter((code) => code !== undefined && kindIn(code) === undefined);
  const kind = texts.map(kindIn).find(Boolean);
  const number = texts.map(numberIn).find(Boolean);
  return [...codes.slice(0, 1), kind ?? (codes.length === 0 && number ? 'refused' : undefined), number] as const;
}

function describe(texts: readonly string[]) {
  const facts = factsIn(texts);
  return facts.some(Boolean) ? facts : (['other'] as const);
}

const verdictOf = (server: 'imap' | 'smtp', kind: unknown) => {
  const code = asCode(kind);
  return code ? (`${server}_${code}` as Code) : server;
};

/** Of a mailbox that was tried out each server has its own verdict. */
const describeLegs = (legs: unknown) =>
  (Array.isArray(legs) ? legs : [])
    .map(fieldsOf)
    .filter(({ status }) => status === 'failed')
    .map(({ leg, kind }) => verdictOf(leg === 'incoming' ? 'imap' : 'smtp', kind));

/** The same where all that is left of it is a sentence. */
function describeServers(text: string) {
  return refusalsIn(text).map(({ server, words }) => verdictOf(server, words.split(' ', 1)[0]));
}

/** What an answer says of its failure. Undefined where it tells of none. */
function textsOfFailure(answer: unknown): string[] | undefined {
  const fields = fieldsOf(answer);
  // What the engine has answered to a change of a mailbox's settings.
  if (fields['ok'] === true && fields['event']) return textsOfFailure(fields['event']);
  const isFailure =
    [fields['ok'], fields['accepted'], fields['saved']].includes(false) || fields['unavailable'] === true;
  if (!isFailure) return undefined;
  const { code, message } = fieldsOf(fields['rejection']);
  const { refusal, outcome, rejectedReason, reason, error, engineMessage, detail } = fields;
  const doubt = outcome === 'unknown' && FATES.uncertain;
  return [refusal, doubt, rejectedReason, reason, code, error, engineMessage, detail, message].filter(isFilledText);
}

/** "tavren:live:platform-send" is "cloud-send". */
const nameOf = (channel: string) =>
  channel
    .replace(/^tavren:(?:(?:live|settings):)?/, '')
    .replace(/^platform-?/, 'cloud-')
    .replaceAll(/(?<=[a-z])(?=[A-Z])/g, '-') as Code;

export function createToldFailures(log: FailureLog) {
  /** What the engine still has to answer, by the number that a page waits for. */
  const awaited = new Map<number, Code | (typeof EXECUTABLE_TASK_OPS)[number]>();

  function noteAnswer(channel: string, answer: unknown, request: unknown): void {
    const { command } = fieldsOf(request);
    const isSetting = channel === IPC.mailboxSettings && isOneOf(MAILBOX_SETTINGS_COMMANDS, command);
    const name = isSetting ? command : nameOf(channel);
    const { accepted, requestId } = fieldsOf(answer);
    if (accepted === true) {
      if (typeof requestId === 'number' && channel !== IPC.executeTask) awaited.set(requestId, nameOf(channel));
      return;
    }
    const texts = textsOfFailure(answer);
    if (!texts) return log.over(name);
    if (texts.some((text) => NO_FAILURES.has(text))) return;
    if (channel !== IPC.platformSend && texts.some((text) => NOTHING_THERE.has(text))) return;
    if (channel === IPC.sendDraft) {
      const fate = FATES[outcomeOfSend(answer as SendAnswer).fate];
      const facts = factsIn(texts.slice(1));
      // Where nobody else has said anything, the program's own reason is all there is.
      return log.note(name, [fate, ...(fate === 'not_sent' && !facts.some(Boolean) ? factsIn(texts) : facts)]);
    }
    if (channel === IPC.platformSend) {
      const { reason, phase } = fieldsOf(answer);
      const number = phase === 'local_refusal' ? undefined : statusOfSendReason(reason);
      return log.note(name, [FATES[outcomeOfCloudSend(answer).fate], ...factsIn(texts), number]);
    }
    const legs = describeLegs(fieldsOf(answer)['legs']);
    const servers = legs.length > 0 ? legs : texts.flatMap(describeServers);
    log.note(name, servers.length > 0 ? servers : describe(texts));
  }

  /** Its outcome may be there before the page hears that it was accepted. */
  function awaitTask(request: unknown): void {
    const { request_id: requestId, task } = fieldsOf(request);
    const { op } = fieldsOf(task);
    if (typeof requestId === 'number' && isOneOf(EXECUTABLE_TASK_OPS, op)) awaited.set(requestId, op);
  }

  function noteTask({ request_id, ok, error }: EventOf<'task_result'>): void {
    const name = awaited.get(request_id);
    if (!name || !awaited.delete(request_id)) return;
    if (ok) return log.over(name);
    const cause = failureCause(error ?? '');
    if (!NO_FAILURES.has(error ?? ''))
      log.note(name, cause === 'unknown' ? describe([error ?? '']) : [cause, numberIn(error ?? '')]);
  }

  /** That a mailbox can't be read stands in the engine's own log, with more than its words tell. */
  function hear(event: EngineEvent): void {
    switch (event.event) {
      case 'task_result':
        return noteTask(event);
      case 'push_status':
        if (event.state === 'active') log.over('push', event.account_id);
        if (event.state === 'unavailable' && !needsNoPush(event.message))
          log.note('push', describe([event.message]), event.account_id);
        return;
      case 'provider_capability_status':
        if (event.error_class) log.note(event.capability, [asCode(event.error_class), event.status], event.account_id);
        else log.over(event.capability, event.account_id);
        return;
      case 'calendar_sync_status':
        if (event.error_class)
          log.note('calendars', [asCode(event.error_class), event.status], event.calendar_account_id);
        else if (event.state === 'ok') log.over('calendars', event.calendar_account_id);
        return;
      case 'local_rule_error':
        return log.note('rules', describe([event.error]), event.account_id);
      case 'offline_op_failed':
        return log.note('change-given-up', [event.kind as Code, ...describe([event.error])], event.account_id);
      case 'send_warnings':
        for (const warning of textsOf(event.warnings)) {
          const what = isRefusedRecipient(warning) ? 'recipient_refused' : 'sent_but_not_filed';
          log.note('send', [what, numberIn(warning)]);
        }
        return;
      case 'error': {
        const kind = noticeKind(event.message);
        if (kind === 'engine_recovered') log.over('notice');
        else if (kind) log.note('notice', [kind]);
      }
    }
  }

  return {
    /** Hears each event that windows are told of. */
    hear,

    /** From now on the answers of all channels are looked at. They reach the page as they did before, and as soon. */
    watch(registrar: Pick<ChannelRegistrar, 'handle'>): void {
      const { handle } = registrar;
      registrar.handle = (channel, handler) => {
        const noteThrow = (error: unknown) =>
          log.note(nameOf(channel), describe([error instanceof Error ? error.message : '']));
        const watched: ChannelHandler = (event, ...args) => {
          if (channel === IPC.executeTask) awaitTask(args[0]);
          const answer = new Promise<unknown>((resolve) => resolve(handler(event, ...args)));
          answer.then((told) => noteAnswer(channel, told, args[0]), noteThrow).catch(() => {});
          return answer;
        };
        handle.call(registrar, channel, watched);
      };
    },
  };
}
