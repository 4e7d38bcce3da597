/** What pages may ask for when mail leaves the program. */
import { IPC, MESSAGE_EXPORT_IPC, MESSAGE_EXPORT_RAW_IPC } from '../../../bridge/channels.ts';
import type { Channels } from '../channels/channels.ts';
import { exportMailbox, listAttachments, type ExportIpcDeps } from './mailboxExport.ts';
import { readRaw, saveAsEml, savePdf, type MessageExportIpcDeps } from './messageExport.ts';
import { saveAllAttachmentsInto, saveAttachmentAs } from './saveAttachments.ts';
import type { SavesUnderWay } from './savesUnderWay.ts';

/** Throws where a file from a stranger would lie on the disk open to others or without its mark. */
export function registerMessageExportIpc(
  channels: Channels,
  deps: MessageExportIpcDeps,
  { follow }: Pick<SavesUnderWay, 'follow'>,
): void {
  // The cast makes the check reach fields the type calls required, because a caller can still
  // leave them out at run time. It stands before the first `handle`, so a missing one leaves none
  // of these message channels registered.
  const { chmodFile, quarantineFile, platform } = deps as Partial<MessageExportIpcDeps>;
  for (const [name, given] of Object.entries({ chmodFile, quarantineFile, platform })) {
    if (!given) throw new Error(`SEC-01: ${name} is required at message-export registration`);
  }
  channels.handle(MESSAGE_EXPORT_IPC.print, (_event, input) => deps.printing.print(input));
  // The three kinds of save and the PDF run inside `follow` and must work with the `own` it hands
  // them, not with the outer `deps`. Printing and reading the raw message save no file here and
  // take `deps` directly.
  channels.handle(MESSAGE_EXPORT_IPC.printToPdf, (_event, input) => follow(deps, (own) => savePdf(own, input)));
  channels.handle(MESSAGE_EXPORT_IPC.saveAsEml, (_event, input) => follow(deps, (own) => saveAsEml(own, input)));
  channels.handle(MESSAGE_EXPORT_RAW_IPC, (_event, input) => readRaw(deps, input));
  channels.handle(MESSAGE_EXPORT_IPC.saveAttachment, (_event, input) =>
    follow(deps, (own) => saveAttachmentAs(own, input)),
  );
  channels.handle(MESSAGE_EXPORT_IPC.saveAllAttachments, (_event, input) =>
    follow(deps, (own) => saveAllAttachmentsInto(own, input)),
  );
}

export function registerExportIpc(
  channels: Channels,
  deps: ExportIpcDeps,
  { follow, snapshot }: Pick<SavesUnderWay, 'follow' | 'snapshot'>,
): void {
  // Answers a page that asks what is being saved. Mailbox export below goes through `follow` as it
  // writes a file, while listing attachments only reads.
  channels.handle(IPC.getFilesBeingSaved, snapshot);
  channels.handle(IPC.exportMbox, (_event, input) => follow(deps, (own) => exportMailbox(own, input), false));
  channels.handle(IPC.exportListAttachments, (_event, input) => listAttachments(deps, input));
}
