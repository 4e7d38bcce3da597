/** The files that leave with the letter, and how much room they take. */
import { useEffect, useRef, useState } from 'react';
import {
  attachmentExclusionMessage,
  b64ToRawApproxBytes,
  MAX_ATTACHMENTS_TOTAL_RAW_APPROX_BYTES,
} from '../../shared/compose/attachmentBudget.ts';
import { formatBytes } from '../../shared/formatBytes.ts';
import { moveFocus } from '../focus.ts';
import { useFocusHeir } from '../design/focusHeir.ts';
import { TavrenIcon } from '../graphics/TavrenIcon.tsx';
import { fileIcon } from '../message/fileIcon.ts';
import type { AttachmentRef, FileBeingRead } from './draft.ts';
import { TEXT } from './letterBars.ts';
import { budgetEntriesOf, planDraftAttachmentBudget, type LetterContent } from './model/readiness.ts';

export interface FileShelfProps {
  letter: LetterContent;
  /** How many of the answered letter are still on their way. */
  coming: number;
  /**
   * Kept apart from the letter's attachments, because these have no size to show yet. They get a
   * row only once reading turns out slow.
   */
  reading: readonly FileBeingRead[];
  isDisabled: boolean;
  /** Also for one that is being read. */
  onRemove(id: string): void;
  onLeaveOutComing(): void;
}

/**
 * Puts attached files and slowly read ones into one list, keyed by id, and adds the room taken as
 * its last row. The list is left out when both are empty, while the notes about the budget stand
 * outside it and can show without it.
 */
export function FileShelf({ letter, coming, reading, isDisabled, onRemove, onLeaveOutComing }: FileShelfProps) {
  const files = letter.attachments;
  const slow = useSlow(reading);
  // Worked out from the letter alone, so what is listed only in reading doesn't count here.
  const plan = planDraftAttachmentBudget(letter);
  const hasPictures = budgetEntriesOf(letter).pictures.length > 0;
  const total = formatBytes(MAX_ATTACHMENTS_TOTAL_RAW_APPROX_BYTES);
  return (
    <>
      {coming > 0 && <ComingNote count={coming} isDisabled={isDisabled} onLeaveOut={onLeaveOutComing} />}
      {files.length + slow.length > 0 && (
        <ul className="composer-files" aria-label="Attachments">
          {[...files, ...slow].map((file) => (
            <FileRow key={file.id} file={file} isDisabled={isDisabled} onRemove={() => onRemove(file.id)} />
          ))}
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

/** Most files are there before anybody could read of them, and what comes and goes at once would only move the text. */
const SLOW_READ_MS = 300;
/**
 * One shared empty array, so that renders with nothing slow hand back the same reference.
 */
const NONE: readonly FileBeingRead[] = [];

/**
 * Gives back the files being read only once reading has gone on for SLOW_READ_MS. The effect hangs
 * on whether anything is being read, not on which files: a second file that joins after 200 ms
 * doesn't start the wait anew, and both show at 300 ms.
 */
function useSlow(reading: readonly FileBeingRead[]): readonly FileBeingRead[] {
  const [areSlow, setSlow] = useState(false);
  const isReading = reading.length > 0;
  useEffect(() => {
    // A read that ends after 120 ms clears this timer before it fires, so no row flashes up. The
    // way back runs through a timer of 0 ms, and until then the empty list itself is returned.
    const timer = setTimeout(() => setSlow(isReading), isReading ? SLOW_READ_MS : 0);
    return () => clearTimeout(timer);
  }, [isReading]);
  return areSlow ? reading : NONE;
}

interface ComingNoteProps {
  count: number;
  isDisabled: boolean;
  onLeaveOut(): void;
}

function ComingNote({ count, isDisabled, onLeaveOut }: ComingNoteProps) {
  const ref = useRef<HTMLParagraphElement>(null);
  useFocusHeir(ref, TEXT);
  const isOne = count === 1;
  return (
    <p ref={ref} className="composer-note" role="status">
      {isOne ? 'One file of the original message is' : `${count} files of the original message are`} on{' '}
      {isOne ? 'its' : 'their'} way …{' '}
      <button type="button" className="text-button" disabled={isDisabled} onClick={onLeaveOut}>
        {isOne ? 'Leave it out' : 'Leave them out'}
      </button>
    </p>
  );
}

interface FileRowProps {
  file: AttachmentRef | FileBeingRead;
  isDisabled: boolean;
  onRemove(): void;
}

/** Stays the same row once its file is there, with the focus. */
function FileRow({ file, isDisabled, onRemove }: FileRowProps) {
  const ref = useRef<HTMLLIElement>(null);
  useFocusHeir(ref, TEXT);
  const { name } = file;
  // False while the file is still being read, as only an attached one has sizeBytes. The row then
  // says "Reading …", and the button's label goes without a size.
  const size = 'sizeBytes' in file && formatBytes(file.sizeBytes);
  return (
    <li ref={ref} className="composer-file">
      <TavrenIcon name={fileIcon('mime' in file ? file.mime : '')} />
      <span className="composer-file-name" dir="auto" title={name}>
        {name}
      </span>
      <span className="composer-file-size">{size || 'Reading …'}</span>
      <button
        type="button"
        aria-label={`Remove ${name}${size ? ` (${size})` : ''}`}
        disabled={isDisabled}
        onClick={(event) => {
          // Has to come before onRemove, since the neighbours are looked up from this button's
          // place in the list.
          keepFocusNear(event.currentTarget);
          onRemove();
        }}
      >
        <TavrenIcon name="close" />
      </button>
    </li>
  );
}

/** The pressed button goes with its file. */
function keepFocusNear(button: HTMLElement): void {
  const buttons = [...(button.closest('ul')?.querySelectorAll('button') ?? [])];
  const at = buttons.indexOf(button as HTMLButtonElement);
  // The following button comes first, then the one before. Of three files, removing the second
  // leads to the third, and removing the third leads to the second. With a single file both are
  // undefined.
  const next = buttons[at + 1] ?? buttons[at - 1];
  // The last resort is found by its label within the same section, so the text here must match the
  // label in ComposerFooter.
  moveFocus(next ?? button.closest('section')?.querySelector<HTMLElement>('[aria-label="Attach a file"]'));
}
