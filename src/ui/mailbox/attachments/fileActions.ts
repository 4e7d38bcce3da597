/** Opens, saves and drags out the files of the open conversation, and says what became of them. */
import { useCallback, useEffect, useMemo, useRef } from 'react';
import type { SaveAttachmentResult, SaveMessageAttachmentRequest } from '../../../../bridge/export.ts';
import { describeAttachmentDownloadOutcome, type AttachmentOutcomeKind } from '../../../shared/attachmentOutcome.ts';
import { getBridge } from '../../bridge/bridge.ts';
import { exportFailureText, savedPlace } from '../../bridge/exportWords.ts';
import { attachmentDragStart } from '../../message/attachmentDragSource.ts';
import { openAttachment } from '../../message/openAttachment.ts';
import type { ReaderMessageVM } from '../../message/viewModels.ts';
import { toasts, type ToastVariant } from '../../toast/toasts.ts';
import type { AttachmentRailProps } from './AttachmentRail.tsx';

/** Its failure is told beside the file. */
export const saveAttachment = async (request: SaveMessageAttachmentRequest): Promise<SaveAttachmentResult> => {
  // Success is told by a toast. A cancelled save comes back unchanged and without a word. For any
  // other failure the reason code is replaced by a sentence with the file name, ready for the
  // caller to show.
  const answer = await getBridge().live.saveMessageAttachment(request);
  if (answer.ok) toasts.success(`Saved ${savedPlace([answer.path])}.`);
  else if (answer.reason !== 'canceled') {
    return { ...answer, reason: `${request.filename} couldn’t be saved. ${exportFailureText(answer.reason)}` };
  }
  return answer;
};

/** Every other outcome is a failure. */
const OUTCOME_TOASTS: Partial<Record<AttachmentOutcomeKind, ToastVariant>> = {
  opened: 'success',
  'saved-to-downloads': 'info',
  canceled: 'info',
};

/** Says what became of the file. False where the place that was clicked has to say it too. */
export function useOpenAttachment(messages: readonly ReaderMessageVM[]) {
  // Holds the messages of the last render, so the callback below keeps its identity and still
  // searches the current list.
  const latest = useRef(messages);
  useEffect(() => {
    latest.current = messages;
  });
  return useCallback(async (messageId: string, attachmentId: string) => {
    const message = latest.current.find((one) => one.messageId === messageId);
    // Inline files are searched too, after the ordinary attachments; the first with the id wins.
    const file = [...(message?.attachments ?? []), ...(message?.inlineAttachments ?? [])].find(
      ({ id }) => id === attachmentId,
    );
    // No toast here: without the file there is no name to tell, and the caller learns of it by the
    // false.
    if (!message || !file) return false;
    const { accountId } = message;
    const { name: filename, mime } = file;
    // A rejection is turned into a plain failure, so it goes through the same wording and toast as
    // a refused one.
    const answer = await openAttachment({ accountId, messageId, attachmentId, filename, mime }).catch(() => ({
      ok: false,
    }));
    const { kind, message: text } = describeAttachmentDownloadOutcome({ filename, ...answer });
    const variant = OUTCOME_TOASTS[kind] ?? 'danger';
    toasts[variant](text);
    // "canceled" has the variant "info" and so returns true: the card goes back to idle instead of
    // showing a failure. A kind missing from the table becomes "danger" and returns false.
    return variant !== 'danger';
  }, []);
}

/**
 * Undefined when `attachmentDragStart` gives no starter, and then the cards are not draggable. A
 * rail row is passed on with the account added, which is set last and so wins over a field of that
 * name.
 */
export function useDragAttachment(accountId = ''): AttachmentRailProps['onDragStartAttachment'] {
  const start = useMemo(() => attachmentDragStart(getBridge().live), []);
  return start && ((row, event) => start({ ...row, accountId }, event));
}
