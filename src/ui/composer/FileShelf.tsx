/** The files that leave with the letter, and how much room they take. */
import {
  attachmentExclusionMessage,
  b64ToRawApproxBytes,
  MAX_ATTACHMENTS_TOTAL_RAW_APPROX_BYTES,
} from '../../shared/compose/attachmentBudget.ts';
import { formatBytes } from '../../shared/formatBytes.ts';
import { moveFocus } from '../focus.ts';
import { TavrenIcon } from '../graphics/TavrenIcon.tsx';
import { fileIcon } from '../message/fileIcon.ts';
import { budgetEntriesOf, planDraftAttachmentBudget, type LetterContent } from './model/readiness.ts';

export interface FileShelfProps {
  letter: LetterContent;
  /** How many are still on their way. */
  coming: number;
  isDisabled: boolean;
  onRemove(id: string): void;
}

export function FileShelf({ letter, coming, isDisabled, onRemove }: FileShelfProps) {
  const files = letter.attachments;
  const plan = planDraftAttachmentBudget(letter);
  const hasPictures = budgetEntriesOf(letter).pictures.length > 0;
  const total = formatBytes(MAX_ATTACHMENTS_TOTAL_RAW_APPROX_BYTES);
  return (
    <>
      {coming > 0 && (
        <p className="composer-note" role="status">
          {coming === 1
            ? 'One file of the original message is on its way …'
            : `${coming} files of the original message are on their way …`}
        </p>
      )}
      {files.length > 0 && (
        <ul className="composer-files" aria-label="Attachments">
          {files.map(({ id, name, mime, sizeBytes }) => {
            const size = formatBytes(sizeBytes);
            return (
              <li key={id} className="composer-file">
                <TavrenIcon name={fileIcon(mime)} />
                <span className="composer-file-name" dir="auto" title={name}>
                  {name}
                </span>
                <span className="composer-file-size">{size}</span>
                <button
                  type="button"
                  aria-label={`Remove ${name} (${size})`}
                  disabled={isDisabled}
                  onClick={(event) => {
                    keepFocusNear(event.currentTarget);
                    onRemove(id);
                  }}
                >
                  <TavrenIcon name="close" />
                </button>
              </li>
            );
          })}
          <li>
            {formatBytes(b64ToRawApproxBytes(plan.requestedB64Bytes))} of {total}
            {hasPictures && ', with the pictures in the text'}
          </li>
        </ul>
      )}
      {!plan.withinBudget && (
        <p className="composer-note composer-note--fault" role="alert">
          {attachmentExclusionMessage(plan)}
        </p>
      )}
      {plan.withinBudget && plan.nearingBudget && (
        <p className="composer-note" role="status">
          Attachments are near the limit of {total}. Everything still fits.
        </p>
      )}
    </>
  );
}

/** The pressed button goes with its file. */
function keepFocusNear(button: HTMLElement): void {
  const buttons = [...(button.closest('ul')?.querySelectorAll('button') ?? [])];
  const at = buttons.indexOf(button as HTMLButtonElement);
  const next = buttons[at + 1] ?? buttons[at - 1];
  moveFocus(next ?? button.closest('section')?.querySelector<HTMLElement>('[aria-label="Attach a file"]'));
}
