/** What the reading toolbar can export, and how an export ended. */
import type {
  ExportMessage,
  PrintMessageResult,
  SaveAllAttachmentsResult,
  SaveAsEmlResult,
} from '../../../bridge/export.ts';
import type { TavrenBridge } from './bridge.ts';

export type MessageExportLiveSurface = Partial<
  Pick<TavrenBridge['live'], 'printMessage' | 'printMessageToPdf' | 'saveMessageAsEml' | 'saveAllMessageAttachments'>
>;

export type ExportOutcome = PrintMessageResult | SaveAsEmlResult | SaveAllAttachmentsResult;

/** A handler that is missing stands for an export that this build cannot do; its item is left out. */
export interface ExportToolbarHandlers {
  onPrint?: () => Promise<PrintMessageResult>;
  onPrintToPdf?: () => Promise<PrintMessageResult>;
  onSaveAsEml?: () => Promise<SaveAsEmlResult>;
  onSaveAllAttachments?: () => Promise<SaveAllAttachmentsResult>;
  onViewSource?: () => void;
}

export const EXPORT_FAILED_REASON = 'The export did not work. Please try again.';

export function resolveExportToolbarHandlers(
  live: MessageExportLiveSurface | null | undefined,
  message: ExportMessage | null | undefined,
  onViewSource?: () => void,
): ExportToolbarHandlers {
  if (!message) return {};
  const { accountId, messageId } = message;
  const attachments = (message.attachments ?? []).map(({ attachmentId, filename }) => ({ attachmentId, filename }));
  const failed = { ok: false, reason: EXPORT_FAILED_REASON } as const;
  const noneSaved = { ok: false, saved: [], failed: [{ filename: '', reason: EXPORT_FAILED_REASON }] };

  const onPrint = handler('printMessage', live?.printMessage, message, failed);
  const onPrintToPdf = handler('printMessageToPdf', live?.printMessageToPdf, message, failed);
  const onSaveAsEml = handler('saveMessageAsEml', live?.saveMessageAsEml, message, failed);
  const onSaveAllAttachments = handler(
    'saveAllMessageAttachments',
    live?.saveAllMessageAttachments,
    { accountId, messageId, attachments },
    noneSaved,
  );
  return {
    ...(onPrint && { onPrint }),
    ...(onPrintToPdf && { onPrintToPdf }),
    ...(onSaveAsEml && { onSaveAsEml }),
    ...(onSaveAllAttachments && { onSaveAllAttachments }),
    ...(typeof onViewSource === 'function' && { onViewSource }),
  };
}

/** The error of a call that threw can name the user's files, so it goes to the console and never on the screen. */
function handler<Request, Outcome>(
  name: keyof MessageExportLiveSurface,
  method: ((request: Request) => Promise<Outcome>) | undefined,
  request: Request,
  failure: NoInfer<Outcome>,
): (() => Promise<Outcome>) | undefined {
  if (typeof method !== 'function') return undefined;
  return async () => {
    try {
      return await method(request);
    } catch (error) {
      console.error(`[export] ${name} threw:`, error);
      return failure;
    }
  };
}

/** One line for the toolbar; empty where there is nothing to tell, as after a print. */
export function formatExportOutcome(outcome: ExportOutcome): string {
  if ('saved' in outcome) {
    const failures = outcome.failed.map(({ filename, reason }) => `${filename}: ${reason}`);
    return [...failures, ...outcome.saved.map(({ path }) => path)].join('; ');
  }
  if (!outcome.ok) return outcome.reason;
  return ('path' in outcome && outcome.path) || '';
}
