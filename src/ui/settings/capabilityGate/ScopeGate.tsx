/** Stands before everything that a provider keeps for a mailbox, and shows it only where it works. */
import { useState } from 'react';
import type { ReactNode } from 'react';
import { Button } from '../../design/Button.tsx';
import { capabilityDetail, type GateState } from './capability.ts';
import { GRANT_FAILURES, type GrantFailure, type GrantResult } from './settingsGrant.ts';

export interface ScopeGateProps {
  state: GateState;
  /** In the user's words: "mail rules". */
  capabilityLabel: string;
  /**
   * When this or onRetry is left out, the gate still explains the state but shows no button for
   * it.
   */
  onGrant?(): Promise<GrantResult>;
  onRetry?(): Promise<void> | void;
  children?: ReactNode;
}

/**
 * Turns each kind of state into one view. The children are mounted only in 'ready', so a change to
 * any other state unmounts them and their local state is lost.
 */
export function ScopeGate({ state, capabilityLabel, onGrant, onRetry, children }: ScopeGateProps) {
  switch (state.kind) {
    case 'ready':
      return children;
    case 'probing':
      return (
        <p className="tavren-gate-wait" role="status">
          Asking your mail provider…
        </p>
      );
    case 'needs_consent_flag':
    case 'needs_oauth_grant':
      // Both kinds end in the same request, because the user's step is the same. The handler is
      // left out rather than passed as undefined, so an absent one stays an absent property.
      return <PermissionRequest capabilityLabel={capabilityLabel} {...(onGrant && { onGrant })} />;
    case 'unsupported':
      return (
        <GateNote
          title="Not available for this mailbox"
          detail={`Tavren Mail can’t manage ${capabilityLabel} at this provider. Its website may.`}
        />
      );
    case 'unknown_account':
      return <GateNote title="This mailbox isn’t looked after on this device, so this can’t be changed from here." />;
    // These three may pass by themselves, so they share a retry. 'account_offline' carries no
    // detail, and capabilityDetail then gives undefined.
    case 'account_offline':
    case 'no_engine':
    case 'unknown':
      return (
        <GateNote title={OUTAGES[state.kind]} detail={capabilityDetail(state)}>
          {onRetry && <RetryButton onRetry={onRetry} />}
        </GateNote>
      );
  }
}

/**
 * Looked up with the narrowed kind, so a state added to that shared case needs a sentence here
 * before it compiles.
 */
const OUTAGES = {
  account_offline: 'This mailbox isn’t connected right now, so its provider can’t be asked.',
  no_engine: 'Tavren Mail isn’t connected to its sync engine right now.',
  unknown: 'Your mail provider couldn’t be asked whether it offers this.',
};

/**
 * An undefined or empty detail draws no second paragraph.
 */
function GateNote({ title, detail, children }: { title: string; detail?: string | undefined; children?: ReactNode }) {
  return (
    <div className="tavren-gate">
      <p>{title}</p>
      {detail && <p className="tavren-field-note">{detail}</p>}
      {children}
    </div>
  );
}

export function RetryButton({ onRetry }: { onRetry(): Promise<void> | void }) {
  const [isBusy, setBusy] = useState(false);
  const retry = async () => {
    setBusy(true);
    // Awaiting also accepts a handler that returns nothing; the busy state then lasts only for a
    // moment.
    await onRetry();
    setBusy(false);
  };
  return (
    <Button icon="refresh" isBusy={isBusy} onClick={() => void retry()}>
      Retry
    </Button>
  );
}

/**
 * Keeps the progress and the last failure of the request to itself; the parent learns of neither
 * from here.
 */
function PermissionRequest({ capabilityLabel, onGrant }: Pick<ScopeGateProps, 'capabilityLabel' | 'onGrant'>) {
  const [isAsking, setAsking] = useState(false);
  const [failure, setFailure] = useState<GrantFailure>();
  // Gets the handler as an argument, because the button exists only where onGrant was checked to
  // be present.
  const ask = async (grant: () => Promise<GrantResult>) => {
    // Takes the old alert away before the new round, so a repeated failure appears as a new alert.
    setFailure(undefined);
    setAsking(true);
    const result = await grant();
    setAsking(false);
    // Success stores nothing. The request leaves the screen only when the parent passes another
    // state to the gate.
    if (!result.ok) setFailure(result);
  };
  return (
    <div className="tavren-gate">
      <p>{`Tavren Mail has no permission to manage ${capabilityLabel} yet. Your mail provider asks you for it in the browser.`}</p>
      {onGrant && (
        <Button look="primary" isBusy={isAsking} onClick={() => void ask(onGrant)}>
          {`Allow Tavren to manage ${capabilityLabel}`}
        </Button>
      )}
      {isAsking && (
        <p className="tavren-field-note" role="status">
          Waiting for your answer in the browser…
        </p>
      )}
      {failure && (
        <div className="tavren-feedback" data-fault role="alert">
          <p>{GRANT_FAILURES[failure.reason] ?? GRANT_FAILURES.unknown}</p>
          {failure.detail && <p>{failure.detail}</p>}
        </div>
      )}
    </div>
  );
}
