// Hosts that are reached without the proxy, as the systems write them: names, "*" anywhere, and ranges of addresses.
import { BlockList, isIP } from 'node:net';

export const LOOPBACK = ['localhost', '127.0.0.1', '::1'];

export function isBypassed(hostname: string, exceptions: readonly string[]): boolean {
  // A URL writes an IPv6 host as "[::1]"; with the brackets it would equal no entry and count as
  // no address.
  const host = hostname.replace(/^\[|\]$/g, '').toLowerCase();
  return [...LOOPBACK, ...exceptions].some((entry) => isException(host, entry.trim().toLowerCase()));
}

function isException(host: string, entry: string): boolean {
  // IPv6 addresses have no dots either, hence the second condition.
  if (entry === '<local>') return !host.includes('.') && !isIP(host);
  if (entry.includes('/')) return isInRange(host, entry);
  // "*.example.org" becomes ".example.org", which takes in example.org itself and all names below
  // it.
  const name = entry.replace(/^\*(?=\.)/, '');
  if (host === name.replace(/^\./, '') || (name.startsWith('.') && host.endsWith(name))) return true;
  const parts = name.split('*').map((part) => RegExp.escape(part));
  return parts.length > 1 && new RegExp(`^${parts.join('.*')}$`).test(host);
}

function isInRange(host: string, range: string): boolean {
  const family = isIP(host) === 6 ? 'ipv6' : 'ipv4';
  // Names are not looked up, so they lie in no range.
  return isIP(host) !== 0 && blockOf(range)?.check(host, family) === true;
}

/** Nothing for what is no range. */
function blockOf(range: string): BlockList | undefined {
  const [address = '', bits = ''] = range.split('/');
  const list = new BlockList();
  try {
    list.addSubnet(address, Number(bits || 'none'), isIP(address) === 6 ? 'ipv6' : 'ipv4');
    return list;
  } catch {
    return undefined;
  }
}
