/** What the application did for the reader's safety with this letter, and what can be done about it. */
import { useId, useMemo, type ReactNode } from 'react';
import { referencedContentIds } from '../../../shared/contentIds.ts';
import { TavrenIcon } from '../../graphics/TavrenIcon.tsx';
import type { ReaderMessageVM } from '../../message/viewModels.ts';
import type { MessageReaderProps } from './readerProps.ts';

const numberText = new Intl.NumberFormat();
/**
 * Only exactly 1 takes the singular; 0 takes the plural. The number is grouped as the user's
 * locale has it.
 */
const count = (number: number, one: string, many: string) =>
  `${numberText.format(number)} ${number === 1 ? one : many}`;

export interface BodyNotesProps {
  blockedCount: number;
  otherCount: number;
  trackerCount: number;
  /** How many pictures there are to load. */
  loadableCount: number;
  /**
   * This chooses between the note that offers loading and the line that tells how loading went;
   * `BodyNotes` doesn't draw both.
   */
  isLoadingAllowed: boolean;
  loadedCount: number;
  failedCount: number;
  senderEmail: string;
  /** Why this mailbox cannot load pictures. */
  unavailableReason?: string | undefined;
  onLoad(): void;
  onAlwaysLoad?: (() => void) | undefined;
  onRetry(): void;
}

export function BodyNotes(props: BodyNotesProps) {
  const { blockedCount, otherCount, trackerCount, loadableCount, loadedCount, failedCount } = props;
  // The check for more than 0 matters: without it, a letter with nothing blocked would count as 0
  // === 0 and show a tracker note. With 3 blocked and 3 trackers there is no picture to offer, so
  // the load buttons stay away.
  const isOnlyTrackers = blockedCount > 0 && trackerCount === blockedCount;
  const trackers = count(trackerCount, 'tracker blocked', 'trackers blocked');
  const done = trackerCount > 0 ? [trackers] : [];
  // Loading is announced until the first picture is there, after which the count takes its place.
  // With 2 trackers, 5 loadable and 1 failed, the line reads '2 trackers blocked · Loading
  // images…'. When all 5 have failed, only the trackers are named beside the failure note.
  if (loadedCount > 0) done.push(count(loadedCount, 'image loaded', 'images loaded'));
  else if (loadableCount > failedCount) done.push('Loading images…');
  // The first three conditions exclude each other, so one letter shows the tracker note, the offer
  // to load or the result. The note on other remote parts is independent and can follow the
  // tracker note or the result.
  return (
    <>
      {isOnlyTrackers && <Note kind="tracker-count">{trackers}</Note>}
      {!isOnlyTrackers && blockedCount > 0 && !props.isLoadingAllowed && <BlockedNote {...props} />}
      {!isOnlyTrackers && props.isLoadingAllowed && trackerCount + loadableCount > 0 && (
        <div className="msg-notes-line">
          {done.length > 0 && (
            <Note kind="remote-loaded">
              <span>{done.join(' · ')}</span>
            </Note>
          )}
          {failedCount > 0 && (
            <Note kind="remote-load-failed">
              <span>
                <strong>{numberText.format(failedCount)}</strong>
                {failedCount === 1 ? ' remote image couldn’t be loaded' : ' remote images couldn’t be loaded'}
              </span>
              <TextButton onClick={props.onRetry}>Try again</TextButton>
            </Note>
          )}
        </div>
      )}
      {props.isLoadingAllowed && otherCount > 0 && (
        <Note kind="remote-other-blocked">
          {count(otherCount, 'other remote part stays blocked', 'other remote parts stay blocked')}
        </Note>
      )}
    </>
  );
}

/** Of the letter's own pictures. It comes while somebody reads, so it stands in a line that is there. */
export function MissingPictures({
  message,
  services: { cidState, onRetryInlineImages },
}: {
  message: ReaderMessageVM;
  services: Pick<MessageReaderProps, 'cidState' | 'onRetryInlineImages'>;
}) {
  // Finding the ids means going through the whole body, so it is repeated only when the body
  // changes. The states are asked for at each render, as they change while pictures arrive.
  const contentIds = useMemo(() => [...referencedContentIds(message.bodyHtml)], [message.bodyHtml]);
  // Without `cidState` each comparison is with undefined, so nothing counts as failed and no note
  // is drawn. Ids in another state are not counted either.
  const missing = contentIds.filter((contentId) => cidState?.(contentId, message) === 'failed').length;
  // The id links the button to the words before it, as 'Try again' alone doesn't say what is
  // tried. The hook has to run before the early return below.
  const wordsId = useId();
  if (missing === 0) return null;
  return (
    <Note kind="inline-load-failed">
      <span id={wordsId}>{count(missing, 'image couldn’t be loaded', 'images couldn’t be loaded')}</span>
      {onRetryInlineImages && (
        <TextButton onClick={onRetryInlineImages} describedBy={wordsId}>
          Try again
        </TextButton>
      )}
    </Note>
  );
}

function BlockedNote({
  blockedCount,
  loadableCount,
  senderEmail,
  unavailableReason,
  onLoad,
  onAlwaysLoad,
}: BodyNotesProps) {
  // A reason of white space counts as none. A real one disables the load button and describes it,
  // and removes the offer to load for this sender from now on. With nothing loadable neither
  // button is drawn, but the reason still is.
  const reason = unavailableReason?.trim();
  const reasonId = `images-unavailable-${senderEmail}`;
  return (
    <Note kind="remote-blocked">
      <span>{count(blockedCount, 'tracker/image blocked', 'trackers/images blocked')}</span>
      {loadableCount > 0 && (
        <TextButton onClick={onLoad} isDisabled={Boolean(reason)} describedBy={reason && reasonId}>
          Load remote images
        </TextButton>
      )}
      {loadableCount > 0 && !reason && onAlwaysLoad && (
        <TextButton onClick={onAlwaysLoad}>{`Always load images from ${senderEmail}`}</TextButton>
      )}
      {reason && <span id={reasonId}>{reason}</span>}
    </Note>
  );
}

/**
 * `kind` also chooses the icon: a name that contains 'failed' gets the warning. Renaming
 * 'remote-load-failed' or 'inline-load-failed' could therefore change the picture as well as the
 * attribute.
 */
function Note({ kind, children }: { kind: string; children: ReactNode }) {
  return (
    <div className="msg-note" data-tavren-security={kind}>
      <TavrenIcon name={kind.includes('failed') ? 'status-warning' : 'tracker-blocked'} />
      {children}
    </div>
  );
}

interface TextButtonProps {
  onClick(): void;
  isDisabled?: boolean;
  /**
   * The id of an element whose text explains the button to a screen reader. That element has to be
   * on the page together with the button.
   */
  describedBy?: string | undefined;
  children: ReactNode;
}

function TextButton({ onClick, isDisabled = false, describedBy, children }: TextButtonProps) {
  return (
    <button
      type="button"
      className="text-button"
      disabled={isDisabled}
      aria-describedby={describedBy}
      onClick={onClick}
    >
      {children}
    </button>
  );
}
