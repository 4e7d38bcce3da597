/** Gives the mail views of a page the live list of the active account, and the list the engine's changes. */
import { createContext, useCallback, useContext, useEffect, useMemo, useRef, useState, type ReactNode } from 'react';
import type { AccountId } from '../../engine/accounts.ts';
import {
  eventFeedOf,
  feedSource,
  resolveLiveDataSource,
  type LiveDataSource,
  type LiveDataSourceDeps,
  type RealDataSource,
  type SubscribeEngineEvents,
} from './dataSource.ts';

interface DataSourceValue {
  source: RealDataSource | null;
  allowMock: boolean;
  onNeeded?: (() => void) | undefined;
}

const DataSourceContext = createContext<DataSourceValue>({ source: null, allowMock: false });

/** Null as long as there is none, and for a view that says it can do without. */
export function useDataSource(isNeeded = true): RealDataSource | null {
  const { source, onNeeded } = useContext(DataSourceContext);
  useEffect(() => {
    if (isNeeded) onNeeded?.();
  }, [isNeeded, onNeeded]);
  return isNeeded ? source : null;
}

/** Whether demonstration mail may stand in where there is none. */
export const useMockFallbackAllowed = (): boolean => useContext(DataSourceContext).allowMock;

export interface DataSourceProviderProps {
  source?: RealDataSource | null;
  subscribeEvents?: SubscribeEngineEvents | undefined;
  allowMock?: boolean;
  /** A view has asked for the source. */
  onNeeded?: () => void;
  children?: ReactNode;
}

export function DataSourceProvider({
  source = null,
  subscribeEvents,
  allowMock = false,
  onNeeded,
  children,
}: DataSourceProviderProps) {
  useEffect(
    () => (source && subscribeEvents ? subscribeEvents((event) => feedSource(source, event)) : undefined),
    [source, subscribeEvents],
  );
  const value = useMemo(() => ({ source, allowMock, onNeeded }), [source, allowMock, onNeeded]);
  return <DataSourceContext value={value}>{children}</DataSourceContext>;
}

const NOTHING_YET: LiveDataSource = { source: null, sourceMode: 'live' };

/**
 * For the root of a page. The list of the mailbox reads its own rows, so the source reads none until some view needs it.
 */
export function PageDataSource({
  deps,
  activeAccountId,
  children,
}: {
  deps: LiveDataSourceDeps;
  activeAccountId: AccountId | null;
  children: ReactNode;
}) {
  const [isNeeded, setNeeded] = useState(false);
  const onNeeded = useCallback(() => setNeeded(true), []);
  const isOpen = isNeeded && activeAccountId !== null;
  const { source, subscribeEvents } = useLiveDataSource(deps, activeAccountId ?? undefined, isOpen);
  return (
    <DataSourceProvider source={source} subscribeEvents={subscribeEvents} onNeeded={onNeeded}>
      {children}
    </DataSourceProvider>
  );
}

/**
 * The live list of the active account. Lists of other accounts stay open, so that coming back shows one at once while a
 * fresh one is read. `deps` are those of the first render.
 */
export function useLiveDataSource(
  deps: LiveDataSourceDeps = {},
  activeAccountId?: AccountId,
  isNeeded = true,
): LiveDataSource {
  const [firstDeps] = useState(deps);
  const [lives, setLives] = useState<ReadonlyMap<AccountId | undefined, LiveDataSource>>(new Map());
  const openSources = useRef(new Map<AccountId | undefined, RealDataSource>());
  const isMounted = useRef(false);

  useEffect(() => {
    const sources = openSources.current;
    isMounted.current = true;
    return () => {
      isMounted.current = false;
      for (const source of sources.values()) source.close();
      sources.clear();
    };
  }, []);

  useEffect(() => {
    if (!isNeeded) return undefined;
    const publish = (live: LiveDataSource) => {
      if (!isMounted.current) return live.source?.close();
      openSources.current.get(activeAccountId)?.close();
      if (live.source) openSources.current.set(activeAccountId, live.source);
      else openSources.current.delete(activeAccountId);
      setLives((before) => new Map(before).set(activeAccountId, live));
    };
    return keepResolving(firstDeps, activeAccountId, publish);
  }, [firstDeps, activeAccountId, isNeeded]);

  return lives.get(activeAccountId) ?? NOTHING_YET;
}

/** An account that was just added has no mail yet: its first change is the moment to ask again. */
function keepResolving(
  deps: LiveDataSourceDeps,
  accountId: AccountId | undefined,
  publish: (live: LiveDataSource) => void,
): () => void {
  let state: 'asking' | 'changed meanwhile' | 'waiting' = 'asking';
  const stopListening = eventFeedOf(deps)?.((event) => {
    if (event.event !== 'delta' || (accountId !== undefined && event.account_id !== accountId)) return;
    if (state === 'waiting') void resolve();
    else state = 'changed meanwhile';
  });
  async function resolve(): Promise<void> {
    state = 'asking';
    const live = await resolveLiveDataSource(deps, accountId);
    publish(live);
    if (live.source) stopListening?.();
    else if (state === 'asking') state = 'waiting';
    else await resolve();
  }
  void resolve();
  return () => stopListening?.();
}
