/** Prints the open conversation and saves it as files. What is printed is what the window shows. */
import type {
  ExportAddress,
  ExportAttachmentPart,
  ExportConversation,
  ExportMessage,
  SaveAllAttachmentsResult,
} from '../../../bridge/export.ts';
import { applyRemoteResolutions } from '../../data/render/remoteImages.ts';
import { parseAddress } from '../../shared/export/exportMessage.ts';
import type { TavrenBridge } from '../bridge/bridge.ts';
import {
  EXPORT_FAILED_REASON,
  formatExportOutcome,
  resolveExportToolbarHandlers,
  type ExportOutcome,
} from '../bridge/exportHandlers.ts';
import { tellExport } from '../bridge/exportWords.ts';
import { stayIn } from '../place.ts';
import { typedAhead } from '../composer/typedAhead.ts';
import { toasts } from '../toast/toasts.ts';
import { isBodyNotDownloaded, withBody } from './conversation/bodyDownload.ts';
import { unshownInlineParts, withInlineImages } from '../message/inlineImages.ts';
import type { Preparation } from './conversation/preparedMessage.ts';
import { createRemotePictures } from './conversation/remotePictures.ts';
import { createInlinePictures } from './data/inlinePictures.ts';
import { proxyRemoteImage } from './data/remoteImageProxy.ts';
import type { ReadingToolbarProps } from './triage/ReadingToolbar.tsx';
import type { ReaderAttachment, ReaderMessageVM } from '../message/viewModels.ts';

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
  /** The one at which the conversation was opened. */
  messageId?: string;
  messageInFocus?(): string | undefined;
  /** The conversation that the user is in by now. */
  openThreadId?(): string | undefined;
}

export type MessageExports = Pick<
  ReadingToolbarProps,
  'onPrint' | 'onPrintConversation' | 'onPrintToPdf' | 'onSaveAsEml' | 'onSaveAllAttachments'
>;

const NO_TEXT_YET: ExportOutcome = {
  ok: false,
  reason: 'Some of its text has not arrived yet. Try again in a moment.',
};
/** A dialog that comes late would stand over something else, and take its keys. */
const LEFT_MEANWHILE: ExportOutcome = {
  ok: false,
  reason: 'It took its time, and you had left it by then. Open it and try again.',
};
/** Then the message is printed without those that are still missing, as the window shows it. */
const PICTURES_WITHIN_MS = 20_000;
const LONG_ENOUGH_TO_READ_MS = 10_000;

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
    from: { email: fromEmail, ...(![fromEmail, fromEmail.split('@')[0]].includes(fromName) && { name: fromName }) },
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

/** The message that the user is in, or was led to. */
export const chosenMessage = ({
  messages,
  messageInFocus,
  messageId,
}: Pick<ExportedThread, 'messages' | 'messageInFocus' | 'messageId'>): ReaderMessageVM | undefined => {
  const find = (wanted: string | undefined) => messages.find((message) => message.messageId === wanted);
  return find(messageInFocus?.()) ?? find(messageId);
};

