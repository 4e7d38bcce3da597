/** One proposed action as its card shows it, from the first look to the undo. */
import type { ActionPreview, ActionSpec } from '../../connector/actions.ts';
import {
  type ActionPhase,
  ConnectedActionMachine,
  type ConnectedActionMainRail,
} from '../../connector/connectedActionMachine.ts';
import { connectedActionExpiryFailure } from '../../connector/connectedActions.ts';
import type { ConnectorError, TavrenConnector } from '../../connector/connector.ts';
import { fieldsOf } from '../../../bridge/values.ts';
import { IntentPreviewGate } from '../../shared/sending/intentPreview.ts';
import { getBridge } from '../bridge/bridge.ts';
import { createStore } from '../createStore.ts';
import { keptWhileSignedIn } from '../assistant/keptWhileSignedIn.ts';

export interface ConnectedActionState {
  phase: ActionPhase;
  /** An answer is awaited: the connector’s, or the user’s to the question of the main process. */
  isBusy: boolean;
  /** Until when what was booked can be undone; null where it can’t. */
  undoUntilMs: number | null;
  undo: { kind: 'none' | 'running' | 'done' } | { kind: 'failed'; error: ConnectorError };
}

export type ConnectedAction = ReturnType<typeof createConnectedAction>;

/** Null where the main process has no such question. */
export function defaultConnectedActionMainRail(): ConnectedActionMainRail | null {
  const { confirmConnectedAction, commitConnectedAction } = (getBridge().live ??
    {}) as Partial<ConnectedActionMainRail>;
  return typeof confirmConnectedAction === 'function' && typeof commitConnectedAction === 'function'
    ? { confirmConnectedAction, commitConnectedAction }
    : null;
}

function undoEndOf({ reversibility }: ActionPreview): number | null {
  const { kind, undoUntil } = fieldsOf(reversibility);
  const isAhead = kind === 'reversible' && connectedActionExpiryFailure(undoUntil) === null;
  return isAhead ? Date.parse(undoUntil as string) : null;
}

export function createConnectedAction(
  spec: ActionSpec,
  connector: TavrenConnector,
  rail: ConnectedActionMainRail | null = defaultConnectedActionMainRail(),
) {
  const machine = new ConnectedActionMachine(spec, connector, new IntentPreviewGate(), rail);
  const { snapshot, subscribe, set } = createStore<ConnectedActionState>({
    phase: machine.current(),
    isBusy: false,
    undoUntilMs: null,
    undo: { kind: 'none' },
  });
  const change = (part: Partial<ConnectedActionState>) => set({ ...snapshot(), ...part });
  let preview: ActionPreview | undefined;

  async function follow(work: Promise<ActionPhase>): Promise<void> {
    change({ isBusy: true });
    const phase = await work;
    if (phase.phase === 'previewed') ({ preview } = phase);
    change({ phase, isBusy: false, undoUntilMs: phase.phase === 'verified' && preview ? undoEndOf(preview) : null });
  }

  return {
    snapshot,
    subscribe,
    preview: () => follow(machine.preview()),
    confirmAndCommit: () => follow(machine.confirmAndCommit(() => change({ phase: machine.current() }))),
    reset: () => change({ phase: machine.reset() }),
    async undo(): Promise<void> {
      const { phase, undo, undoUntilMs } = snapshot();
      const isOver = undoUntilMs === null || undoUntilMs <= Date.now();
      if (phase.phase !== 'verified' || !preview || isOver || undo.kind === 'running') return;
      change({ undo: { kind: 'running' } });
      const { requiredEntitlement } = preview;
      const answer = await connector.actionUndo({ recordId: phase.receipt.recordId, requiredEntitlement });
      change({ undo: answer.ok ? { kind: 'done' } : { kind: 'failed', error: answer.error } });
    },
  };
}

/** It was let go, and nobody can take that back by looking away. */
const isBegun = ({ phase, isBusy, undo }: ConnectedActionState) =>
  phase.phase === 'committing' ||
  (phase.phase === 'verified' && undo.kind !== 'done') ||
  (phase.phase === 'previewed' && isBusy) ||
  (phase.phase === 'failed' && phase.isUncertain === true);

const actionsOf = keptWhileSignedIn(() => new Map<string, ConnectedAction>());

/** Whoever closes the Digest while something is booked finds it booked later, and not proposed once more. */
export function connectedActionFor(spec: ActionSpec, connector: TavrenConnector): ConnectedAction {
  const actions = actionsOf(connector);
  const name = JSON.stringify(spec);
  const before = actions.get(name);
  if (before && isBegun(before.snapshot())) return before;
  const action = createConnectedAction(spec, connector);
  actions.set(name, action);
  return action;
}
