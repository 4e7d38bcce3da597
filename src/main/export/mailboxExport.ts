/** Has the mail engine write a mailbox into a file, and read its index of all files that came with mail. */
import * as z from 'zod';
import type {
  AttachmentIndexResult,
  ListAttachmentsRequest,
  MboxExportProgress,
  MboxExportResult,
} from '../../../bridge/export.ts';
import { isFilledText } from '../../../bridge/values.ts';
import type { AccountId } from '../../engine/accounts.ts';
import type { AttachmentIndexItem, EngineEvent } from '../../engine/events.ts';
import { anyNumber, lenientObject, perhaps, trimmedText } from '../channels/schemas.ts';
import type { EngineCommandPort } from '../engine/ports.ts';
import type { Timers } from '../engine/requests.ts';
import { chooseFile, type ExportDialogs } from './exportDialogs.ts';

/** The engine reports every few hundred messages. */
export const EXPORT_INACTIVITY_TIMEOUT_MS = 60_000;
/**
 * Used only when a request names no limit. A limit out of range is refused, not set to this.
 */
export const ATTACHMENT_PAGE_DEFAULT = 50;
/**
 * The largest page that listAttachmentsViaEngine lets through: 200 passes, 201 is refused with
 * bad_limit.
 */
export const ATTACHMENT_PAGE_MAX = 200;

export type ExportEnginePort = Pick<EngineCommandPort, 'sendCommand' | 'onEvent' | 'nextRequestId'>;

/**
 * What an export may be given besides its command. A field left undefined takes its default in
 * exportMboxViaEngine, so exportMailbox can hand its own optional fields on as they are.
 */
interface ExportOptions {
  onProgress?: ((progress: MboxExportProgress) => void) | undefined;
  inactivityTimeoutMs?: number | undefined;
  timers?: Timers | undefined;
}

/**
 * The port is a function and not a value because the engine can stop or be replaced between two
 * steps. Ask for it again after each wait instead of keeping an earlier answer.
 */
export interface ExportIpcDeps {
  /** Undefined while no engine runs. */
  enginePort(): ExportEnginePort | undefined;
  /** Resolves when the engine's present process has ended: what it was asked is never answered. */
  engineEnded?(): Promise<void>;
  /** Whether an engine that is restarting is there again soon. */
  engineReturns?(): Promise<boolean>;
  dialog: ExportDialogs;
  sendProgress?: ExportOptions['onProgress'];
  inactivityTimeoutMs?: number;
  timers?: Timers;
}

/**
 * Builds each refusal of both exports and index reads. Only the reason "canceled" also carries the
 * canceled flag, so a caller can tell a user who changed their mind from a failure.
 */
const refuse = (reason: string) =>
  reason === 'canceled' ? ({ ok: false, reason, canceled: true } as const) : ({ ok: false, reason } as const);

