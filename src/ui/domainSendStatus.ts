/** What Resend says of the user's own domains, for the settings and for every letter that is being written. */
import type { TavrenBridge } from '../../bridge/bridge.ts';
import type { DomainSendStatus } from '../../bridge/domainSend.ts';
import { getBridge } from './bridge/bridge.ts';
import { createStore } from './createStore.ts';
import { shownFailure } from './shownFailure.ts';

export type TavrenDomainSendBridge = TavrenBridge['settings']['domainSend'];

export type DomainSendLoad =
  | { kind: 'loading' }
  | { kind: 'ready'; status: DomainSendStatus }
  | { kind: 'error'; message: string };

/** `bridge` answers null in a build that can't send from a domain. */
export function createDomainSendStatus(bridge: () => Pick<TavrenDomainSendBridge, 'getStatus'> | null) {
  const { snapshot, subscribe, set } = createStore<DomainSendLoad>({ kind: 'loading' });
  let lastRead = 0;
  return {
    snapshot,
    subscribe,
    /** What is shown stays until the answer is there. */
    async load(): Promise<void> {
      const own = ++lastRead;
      const found = await Promise.resolve(bridge()?.getStatus()).then(
        (status): DomainSendLoad =>
          status ? { kind: 'ready', status } : { kind: 'error', message: 'This build can’t send from a domain.' },
        (error: unknown): DomainSendLoad => ({ kind: 'error', message: shownFailure(error, 'Nobody has answered.') }),
      );
      if (own === lastRead) set(found);
    },
    /** Another question has told it along with its answer. */
    take(status: DomainSendStatus): void {
      lastRead++;
      set({ kind: 'ready', status });
    },
  };
}

export const domainSendStatus = createDomainSendStatus(
  () => (getBridge().settings as Partial<TavrenBridge['settings']>).domainSend ?? null,
);

export const verifiedDomainsOf = (load: DomainSendLoad): string[] =>
  load.kind === 'ready' && load.status.available
    ? load.status.domains.filter(({ sendingVerified }) => sendingVerified).map(({ name }) => name)
    : [];
