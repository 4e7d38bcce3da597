/** Sending, put together: the user confirms a message in a dialog of ours, and exactly that message leaves, once. */
import { IPC } from '../../../bridge/channels.ts';
import { preloadSendGate } from '../../../bridge/gates.ts';
import type { SendDraftRequest, SendDraftResult } from '../../../bridge/sending.ts';
import type { LongText } from '../../engine/longText.ts';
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
  /** Runs before the engine may hand the message to a mail server. */
  beforeHandOver?(accountId: string, draftId: string): Promise<void>;
  /** The mail server has accepted the message: its draft has come to an end. */
  /** Whether the draft was sent or discarded. */
  hasEnded(accountId: string, draftId: string): boolean;
  onSent(accountId: string, draftId: string): void;
}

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
  } = ports;
  const gate = new IntentNonceStore();
  const ledger = new ConfirmedSendLedger();
  const lockedDrafts = new Set<string>();

  const confirmIntent = createConfirmIntentHandler({
    gate,
    ledger,
    serializer: new ConfirmDialogSerializer(),
    parsePlatformSend: parsePlatformSendRequest,
    describeAccount,
    fillStagedFiles,
    sizeOfStagedFile,
    async confirm({ confirmLabel = 'Send', ...texts }, { deadline }) {
      const buttons = ['Cancel', confirmLabel];
      const box = await showBox({ type: 'question', ...texts, buttons, defaultId: 0, cancelId: 0 }, deadline);
      return box.response === 1;
    },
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
    beforeHandOver,
  });

  async function sendDraft(request: SendDraftRequest): Promise<SendDraftResult> {
    const decision = preloadSendGate(request);
    if (!decision.forward) return decision.result;
    if (supervisor.status().phase !== 'running') return rejectSendDraftWithoutEngine(request, { gate, ledger });
    // It was discarded while its question was open, or after it.
    if (hasEnded(request.accountId, request.draftId)) return { ok: false, rejectedReason: 'not_confirmed' };
    const result = await sendThroughEngine(request);
    if (result.ok) end(request);
    return result;
  }

  function end({ accountId, draftId }: SendDraftRequest): void {
    try {
      onSent(accountId, draftId);
    } catch (error) {
      // The message is out, and the page must not hear anything else.
      console.error('[tavren-mail][send] a sent draft could not be ended', error);
    }
  }

  return {
    /** Whether a draft is being sent with what the user confirmed, so that nobody else may write it. */
    isDraftLocked: (accountId: string, draftId: string): boolean => lockedDrafts.has(draftLockKey(accountId, draftId)),

    registerChannels(channels: Channels): void {
      channels.handle(IPC.confirmIntent, (_event, request) => confirmIntent(request));
      channels.handle(IPC.sendDraft, (_event, request) => sendDraft(request as SendDraftRequest));
    },
  };
}
