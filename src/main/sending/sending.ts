/** Sending, put together: the user confirms a message in a dialog of ours, and exactly that message leaves, once. */
import { setTimeout as delay } from 'node:timers/promises';
import { IPC } from '../../../bridge/channels.ts';
import { preloadSendGate } from '../../../bridge/gates.ts';
import type { SendDraftRequest, SendDraftResult } from '../../../bridge/sending.ts';
import type { ListUnfiledSendsResult } from '../../data/sendJournal.ts';
import type { LongText } from '../../engine/longText.ts';
import type { SendConfirmPrompt } from '../../shared/sending/dialogText.ts';
import { draftLockKey } from '../../shared/sending/draftIds.ts';
import { parsePlatformSendRequest } from '../../shared/sending/platformSend.ts';
import type { Channels } from '../channels/channels.ts';
import type { EngineCommandPort } from '../engine/ports.ts';
import type { EngineSupervisor } from '../engine/supervisor.ts';
import type { ShowAbortableBox } from '../window/abortableBox.ts';
import { ConfirmDialogSerializer } from './confirmDialogSerializer.ts';
import { ConfirmedSendLedger } from './confirmedSendLedger.ts';
import { createConfirmIntentHandler } from './confirmIntent.ts';
import { IntentNonceStore } from './intentNonceStore.ts';
import { registerSendResolveIpc } from './resolveSend.ts';
import { SavedSendLedger } from './savedSendLedger.ts';
import { createRescheduleHandler, createScheduleSendHandler, registerScheduledSendIpc } from './scheduledSends.ts';
import { createSendDraftHandler, rejectSendDraftWithoutEngine } from './sendDraft.ts';

