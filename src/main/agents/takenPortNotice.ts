/**
 * Tells of a start that found somebody else's program where agents expect this one. They call it as always, and give it their
 * token. Another program of the same user is no news: a second profile, for example.
 */
import type { AgentAccessLiveStatus } from '../../../bridge/agentAccess.ts';
import { askAtPause, type PatientDialogs } from '../../runtime/askAtPause.ts';
import type { AppWindow } from '../../runtime/desktop.ts';
import { createPortOwners } from './portOwners.ts';
import { PORT_PROBE_SPAN } from './userAgentPlane.ts';

export interface TakenPortPorts {
  dialogs: PatientDialogs;
  window(): AppWindow | null;
  owners?: Pick<ReturnType<typeof createPortOwners>, 'ofListener'>;
}

export function createTakenPortNotice({ dialogs, window, owners = createPortOwners() }: TakenPortPorts) {
  let found: Promise<{ taken: number; used: number } | null> = Promise.resolve(null);

  async function look(starting: Promise<AgentAccessLiveStatus>) {
    const { port: taken, listeningPort: used } = await starting;
    if (used === null || used === taken) return null;
    // While a second profile had the preferred port, agents were given one of the next.
    const isNear = used > taken && used <= taken + PORT_PROBE_SPAN;
    const passed = Array.from({ length: isNear ? used - taken : PORT_PROBE_SPAN + 1 }, (_, index) => taken + index);
    const listeners = await Promise.all(passed.map(owners.ofListener));
    const port = passed.find((_, index) => listeners[index] !== 'this_user');
    return port === undefined ? null : { taken: port, used };
  }

  return {
    /** The other program may be gone by the time that there is a window. */
    watch(starting: Promise<AgentAccessLiveStatus>): void {
      found = look(starting).catch(() => null);
    },
    async tell(): Promise<void> {
      const ports = await found;
      if (!ports) return;
      const { taken, used } = ports;
      const question = {
        type: 'info' as const,
        title: 'Port for agents is taken',
        message: 'Your agents may be talking to somebody else.',
        detail: `Another program has port ${taken}, where they expect Tavren Mail. Tavren Mail uses port ${used} for now. If you don’t know the other program, choose another port in Settings › Agent access, make a new token there, and give your agents both.`,
        buttons: ['OK'],
        defaultId: 0,
        cancelId: 0,
      };
      await askAtPause(dialogs, question, window() ?? undefined);
    },
  };
}