/** With a slash the file would lie in another folder, and a memory stick takes none of the others. */
const NOT_IN_A_NAME = /[\\/"<>:|?*]/g;

/**
 * Both texts may come out empty here. exportMailbox decides what that means: an empty account is
 * refused, an empty folder stands for no folder.
 */
const EXPORT_REQUEST = z.object({ accountId: trimmedText, folder: trimmedText });

/**
 * Checks the request and the engine first, so that the user is not asked for a place when the
 * export could not start anyway. Then it lets the user choose the file and leaves the rest to
 * exportMboxViaEngine.
 */
export async function exportMailbox(deps: ExportIpcDeps, input: unknown): Promise<MboxExportResult> {
  const request = EXPORT_REQUEST.safeParse(input).data;
  if (!request) return refuse('bad_payload');
  const { accountId } = request;
  if (!accountId) return refuse('bad_account');
  if (!deps.enginePort()) return refuse('engine_unavailable');
  // From here on null means that no folder was named. The proposed name then has no folder part,
  // and the command carries no folder field.
  const folder = request.folder || null;
  const place = await chooseFile(deps.dialog, {
    title: 'Export mailbox',
    defaultPath: `${accountId}${folder === null ? '' : `-${folder}`}.mbox`.replace(NOT_IN_A_NAME, '-'),
    filters: [{ name: 'mbox', extensions: ['mbox'] }],
  });
  if (!place.ok) return place;
  // It may have stopped while the dialog was open.
  const port = deps.enginePort();
  if (!port) return refuse('engine_unavailable');
  const { sendProgress: onProgress, inactivityTimeoutMs, timers } = deps;
  const command = { accountId, folder, destPath: place.path };
  return exportMboxViaEngine(port, command, { onProgress, inactivityTimeoutMs, timers });
}

/**
 * Sends the command and turns the events that follow into one result. The promise is settled by
 * whichever comes first: the finishing event, a refusal of the command, or a silence longer than
 * inactivityTimeoutMs.
 */
export function exportMboxViaEngine(
  port: ExportEnginePort,
  { accountId, folder, destPath }: { accountId: AccountId; folder: string | null; destPath: string },
  { onProgress, inactivityTimeoutMs = EXPORT_INACTIVITY_TIMEOUT_MS, timers = globalThis }: ExportOptions = {},
): Promise<MboxExportResult> {
  // Events of other requests arrive at the same listener, so this number is what ties progress and
  // the end to this export.
  const requestId = port.nextRequestId();
  return new Promise((resolve) => {
    let timer: unknown;
    // The one way out. It ends the timer and the listener together, so neither outlives the
    // export. A second call changes nothing, as a promise keeps its first result.
    const settle = (result: MboxExportResult) => {
      timers.clearTimeout(timer);
      stopListening();
      resolve(result);
    };
    // Starts the wait afresh. The limit is on silence and not on the whole export: with 60
    // seconds, an export of ten minutes goes through as long as no two reports lie further apart
    // than that.
    const waitOn = () => {
      timers.clearTimeout(timer);
      timer = timers.setTimeout(() => settle(refuse('engine_stopped')), inactivityTimeoutMs);
    };
    const observe = (event: EngineEvent) => {
      if (event.event === 'export_progress' && event.request_id === requestId) {
        waitOn();
        onProgress?.({
          messagesWritten: event.messages_written,
          messagesTotal: event.messages_total,
          bytesWritten: event.bytes_written,
        });
      } else if (event.event === 'export_finished' && event.request_id === requestId) {
        // The finishing event does not name the file, so the path in the result is the one that
        // was asked for. A refusal without a filled reason becomes export_failed.
        const { ok, messages, bytes_written: bytesWritten, bodies_missing: bodiesMissing, reason } = event;
        settle(
          ok
            ? { ok, path: destPath, messages, bytesWritten, bodiesMissing }
            : refuse(isFilledText(reason) ? reason : 'export_failed'),
        );
      }
    };
    // Before the command is sent: no event can pass unseen.
    const stopListening = port.onEvent(observe);
    // The wait begins before the first report, so an engine that takes the command and then says
    // nothing is noticed too.
    waitOn();
    // The answer is looked at only for a refusal. Success is left to the export_finished event,
    // because settling here would report a file that is still being written. Without a folder the
    // field is left out of the command altogether.
    port
      .sendCommand({
        command: 'export_mbox',
        request_id: requestId,
        account_id: accountId,
        ...(folder !== null && { folder }),
        dest_path: destPath,
      })
      .then(
        (answer) => {
          // A yes only means that it has begun.
          if (answer.event === 'error') settle(refuse('engine_rejected'));
          else if (answer.event === 'task_result' && !answer.ok) {
            settle(refuse(isFilledText(answer.error) ? answer.error : 'export_failed'));
          }
        },
        () => settle(refuse('engine_unavailable')),
      );
  });
}

// ---------------------------------------------------------------------------- the index of all files

const INDEX_REQUEST = lenientObject({
  accountId: perhaps(z.string()),
  folder: perhaps(z.string()),
  limit: perhaps(anyNumber),
  cursor: perhaps(z.string()),
});

/**
 * Asks the engine for one page and asks again if its process ends before it has answered. The loop
 * is left with an answer, which may be a refusal, or when the engine does not come back.
 */
export async function listAttachments(
  { enginePort, engineEnded, engineReturns }: Pick<ExportIpcDeps, 'enginePort' | 'engineEnded' | 'engineReturns'>,
  input: unknown,
): Promise<AttachmentIndexResult> {
  const request = INDEX_REQUEST.parse(input);
  for (;;) {
    // Taken anew in each round, since the port of an ended process would not answer.
    const port = enginePort();
    const reading = port && listAttachmentsViaEngine(port, request);
    // Without a port, reading is undefined and wins the race at once, which leads to the same
    // question as an engine that ended: does it return? Without engineEnded the reading alone is
    // awaited.
    const answer = await (engineEnded ? Promise.race([reading, engineEnded()]) : reading);
    if (answer) return answer;
    // Reading changes nothing, so the next process can be asked the same.
    if (!(await engineReturns?.())) return refuse('engine_unavailable');
  }
}

/**
 * Asks for one page, with no second try. The checks come before the command, so a bad request
 * costs the engine nothing.
 */
export async function listAttachmentsViaEngine(
  port: Pick<ExportEnginePort, 'sendCommand' | 'nextRequestId'>,
  { accountId, folder, limit = ATTACHMENT_PAGE_DEFAULT, cursor }: ListAttachmentsRequest,
): Promise<AttachmentIndexResult> {
  // Left out and blank are different things: an undefined field is simply not sent, while "  " is
  // refused instead of being taken for no restriction.
  const isBlank = (text: string | undefined) => text !== undefined && !text.trim();
  // Refuses 0, 201 and 1.5 alike, and NaN too, as it is no integer.
  if (!Number.isInteger(limit) || limit < 1 || limit > ATTACHMENT_PAGE_MAX) return refuse('bad_limit');
  if (isBlank(accountId)) return refuse('bad_account');
  if (isBlank(folder)) return refuse('bad_folder');
  if (isBlank(cursor)) return refuse('bad_cursor');
  let answer: EngineEvent;
  try {
    answer = await port.sendCommand({
      command: 'list_attachments',
      request_id: port.nextRequestId(),
      ...(accountId !== undefined && { account_id: accountId.trim() }),
      ...(folder !== undefined && { folder: folder.trim() }),
      limit,
      ...(cursor !== undefined && { cursor }),
    });
  } catch {
    return refuse('engine_unavailable');
  }
  // Any other kind of event means that the engine did not take the command. A page that is not ok
  // comes next, and there the engine can give its own reason.
  if (answer.event !== 'attachment_index_page') return refuse('engine_rejected');
  if (!answer.ok) return refuse(isFilledText(answer.reason) ? answer.reason : 'index_failed');
  // A nextCursor of null tells the page that the engine gave no cursor to go on from. Otherwise it
  // is passed back unchanged as the cursor of the next request.
  return { ok: true, items: answer.items.map(entryOf), nextCursor: answer.next_cursor ?? null };
}

/**
 * Puts the engine's field names into those of the bridge. A field that is not named here does not
 * reach the page, so a new one has to be added by hand.
 */
const entryOf = (item: AttachmentIndexItem) => ({
  accountId: item.account_id,
  threadId: item.thread_id,
  messageId: item.message_id,
  attachmentId: item.attachment_id,
  filename: item.filename,
  mimeType: item.mime_type,
  sizeBytes: item.size_bytes,
  subject: item.subject,
  fromEmail: item.from_email,
  fromName: item.from_name,
  dateMs: item.date_ms,
});
