/** A folded letter: what it is, how far it has come, and the one thing that cannot wait. */
import { useEffectEvent, useLayoutEffect, useRef, useSyncExternalStore, type FocusEvent, type ReactNode } from 'react';
import { STANDINGS } from '../../shared/sending/sendWords.ts';
import { Button, IconButton } from '../design/Button.tsx';
import type { IconName } from '../graphics/names.ts';
import { TavrenIcon } from '../graphics/TavrenIcon.tsx';
import { headingOf, SAVE_NOTES } from './Composer.tsx';
import type { LetterDesk, OpenLetter } from './letterDesk.ts';
import type { LetterProgress } from './letterProgress.ts';
import { noteLeft } from './letterBars.ts';
import { HeldActions, useSecondsLeft } from './SendProgress.tsx';

const MOVED_OUT = 'Opened in a new window';
const NOT_SAVED = 'Not saved to your account';

export interface FoldedLetterProps {
  letter: OpenLetter;
  desk: LetterDesk;
  /** The bar's button was pressed and goes, and nothing else is wanted there. */
  onDone(): void;
  /** The button with the focus has gone by itself, perhaps under somebody's finger. */
  onFocusLost(): void;
}

/**
 * Draws one list item for each stage of sending. A letter that is through gets plain text without
 * buttons, and every other stage gets a bar that unfolds the letter, with the actions of that
 * stage beside it.
 */
export function FoldedLetter({ letter, desk, onDone, onFocusLost }: FoldedLetterProps) {
  const { session, sending, opening } = letter;
  const { draft, saveState, ending } = useSyncExternalStore(session.subscribe, session.snapshot);
  const progress = useSyncExternalStore(sending.progress.subscribe, sending.progress.snapshot);
  // A ref and not state: it is only read after a commit, and a change of focus needs no new
  // render.
  const hasFocus = useRef(false);
  // When a focused button is taken out of the page, the focus falls back to the body. That alone
  // could also mean the focus was never here, so hasFocus has to agree before onFocusLost is
  // called.
  const catchFocus = useEffectEvent(() => {
    if (hasFocus.current && document.activeElement === document.body) onFocusLost();
  });
  useLayoutEffect(() => {
    if (['left', 'in_outbox', 'posted'].includes(progress.kind)) noteLeft();
  }, [progress.kind]);
  // oxlint-disable-next-line react/exhaustive-effect-dependencies -- each step takes its buttons along
  useLayoutEffect(() => catchFocus(), [progress.kind]);
  // A blur with no relatedTarget means the focus went to no other element, as when its button
  // vanishes, so the bar still counts as having it. Moving between two buttons of the bar sets
  // false on blur and true again on focus.
  const focusNotes = {
    onFocus: () => void (hasFocus.current = true),
    onBlur: ({ relatedTarget }: FocusEvent) => void (hasFocus.current = relatedTarget === null),
  };
  // The snapshot is a plain boolean, so other changes on the desk don't render this bar again.
  const isElsewhere = useSyncExternalStore(desk.subscribe, () => desk.snapshot().elsewhere.has(letter));
  const subject = draft.subject.trim() || '(no subject)';
  const unfold = () => desk.unfold(letter);

  if (progress.kind === 'left' || progress.kind === 'in_outbox') {
    return (
      <li>
        <p>
          <TavrenIcon name={progress.kind === 'left' ? 'status-success' : 'outbox'} />
          <strong>{progress.kind === 'left' ? STANDINGS.sent.composer : STANDINGS.waiting.composer}</strong>
          <span dir="auto">{subject}</span>
        </p>
      </li>
    );
  }
  // Counts only while the letter is still being written. Either a failed close or a failed save is
  // enough.
  const isUnsaved = progress.kind === 'written' && (ending.kind === 'close_failed' || saveState === 'failed');
  const bar = (icon: IconName, title: ReactNode, rest?: ReactNode) => (
    <button type="button" aria-expanded={false} data-tooltip="Unfold (W)" onClick={unfold}>
      <TavrenIcon name={icon} />
      {title}
      <span dir="auto">{subject}</span>
      {rest}
    </button>
  );
  // The kinds left and in_outbox have already returned above, so the cases here cover what
  // remains.
  switch (progress.kind) {
    // For the small note, being open elsewhere outranks a failed save, while the icon and
    // data-fault still follow isUnsaved.
    case 'written':
      return (
        <li {...focusNotes} data-fault={isUnsaved || undefined}>
          {bar(
            isUnsaved ? 'status-danger' : opening.mode.kind === 'reply' ? 'reply' : 'compose',
            <strong>{headingOf(opening.mode)}</strong>,
            <small>
              {isElsewhere ? MOVED_OUT : saveState === 'failed' || isUnsaved ? NOT_SAVED : SAVE_NOTES[saveState]}
            </small>,
          )}
          <IconButton icon="close" label="Close composer" onClick={() => void desk.close(letter)} />
        </li>
      );
    case 'held':
      return (
        <li {...focusNotes} data-held>
          {bar('sent', <Title progress={progress} letter={letter} />)}
          <HeldActions
            onUndo={() => {
              // Into the letter, if it unfolds.
              onDone();
              desk.takeBack(letter);
            }}
            onSendNow={() => {
              // Comes before the sending starts, while the pressed button is still there. If the
              // focus moves to another element now, hasFocus turns false and the next stage
              // doesn't report it as lost.
              onDone();
              void sending.pending.fire();
            }}
          />
        </li>
      );
    // Bears the same words as a letter that has left, but can still be unfolded and stays closable
    // by hand.
    case 'posted':
      return (
        <li {...focusNotes}>
          {bar('status-success', <strong>{STANDINGS.sent.composer}</strong>)}
          <IconButton icon="close" label="Close composer" onClick={() => void desk.close(letter)} />
        </li>
      );
    // Nothing can be taken back or closed from the bar at this stage; it can only be unfolded.
    case 'leaving':
      return <li {...focusNotes}>{bar('sent', <strong>{STANDINGS.leaving.composer}</strong>)}</li>;
    case 'failed':
      return (
        <li {...focusNotes} data-fault>
          {bar('status-danger', <strong>{STANDINGS.notSent.composer}</strong>)}
          <Button size="small" onClick={unfold}>
            Back to editing
          </Button>
        </li>
      );
  }
}

/**
 * A component of its own, so that the countdown hook runs only for a held letter. While
 * isAwaitingYes is set, it shows the fixed words and no seconds.
 */
function Title({ progress, letter }: { progress: LetterProgress & { kind: 'held' }; letter: OpenLetter }) {
  const seconds = useSecondsLeft(letter.sending);
  return progress.isAwaitingYes ? (
    <strong>{STANDINGS.held.composer}</strong>
  ) : (
    // By a name that stays: a screen reader would read out each second.
    <strong role="img" aria-label={STANDINGS.held.composer}>
      Sending in {seconds}s
    </strong>
  );
}
