/** Takes one proposed action through its preview, the user’s yes, the booking and its undo. */
import { useEffect, useId, useState, useSyncExternalStore, type MouseEvent } from 'react';
import { isFilledText, textsOf } from '../../../bridge/values.ts';
import type { ActionSpec } from '../../connector/actions.ts';
import { autonomyAllowsCommit, type DialStop, evaluateAutonomyGate } from '../../connector/autonomyGate.ts';
import { describeConnectedAction } from '../../connector/connectedActions.ts';
import type { ConnectorError, TavrenConnector } from '../../connector/connector.ts';
import type { Entitlement } from '../../connector/session.ts';
import { assistantFailureText } from '../assistant/assistantFailureText.ts';
import { Button } from '../design/Button.tsx';
import { Spinner } from '../design/Spinner.tsx';
import { Tag } from '../design/Tag.tsx';
import { TavrenIcon } from '../graphics/TavrenIcon.tsx';
import { connectedActionFor, type ConnectedAction, type ConnectedActionState } from './connectedAction.ts';
import { keepFocus } from './keepFocus.ts';

/**
 * The Record type demands a name for each Entitlement, so a new one doesn't compile until it is
 * named here.
 */
const PLATFORM_NAMES: Record<Entitlement, string> = { tavren: 'Tavren', ostrel: 'Ostrel', kelvo: 'Kelvo' };

export interface ConnectedActionCardProps {
  connector: TavrenConnector;
  spec: ActionSpec;
  /** What its kind requires. */
  entitlement: Entitlement;
  /**
   * Compared with the entitlement of the card. If that one is missing, the card explains what to
   * connect and offers no step of the action.
   */
  grantedEntitlements: readonly Entitlement[];
  autonomy: DialStop;
  why?: string;
}

/**
 * Draws the phase that the action's store reports: proposed, previewed, committing, verified or
 * failed. The card sets no phase itself. Its buttons call methods of the action, and the outcome
 * comes back through the snapshot.
 */
export function ConnectedActionCard(props: ConnectedActionCardProps) {
  const { connector, spec, entitlement, grantedEntitlements, autonomy, why } = props;
  // The initializer runs once per mount, so the card keeps one action through all its phases. A
  // later change of spec or connector doesn't replace it; a card for another spec has to be
  // mounted anew.
  const [action] = useState(() => connectedActionFor(spec, connector));
  const state = useSyncExternalStore(action.subscribe, action.snapshot);
  const titleId = useId();
  // Enough to choose a branch, but it doesn't narrow the union. The failed branch therefore tests
  // state.phase.phase itself, which is what makes error, isDeclined and isUncertain readable
  // there.
  const { phase } = state.phase;
  const platform = PLATFORM_NAMES[entitlement];

  // This return has to stay below the hooks, because a platform may be granted while the card is
  // mounted, and the number of hooks must not change then.
  if (!grantedEntitlements.includes(entitlement)) {
    return (
      <article className="action-card" aria-labelledby={titleId}>
        <header>
          <h4 id={titleId}>{`Connect ${platform}`}</h4>
          <TavrenIcon name="lock" />
        </header>
        {why && <p>{why}</p>}
        <p>{`Tavren could prepare this for you once ${platform} is connected to your Tavren account.`}</p>
      </article>
    );
  }
  // Wraps a step of the action as a click handler: first focus, then the step, since the step may
  // remove the pressed button. The result is dropped because the snapshot tells the outcome. Steps
  // are handed over detached, as in press(action.preview), so they must work without “this”.
  const press = (act: () => unknown) => (event: MouseEvent<HTMLElement>) => {
    keepFocus(event);
    void act();
  };
  // The `|| undefined` leaves data-open out when the dial forbids a commit; a plain false would be
  // written as the text “false” and still match a selector for the attribute. The tabIndex of -1
  // lets a script focus the card without adding a tab stop.
  return (
    <article
      className="action-card"
      aria-labelledby={titleId}
      tabIndex={-1}
      data-phase={phase}
      data-open={autonomyAllowsCommit(autonomy) || undefined}
    >
      <header>
        <h4 id={titleId}>{describeConnectedAction(spec.action)}</h4>
        {phase === 'proposed' && <Tag>Proposed</Tag>}
      </header>
      {phase === 'proposed' && (
        <>
          {why && <p>{why}</p>}
          <div className="card-actions">
            <Button size="small" isBusy={state.isBusy} aria-describedby={titleId} onClick={press(action.preview)}>
              Preview action
            </Button>
          </div>
        </>
      )}
      {phase === 'previewed' && <Previewed {...{ action, state, autonomy, titleId, press }} />}
      {phase === 'committing' && (
        <p className="action-done" role="status">
          <Spinner size={14} /> Booking…
        </p>
      )}
      {phase === 'verified' && <Verified {...{ action, state, titleId, press }} />}
      {state.phase.phase === 'failed' && (
        <>
          <p {...(state.phase.isDeclined ? { role: 'status' } : { className: 'action-fault', role: 'alert' })}>
            {assistantFailureText(state.phase.error)}
          </p>
          {state.phase.isUncertain && (
            <p>{`It may have been booked all the same. Look in ${platform} before you start over.`}</p>
          )}
          <div className="card-actions">
            <Button size="small" aria-describedby={titleId} onClick={press(action.reset)}>
              Start over
            </Button>
          </div>
        </>
      )}
    </article>
  );
}

