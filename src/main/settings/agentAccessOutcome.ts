/** Tells whoever changed the settings of agent access what became of the change. */
import type { AgentAccessOutcome } from '../../../bridge/settings.ts';

/** What the runtime for agents says of itself. */
export interface AgentAccessStatus {
  enabled: boolean;
  /** Null while nothing listens. */
  listeningPort: number | null;
  collisionMessage: string | null;
}

const NOT_LISTENING = 'Agent access is saved as on, but Tavren Mail could not start listening for agents.';

/** `sync` is the runtime taking over the stored settings; null without a runtime. A failure is an outcome, never a throw. */
export async function reconcileAgentAccessAfterWrite(
  sync: Promise<AgentAccessStatus> | null,
): Promise<AgentAccessOutcome> {
  if (!sync) return { state: 'deferred' };
  try {
    const { enabled, listeningPort, collisionMessage } = await sync;
    if (enabled && listeningPort === null) return { state: 'failed', error: collisionMessage ?? NOT_LISTENING };
    return { state: 'applied', listeningPort };
  } catch (error) {
    return { state: 'failed', error: error instanceof Error ? error.message : String(error) };
  }
}
