/** Saves a message as a file that other programs read: as it travelled, else put together again, or as a PDF. */
import * as z from 'zod';
import type { FetchRawResult, PrintMessageResult, SaveAsEmlResult } from '../../../bridge/export.ts';
import type { AccountId } from '../../engine/accounts.ts';
import { parseExportMessage, type ExportMessage } from '../../shared/export/exportMessage.ts';
import { trimmedName } from '../channels/schemas.ts';
import { SHOWN_CONTENT_MAX_BYTES, untilArrived } from '../attachments/engineFetch.ts';
import { sanitizeExportFilename } from '../attachments/fileNames.ts';
import type { MessagePrinting } from '../print/messagePrinting.ts';
import { parsePrintTarget } from '../print/printDocument.ts';
import type { FetchAttachmentBytes } from './attachmentBytes.ts';
import { reconstructEml } from './eml.ts';
import { chooseFile } from './exportDialogs.ts';
import { writeAttachmentBytes, type SaveDialogDeps } from './saveAttachments.ts';

/**
 * What saving a message needs on top of saving a file: the checks on names, the dialog and the
 * protected writing are shared with the attachments.
 */
export interface MessageExportIpcDeps extends SaveDialogDeps {
  printing: MessagePrinting;
  /** The message as it travelled. Without it every saved message is put together again. */
  fetchRaw?: (accountId: AccountId, messageId: string) => Promise<FetchRawResult>;
  /**
   * Takes the place of defaultHydrate in saveAsEml. An entry it returns without contentBase64 is
   * reported to the user as missing.
   */
  hydrateAttachments?: (message: ExportMessage) => Promise<ExportMessage>;
}

/** Fills in the files that can be had. */
export async function defaultHydrate(message: ExportMessage, fetchBytes: FetchAttachmentBytes): Promise<ExportMessage> {
  // Without a list there is nothing to fetch, and the same object goes back.
  if (!message.attachments) return message;
  const { accountId, messageId } = message;
  const attachments = [];
  for (const attachment of message.attachments) {
    const { attachmentId, contentBase64 } = attachment;
    // Content that is already there is not fetched again. A refused fetch leaves the entry as it
    // was, so one missing file does not stop the message. A fetch that throws does end the whole,
    // and saveAsEml answers hydrate_failed.
    const fetched = contentBase64 ? undefined : await fetchBytes({ accountId, messageId, attachmentId });
    attachments.push(
      fetched?.ok ? { ...attachment, contentBase64: Buffer.from(fetched.bytes).toString('base64') } : attachment,
    );
  }
  return { ...message, attachments };
}

/** A subject is no path: of "Invoice 2030/31" all is kept. */
const fileNameOf = ({ subject }: ExportMessage, extension: string) =>
  `${sanitizeExportFilename(subject?.replace(/[\\/]/g, '-'), 'message')}.${extension}`;

/**
 * Prefers the message as the server has it and puts it together only when that gives a refusal or
 * no bytes. The place is chosen before anything is fetched, so cancelling costs no download.
 */
