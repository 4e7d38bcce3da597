/** The letters of the main window: the unfolded one over the mail, and below it a bar for each of the others. */
import {
  useEffect,
  useLayoutEffect,
  useRef,
  useSyncExternalStore,
  type FocusEvent,
  type FormEvent,
  type KeyboardEvent,
  type ReactNode,
} from 'react';
import type { ComposerPopoutOpenResult } from '../../../bridge/compose.ts';
import type { AccountSummary } from '../accountsHub/accountRecord.ts';
import type { AccountStatuses } from '../accountsHub/healthLedger.ts';
import { ErrorBoundary } from '../design/ErrorBoundary.tsx';
import { isWriting, moveFocus } from '../focus.ts';
import { Composer } from './Composer.tsx';
import { FoldedLetter } from './FoldedLetter.tsx';
import { goToOpenText, placeIn, TEXT } from './letterBars.ts';
import type { LetterDesk, OpenLetter } from './letterDesk.ts';
import { typedAhead } from './typedAhead.ts';
import { followWriter } from './writeOn.ts';

export interface LetterStackProps {
  desk: LetterDesk;
  accounts: readonly AccountSummary[];
  statuses: AccountStatuses;
  openPopout(draftId: string): Promise<ComposerPopoutOpenResult>;
  /** From the bars back to the mail. */
  onLeave(): void;
}

/** A mouse that has not moved for so long was only left there, and points at nothing. */
const RESTING_MS = 10_000;

export function LetterStack({ desk, accounts, statuses, openPopout, onLeave }: LetterStackProps) {
  useEffect(() => followWriter(document), []);
  const { letters, unfolded, isAskedFor } = useSyncExternalStore(desk.subscribe, desk.snapshot);
  const folded = letters.filter((letter) => letter !== unfolded);
  // To move a long letter within the page takes longer than all else that happens when it is sent.
  const sheets = letters.toSorted((one, other) => one.key - other.key);
  const count = folded.length;
  const place = useRef<HTMLDivElement>(null);
  useEffect(() => {
    const listening = new AbortController();
    const { signal } = listening;
    // By the document's own events: the page's count the review as a part of its letter, and never tell that it went.
    let timer: ReturnType<typeof setTimeout>;
    const leave = () => {
      clearTimeout(timer);
      desk.pointAt(false);
    };
    const point = () => {
      clearTimeout(timer);
      timer = setTimeout(leave, RESTING_MS);
      desk.pointAt(true);
    };
    for (const type of ['pointerenter', 'pointermove']) place.current?.addEventListener(type, point, { signal });
    place.current?.addEventListener('pointerleave', leave, { signal });
    return () => {
      listening.abort();
      clearTimeout(timer);
    };
  }, [desk]);
  useLayoutEffect(() => {
    // The mail and the notices end above the bars.
    document.documentElement.style.setProperty('--folded-letters', String(count));
    return () => void document.documentElement.style.removeProperty('--folded-letters');
  }, [count]);

  return (
    <div ref={place} className="letters" data-unfolded={unfolded !== null || undefined}>
      {sheets.map((letter) => (
        <LetterSheet key={letter.key} isFolded={letter !== unfolded} isAskedFor={isAskedFor}>
          <ErrorBoundary label="Composer" shown={String(letter.key)} draftText={letter.session.text}>
            <Composer letter={letter} accounts={accounts} statuses={statuses} openPopout={openPopout} desk={desk} />
          </ErrorBoundary>
        </LetterSheet>
      ))}
      {count > 0 && <Bars letters={folded} desk={desk} onLeave={onLeave} />}
    </div>
  );
}

function Bars({ letters, desk, onLeave }: { letters: readonly OpenLetter[]; desk: LetterDesk; onLeave(): void }) {
  /** To what lies above the bars. */
  const leave = () => goToOpenText() || onLeave();
  const leaveByKey = (event: KeyboardEvent) => {
    if (event.key !== 'Escape') return;
    event.stopPropagation();
    leave();
  };
  return (
    // oxlint-disable-next-line jsx-a11y/no-static-element-interactions -- Escape leads out of it
    <div className="folded-letters" onKeyDown={leaveByKey}>
      <ul aria-label="Folded letters">
        {letters.map((letter) => (
          <FoldedLetter
            key={letter.key}
            letter={letter}
            desk={desk}
            onDone={leave}
            onFocusLost={() => {
              if (goToOpenText()) return;
              // Whoever meant to take the letter back types what was to be changed in it.
              typedAhead.interrupt();
              onLeave();
            }}
          />
        ))}
      </ul>
    </div>
  );
}

interface LetterSheetProps {
  isFolded: boolean;
  isAskedFor: boolean;
  children: ReactNode;
}

const COPY_ROWS = '.recipient-row:not([data-kind="to"])';

/** A folded letter keeps its cursor, and all that can be undone in it. */
function LetterSheet({ isFolded, isAskedFor, children }: LetterSheetProps) {
  const sheet = useRef<HTMLDivElement>(null);
  const lastWritten = useRef<HTMLElement>(null);
  const wasFolded = useRef(false);
  useEffect(() => {
    if (!isFolded && wasFolded.current && isAskedFor) {
      const written = lastWritten.current?.isConnected ? lastWritten.current : null;
      moveFocus(placeIn(sheet.current, written));
    }
    wasFolded.current = isFolded;
  }, [isFolded, isAskedFor]);
  const noteWriting = ({ target }: FormEvent) => {
    // A file that was chosen comes through a field that nobody sees.
    if (target !== document.activeElement) return;
    // A name that is typed there at once would be one more recipient.
    if (target instanceof HTMLElement) lastWritten.current = target.closest(COPY_ROWS) ? null : target;
  };
  const noteFocus = ({ target }: FocusEvent) => {
    if (target instanceof HTMLElement && target.closest(TEXT)) lastWritten.current = target;
    if (isWriting()) typedAhead.deliver();
  };
  return (
    <div ref={sheet} className="letter-sheet" hidden={isFolded} onFocus={noteFocus} onInput={noteWriting}>
      {children}
    </div>
  );
}
