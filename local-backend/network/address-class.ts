// Which addresses lie on the open internet: the one table for everything that is fetched from outside.
import { BlockList, isIP } from 'node:net';

/** "private" is a home's or a company's own network; "special" is this machine, a group, or nobody's. */
export type AddressClass = 'public' | 'private' | 'special';

/** The virtual machines of a large hosting service find their host, with its secrets, at this public-looking address. */
const HOSTING_PLATFORM = '168.63.129.16/32';

const PRIVATE = blockList('10.0.0.0/8', '172.16.0.0/12', '192.168.0.0/16', 'fc00::/7');
const SPECIAL = blockList(
  '0.0.0.0/8',
  '100.64.0.0/10',
  '127.0.0.0/8',
  '169.254.0.0/16',
  '192.0.0.0/24',
  '192.0.2.0/24',
  '198.18.0.0/15',
  '198.51.100.0/24',
  '203.0.113.0/24',
  '224.0.0.0/3',
  HOSTING_PLATFORM,
  '2001::/23',
  '2001:db8::/32',
  '2002::/16',
  '3fff::/20',
);
const GLOBAL_IPV6 = blockList('2000::/3');
/** What a local proxy answers in place of the real address when it carries the connection itself. */
const PROXY_FAKE = blockList('198.18.0.0/15');

/** The class of the address as it is written; what is no address, or names a network card ("%eth0"), is "special". */
export function addressClass(address: string): AddressClass {
  const family = isIP(address);
  if (family === 0 || address.includes('%')) return 'special';
  if (family === 6 && embeddedIpv4(address) !== undefined) return 'special';
  if (includes(PRIVATE, address)) return 'private';
  if (includes(SPECIAL, address)) return 'special';
  return family === 4 || includes(GLOBAL_IPV6, address) ? 'public' : 'special';
}

/** Whether nothing may be fetched from there. An IPv4 address in IPv6 clothes is judged as what it is. */
export function isPrivateAddress(address: string): boolean {
  const bare = address.replace(/%.*$/, '');
  return addressClass(embeddedIpv4(bare) ?? bare) !== 'public';
}

export function isProxyFakeAddress(address: string): boolean {
  return isIP(address) === 4 && includes(PROXY_FAKE, address);
}

/** The IPv4 address that a mapped (::ffff:…), translated (64:ff9b::…) or tunnelled (2002:…) address leads to. */
function embeddedIpv4(address: string): string | undefined {
  if (isIP(address) !== 6) return undefined;
  const groups = ipv6Groups(address);
  const start = groups.slice(0, 6).join();
  if (start === '0,0,0,0,0,65535' || start === '100,65435,0,0,0,0') return dotted(groups[6], groups[7]);
  return groups[0] === 0x2002 ? dotted(groups[1], groups[2]) : undefined;
}

function ipv6Groups(address: string): number[] {
  const canonical = new URL(`http://[${address}]`).hostname.slice(1, -1);
  const [head = '', tail = ''] = canonical.split('::').map((part) => part && `${part}:`);
  const numbers = (part: string) =>
    part
      .split(':')
      .slice(0, -1)
      .map((group) => Number.parseInt(group, 16));
  const [before, after] = [numbers(head), numbers(tail)];
  return [...before, ...Array(8 - before.length - after.length).fill(0), ...after];
}

function dotted(high = 0, low = 0): string {
  return [high >> 8, high & 255, low >> 8, low & 255].join('.');
}

function includes(list: BlockList, address: string): boolean {
  return list.check(address, isIP(address) === 6 ? 'ipv6' : 'ipv4');
}

function blockList(...ranges: string[]): BlockList {
  const list = new BlockList();
  for (const range of ranges) {
    const [network = '', bits] = range.split('/');
    list.addSubnet(network, Number(bits), network.includes(':') ? 'ipv6' : 'ipv4');
  }
  return list;
}
