// Which addresses of pages may be asked for, and where their hosts may lead.
import type { LookupAddress } from 'node:dns';
import { isIP } from 'node:net';
import { failure } from '../../../config/contracts/failure.ts';
import { isPrivateAddress, isProxyFakeAddress } from '../../network/address-class.ts';
import type { ResolvedAddress } from '../../network/pinned-request.ts';
import { bareHost, isLocalName } from '../../network/remote-url.ts';

export type LookupHost = (host: string) => Promise<LookupAddress[]>;

const MAX_URL_LENGTH = 2048;
const SCHEME = /^(?:[a-z][a-z\d+.-]*:|\/\/)/i;
/** Around the addresses that are reserved for examples, whole blocks are left alone here. */
const AROUND_EXAMPLES = /^(?:192\.0|198\.51|203\.0)\./;

/** The page's address without its fragment; "https" where no scheme is written. */
export function normalizeUrl(value: unknown): URL {
  const text = String(value ?? '').trim();
  if (text === '' || text.length > MAX_URL_LENGTH) throw failure('WEB_FETCH_URL_INVALID');
  const url = URL.parse(SCHEME.test(text) ? text : `https://${text}`);
  const isPlain = url && /^https?:$/.test(url.protocol) && !url.username && !url.password;
  if (!isPlain || !['', '80', '443'].includes(url.port)) throw failure('WEB_FETCH_URL_INVALID');
  const host = bareHost(url);
  if (host === '' || isLocalName(host)) throw failure('WEB_FETCH_PRIVATE_ADDRESS');
  url.hash = '';
  return url;
}

export function publicAddress(address: string): boolean {
  const mapped = /^::ffff:(.*)$/i.exec(address)?.[1];
  if (mapped !== undefined) return isIP(mapped) === 4 && publicAddress(mapped);
  return !isPrivateAddress(address) && !AROUND_EXAMPLES.test(address);
}

/** The address that answers for the host. One that isn't public among several refuses the whole name. */
export async function resolvePublicAddress(url: URL, lookupHost: LookupHost): Promise<ResolvedAddress> {
  const host = bareHost(url);
  const isLiteral = isIP(host) !== 0;
  const answers = isLiteral ? [{ address: host, family: isIP(host) }] : await lookupHost(host);
  const isAllowed = ({ address }: ResolvedAddress) =>
    publicAddress(address) || (!isLiteral && isProxyFakeAddress(address));
  const [first] = answers;
  if (!first || !answers.every(isAllowed)) throw failure('WEB_FETCH_PRIVATE_ADDRESS');
  return first;
}
