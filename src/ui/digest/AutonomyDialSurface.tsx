/** How far the assistant may go, with what that means for its actions at this moment. */
import { useId } from 'react';
import { type DialStop, evaluateAutonomyGate } from '../../connector/autonomyGate.ts';
import { type ChoiceOption, SegmentedControl } from '../design/Choice.tsx';
import { TavrenIcon } from '../graphics/TavrenIcon.tsx';

export interface AutonomyDialSurfaceProps {
  /**
   * The stop is held by the parent: a choice shows only once onChange has led to a new value here.
   */
  value: DialStop;
  onChange(stop: DialStop): void;
  /** What the consequence is about. */
  actionClass?: string;
  /**
   * Goes to the fieldset, which disables the controls inside it natively.
   */
  disabled?: boolean;
}

const STOPS: readonly ChoiceOption<DialStop>[] = [
  { value: 'observe', label: 'Observe' },
  { value: 'propose', label: 'Propose' },
  { value: 'confirm', label: 'Confirm' },
  { value: 'auto', label: 'Auto' },
];

/**
 * Shown for whichever stop the gate does not block, so it has to hold for each of those.
 */
const CLEAR = 'Tavren can prepare actions for a single explicit confirm — nothing sends or commits without you.';

export function AutonomyDialSurface({
  value,
  onChange,
  actionClass = 'Connected actions',
  disabled = false,
}: AutonomyDialSurfaceProps) {
  // Ties the sentence below to the fieldset, so a screen reader can tell the consequence along
  // with the group.
  const consequenceId = useId();
  // Worked out again at each draw, so the look, the icon and the sentence come from one answer and
  // can't disagree.
  const gate = evaluateAutonomyGate(value);
  return (
    <div className="autonomy" data-gate={gate.blocked ? 'blocked' : 'clear'}>
      <fieldset disabled={disabled} aria-describedby={consequenceId}>
        <legend>Autonomy</legend>
        <SegmentedControl label={`Autonomy: ${actionClass}`} options={STOPS} value={value} onChange={onChange} />
      </fieldset>
      <p id={consequenceId} aria-live="polite">
        <TavrenIcon name={gate.blocked ? 'lock' : 'status-success'} />
        {gate.blocked ? gate.reason : CLEAR}
      </p>
    </div>
  );
}
