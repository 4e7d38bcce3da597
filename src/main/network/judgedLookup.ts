/** Judges the addresses of a host at the moment of a connection, when its name can no longer change its answer. */
import type { LookupAddress } from 'node:dns';
import type { LookupFunction } from 'node:net';
import { callbackify } from 'node:util';

export type ResolveHost = (host: string) => Promise<LookupAddress[]>;

/** Connects to what `judge` leaves of a host's addresses; it throws for a host that must not be reached. */
export function judgedLookup(
  resolve: ResolveHost,
  judge: (host: string, addresses: LookupAddress[]) => LookupAddress[],
): LookupFunction {
  const find = callbackify(async (host: string) => judge(host, await resolve(host)));
  return (host, options, callback) =>
    find(host, (error, addresses) => {
      if (error) callback(error, '');
      else if (options.all) callback(null, addresses);
      else callback(null, addresses[0]!.address, addresses[0]!.family);
    });
}