/**
 * What the parts for single phases share. They get press from the card, so their buttons treat
 * focus in the same way.
 */
interface PartProps {
  action: ConnectedAction;
  state: ConnectedActionState;
  titleId: string;
  press(act: () => unknown): (event: MouseEvent<HTMLElement>) => void;
}

/**
 * Caps the list, so that a very long plan can't push the confirm button far down.
 */
const MOST_STEPS = 20;

interface PreviewedProps extends PartProps {
  autonomy: DialStop;
}

/**
 * Shows what would happen and asks for the yes. While the commit is being started, Dismiss is
 * gone, so the action can't be reset under a running request. A blocked confirm button is
 * described by the reason below it instead of the card's title.
 */
function Previewed({ action, state, autonomy, titleId, press }: PreviewedProps) {
  const reasonId = useId();
  // Narrows the union so that preview can be read. It comes after useId because hooks may not
  // follow a conditional return.
  if (state.phase.phase !== 'previewed') return null;
  const { humanSummary, steps } = state.phase.preview;
  // Worked out on each render from the present stop, so turning the dial while a preview is open
  // blocks or frees the button at once.
  const gate = evaluateAutonomyGate(autonomy);
  // The cap counts what textsOf returns. With 23 texts, 20 are listed and the last line says “…
  // and 3 more”; with exactly 20 that line is missing.
  const told = textsOf(steps);
  return (
    <>
      {isFilledText(humanSummary) && <p role="status">{humanSummary}</p>}
      <ol>
        {told.slice(0, MOST_STEPS).map((step, index) => (
          // oxlint-disable-next-line react/no-array-index-key -- they stand in their order, and two may be alike
          <li key={index}>{step}</li>
        ))}
        {told.length > MOST_STEPS && <li>{`… and ${told.length - MOST_STEPS} more`}</li>}
      </ol>
      <div className="card-actions">
        <Button
          look={gate.blocked ? 'plain' : 'primary'}
          size="small"
          disabled={gate.blocked}
          isBusy={state.isBusy}
          aria-describedby={gate.blocked ? reasonId : titleId}
          onClick={press(action.confirmAndCommit)}
        >
          Confirm &amp; commit
        </Button>
        {!state.isBusy && (
          <Button look="quiet" size="small" aria-describedby={titleId} onClick={press(action.reset)}>
            Dismiss
          </Button>
        )}
      </div>
      {gate.blocked && (
        <p id={reasonId} className="action-reason">
          <TavrenIcon name="lock" /> {gate.reason}
        </p>
      )}
    </>
  );
}

/** Nobody can tell more than that when the answer to an undo is lost. */
const undoFailureText = (error: ConnectorError): string =>
  error.kind === 'upstream'
    ? `The undo was not confirmed: ${error.message}`
    : `Not undone: ${assistantFailureText(error)}`;

/**
 * Shows the receipt and, while time is left, the undo. A failed undo keeps the button as “Retry
 * undo” until the seconds run out; a finished one removes it even if time remains.
 */
function Verified({ action, state, titleId, press }: PartProps) {
  const { undo, undoUntilMs } = state;
  const secondsLeft = useSecondsLeft(undoUntilMs);
  if (state.phase.phase !== 'verified') return null;
  const { recordId, verifyLink } = state.phase.receipt;
  // URL.parse gives null for text that is no URL, and the comparison is then false. Any scheme but
  // https fails as well, and a sentence takes the place of the link.
  const isSafe = URL.parse(verifyLink)?.protocol === 'https:';
  const hasFailed = undo.kind === 'failed';
  return (
    <>
      <p className="action-done" role="status">
        <TavrenIcon name="status-success" /> {`Verified · receipt ${recordId}`}
      </p>
      {undo.kind === 'done' && <p role="status">This action was undone.</p>}
      {hasFailed && (
        <p className="action-fault" role="alert">
          {undoFailureText(undo.error)}
        </p>
      )}
      {!isSafe && <p>The address of the created record isn’t safe to open.</p>}
      <div className="card-actions">
        {undo.kind !== 'done' && secondsLeft > 0 && (
          <Button size="small" isBusy={undo.kind === 'running'} onClick={press(action.undo)}>
            {`${hasFailed ? 'Retry undo' : 'Undo'} · ${secondsLeft}s`}
          </Button>
        )}
        {isSafe && (
          <a href={verifyLink} target="_blank" rel="noreferrer" aria-describedby={titleId}>
            Open the created record <TavrenIcon name="open-external" />
          </a>
        )}
      </div>
    </>
  );
}

/**
 * Whole seconds until a deadline, never below 0, and 0 when there is no deadline.
 */
function useSecondsLeft(untilMs: number | null): number {
  // Date.now is passed uncalled, so React calls it once for the first value and not on every
  // render.
  const [now, setNow] = useState(Date.now);
  // Rounded down: with 2600 ms left it gives 2, and with 900 ms it gives 0, so the undo button
  // disappears within the last second and not after the deadline.
  const left = untilMs === null ? 0 : Math.max(0, Math.floor((untilMs - now) / 1000));
  const isCounting = left > 0;
  // Depends on isCounting and not on the seconds, so one interval serves the whole countdown. When
  // the count reaches 0 the cleanup stops it.
  useEffect(() => {
    if (!isCounting) return undefined;
    const timer = setInterval(() => setNow(Date.now()), 1000);
    return () => clearInterval(timer);
  }, [isCounting]);
  return left;
}
