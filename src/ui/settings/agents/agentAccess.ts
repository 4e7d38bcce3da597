/** Turns the port for agents on and off, and keeps the settings in step with what the main process really did. */
import type { AgentAccessLiveStatus, AgentTokenResult } from '../../../../bridge/agentAccess.ts';
import type { TavrenBridge } from '../../../../bridge/bridge.ts';
import {
  isAgentTokenRef,
  sanitizeAgentPort,
  type AgentAccessSettings,
} from '../../../shared/settings/settingsFields.ts';
import { createPolled } from '../../createPolled.ts';
import { createStore } from '../../createStore.ts';
import type { SettingsStore } from '../../settingsStore.ts';
import { shownFailure } from '../../shownFailure.ts';
import { toasts } from '../../toast/toasts.ts';

export type AgentAccessBridge = TavrenBridge['settings']['agentAccess'];

type Work = 'switch' | 'token' | 'log';

export interface AgentAccessState {
  work: Work | null;
  /** A sentence. */
  fault: string | null;
  /** Only what was made while this is open; nobody can read it again. */
  token: string | null;
}

export const LOOK_EVERY_MS = 5000;

const NOT_SAVED = 'Could not save agent-access settings right now. Please try again.';
const NOT_REGENERATED = 'Could not regenerate the token right now. Please try again.';

export type AgentAccess = ReturnType<typeof createAgentAccess>;

export function createAgentAccess(bridge: () => AgentAccessBridge, settings: SettingsStore) {
  const state = createStore<AgentAccessState>({ work: null, fault: null, token: null });
  /** Null when nobody answers. */
  const status = createPolled<AgentAccessLiveStatus | null>(
    () =>
      bridge()
        .getStatus()
        .catch(() => null),
    LOOK_EVERY_MS,
  );
  const change = (part: Partial<AgentAccessState>) => state.set({ ...state.snapshot(), ...part });
  let isOpen = false;
  function fail(fault: string): void {
    change({ fault });
    // Whoever has left the settings meanwhile hears of it too.
    if (!isOpen) toasts.danger(fault, { durationMs: 15_000 });
  }
  const stored = () => settings.snapshot().settings.agentAccess;
  let last: Promise<unknown> = Promise.resolve();

  /** What was begun earlier ends first. */
  const inTurn = (act: () => Promise<unknown>) => (last = last.then(act));

  /**
   * A button takes no second click, but does not lose the one that also ended the typing of a port. The switch always
   * counts.
   */
  async function run(work: Work, act: () => Promise<unknown>): Promise<void> {
    if (work !== 'switch' && state.snapshot().work) return;
    change({ work, fault: null });
    await inTurn(act);
    if (state.snapshot().work === work) change({ work: null });
  }

  async function persist(next: AgentAccessSettings): Promise<void> {
    const saved = await settings.set({ agentAccess: next });
    if (!saved) {
      settings.forgetWriteFailure();
      return fail(NOT_SAVED);
    }
    const outcome = saved.agentAccessRuntime;
    if (outcome?.state !== 'failed') return;
    fail(
      next.enabled
        ? `Agent access is saved as on, but Tavren Mail isn’t listening for agents: ${outcome.error} Turn it off and on again, or change the port.`
        : `Agent access is saved as off, but the agent listener didn’t close cleanly: ${outcome.error}`,
    );
  }

  async function takeToken(answer: AgentTokenResult, refusal: string): Promise<void> {
    if (answer.status) status.set(answer.status);
    if (!answer.ok) return fail(answer.error || refusal);
    const tokenRef = [answer.tokenRef, answer.status.tokenRef].find(isAgentTokenRef);
    // It is shown whatever becomes of the settings: it is good already, and there is no second time.
    change({ token: answer.token || null });
    if (tokenRef) await persist({ enabled: true, port: sanitizeAgentPort(answer.status.port), tokenRef });
    void status.look();
  }

  async function movePort(port: number): Promise<void> {
    const answer = await bridge()
      .setPort(port)
      .catch(() => null);
    if (answer && 'ok' in answer) return fail(answer.error || 'Could not change the port.');
    if (answer) status.set(answer);
    await persist({ ...stored(), port: sanitizeAgentPort(answer?.port ?? port) });
    if (!answer) void status.look();
  }

  return {
    snapshot: state.snapshot,
    subscribe: state.subscribe,
    status,

    /** For as long as what it says can be seen. */
    attend(): () => void {
      isOpen = true;
      return () => void (isOpen = false);
    },

    turn: (isOn: boolean) =>
      run('switch', async () => {
        try {
          if (isOn) return await takeToken(await bridge().enable(stored().port), 'Could not turn agent access on.');
          status.set(await bridge().disable());
          change({ token: null });
          await persist({ ...stored(), enabled: false, tokenRef: null });
        } catch (error) {
          const reason = shownFailure(error, 'no reason was given');
          fail(`Could not turn agent access ${isOn ? 'on' : 'off'}: ${reason}`);
        }
      }),

    async regenerateToken(): Promise<void> {
      if (!stored().enabled || status.snapshot() === undefined) return;
      await run('token', async () => {
        try {
          await takeToken(await bridge().regenerateToken(), 'Could not regenerate the token.');
        } catch {
          fail(NOT_REGENERATED);
        }
      });
    },

    beginNewLog: () =>
      run('log', async () => {
        try {
          status.set(await bridge().beginNewLog());
        } catch (error) {
          fail(`Could not begin a new log: ${shownFailure(error, 'no reason was given')}`);
        }
      }),

    /** As it was typed. */
    takePort: (text: string) =>
      inTurn(async () => {
        const wanted = Number.parseInt(text, 10);
        const port = sanitizeAgentPort(wanted);
        const isNew = port !== stored().port;
        if (!isNew && port === wanted) return;
        change({ fault: null });
        if (isNew) await movePort(port);
        if (port === wanted || state.snapshot().fault) return;
        fail(`Only a port from 1024 to 65535 can be used, so it is ${port} now.`);
      }),
  };
}
