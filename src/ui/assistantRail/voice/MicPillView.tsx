/** Every state of speaking with Tavren, as it looks below the chat. */
import { useRef, type ReactNode } from 'react';
import { Button } from '../../design/Button.tsx';
import { moveFocus } from '../../focus.ts';
import { HoldButton } from './HoldButton.tsx';
import { PHASE_LABEL, type MicState } from './voiceTurn.ts';

export interface MicPillViewProps {
  state: MicState;
  onPressStart(): void;
  onPressEnd(): void;
  onConfirm(): void;
  onDecline(): void;
  /** Goes on from what was told: tries again, or waits no longer. */
  onReset(): void;
}

/**
 * Draws whatever `state` says and holds none of its own. The hold button is there in every phase;
 * what stands above it changes.
 */
export function MicPillView({ state, onPressStart, onPressEnd, ...deeds }: MicPillViewProps) {
  const placeRef = useRef<HTMLDivElement>(null);
  // The button that was pressed goes with what it was for. The keyboard goes on where one speaks.
  const leaving = (deed: () => void) => () => {
    // Comes before the deed, while the pressed button is still on the page. Once the deed has
    // changed the phase, that button may be gone and the focus with it.
    moveFocus(placeRef.current?.querySelector<HTMLElement>('.voice-hold > button'));
    deed();
  };
  const fault = faultOf(state);
  // An answer to the review can be spoken too, and has its own progress. With phase 'confirming'
  // and answer 'listening' this is 'listening', so the button looks as it does for a first
  // recording while the review stays in sight.
  const held = state.phase === 'confirming' ? state.answer : state.phase;
  // The status element is rendered even when it has nothing to tell, since screen readers announce
  // changes within a live region more reliably than a region that arrives with its text. Faults go
  // into an alert instead.
  return (
    <div className="voice" ref={placeRef}>
      {fault && (
        <p className="voice-fault" role="alert">
          {fault}
        </p>
      )}
      <div role="status">
        <Told
          state={state}
          onConfirm={leaving(deeds.onConfirm)}
          onDecline={leaving(deeds.onDecline)}
          onReset={leaving(deeds.onReset)}
        />
      </div>
      <HoldButton
        label={held === 'listening' || held === 'transcribing' ? PHASE_LABEL[held] : invitationOf(state)}
        isOn={held === 'listening'}
        isBusy={held === 'transcribing' || (state.phase === 'confirming' && state.isBusy === true)}
        onStart={onPressStart}
        onEnd={onPressEnd}
      />
    </div>
  );
}

const invitationOf = ({ phase }: MicState) => (phase === 'confirming' ? 'Hold to answer' : PHASE_LABEL.idle);

/**
 * A problem during the review is told without leaving it, so the words and both choices remain
 * below the alert.
 */
function faultOf(state: MicState): string | undefined {
  if (state.phase === 'error') return `${PHASE_LABEL.error}. ${state.message}`;
  return state.phase === 'confirming' ? state.problem : undefined;
}

/**
 * What is told between fault and hold button. A phase without a case here would show nothing.
 */
function Told({
  state,
  onConfirm,
  onDecline,
  onReset,
}: Omit<MicPillViewProps, 'onPressEnd' | 'onPressStart'>): ReactNode {
  switch (state.phase) {
    case 'idle':
      return state.note && <p className="voice-note">{state.note}</p>;
    // The words appear once there are any. Only a long wait offers a way out, through the same
    // `onReset` that elsewhere tries again.
    case 'transcribing':
      return (
        <>
          {state.words && <p className="voice-words">{state.words}</p>}
          {state.isLong && (
            <p className="voice-note">
              This takes longer than usual.
              <Button look="quiet" size="small" onClick={onReset}>
                Don’t wait
              </Button>
            </p>
          )}
        </>
      );
    // While one choice is being carried out, both buttons here and the hold button show it, so
    // that no second answer is begun by voice.
    case 'confirming':
      return (
        <div className="voice-review" role="group" aria-label="Review before sending">
          <h3>{PHASE_LABEL.confirming}</h3>
          <p className="voice-words">{state.words}</p>
          <small>Nothing sends from here.</small>
          <div>
            <Button look="primary" size="small" isBusy={state.isBusy} onClick={onConfirm}>
              Review in composer
            </Button>
            <Button look="quiet" size="small" disabled={state.isBusy} onClick={onDecline}>
              No — hold it
            </Button>
          </div>
        </div>
      );
    case 'composer':
      return (
        <Outcome label={PHASE_LABEL.composer} onReset={onReset}>
          Nothing has been sent from here.
        </Outcome>
      );
    case 'draft_fallback':
      return (
        <Outcome label={PHASE_LABEL.draft_fallback} onReset={onReset}>
          {state.note}
        </Outcome>
      );
    case 'sending':
    case 'sent':
      return <p className="voice-note">{PHASE_LABEL[state.phase]}</p>;
    // The message is already in the alert. Here stands only the way to try again, and only if what
    // was said is kept; otherwise one holds the button anew.
    case 'error':
      return (
        state.isKept && (
          <Button size="small" onClick={onReset}>
            Try again
          </Button>
        )
      );
    // The hold button itself says that it listens.
    case 'listening':
      return null;
  }
}

/**
 * An end that stays until it is acknowledged. OK arrives wrapped by the view, so the keyboard is
 * back on the hold button before this goes.
 */
function Outcome({ label, children, onReset }: { label: string; children: ReactNode; onReset(): void }) {
  return (
    <div className="voice-outcome">
      <p className="voice-note">
        <strong>{label}.</strong> {children}
      </p>
      <Button look="quiet" size="small" onClick={onReset}>
        OK
      </Button>
    </div>
  );
}
