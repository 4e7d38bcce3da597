/** Exports a mailbox into a file. The work outlives the view that began it, which finds it again here. */
import type { MboxExportProgress, MboxExportResult } from '../../../bridge/export.ts';
import type { AccountId } from '../../engine/accounts.ts';
import { failureText } from '../../shared/failureText.ts';
import { getBridge } from '../bridge/bridge.ts';
import { exportFailureText } from '../bridge/exportWords.ts';
import { createStore } from '../createStore.ts';
import type { Feedback } from '../design/FeedbackLine.tsx';

export interface MailboxExportBridge {
  startMbox(request: { accountId: AccountId; folder?: string }): Promise<MboxExportResult>;
  onProgress(callback: (progress: MboxExportProgress) => void): () => void;
}

export interface MailboxExportState {
  /** Undefined until it is known whether the main process can export. */
  isConnected: boolean | undefined;
  isRunning: boolean;
  progress: MboxExportProgress | null;
  /** How the last run ended. */
  outcome: Feedback | null;
}

const FIRST: MailboxExportState = { isConnected: undefined, isRunning: false, progress: null, outcome: null };

const failed = (reason: string): Feedback => ({ isFault: true, text: `Export failed: ${reason}` });

export function describeExport(result: MboxExportResult): Feedback {
  if (result.ok) {
    const missing = result.bodiesMissing > 0 ? ` ${result.bodiesMissing} had no body stored.` : '';
    return { isFault: false, text: `Exported ${result.messages} messages.${missing}` };
  }
  if (result.canceled) return { isFault: false, text: 'Export cancelled.' };
  return failed(exportFailureText(result.reason, 'Please try again.'));
}

export function createMailboxExport(bridge: () => MailboxExportBridge) {
  const { snapshot, subscribe, set } = createStore(FIRST);
  const change = (next: Partial<MailboxExportState>) => set({ ...snapshot(), ...next });

  return {
    snapshot,
    subscribe,
    /** Whoever exports refuses a request without a mailbox before doing anything; where nobody does, nobody answers so. */
    async findOut(): Promise<void> {
      const answer = await bridge()
        .startMbox({ accountId: '' })
        .catch(() => undefined);
      change({ isConnected: answer?.ok === false && answer.reason !== 'not_live' });
    },
    async start(accountId: AccountId, folder?: string): Promise<void> {
      if (snapshot().isRunning) return;
      change({ isRunning: true, progress: null, outcome: null });
      const stopListening = bridge().onProgress((progress) => change({ progress }));
      try {
        const result = await bridge().startMbox({ accountId, ...(folder && { folder }) });
        change({ outcome: describeExport(result) });
      } catch (error) {
        change({ outcome: failed(failureText(error, 'the application did not answer')) });
      } finally {
        stopListening();
        change({ isRunning: false, progress: null });
      }
    },
  };
}

export const mailboxExport = createMailboxExport(() => getBridge().export);
