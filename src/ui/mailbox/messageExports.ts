/** Prints the open conversation and saves it as files. What is printed is what the window shows. */
import type { ExportAddress, ExportAttachmentPart, ExportMessage } from '../../../bridge/export.ts';
import { applyRemoteResolutions } from '../../data/render/remoteImages.ts';
import { parseAddress } from '../../shared/export/exportMessage.ts';
import type { TavrenBridge } from '../bridge/bridge.ts';
import { resolveExportToolbarHandlers, type ExportOutcome } from '../bridge/exportHandlers.ts';
import { tellExport } from '../bridge/exportWords.ts';
import { toasts } from '../toast/toasts.ts';
import { withBody } from './conversation/bodyDownload.ts';
import { unshownInlineParts, withInlineImages } from './conversation/inlineImages.ts';
import type { Preparation } from './conversation/preparedMessage.ts';
import { createRemotePictures } from './conversation/remotePictures.ts';
import { createInlinePictures } from './data/inlinePictures.ts';
import { proxyRemoteImage } from './data/remoteImageProxy.ts';
import type { ReadingToolbarProps } from './triage/ReadingToolbar.tsx';
import type { ReaderAttachment, ReaderMessageVM } from './viewModels.ts';

export interface MessageExportPorts {
  live: Pick<
    TavrenBridge['live'],
    | 'printMessage'
    | 'printMessageToPdf'
    | 'saveMessageAsEml'
    | 'saveAllMessageAttachments'
    | 'fetchAttachmentContent'
    | 'ensureThreadBodies'
    | 'getThreadMessages'
  >;
  preparation: Preparation;
}

export interface ExportedThread {
  threadId: string;
  subject: string;
  /** Oldest first. */
  messages: readonly ReaderMessageVM[];
}

export type MessageExports = Pick<
  ReadingToolbarProps,
  'onPrint' | 'onPrintConversation' | 'onPrintToPdf' | 'onSaveAsEml' | 'onSaveAllAttachments'
>;

const NO_TEXT_YET: ExportOutcome = {
  ok: false,
  reason: 'The text of this message has not arrived yet. Try again in a moment.',
};
/** Then the message is printed without those that are still missing, as the window shows it. */
const PICTURES_WITHIN_MS = 20_000;
const PDF_SAVED = 'Saved as PDF.';

const addressesOf = (addresses: readonly string[]): ExportAddress[] =>
  addresses.flatMap((address) => parseAddress(address) ?? []);

const partOf = ({ id, name, mime }: ReaderAttachment): ExportAttachmentPart => ({
  attachmentId: id,
  filename: name,
  mime,
});

const filesOf = (message: ReaderMessageVM) => [...message.attachments, ...unshownInlineParts(message)];

/** With the files that a reader sees as such. */
export function exportMessageOf(message: ReaderMessageVM, threadSubject: string): ExportMessage {
  const { fromName, fromEmail } = message;
  return {
    accountId: message.accountId,
    messageId: message.messageId,
    subject: message.subject ?? threadSubject,
    from: { email: fromEmail, ...(fromName !== fromEmail.split('@')[0] && { name: fromName }) },
    to: addressesOf(message.toAddresses),
    cc: addressesOf(message.ccAddresses),
    date: message.iso,
    messageIdHeader: message.messageIdHeader,
    inReplyTo: message.references[0] ?? null,
    bodyHtml: message.bodyHtml,
    bodyText: message.bodyText,
    attachments: filesOf(message).map(partOf),
  };
}

/** None where nothing can be exported. */
export function messageExports({ live, preparation }: MessageExportPorts, thread: ExportedThread): MessageExports {
  const { threadId, subject, messages } = thread;
  // A letter that is still being written is printed only where there is no other.
  const letter = messages.findLast(({ isDraft }) => !isDraft) ?? messages.at(-1);
  if (!letter) return {};
  const record = (message: ReaderMessageVM) => exportMessageOf(message, subject);

  /** As it is shown: with its own pictures, and with those from outside that were loaded. */
  async function printed(message: ReaderMessageVM): Promise<ExportMessage> {
    const body = preparation.body(message, subject);
    // Markup that shows nothing would be printed in place of the text.
    if (body.kind === 'text') return { ...record(message), bodyHtml: null };
    // Of a very long letter only the beginning is shown, and all of it is printed.
    if (body.kind !== 'html' || body.isCut) return record(message);
    const pictures = createInlinePictures(live.fetchAttachmentContent);
    await Promise.race([pictures.load(message), new Promise((late) => setTimeout(late, PICTURES_WITHIN_MS))]);
    const { html } = withInlineImages(body.html, {
      resolve: (contentId) => pictures.resolve(pictures.snapshot(), contentId, message),
      state: () => undefined,
    });
    const { resolved } = createRemotePictures(body.remoteRefs, proxyRemoteImage).snapshot();
    return { ...record(message), renderedHtml: applyRemoteResolutions(html, resolved, body.remoteRefUrls) };
  }

  /** The whole message, also what its text shows inside. */
  const whole = (message: ReaderMessageVM): ExportMessage => ({
    ...record(message),
    attachments: [...message.attachments, ...message.inlineAttachments].map(partOf),
  });

  const { onPrint, onPrintToPdf, onSaveAsEml } = resolveExportToolbarHandlers(live, record(letter));
  const exporting =
    (
      kind: 'onPrint' | 'onPrintToPdf' | 'onSaveAsEml',
      make: (message: ReaderMessageVM) => ExportMessage | Promise<ExportMessage>,
      success?: string,
    ) =>
    async () => {
      const message = await withBody(threadId, letter, live);
      if (!message) return NO_TEXT_YET;
      return tell(await resolveExportToolbarHandlers(live, await make(message))[kind]!(), success);
    };

  async function printConversation() {
    const letters: ExportMessage[] = [];
    for (const shown of messages) {
      const message = await withBody(threadId, shown, live);
      if (!message) return NO_TEXT_YET;
      letters.push(await printed(message));
    }
    return tell(await live.printMessage({ messages: letters }));
  }

  // Files are saved without waiting for the text around them.
  const withFiles = messages.findLast((message) => filesOf(message).length > 0);
  const { onSaveAllAttachments } = resolveExportToolbarHandlers(live, withFiles && record(withFiles));
  return {
    onPrint: onPrint && exporting('onPrint', printed),
    onPrintConversation: onPrint && messages.length > 1 ? printConversation : undefined,
    onPrintToPdf: onPrintToPdf && exporting('onPrintToPdf', printed, PDF_SAVED),
    onSaveAsEml: onSaveAsEml && exporting('onSaveAsEml', whole),
    onSaveAllAttachments: onSaveAllAttachments && (async () => tell(await onSaveAllAttachments())),
  };
}

/** Answers only what the strip has to say. */
function tell(outcome: ExportOutcome, success?: string): ExportOutcome | undefined {
  const { notice = outcome.ok ? success : undefined, remark } = tellExport(outcome);
  if (notice) toasts.success(notice);
  return remark;
}