export interface SendingPorts {
  supervisor: Pick<EngineCommandPort, 'sendCommand' | 'nextRequestId'> & Pick<EngineSupervisor, 'status'>;
  hasAccount(accountId: string): boolean;
  /** The address by which the user knows an account. */
  describeAccount(accountId: string): string;
  showBox: ShowAbortableBox;
  /** Puts the files of a message in the place of their marks; null when one is not there. */
  fillStagedFiles(rfc822: string): Promise<string | LongText | null>;
  sizeOfStagedFile(sha256: string): number | undefined;
  /** Whether the engine has begun to hand the draft to a mail server; undefined when nobody can say. */
  wasHandedOver(accountId: string, draftId: string): boolean | undefined;
  /** Runs before the engine may hand the message to a mail server. */
  beforeHandOver?(accountId: string, draftId: string): Promise<void>;
  /** The mail server has accepted the message: its draft has come to an end. */
  /** A letter begins to leave, or has stopped to: what is written in it meanwhile would be lost. */
  onLeaving?(draftId: string, isLeaving: boolean): void;
  /** Whether the draft was sent or discarded. */
  hasEnded(accountId: string, draftId: string): boolean;
  onSent(accountId: string, draftId: string): void;
  /** The engine keeps the message and sends it at its time. */
  onScheduled(accountId: string, draftId: string): void;
  readJournal(): Promise<ListUnfiledSendsResult>;
  /** Puts the message of a letter in the outbox into a page's request, which only names it. */
  completeRequest(request: unknown): { ok: true; request: unknown } | { ok: false; reason: string };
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
    sizeOfStagedFile,
    beforeHandOver,
    onSent,
    hasEnded,
    onLeaving = () => {},
  } = ports;
  const { onScheduled, readJournal, completeRequest } = ports;
  const gate = new IntentNonceStore();
  const ledger = new ConfirmedSendLedger();
  const lockedDrafts = new Set<string>();
  const serializer = new ConfirmDialogSerializer();
  const saved = new SavedSendLedger();
  const underWay = new Set<Promise<SendDraftResult>>();
  const engine = () => (supervisor.status().phase === 'running' ? supervisor : null);

  async function confirm(
    { confirmLabel = 'Send', ...texts }: SendConfirmPrompt,
    { deadline }: { deadline?: number } = {},
  ): Promise<boolean> {
    const buttons = ['Cancel', confirmLabel];
    const box = await showBox({ type: 'question', ...texts, buttons, defaultId: 0, cancelId: 0 }, deadline);
    return box.response === 1;
  }

  const confirmIntent = createConfirmIntentHandler({
    gate,
    ledger,
    serializer,
    parsePlatformSend: parsePlatformSendRequest,
    describeAccount,
    fillStagedFiles,
    sizeOfStagedFile,
    confirm,
    async inform({ title, message, detail }) {
      await showBox({ type: 'info', title, message, detail, buttons: ['OK'], defaultId: 0, cancelId: 0 });
    },
  });
  const sendThroughEngine = createSendDraftHandler({
    gate,
    ledger,
    lockedDrafts,
    port: supervisor,
    nextId: () => supervisor.nextRequestId(),
    hasAccount,
    wasHandedOver: ports.wasHandedOver,
    beforeHandOver,
    saved,
  });
  const scheduleThroughEngine = createScheduleSendHandler({ gate, ledger, lockedDrafts, engine, hasAccount });
  const schedule: typeof scheduleThroughEngine = async (request) => {
    const result = await scheduleThroughEngine(request);
    if (result.ok) tell(onScheduled, request);
    return result;
  };

  async function sendDraft(request: SendDraftRequest): Promise<SendDraftResult> {
    const decision = preloadSendGate(request);
    if (!decision.forward) return decision.result;
    if (supervisor.status().phase !== 'running') return rejectSendDraftWithoutEngine(request, { gate, ledger });
    // It was discarded while its question was open, or after it.
    if (hasEnded(request.accountId, request.draftId)) return { ok: false, rejectedReason: 'not_confirmed' };
    onLeaving(request.draftId, true);
    const leaving = sendThroughEngine(request).finally(() => {
      underWay.delete(leaving);
      onLeaving(request.draftId, false);
    });
    underWay.add(leaving);
    const result = await leaving;
    if (result.ok) tell(onSent, request);
    return result;
  }

  function tell(
    listener: (accountId: string, draftId: string) => void,
    { accountId, draftId }: Pick<SendDraftRequest, 'accountId' | 'draftId'>,
  ): void {
    try {
      listener(accountId, draftId);
    } catch (error) {
      // The message is out, and the page must not hear anything else.
      console.error('[tavren-mail][send] a sent draft could not be ended', error);
    }
  }

  return {
    /** The yes to an earlier try is not good for another one any more. */
    dropConsent: (operationId: string): void => ledger.dropHeldForOperation(operationId),

    /** Before the program ends. Most letters are gone soon, and nobody knows the fate of one that is cut off. */
    async settled(): Promise<void> {
      const patience = delay(LONGEST_FAREWELL_MS, undefined, { ref: false });
      await Promise.race([Promise.allSettled(underWay), patience]);
    },

    /** Whether a draft is being sent with what the user confirmed, so that nobody else may write it. */
    isDraftLocked: (accountId: string, draftId: string): boolean => lockedDrafts.has(draftLockKey(accountId, draftId)),
    isAnyLocked: (accountId: string): boolean =>
      [...lockedDrafts].some((key) => key.startsWith(draftLockKey(accountId, ''))),

    registerChannels(channels: Channels): void {
      channels.handle(IPC.confirmIntent, async (_event, request) => {
        const completed = completeRequest(request);
        return completed.ok ? confirmIntent(completed.request) : completed;
      });
      channels.handle(IPC.sendDraft, (_event, request) => sendDraft(request as SendDraftRequest));
      const reschedule = createRescheduleHandler({ engine, confirm: confirmIntent, schedule });
      registerScheduledSendIpc(channels, { schedule, reschedule, engine });
      registerSendResolveIpc(channels, {
        gate,
        saved,
        lockedDrafts,
        readJournal,
        confirm,
        serializer,
        port: engine,
        nextRequestId: () => supervisor.nextRequestId(),
        describeAccount,
        onSettled: (accountId, draftId) => tell(onSent, { accountId, draftId }),
      });
    },
  };
}
