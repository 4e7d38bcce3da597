/** Sending, put together: the user confirms a message in a dialog of ours, and exactly that message leaves, once. */
import { setTimeout as delay } from 'node:timers/promises';
import { IPC } from '../../../bridge/channels.ts';
import { preloadSendGate } from '../../../bridge/gates.ts';
import type { PlatformSendResult } from '../../../bridge/cloud.ts';
import { DRAFT_TOUCHED } from '../../../bridge/outbox.ts';
import type { ConfirmIntentResponse, SendDraftRequest, SendDraftResult } from '../../../bridge/sending.ts';
import type { ListUnfiledSendsResult } from '../../data/sendJournal.ts';
import { failureKind, letterCause } from '../../engine/failures.ts';
import type { LongText } from '../../engine/longText.ts';
import { buildSaveDraftTask, executeTaskCommand } from '../../engine/tasks.ts';
import type { AgentSource, SendConfirmPrompt } from '../../shared/sending/dialogText.ts';
import { SENT_ELSEWHERE } from '../../shared/sending/sendOutcome.ts';
import type { Channels } from '../channels/channels.ts';
import type { EngineCommandPort } from '../engine/ports.ts';
import type { EngineSupervisor } from '../engine/supervisor.ts';
import { logDecision } from '../logs/decisionLog.ts';
import { hasEnded } from '../letters/letterRules.ts';
import type { Letters } from '../letters/letters.ts';
import { table } from '../channels/schemas.ts';
import type { ShowAbortableBox } from '../window/abortableBox.ts';
import { onEndOfPage } from '../window/endOfPage.ts';
import { type CloudLetterFiles, readCloudLetter } from './cloudLetter.ts';
import { ConfirmDialogSerializer } from './confirmDialogSerializer.ts';
import type { ConfirmedSend, ConfirmedSendLedger, NativeSend } from './confirmedSendLedger.ts';
import { createConfirmIntentHandler, type ConfirmIntentDeps, type ConfirmOptions } from './confirmIntent.ts';
import { IntentNonceStore } from './intentNonceStore.ts';
import { createLivePlatformSendHandler, type LivePlatformSendDeps } from './livePlatformSend.ts';
import { registerSendResolveIpc } from './resolveSend.ts';
import { SavedSendLedger } from './savedSendLedger.ts';
import { createRescheduleHandler, createScheduleSendHandler, registerScheduledSendIpc } from './scheduledSends.ts';
import { createSendDraftHandler, rejectSendDraftWithoutEngine } from './sendDraft.ts';

export interface SendingPorts {
  letters: Pick<
    Letters,
    | 'begin'
    | 'end'
    | 'hearSchedule'
    | 'isTakenFromAgent'
    | 'noteUnsent'
    | 'refusalOf'
    | 'schedule'
    | 'stateOf'
    | 'unschedule'
    | 'wasHandedOver'
  >;
  /** The outbox takes a yes back there. */
  ledger: ConfirmedSendLedger;
  supervisor: Pick<EngineCommandPort, 'sendCommand' | 'nextRequestId'> & Pick<EngineSupervisor, 'status'>;
  hasAccount(accountId: string): boolean;
  /** The address by which the user knows an account. */
  describeAccount(accountId: string): string;
  invitesGuests?: ConfirmIntentDeps['invitesGuests'];
  countUnlistedGuests?: ConfirmIntentDeps['countUnlistedGuests'];
  showBox: ShowAbortableBox;
  /** Resolves when nobody is typing. */
  untilPause(signal: AbortSignal): Promise<void>;
  /** Puts the files of a message in the place of their marks; null when one is not there. */
  fillStagedFiles(rfc822: string): Promise<string | LongText | null>;
  stagedFiles: CloudLetterFiles;
  /** Settles when it is known whether anybody is signed in to the cloud. */
  findSession(): Promise<void>;
  /** Of the client of the cloud. */
  sendThroughCloud: LivePlatformSendDeps['send'];
  /** Keeps letters for the cloud while nobody knows their fate, and those that have to wait. */
  outbox: LivePlatformSendDeps['outbox'] & { noteTouched(accountId: string, draftId: string): void };
  /** Runs before the engine may hand the message to a mail server. */
  beforeHandOver?(accountId: string, draftId: string, source: ConfirmedSend['source']): Promise<void>;
  readJournal(): Promise<ListUnfiledSendsResult>;
  /** Puts the message of a letter in the outbox into a page's request, which only names it. */
  completeRequest(request: unknown): { ok: true; request: unknown } | { ok: false; reason: string };
}

