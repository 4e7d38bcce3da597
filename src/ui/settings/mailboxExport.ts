/** Exports a mailbox into a file. The work outlives the view that began it, which finds it again here. */
import type { MboxExportProgress, MboxExportResult } from '../../../bridge/export.ts';
import type { AccountId } from '../../engine/accounts.ts';
import { knownAccount, knownStatuses } from '../accountsHub/accountsHub.ts';
import { fetchedMailboxes } from '../mailbox/threadList/listCondition.ts';
import { shownFailure } from '../shownFailure.ts';
import { getBridge } from '../bridge/bridge.ts';
import { exportFailureText } from '../bridge/exportWords.ts';
import { createStore } from '../createStore.ts';
import type { Feedback } from '../design/FeedbackLine.tsx';
import { toasts } from '../toast/toasts.ts';

export interface MailboxExportBridge {
  startMbox(request: { accountId: AccountId; folder?: string }): Promise<MboxExportResult>;
  onProgress(callback: (progress: MboxExportProgress) => void): () => void;
}

export interface ExportChoice {
  accountId: AccountId;
  /** Empty for all folders. */
  folder: string;
}

export interface MailboxExportState {
  /** Undefined until it is known whether the main process can export. */
  isConnected: boolean | undefined;
  isRunning: boolean;
  progress: MboxExportProgress | null;
  /** What is exported, or would be next; the first mailbox, whole, until something was chosen. */
  choice: ExportChoice | null;
  /** How the last run ended; it is about what is chosen. */
  outcome: Feedback | null;
}

const FIRST: MailboxExportState = {
  isConnected: undefined,
  isRunning: false,
  progress: null,
  choice: null,
  outcome: null,
};

const failed = (reason: string): Feedback => ({ isFault: true, text: `Export failed: ${reason}` });

const REST_IS_MISSING = ' The mailbox is still being fetched: the rest of its mail is not in the file.';

export function describeExport(result: MboxExportResult, isPart = false): Feedback {
  if (result.ok) {
    const missing = result.bodiesMissing > 0 ? ` ${result.bodiesMissing} had no body stored.` : '';
    return { isFault: isPart, text: `Exported ${result.messages} messages.${missing}${isPart ? REST_IS_MISSING : ''}` };
  }
  if (result.canceled) return { isFault: false, text: 'Export cancelled.' };
  return failed(exportFailureText(result.reason, 'Please try again.'));
}

export function createMailboxExport(bridge: () => MailboxExportBridge) {
  const { snapshot, subscribe, set } = createStore(FIRST);
  const change = (next: Partial<MailboxExportState>) => set({ ...snapshot(), ...next });

  let viewCount = 0;

  function end(outcome: Feedback): void {
    change({ outcome });
    if (viewCount > 0) return;
    // Whoever went on to something else must not believe in a copy that isn't there: a failure waits to be read.
    if (outcome.isFault) toasts.danger(outcome.text, { durationMs: Infinity });
    else toasts.info(outcome.text);
  }

  return {
    snapshot,
    subscribe,
    /** For a view that shows the outcome itself. Without one, it is told wherever the user is. */
    join(): () => void {
      viewCount += 1;
      return () => void (viewCount -= 1);
    },
    choose: (accountId: AccountId, folder = ''): void => change({ choice: { accountId, folder }, outcome: null }),
    /** Whoever exports refuses a request without a mailbox before doing anything; where nobody does, nobody answers so. */
    async findOut(): Promise<void> {
      const answer = await bridge()
        .startMbox({ accountId: '' })
        .catch(() => undefined);
      change({ isConnected: answer?.ok === false && answer.reason !== 'not_live' });
    },
    async start(accountId: AccountId, folder = ''): Promise<void> {
      if (snapshot().isRunning) return;
      change({ isRunning: true, progress: null, choice: { accountId, folder }, outcome: null });
      const stopListening = bridge().onProgress((progress) => change({ progress }));
      try {
        const account = knownAccount(accountId);
        const isPart = account !== undefined && accountId in fetchedMailboxes([account], knownStatuses());
        const result = await bridge().startMbox({ accountId, ...(folder && { folder }) });
        end(describeExport(result, isPart));
      } catch (error) {
        end(failed(shownFailure(error, 'the application did not answer')));
      } finally {
        stopListening();
        change({ isRunning: false, progress: null });
      }
    },
  };
}

export const mailboxExport = createMailboxExport(() => getBridge().export);
