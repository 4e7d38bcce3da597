/** What the pages ask of the assistant, and the stand-in for when there is none. An operation answers and never throws. */
import type { Entitlement } from './session.ts';

export type ConnectorError =
  | { kind: 'unauthorized' }
  | { kind: 'forbidden'; missing: Entitlement }
  | { kind: 'rate_limited'; retryAfterMs: number }
  | { kind: 'invalid_request'; message: string }
  | { kind: 'upstream'; message: string };

export type Result<Value> = { ok: true; value: Value } | { ok: false; error: ConnectorError };

export type Confidence = 'high' | 'medium' | 'low';

/** What an action elsewhere would do. Nothing of it has happened. */
export interface ActionPreview {
  humanSummary: string;
  steps: string[];
  reversibility: { kind: 'reversible'; undoUntil: string } | { kind: 'irreversible' };
  requiredEntitlement: Entitlement;
}

export interface CommandInterpretRequest {
  nlText: string;
  /** Where the user is, such as the open view. */
  appContext?: Record<string, string>;
}

export type CommandInterpretResponse =
  | { kind: 'answer'; text: string; confidence: Confidence }
  | { kind: 'previewed_action'; preview: ActionPreview }
  | { kind: 'search_results'; threadIds: string[] };

export interface TavrenConnector {
  commandInterpret(request: CommandInterpretRequest): Promise<Result<CommandInterpretResponse>>;
}

export const disconnectedConnector: TavrenConnector = {
  commandInterpret: async () => ({ ok: false, error: { kind: 'unauthorized' } }),
};