export interface AgentLetter {
  accountId: string;
  draftId: string;
  fromIdentity: string;
  rfc822: string;
  /** In epoch milliseconds. */
  deadline: number;
  /** Withdraws the question. */
  signal?: AbortSignal | undefined;
}

export interface AgentDomainLetter extends Pick<AgentLetter, 'deadline' | 'signal'> {
  sendId: string;
  send: object;
}

const LONGEST_FAREWELL_MS = 5000;

export type Sending = ReturnType<typeof createSending>;

export function createSending(ports: SendingPorts) {
  const {
    supervisor,
    hasAccount,
    describeAccount,
    showBox,
    fillStagedFiles,
    stagedFiles,
    beforeHandOver,
    letters,
    ledger,
    readJournal,
    completeRequest,
  } = ports;
  const gate = new IntentNonceStore();
  const serializer = new ConfirmDialogSerializer();
  const saved = new SavedSendLedger();
  const underWay = new Set<Promise<unknown>>();
  const engine = () => (supervisor.status().phase === 'running' ? supervisor : null);

  async function confirm(
    { confirmLabel = 'Send', ...texts }: SendConfirmPrompt,
    { deadline, signal, isUnexpected = false }: ConfirmOptions = {},
  ): Promise<boolean | 'busy'> {
    const buttons = ['Cancel', confirmLabel];
    const question = { type: 'question', ...texts, buttons, defaultId: 0, cancelId: 0, isUnexpected } as const;
    const { response, isUnasked } = await showBox({ ...question, ...(signal && { signal }) }, deadline);
    return isUnasked ? 'busy' : response === 1;
  }

  const audit = (line: string) => logDecision(`send ${line}`);
  const consents = { gate, ledger, serializer, describeAccount, fillStagedFiles, stagedFiles, audit };
  /** Of a letter that has waited: nobody is asked about what could not leave afterwards. */
  async function findObstacle({ accountId, draftId, fromIdentity, rfc822 }: NativeSend): Promise<string | undefined> {
    if (!hasAccount(accountId)) return undefined;
    if (!engine()) return 'network:engine_unavailable';
    const task = { ...buildSaveDraftTask(draftId, rfc822, fromIdentity), unless_touched: true } as const;
    const command = executeTaskCommand(accountId, supervisor.nextRequestId(), task);
    const answer = await supervisor.sendCommand(command).catch(() => undefined);
    const error = answer?.event === 'task_result' ? answer.error : undefined;
    const cause = letterCause(error);
    if (cause === 'sent_before') return SENT_ELSEWHERE;
    if (cause !== 'touched') return failureKind(error) === 'offline' ? 'network:offline' : undefined;
    ports.outbox.noteTouched(accountId, draftId);
    return DRAFT_TOUCHED;
  }
  const confirmIntent = createConfirmIntentHandler({
    ...consents,
    findObstacle,
    invitesGuests: ports.invitesGuests,
    countUnlistedGuests: ports.countUnlistedGuests,
    confirm,
    untilPause: ports.untilPause,
    hasEnded: (accountId, draftId) => hasEnded(letters.stateOf(accountId, draftId)),
    isUnanswered: (accountId, draftId) => letters.stateOf(accountId, draftId) === 'unanswered',
    async inform({ title, message, detail }, isUnexpected) {
      const buttons = ['OK'];
      await showBox({ type: 'info', title, message, detail, buttons, defaultId: 0, cancelId: 0, isUnexpected });
    },
  });
  /** Also while its window can still take it back: the words that leave are not the agent's. */
  const isTaken = (accountId: string, draftId: string) =>
    letters.isTakenFromAgent(accountId, draftId) || letters.refusalOf('send', accountId, draftId) !== undefined;
  const confirmForAgent = createConfirmIntentHandler({
    ...consents,
    allowAssistantSource: true,
    // What looks like the mark of a file in an agent's letter is text.
    fillStagedFiles: async (rfc822) => rfc822,
    confirm: (prompt, options) => confirm(prompt, { ...options, isUnexpected: true }),
    hasEnded: isTaken,
    async inform() {
      // The agent hears of it.
    },
  });
  const sendThroughEngine = createSendDraftHandler({
    gate,
    ledger,
    letters,
    port: supervisor,
    nextId: () => supervisor.nextRequestId(),
    hasAccount,
    noteTouched: ports.outbox.noteTouched,
    beforeHandOver,
    saved,
  });
  const sendThroughCloud = createLivePlatformSendHandler({
    gate,
    ledger,
    letters,
    send: ports.sendThroughCloud,
    read: (payload) => readCloudLetter(payload, stagedFiles),
    outbox: ports.outbox,
  });
  const schedule = createScheduleSendHandler({ gate, ledger, letters, engine, hasAccount });

  function untilSettled<Answer>(send: Promise<Answer>): Promise<Answer> {
    const leaving = send.finally(() => underWay.delete(leaving));
    underWay.add(leaving);
    return leaving;
  }

  async function sendDraft(request: SendDraftRequest): Promise<SendDraftResult> {
    const decision = preloadSendGate(request);
    if (!decision.forward) return decision.result;
    if (supervisor.status().phase !== 'running') return rejectSendDraftWithoutEngine(request, { gate, ledger });
    return untilSettled(sendThroughEngine(request));
  }

  /** A letter of the outbox is only named. */
  async function platformSend(request: unknown): Promise<PlatformSendResult> {
    const completed = completeRequest({ ...table.parse(request), rail: 'platform' });
    if (!completed.ok) return { ...completed, phase: 'local_refusal' };
    const { send, ...fields } = table.parse(completed.request);
    return untilSettled(sendThroughCloud({ ...fields, ...table.parse(send) }));
  }

  return {
    /** Spends a yes to something else than a letter: it is given in the same questions. */
    gate: { validate: gate.validate.bind(gate) },
    /** How many yeses are not used up yet. */
    intentCount: () => gate.size(),
    /** For questions that are no letter's. */
    questions: { gate, serializer },
    /** Whatever else sends a letter: the program ends only once that is over, or has taken too long. */
    untilSettled,
    /** The same road for the assistant and other agents. */
    forAgents: {
      serializer,
      /** From a domain of the user's own: `send` holds the fields that are posted. */
      confirmDomain(
        { sendId, send, deadline, signal }: AgentDomainLetter,
        source: AgentSource,
      ): Promise<ConfirmIntentResponse> {
        return confirmForAgent({ rail: 'resend', source, operationId: sendId, send, deadline }, undefined, signal);
      },
      async confirm({ signal, ...letter }: AgentLetter, source: AgentSource): Promise<ConfirmIntentResponse> {
        const { accountId, draftId } = letter;
        // Nobody is asked for what can't be done.
        if (!hasAccount(accountId)) return { ok: false, reason: 'no_account' };
        if (!engine()) return { ok: false, reason: 'engine_unavailable' };
        if (isTaken(accountId, draftId)) return { ok: false, reason: 'taken' };
        const request = { ...letter, rail: 'native', source, operationId: draftId };
        return confirmForAgent(request, undefined, signal);
      },
      send: sendDraft,
      /** Uses the yes up, and nothing leaves. */
      refuse: (request: SendDraftRequest) => rejectSendDraftWithoutEngine(request, { gate, ledger }),
    },
    /** Before the program ends. Most letters are gone soon, and nobody knows the fate of one that is cut off. */
    async settled(): Promise<void> {
      const patience = delay(LONGEST_FAREWELL_MS, undefined, { ref: false });
      await Promise.race([Promise.allSettled(underWay), patience]);
    },

    registerChannels(channels: Channels): void {
      channels.handle(IPC.confirmIntent, async ({ sender }, request) => {
        if (table.parse(request)['rail'] === 'platform') await ports.findSession();
        const completed = completeRequest(request);
        if (!completed.ok) return completed;
        // A yes that no page hears would send nothing, and nobody would say so.
        const asker = new AbortController();
        const stopWatching = onEndOfPage(sender, () => asker.abort());
        // What was taken out of the outbox or written on is not sent either.
        const isWanted = () => !sender.isDestroyed() && completeRequest(request).ok;
        return confirmIntent(completed.request, isWanted, asker.signal).finally(stopWatching);
      });
      channels.handle(IPC.sendDraft, (_event, request) => sendDraft(request as SendDraftRequest));
      channels.handle(IPC.platformSend, (_event, request) => platformSend(request));
      const reschedule = createRescheduleHandler({ engine, confirm: confirmIntent, schedule });
      registerScheduledSendIpc(channels, { schedule, reschedule, engine, letters });
      registerSendResolveIpc(channels, {
        gate,
        saved,
        letters,
        readJournal,
        confirm: async (prompt) => (await confirm(prompt)) === true,
        serializer,
        port: engine,
        nextRequestId: () => supervisor.nextRequestId(),
        describeAccount,
        audit: logDecision,
      });
    },
  };
}
