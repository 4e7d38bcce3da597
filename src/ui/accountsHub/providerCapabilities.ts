/**
 * What the engine last said of each account's calendars and contacts: whether the provider lets them be read. An account
 * that was never reported has no entry, which claims nothing.
 */
import type { AccountId } from '../../engine/accounts.ts';
import type { EngineEvent, EventOf } from '../../engine/events.ts';

export type ProviderCapability = 'calendar' | 'contacts';

export interface CapabilityStatus {
  state: 'not_connected' | 'syncing' | 'ok' | 'error';
  lastOkMs: number | null;
  errorClass: string | null;
}

export type CapabilityMap = Readonly<Record<AccountId, Partial<Record<ProviderCapability, CapabilityStatus>>>>;

export const EMPTY_CAPABILITY_MAP: CapabilityMap = {};

const statusOf = ({ state, last_ok_ms, error_class }: EventOf<'provider_capability_status'>): CapabilityStatus => ({
  state: state as CapabilityStatus['state'],
  lastOkMs: last_ok_ms ?? null,
  errorClass: error_class ?? null,
});

/** The same map for an event that changes nothing. */
export function applyCapabilityEvent(map: CapabilityMap, event: EngineEvent): CapabilityMap {
  if (event.event !== 'provider_capability_status') return map;
  const { account_id: accountId, capability } = event;
  const status = statusOf(event);
  const known = map[accountId]?.[capability];
  const isRepeated =
    known?.state === status.state && known.lastOkMs === status.lastOkMs && known.errorClass === status.errorClass;
  return isRepeated ? map : { ...map, [accountId]: { ...map[accountId], [capability]: status } };
}

type Watcher = (accountId: AccountId, capability: ProviderCapability, status: CapabilityStatus) => void;

export interface CapabilityEvents {
  onEngineEvent(listener: (event: EngineEvent) => void): () => void;
}

export type CapabilityStore = ReturnType<typeof createCapabilityStore>;

/** With `events` of its own it listens for as long as somebody listens to it; otherwise events are pushed to it. */
export function createCapabilityStore(events?: () => CapabilityEvents) {
  let map = EMPTY_CAPABILITY_MAP;
  const listeners = new Set<(map: CapabilityMap) => void>();
  const watchers = new Set<Watcher>();
  let endEvents: (() => void) | undefined;

  function change(next: CapabilityMap): void {
    if (next === map) return;
    map = next;
    for (const listener of listeners) listener(map);
  }

  function push(event: EngineEvent): void {
    if (event.event === 'account_state' && event.state.state === 'removed' && map[event.account_id]) {
      const { [event.account_id]: _, ...others } = map;
      return change(others);
    }
    if (event.event !== 'provider_capability_status') return;
    // Also a repeated report answers somebody who waits for one.
    for (const watcher of watchers) watcher(event.account_id, event.capability, statusOf(event));
    change(applyCapabilityEvent(map, event));
  }

  function join<Member>(members: Set<Member>, member: Member): () => void {
    members.add(member);
    endEvents ??= events?.().onEngineEvent(push);
    return () => {
      members.delete(member);
      if (listeners.size + watchers.size > 0) return;
      endEvents?.();
      endEvents = undefined;
    };
  }

  return {
    get: () => map,
    push,
    subscribe: (listener: (map: CapabilityMap) => void) => join(listeners, listener),

    /** Begun before the user is asked for a permission, so that no answer is missed. */
    watchGranted(accountId: AccountId, capability: ProviderCapability) {
      const { promise, resolve } = Promise.withResolvers<CapabilityStatus | null>();
      let lastSeen: CapabilityStatus | null = null;
      let deadline: ReturnType<typeof setTimeout> | undefined;
      const end = (status: CapabilityStatus | null) => {
        clearTimeout(deadline);
        leave();
        resolve(status);
      };
      const leave = join<Watcher>(watchers, (reportedId, reported, status) => {
        if (reportedId !== accountId || reported !== capability) return;
        lastSeen = status;
        if (status.state === 'syncing' || status.state === 'ok') end(status);
      });
      return {
        /** The status that shows the permission, or at the deadline whatever was last reported. */
        settle(withinMs: number): Promise<CapabilityStatus | null> {
          deadline ??= setTimeout(() => end(lastSeen), withinMs);
          return promise;
        },
        cancel: () => end(null),
      };
    },
  };
}

const pageStore = createCapabilityStore();

/** The page's one store. The live account store hands it every event of the engine. */
export const providerCapabilityStore = (): CapabilityStore => pageStore;
