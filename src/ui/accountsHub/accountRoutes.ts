/** Where an account's mail is read, in the store of this computer or in the cloud, and whether it may be changed. */
import { useEffect, useState } from 'react';
import type { AccountRoutes } from '../../../bridge/reader.ts';
import { fieldsOf, isNonEmptyText, isOneOf } from '../../../bridge/values.ts';
import type { AccountSource } from '../../engine/accounts.ts';
import { getBridge } from '../bridge/bridge.ts';

export type AccountRouteMap = AccountRoutes;
export type AccountRoute = AccountRouteMap[string];

/** A page's record of an account or the engine's own, as far as its route goes. */
export interface RouteInput {
  accountId?: string;
  account_id?: string;
  source?: AccountSource;
  capabilities?: unknown;
  route?: AccountRoute['route'];
  writable?: boolean;
}

const isRoute = (value: unknown): value is AccountRoute['route'] => isOneOf(['engine', 'platform'], value);

export const accountIdOf = ({ accountId, account_id }: RouteInput): string | undefined => accountId ?? account_id;

export function asRouteInput(value: unknown): RouteInput {
  const { route, writable, ...rest } = fieldsOf(value);
  return { ...rest, ...(isRoute(route) && { route }), ...(typeof writable === 'boolean' && { writable }) };
}

export function resolveAccountRoute(account: unknown, routes?: AccountRouteMap | null): AccountRoute {
  const input = asRouteInput(account);
  const listed = asRouteInput(routes?.[accountIdOf(input) ?? '']);
  if (listed.route !== undefined && listed.writable !== undefined) {
    return { route: listed.route, writable: listed.writable };
  }
  const isPlatform = input.source === 'platform';
  return {
    route: input.route ?? (isPlatform ? 'platform' : 'engine'),
    writable: input.writable ?? (!isPlatform || fieldsOf(input.capabilities).send === true),
  };
}

function parseRoutes(answer: unknown): AccountRouteMap {
  const valid = Object.entries(fieldsOf(answer)).flatMap(([accountId, row]) => {
    const { route, writable } = asRouteInput(row);
    if (!isNonEmptyText(accountId.trim()) || route === undefined || writable === undefined) return [];
    return [[accountId, { route, writable }] as const];
  });
  return Object.fromEntries(valid);
}

/** Empty until the main process has answered, and whenever it can't. */
export function useAccountRoutes(): AccountRouteMap {
  const [routes, setRoutes] = useState<AccountRouteMap>({});
  useEffect(() => {
    const { live } = getBridge();
    let isShown = true;
    const read = async () => {
      let answer: unknown;
      try {
        answer = await live.accountRoutes();
      } catch {
        // Without an answer each account's own record decides.
      }
      if (isShown) setRoutes(parseRoutes(answer));
    };
    const endings = [
      live.onEngineEvent((event) => void (event.event === 'account_state' && read())),
      live.onAccountRoutesChanged(() => void read()),
    ];
    const onFocus = () => void read();
    window.addEventListener('focus', onFocus);
    void read();
    return () => {
      isShown = false;
      window.removeEventListener('focus', onFocus);
      for (const end of endings) end();
    };
  }, []);
  return routes;
}
