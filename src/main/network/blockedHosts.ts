/** Names and addresses from which nothing is fetched for a message: this computer and its own network. */
import { BlockList, isIP } from 'node:net';

const refused = new BlockList();
refused.addSubnet('0.0.0.0', 8, 'ipv4');
refused.addSubnet('10.0.0.0', 8, 'ipv4');
refused.addSubnet('127.0.0.0', 8, 'ipv4');
// Among them the one under which a hosted machine tells its secrets
refused.addSubnet('169.254.0.0', 16, 'ipv4');
refused.addSubnet('172.16.0.0', 12, 'ipv4');
refused.addSubnet('192.168.0.0', 16, 'ipv4');
refused.addAddress('::', 'ipv6');
refused.addAddress('::1', 'ipv6');
refused.addSubnet('fe80::', 10, 'ipv6');
refused.addSubnet('fc00::', 7, 'ipv6');

/** An IPv4 address inside an IPv6 one is judged as what it is. */
export function isBlockedHost(hostname: string): boolean {
  const host = hostname
    .toLowerCase()
    .replace(/^\[|\]$/g, '')
    .replace(/\.$/, '');
  if (!host || host === 'localhost' || /\.(?:localhost|local)$/.test(host)) return true;
  const family = isIP(host);
  if (family === 0) return host.includes(':');
  return refused.check(host, family === 4 ? 'ipv4' : 'ipv6');
}
