/** Says whether the assistant may be asked to act at all. Nothing here lets it: that takes the user's yes each time. */
import type { AutonomyLevel } from '../engine/commands.ts';

export type DialStop = AutonomyLevel;

export type GateDecision = { blocked: false } | { blocked: true; reason: string };

export const COMMIT_ALLOWED_STOPS: ReadonlySet<unknown> = new Set<DialStop>(['confirm', 'auto']);

const BLOCK_COPY: Partial<Record<string, string>> = {
  observe: 'Autonomy is set to Observe — Tavren surfaces, you act. Raise it to Confirm to act here.',
  propose: 'Autonomy is set to Propose — Tavren drafts, you decide. Raise it to Confirm to act here.',
};
const OTHERWISE = 'This autonomy level does not permit Tavren to act here. Raise the dial to Confirm.';

export const autonomyAllowsCommit = (stop: unknown): boolean => COMMIT_ALLOWED_STOPS.has(stop);

export const evaluateAutonomyGate = (stop: DialStop): GateDecision =>
  autonomyAllowsCommit(stop) ? { blocked: false } : { blocked: true, reason: BLOCK_COPY[stop] ?? OTHERWISE };
