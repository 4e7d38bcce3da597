/** One file beside the list: what it is, where it came from, and everything that can be done with it. */
import { useSyncExternalStore, type ReactNode } from 'react';
import { sizeRefusal } from '../../shared/fileFailure.ts';
import { Button } from '../design/Button.tsx';
import { absoluteTimeTitle, displayAddress } from '../message/viewModels.ts';
import { sourceRefOf, type AttachmentRow } from './attachmentsModel.ts';
import type { AttachmentsViewProps } from './AttachmentsView.tsx';
import { forwardFile, openFile, openingFile, saveFile } from './fileActions.ts';
import type { RenderThumbnail } from './renderThumbnail.tsx';

export interface FilePeekProps extends Pick<AttachmentsViewProps, 'onOpenInThread'> {
  row: AttachmentRow;
  renderThumbnail: RenderThumbnail;
  closeButton: ReactNode;
}

/**
 * The title doubles as the explanation of a button that cannot be pressed, so it must follow the
 * same condition as the button's `disabled`: whether `onOpenInThread` was given.
 */
export const sourceMessageTitle = (isWired: boolean): string =>
  isWired ? 'Open source message' : 'Open-in-thread isn’t wired yet';

export function FilePeek({ row, renderThumbnail, onOpenInThread, closeButton }: FilePeekProps) {
  // The snapshot is a boolean, not the id of the file being opened, so this component draws again
  // only when its own row starts or stops opening.
  const isOpening = useSyncExternalStore(openingFile.subscribe, () => openingFile.snapshot() === row.id);
  const { filename, subject, senderName, senderEmail, iso, accountLabel } = row;
  // Undefined means that the size is acceptable. A refusal is shown as text and disables Open and
  // Save, but not Forward: a message can still be started without the file, and the person is then
  // told that it is missing.
  const refusal = sizeRefusal(row.sizeBytes);
  // A fact whose value is an empty string is dropped with its name when the list is drawn, as
  // happens with an empty `accountLabel`. The subject has a fallback text and therefore keeps its
  // line.
  const facts = [
    ['Subject', subject || '(no subject)'],
    ['From', displayAddress({ display_name: senderName, email: senderEmail })],
    ['Date', absoluteTimeTitle(iso)],
    ['Mailbox', accountLabel],
  ];
  return (
    <aside className="file-peek" aria-label={filename}>
      {renderThumbnail(row, { size: 'lg' })}
      <h3>{filename}</h3>
      {refusal && <p>{refusal}</p>}
      <div className="file-peek-actions">
        <Button look="primary" isBusy={isOpening} disabled={refusal !== undefined} onClick={() => void openFile(row)}>
          Open
        </Button>
        <Button icon="download" disabled={refusal !== undefined} onClick={() => void saveFile(row)}>
          Save
        </Button>
        <Button icon="forward" onClick={() => forwardFile(row)}>
          Forward
        </Button>
      </div>
      <dl>
        {facts.map(
          ([name, value]) =>
            value && (
              <div key={name}>
                <dt>{name}</dt>
                <dd>{value}</dd>
              </div>
            ),
        )}
      </dl>
      <Button
        icon="mail"
        title={sourceMessageTitle(onOpenInThread !== undefined)}
        disabled={!onOpenInThread}
        onClick={() => onOpenInThread?.(sourceRefOf(row))}
      >
        Open source message
      </Button>
      {closeButton}
    </aside>
  );
}
