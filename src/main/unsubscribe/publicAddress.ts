/** Which addresses a link from a received message may make this computer post to: public ones alone. */
import { BlockList, isIPv4, isIPv6 } from 'node:net';

const special = new BlockList();
const IPV4_BLOCKS: [string, number][] = [
  ['0.0.0.0', 8],
  ['10.0.0.0', 8],
  ['100.64.0.0', 10],
  ['127.0.0.0', 8],
  ['169.254.0.0', 16],
  ['172.16.0.0', 12],
  ['192.0.0.0', 24],
  ['192.168.0.0', 16],
  ['198.18.0.0', 15],
  ['224.0.0.0', 3],
];
for (const [network, bits] of IPV4_BLOCKS) special.addSubnet(network, bits, 'ipv4');

/** Inside the public range these lead back to private addresses, or nowhere. */
const IPV6_SPECIAL: [first: number, second: number | undefined][] = [
  [0x2001, 0x0db8],
  [0x2001, 0x0000],
  [0x2002, undefined],
];

export function parseIpv6(text: string): number[] | null {
  if (!isIPv6(text) || text.includes('%')) return null;
  const withoutDots = text.replace(/\d+(?:\.\d+){3}$/, (dotted) => {
    const [a, b, c, d] = dotted.split('.').map(Number);
    return [(a! << 8) | b!, (c! << 8) | d!].map((group) => group.toString(16)).join(':');
  });
  const [left, right] = withoutDots.split('::').map((side) => side.split(':').filter(Boolean));
  const gap = 8 - left!.length - (right?.length ?? 0);
  return [...left!, ...Array<string>(right ? gap : 0).fill('0'), ...(right ?? [])].map((group) =>
    Number.parseInt(group, 16),
  );
}

/** Also true for whatever is no address. */
export function isPrivateIp(rawText: string): boolean {
  const text = rawText.trim().toLowerCase();
  if (isIPv4(text)) return special.check(text, 'ipv4');
  const groups = parseIpv6(text);
  if (!groups) return true;
  const [first, second] = groups;
  const isGlobal = first! >= 0x2000 && first! <= 0x3fff;
  return !isGlobal || IPV6_SPECIAL.some(([a, b]) => first === a && (b === undefined || second === b));
}
