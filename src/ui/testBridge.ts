/** For tests of pages: the real bridge over a main process that answers only what the test says. */
import { createBridge } from '../../bridge/bridge.ts';
import type { ResolvedAppearance } from '../../bridge/appearance.ts';

export const TEST_APPEARANCE: ResolvedAppearance = {
  theme: 'light',
  themePreference: 'light',
  density: 'comfortable',
  platform: 'linux',
  reducedMotion: false,
  motion: 'system',
  direction: 'ltr',
};

type Answer = (...args: never[]) => unknown;

/** Puts the bridge where the main process would. `push` sends to the page, as the main process would. */
export function installTestBridge(answers: Record<string, Answer> = {}) {
  const listeners = new Map<string, Set<(payload: unknown) => void>>();
  const bridge = createBridge({
    platform: TEST_APPEARANCE.platform,
    async invoke(channel, ...args) {
      const answer = answers[channel];
      if (!answer) throw new Error(`No handler registered for '${channel}'`);
      return answer(...(args as never[]));
    },
    send: (channel, ...args) => void answers[channel]?.(...(args as never[])),
    on(channel, listener) {
      const heard = listeners.get(channel) ?? new Set();
      listeners.set(channel, heard.add(listener));
      return () => void heard.delete(listener);
    },
    readSnapshot: () => TEST_APPEARANCE,
    pathForFile: () => '',
  });
  Object.assign(globalThis, { tavren: bridge });
  return {
    push(channel: string, payload: unknown): void {
      for (const listener of listeners.get(channel) ?? []) listener(payload);
    },
  };
}
