/** The "Attach files" dialog. A cancel answers null; a dialog that could not be shown never looks like one. */
import { basename } from 'node:path';
import { IPC } from '../../../bridge/channels.ts';
import type { ChannelEvent, OpenDialogOptions } from '../../runtime/desktop.ts';
import { failureText } from '../../shared/failureText.ts';
import { lastExtension } from '../attachments/fileNames.ts';
import type { Channels } from '../channels/channels.ts';

const MIME_TYPES: Record<string, string> = {
  pdf: 'application/pdf',
  png: 'image/png',
  jpg: 'image/jpeg',
  jpeg: 'image/jpeg',
  gif: 'image/gif',
  txt: 'text/plain',
  csv: 'text/csv',
  doc: 'application/msword',
  docx: 'application/vnd.openxmlformats-officedocument.wordprocessingml.document',
  xls: 'application/vnd.ms-excel',
  xlsx: 'application/vnd.openxmlformats-officedocument.spreadsheetml.sheet',
  zip: 'application/zip',
  ics: 'text/calendar',
};

/**
 * Goes by the name alone and never by the content: report.pdf gives application/pdf. Where
 * lastExtension finds nothing, the empty key has no entry and the general type for bytes is the
 * answer.
 */
export const mimeFromName = (name: string): string =>
  MIME_TYPES[lastExtension(name) ?? ''] ?? 'application/octet-stream';

/**
 * A type of its own keeps a dialog that failed apart from a cancel, which is no error.
 */
export class PickAttachmentDialogError extends Error {
  override readonly name = 'PickAttachmentDialogError';
}

export interface PickFilesPorts {
  /**
   * Null when the user cancels. It must reject when the dialog cannot be shown, or the failure
   * would pass for a cancel.
   */
  showOpenDialog(event: ChannelEvent, options: OpenDialogOptions): Promise<string[] | null>;
}

export function registerComposeIpc(channels: Channels, { showOpenDialog }: PickFilesPorts): void {
  channels.handle(IPC.composePickAttachment, async (event) => {
    let paths: string[] | null;
    // Only the dialog is guarded, so an error while the answer is built is not reported as one of
    // the dialog.
    try {
      paths = await showOpenDialog(event, { title: 'Attach files', files: true, folders: false, multiple: true });
    } catch (error) {
      throw new PickAttachmentDialogError(failureText(error, 'the file dialog could not be shown'));
    }
    // An empty choice counts as a cancel too.
    if (!paths?.length) return null;
    return paths.map((path) => {
      const name = basename(path);
      return { name, mime: mimeFromName(name), path };
    });
  });
}
