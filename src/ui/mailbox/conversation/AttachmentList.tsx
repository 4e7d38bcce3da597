/** The files of one message: opened by a click, saved by the button beside it. */
import { useState } from 'react';
import type { SaveAttachmentResult, SaveMessageAttachmentRequest } from '../../../../bridge/export.ts';
import { TavrenIcon } from '../../graphics/TavrenIcon.tsx';
import { sizeRefusal } from '../../../shared/fileFailure.ts';
import { formatBytes } from '../../../shared/formatBytes.ts';
import { fileIcon } from '../../message/fileIcon.ts';
import type { ReaderAttachment, ReaderMessageVM } from '../../message/viewModels.ts';
import { usePlace } from '../../place.ts';
import { usePortions } from '../attachments/usePortions.tsx';
import { toasts } from '../../toast/toasts.ts';

export interface AttachmentListProps {
  message: ReaderMessageVM;
  files: readonly ReaderAttachment[];
  onOpen?: ((messageId: string, attachmentId: string) => Promise<boolean>) | undefined;
  /** Why files of this mailbox cannot be opened. */
  unavailableReason?: string | undefined;
  /** Saves a file where the user wants it. */
  onSave?: ((request: SaveMessageAttachmentRequest) => Promise<SaveAttachmentResult>) | undefined;
}

export function AttachmentList({ message, files, onOpen, unavailableReason, onSave }: AttachmentListProps) {
  // Opening and saving share this one line of text. A new attempt of either kind clears it, and a
  // later failure takes the place of an earlier one.
  const [failure, setFailure] = useState('');
  const [openingIds, setOpeningIds] = useState<readonly string[]>([]);
  const beginHere = usePlace(message.messageId);
  const { shown, more } = usePortions(files);
  // The return stands after the hooks because React needs the same hooks in the same order at each
  // render, also when the list becomes empty.
  if (files.length === 0) return null;
  const reason = unavailableReason?.trim();

  async function open(file: ReaderAttachment): Promise<void> {
    // One that takes long holds up no other.
    if (openingIds.includes(file.id)) return;
    setFailure('');
    // Several files may be opening at once, so both updates work on the current list. Writing back
    // the `openingIds` of this render would bring back or lose ids that changed during the wait.
    setOpeningIds((ids) => [...ids, file.id]);
    // `onOpen` is certain here, since the button that calls this is drawn only with it. A
    // rejection and an answer of false lead to the same message.
    const isOpened = await onOpen!(message.messageId, file.id).catch(() => false);
    setOpeningIds((ids) => ids.filter((id) => id !== file.id));
    if (!isOpened) setFailure(`${file.name} couldn’t be opened`);
  }
  async function saveFile(file: ReaderAttachment): Promise<void> {
    setFailure('');
    // This is taken before the wait, because the reader may have gone elsewhere by the time the
    // save ends. The failure then appears as a toast instead of in a list that is no longer in
    // view.
    const isStillHere = beginHere();
    const request = {
      accountId: message.accountId,
      messageId: message.messageId,
      attachmentId: file.id,
      filename: file.name,
    };
    // A rejection is given the shape of a refused save, so the lines below handle both in one way.
    const answer = await onSave!(request).catch(
      () => ({ ok: false, reason: `${file.name} couldn’t be saved` }) as const,
    );
    // Closing the save dialog is the user's own decision and is not reported as a failure.
    if (answer.ok || answer.reason === 'canceled') return;
    if (isStillHere()) setFailure(answer.reason);
    else toasts.danger(answer.reason);
  }

  // The reason of the mailbox goes before the refusal for size, and either one turns the open
  // button into plain text. The save button asks about size alone, so a file that can't be opened
  // for the mailbox's reason can still be saved.
  const listed = shown.map((file) => ({ file, refusal: reason || sizeRefusal(file.sizeBytes) }));
  return (
    <ul className="msg-attachments" aria-label="Attachments">
      {listed.map(({ file, refusal }) => (
        <li key={file.id} className="attach-chip" data-tavren-attachment-unavailable={refusal ? 'true' : undefined}>
          {onOpen && !refusal ? (
            <button
              type="button"
              aria-label={`Download ${file.name}, ${sizeOf(file)}`}
              aria-busy={openingIds.includes(file.id)}
              onClick={() => void open(file)}
            >
              <FileLabel file={file} />
            </button>
          ) : (
            <span
              className="attach-chip-inner"
              aria-disabled="true"
              title={refusal || 'Opening files isn’t available in this view'}
            >
              <FileLabel file={file} />
            </span>
          )}
          {onSave && !sizeRefusal(file.sizeBytes) && (
            <button
              type="button"
              className="attach-save-btn"
              aria-label={`Save ${file.name}`}
              onClick={() => void saveFile(file)}
            >
              <TavrenIcon name="download" />
            </button>
          )}
        </li>
      ))}
      {more}
      {(failure || reason) && (
        <li className="attach-note" role="status">
          {failure || reason}
        </li>
      )}
    </ul>
  );
}

/**
 * The filter drops an absent refusal, so the separator appears only between two texts. The same
 * text serves the visible label and the spoken name of the button.
 */
const sizeOf = ({ sizeBytes }: ReaderAttachment) =>
  [formatBytes(sizeBytes), sizeRefusal(sizeBytes)].filter(Boolean).join(' · ');

function FileLabel({ file }: { file: ReaderAttachment }) {
  return (
    <>
      <TavrenIcon name={fileIcon(file.mime)} />
      <span className="attach-name" title={file.name}>
        {file.name}
      </span>{' '}
      <span className="attach-size">{sizeOf(file)}</span>
    </>
  );
}