export async function saveAsEml(deps: MessageExportIpcDeps, input: unknown): Promise<SaveAsEmlResult> {
  const { fetchRaw, hydrateAttachments = (message) => defaultHydrate(message, deps.fetchBytes) } = deps;
  const message = parseExportMessage(input);
  if (!message) return { ok: false, reason: 'bad_payload' };
  const place = await chooseFile(deps.dialog, {
    title: 'Save message as .eml',
    defaultPath: fileNameOf(message, 'eml'),
    filters: [{ name: 'Email message', extensions: ['eml'] }],
  });
  if (!place.ok) return place;
  const { path } = place;

  if (fetchRaw) {
    let raw: FetchRawResult;
    try {
      // While the message is still on its way this asks again. A throw ends the save with
      // raw_fetch_failed and does not lead on to the second way.
      raw = await untilArrived(() => fetchRaw(message.accountId, message.messageId));
    } catch {
      return { ok: false, reason: 'raw_fetch_failed' };
    }
    // Once there are bytes the outcome of writing them is final. A full disk, for instance, is
    // reported and not tried again with a message put together.
    if (raw.ok && raw.bytes.length > 0) {
      const written = await writeAttachmentBytes(deps, path, raw.bytes);
      return written.ok ? { ok: true, path, raw: true } : written;
    }
  }

  let complete: ExportMessage;
  try {
    complete = await hydrateAttachments(message);
  } catch {
    return { ok: false, reason: 'hydrate_failed' };
  }
  const written = await writeAttachmentBytes(deps, path, Buffer.from(reconstructEml(complete)));
  if (!written.ok) return written;
  // These entries still have a part in the file, marked as unavailable. Their names go into
  // partial so that the page can tell the user.
  const missing = complete.attachments?.filter(({ contentBase64 }) => !contentBase64) ?? [];
  // Partial is left out when nothing is missing. Reconstructed is set only if there was a fetchRaw
  // to try, because without one there was no original to fall short of.
  return {
    ok: true,
    path,
    ...(missing.length > 0 && { partial: missing.map(({ filename }) => filename) }),
    ...(fetchRaw && { reconstructed: true }),
  };
}

/**
 * Takes one message or a whole conversation. The choice of the place comes before the rendering,
 * so a cancelled dialog renders nothing.
 */
export async function savePdf(deps: MessageExportIpcDeps, input: unknown): Promise<PrintMessageResult> {
  const target = parsePrintTarget(input);
  if (!target) return { ok: false, reason: 'bad_payload' };
  // A conversation is named after its first message. Taking it without a check relies on
  // parsePrintTarget refusing an empty list.
  const place = await chooseFile(deps.dialog, {
    title: 'Save PDF',
    defaultPath: fileNameOf('messages' in target ? target.messages[0]! : target, 'pdf'),
    filters: [{ name: 'PDF', extensions: ['pdf'] }],
  });
  if (!place.ok) return place;
  const rendered = await deps.printing.renderPdf(target);
  if (!rendered.ok) return rendered;
  const written = await writeAttachmentBytes(deps, place.path, rendered.pdf);
  return written.ok ? { ok: true, path: place.path } : written;
}

/**
 * Stricter than the requests for attachments: a missing number already fails here, as bad_payload,
 * so readRaw needs no check of its own for it.
 */
const RAW_REQUEST = z.object({ accountId: trimmedName, messageId: trimmedName });

/** For a page that shows the message as it travelled. */
export async function readRaw(
  { fetchRaw }: Pick<MessageExportIpcDeps, 'fetchRaw'>,
  input: unknown,
): Promise<FetchRawResult> {
  const request = RAW_REQUEST.safeParse(input).data;
  if (!request) return { ok: false, reason: 'bad_payload' };
  if (!fetchRaw) return { ok: false, reason: 'raw_unavailable' };
  try {
    const raw = await untilArrived(() => fetchRaw(request.accountId, request.messageId));
    // The limit is for showing only, and saveAsEml writes longer messages. Exactly
    // SHOWN_CONTENT_MAX_BYTES still passes.
    if (raw.ok && raw.bytes.length > SHOWN_CONTENT_MAX_BYTES) return { ok: false, reason: 'too_large' };
    if (!raw.ok) return { ok: false, reason: raw.reason || 'raw_unavailable' };
    // No bytes are a refusal here, as the page would have nothing to show.
    return raw.bytes.length > 0 ? raw : { ok: false, reason: 'empty_raw' };
  } catch (error) {
    // The message of the error becomes the reason, "engine down" for example. An error without
    // text, or something thrown that is no Error, gives raw_fetch_failed.
    return { ok: false, reason: (error instanceof Error && error.message) || 'raw_fetch_failed' };
  }
}
