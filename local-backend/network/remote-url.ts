import { isIP } from 'node:net';
import { failure } from '../../config/contracts/failure.ts';
import { isPrivateAddress } from './address-class.ts';

const MAX_LENGTH = 8192;

/** The URL, when it is one that may be fetched by its look. Where its host leads is checked by `publicLookup`. */
export function validateRemoteUrl(text: string): URL {
  const url = URL.parse(text);
  const isPlain = url && /^https?:$/.test(url.protocol) && !url.username && !url.password && url.hostname;
  if (!isPlain || text.length > MAX_LENGTH || url.href.length > MAX_LENGTH) {
    throw failure('BROWSER_IMPORT_MEDIA_URL_INVALID');
  }
  const host = bareHost(url);
  if (isLocalName(host) || (isIP(host) && isPrivateAddress(host))) {
    throw failure('BROWSER_IMPORT_PRIVATE_ADDRESS_BLOCKED');
  }
  return url;
}

/** The host as the name service and the address rules know it: no brackets, and no dot at its end. */
export function bareHost(url: URL): string {
  return url.hostname.toLowerCase().replace(/^\[|\]$|\.$/g, '');
}

/** Names that never leave the machine or its network. */
export function isLocalName(host: string): boolean {
  return /^localhost$|\.(?:localhost|local|internal)$/.test(host);
}
