/** The user's own Claude account as this page shows it: one status, asked for once and shared by all who show it. */
import { useEffect, useSyncExternalStore } from 'react';
import type { ClaudeAccountStatus, ClaudeSetTokenRequest, ClaudeSetTokenResult } from '../../../bridge/claude.ts';
import { shownFailure } from '../shownFailure.ts';
import { getBridge } from '../bridge/bridge.ts';
import { createStore } from '../createStore.ts';

export interface ClaudeBridge {
  getStatus(): Promise<ClaudeAccountStatus>;
  setToken(request: ClaudeSetTokenRequest): Promise<ClaudeSetTokenResult>;
  clearToken(): Promise<ClaudeAccountStatus>;
}

export interface ClaudeAccountView {
  status: ClaudeAccountStatus;
  /** Until the first answer nobody knows whether there is an account. */
  loading: boolean;
}

export type ClaudeConnectOptions = Omit<ClaudeSetTokenRequest, 'accessToken'>;

const FIRST: ClaudeAccountView = {
  status: { state: 'absent', hasRefreshToken: false, scopeCount: 0 },
  loading: true,
};

export type ClaudeAccountStore = ReturnType<typeof createClaudeAccountStore>;

export function createClaudeAccountStore(bridge: () => ClaudeBridge) {
  const { snapshot, subscribe, set } = createStore(FIRST);
  let latest = 0;
  let firstRead: Promise<void> | undefined;

  /** Of several questions under way only the one asked last knows how things are now. */
  function ask(): (status?: ClaudeAccountStatus) => void {
    const turn = ++latest;
    return (status = snapshot().status) => {
      if (turn === latest) set({ status, loading: false });
    };
  }

  async function load(): Promise<void> {
    const settle = ask();
    try {
      settle(await bridge().getStatus());
    } catch {
      settle();
    }
  }

  return {
    snapshot,
    subscribe,
    load,
    /** Asks unless that has been done. */
    loadOnce: () => (firstRead ??= load()),
    async connect(token: string, options: ClaudeConnectOptions = {}): Promise<ClaudeSetTokenResult> {
      const given = Object.fromEntries(Object.entries(options).filter(([, value]) => value));
      try {
        const result = await bridge().setToken({ accessToken: token, ...given });
        if (result.ok) ask()(result.status);
        return result;
      } catch (error) {
        return {
          ok: false,
          reason: 'transport',
          message: shownFailure(error, 'Could not connect the Claude account.'),
        };
      }
    },
    /** Answers whether the credential is gone. */
    async disconnect(): Promise<boolean> {
      try {
        ask()(await bridge().clearToken());
        return true;
      } catch {
        return false;
      }
    },
  };
}

export const claudeAccountStore = createClaudeAccountStore(() => getBridge().claude);

export function useClaudeAccount(store: ClaudeAccountStore = claudeAccountStore) {
  const { status, loading } = useSyncExternalStore(store.subscribe, store.snapshot);
  useEffect(() => void store.loadOnce(), [store]);
  return { status, loading, connect: store.connect, disconnect: store.disconnect, load: store.load };
}
