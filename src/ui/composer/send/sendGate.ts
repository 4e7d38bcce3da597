/** Where a letter stands between its review and the end of its send. */
import type { SendFailure } from '../../../shared/sending/sendOutcome.ts';
import type { IntentPreviewSummary } from '../model/readiness.ts';

export type SendGateState =
  | { phase: 'composing' }
  | {
      phase: 'previewing';
      preview: IntentPreviewSummary;
      operationId: string;
      /** In epoch milliseconds, for a letter that is to leave later. */
      sendAt?: number;
      /** The main process's own question is open: the review can't be closed under it. */
      isAsking?: true;
    }
  | { phase: 'confirming'; preview: IntentPreviewSummary; operationId: string }
  | { phase: 'sent'; taskId: string }
  | { phase: 'scheduled'; sendAt: number }
  | { phase: 'rejected'; reason: SendFailure };

/** The user has been asked, or has said yes: the letter and its review stay as they are until the outcome is known. */
export const isSendUnderWay = (state: SendGateState): boolean =>
  state.phase === 'confirming' || (state.phase === 'previewing' && state.isAsking === true);