/** None where nothing can be exported. */
export function messageExports({ live, preparation }: MessageExportPorts, thread: ExportedThread): MessageExports {
  const { threadId, subject, messages } = thread;
  // A letter that is still being written is exported only where there is no other, or by who is in it.
  const letters = messages.filter(({ isDraft }) => !isDraft);
  const newest = letters.at(-1) ?? messages.at(-1);
  if (!newest) return {};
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
    const html = withInlineImages(body.html, {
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

  async function print(
    send: (paper: ExportMessage | ExportConversation) => Promise<ExportOutcome>,
    shown: readonly ReaderMessageVM[],
  ): Promise<ExportOutcome> {
    const isStillOpen = stayIn(() => thread.openThreadId?.());
    const papers: ExportMessage[] = [];
    for (const one of shown) {
      const message = await withBody(threadId, one, live);
      if (!message) return NO_TEXT_YET;
      papers.push(await printed(message));
    }
    return isStillOpen() ? send(papers.length === 1 ? papers[0]! : { messages: papers }) : LEFT_MEANWHILE;
  }

  async function saveAsEml(): Promise<ExportOutcome> {
    const isStillOpen = stayIn(() => thread.openThreadId?.());
    const message = await withBody(threadId, chosenMessage(thread) ?? newest!, live);
    if (!message) return NO_TEXT_YET;
    return isStillOpen() ? live.saveMessageAsEml(whole(message)) : LEFT_MEANWHILE;
  }

  function toPdf(): Promise<ExportOutcome> {
    const chosen = chosenMessage(thread);
    return print(live.printMessageToPdf, chosen ? [chosen] : letters.length > 0 ? letters : [newest!]);
  }

  const hasFiles = (message: ReaderMessageVM) => filesOf(message).length > 0;
  /** Those of the whole conversation. Which files a message has is known once its text is there. */
  async function saveAllFiles(): Promise<SaveAllAttachmentsResult> {
    const attachments = messages.flatMap((message) =>
      filesOf(message).map(({ id, name }) => ({ messageId: message.messageId, attachmentId: id, filename: name })),
    );
    const { accountId, messageId } = newest!;
    const outcome = await live.saveAllMessageAttachments({ accountId, messageId, attachments });
    const unknown = messages.filter(isBodyNotDownloaded).map(({ fromName, time }) => ({
      filename: `Files of ${fromName}’s message (${time})`,
      reason: 'Not all of it has arrived yet. Try again in a moment.',
    }));
    if (outcome.canceled || unknown.length === 0) return outcome;
    return { ...outcome, ok: false, failed: [...outcome.failed, ...unknown] };
  }

  const offered = resolveExportToolbarHandlers(live, record(newest));
  const name = `“${subject || '(no subject)'}”`;
  const notPrinted = `Couldn’t print ${name}.`;
  return {
    onPrint: offered.onPrint && telling(notPrinted, () => print(live.printMessage, [chosenMessage(thread) ?? newest])),
    onPrintConversation:
      offered.onPrint && messages.length > 1
        ? telling(notPrinted, () => print(live.printMessage, messages))
        : undefined,
    onPrintToPdf: offered.onPrintToPdf && telling(`Couldn’t save ${name} as PDF.`, toPdf),
    onSaveAsEml: offered.onSaveAsEml && telling(`Couldn’t save ${name} as .eml.`, saveAsEml),
    onSaveAllAttachments:
      offered.onSaveAllAttachments && messages.some(hasFiles)
        ? telling(`Couldn’t save the files of ${name}.`, saveAllFiles)
        : undefined,
  };
}

/** `failure` says what could not be done. */
const telling = (failure: string, run: () => Promise<ExportOutcome>) => async (): Promise<void> => {
  // The dialog takes a moment, and who is about to name a file in it may type already.
  typedAhead.interrupt();
  toasts.dismissAbout(failure);
  let outcome: ExportOutcome;
  try {
    outcome = await run();
  } catch (error) {
    // It can name the user's files, so it never reaches the screen.
    console.error('[export] threw:', error);
    outcome = { ok: false, reason: EXPORT_FAILED_REASON };
  }
  typedAhead.goOn();
  const { notice, remark } = tellExport(outcome);
  const text = remark && formatExportOutcome(remark);
  if (outcome.ok && text) {
    const variant = 'partial' in outcome ? 'danger' : 'info';
    toasts.show({ message: `${notice} ${text}`, variant, durationMs: LONG_ENOUGH_TO_READ_MS });
    return;
  }
  if (notice) toasts.success(notice);
  // Files that were not saved are named by then.
  if (text) {
    const words = 'saved' in outcome ? text : `${failure} ${text}`;
    toasts.danger(words, { about: failure, durationMs: LONG_ENOUGH_TO_READ_MS });
  }
};
