/** What pages may ask when files are dragged out of their window. */
import { IPC } from '../../../bridge/channels.ts';
import type { StartFileDrag } from '../../runtime/desktop.ts';
import type { Channels } from '../channels/channels.ts';
import type { AttachmentDragStager } from './attachmentDragStager.ts';
import { resolveDragIcon } from './dragIcon.ts';
import { parseStartAttachmentDragRequest, toWireResult } from './dragRequest.ts';

const DRAG_FAILED = { ok: false, reason: 'drag_failed' } as const;

export function registerAttachmentDragChannels(
  channels: Channels,
  stager: AttachmentDragStager,
  startFileDrag: StartFileDrag | undefined,
): void {
  channels.provideSnapshot(IPC.canDragAttachments, () => startFileDrag !== undefined);
  channels.handle(IPC.startAttachmentDrag, async ({ sender }, request) => {
    if (!startFileDrag) return DRAG_FAILED;
    const staged = await stager.start(request);
    if (!staged.ok) return toWireResult(staged);
    const image = resolveDragIcon(parseStartAttachmentDragRequest(request).iconDataUrl);
    let hasBegun: boolean;
    try {
      hasBegun = await startFileDrag(sender, { files: staged.files, image });
    } catch (error) {
      console.error('[tavren-mail][drag] the drag could not be started', error);
      stager.cancel(staged.token);
      return DRAG_FAILED;
    }
    if (hasBegun) return toWireResult(staged);
    // The user let go before the files had arrived. They stay for a while, so that the next try begins at once.
    stager.end(staged.token);
    return DRAG_FAILED;
  });
  channels.handle(IPC.endAttachmentDrag, (_event, token) => stager.end(token));
}
