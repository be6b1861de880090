// Finds the address of a host and refuses it unless every answer lies on the open internet.
import { lookup } from 'node:dns/promises';
import { isIP } from 'node:net';
import { failure } from '../../config/contracts/failure.ts';
import { isObject } from '../../config/contracts/json-values.ts';
import { isPrivateAddress, isProxyFakeAddress } from './address-class.ts';
import type { ResolvedAddress } from './pinned-request.ts';

export type DnsMode = 'auto' | 'system' | 'public-doh';
export type PublicDns = keyof typeof PUBLIC_DNS;

export interface PublicLookupOptions {
  dnsMode?: DnsMode;
  publicDns?: PublicDns;
  /** The system's proxy may carry the connection itself, once the host has proved to be public. */
  trustedProxyRoute?: boolean;
}

/** Name services that answer over https, at addresses that need no name service themselves. */
const PUBLIC_DNS = {
  primary: 'https://1.1.1.1/dns-query',
  alternate: 'https://223.5.5.5/resolve',
} as const;
const LOOKUP_MS = 10_000;
const IPV4_RECORD = 1;

/**
 * An unset or empty variable counts as 'auto'. The cast checks nothing; an unknown value is
 * refused by `publicLookup`.
 */
export function environmentDnsMode(): DnsMode {
  return (process.env.QUILLION_BROWSER_IMPORT_DNS_MODE || 'auto') as DnsMode;
}

export async function publicLookup(
  host: string,
  {
    dnsMode = environmentDnsMode(),
    publicDns = 'primary',
    trustedProxyRoute = false,
  }: PublicLookupOptions = {},
): Promise<ResolvedAddress> {
  // Covers a mode that came from the environment too. `Object.hasOwn` keeps out names that plain
  // objects inherit, such as 'toString'.
  if (!['auto', 'system', 'public-doh'].includes(dnsMode) || !Object.hasOwn(PUBLIC_DNS, publicDns)) {
    throw failure('BROWSER_IMPORT_DNS_MODE_INVALID');
  }
  const name = host.replace(/^\[|\]$/g, '');
  const answers = await inTime(answersFor(name, dnsMode, publicDns));
  // `every` is true for an empty list, so without the length check a name with no answer would
  // pass for a proxied one.
  const allFake = answers.length > 0 && answers.every(isProxyFakeAddress);
  // A fake address tells nothing of the real host, so a public service is asked as well. That call
  // must succeed even on the trusted route, where its result is then dropped for the fake address.
  // Its mode is no longer 'auto', so the recursion goes one level deep at most.
  if (allFake && dnsMode === 'auto') {
    const real = await publicLookup(name, { dnsMode: 'public-doh' });
    return trustedProxyRoute ? { address: answers[0] as string, family: 4 } : real;
  }
  if (allFake) throw failure('BROWSER_IMPORT_PROXY_DNS_ADDRESS_BLOCKED');
  if (answers.length === 0 || answers.some(isPrivateAddress)) {
    throw failure('BROWSER_IMPORT_PRIVATE_ADDRESS_BLOCKED');
  }
  const address = answers.find((answer) => isIP(answer) === 4) ?? (answers[0] as string);
  return { address, family: isIP(address) };
}

async function answersFor(name: string, dnsMode: DnsMode, publicDns: PublicDns): Promise<string[]> {
  // A literal address needs no lookup, but still passes through the caller's checks.
  if (isIP(name)) return [name];
  if (dnsMode === 'public-doh') return publicAnswers(name, PUBLIC_DNS[publicDns]);
  return (await lookup(name, { all: true, order: 'verbatim' })).map(({ address }) => address);
}

async function publicAnswers(name: string, service: string): Promise<string[]> {
  const answer = await askedService(`${service}?name=${encodeURIComponent(name)}&type=A`).catch((cause) => {
    throw failure('BROWSER_IMPORT_DNS_UNAVAILABLE', {}, { cause });
  });
  // An HTTP error arrives here as undefined and fails like a DNS error or a truncated answer.
  if (!isObject(answer) || answer.Status !== 0 || answer.TC === true) {
    throw failure('BROWSER_IMPORT_DNS_UNAVAILABLE');
  }
  const records = Array.isArray(answer.Answer) ? answer.Answer.filter(isObject) : [];
  // Alias records may stand beside the addresses and are dropped here.
  return records.filter(({ type }) => type === IPV4_RECORD).map(({ data }) => String(data));
}

async function askedService(address: string): Promise<unknown> {
  const response = await fetch(address, {
    headers: { accept: 'application/dns-json' },
    redirect: 'error',
    signal: AbortSignal.timeout(LOOKUP_MS),
  });
  return response.ok ? response.json() : undefined;
}

async function inTime<T>(answer: Promise<T>): Promise<T> {
  const late = Promise.withResolvers<never>();
  const timer = setTimeout(() => late.reject(failure('BROWSER_IMPORT_MEDIA_TIMEOUT')), LOOKUP_MS);
  try {
    // The race cancels nothing: a lookup that loses runs on, and its answer is ignored.
    return await Promise.race([answer, late.promise]);
  } finally {
    clearTimeout(timer);
  }
}
