// Where the local server is, for a page without a host.
import { assertLoopbackUrl, isLoopbackHost } from '../../config/contracts/values/loopback-url.ts';

const DEFAULT_ORIGIN = 'http://127.0.0.1:17331';

export function backendOrigin(pageOrigin: string, configured?: string, isPhone = false): string {
  // A phone has no server but the one that it got the page from, whatever that is called.
  if (isPhone) return new URL(pageOrigin).origin;
  if (configured) return assertLoopbackUrl(configured, 'local_backend_origin');
  return isPrivateNetworkOrigin(pageOrigin) ? new URL(pageOrigin).origin : DEFAULT_ORIGIN;
}

export function isPrivateNetworkOrigin(origin: string): boolean {
  const url = URL.parse(origin);
  if (!url || !/^https?:$/.test(url.protocol) || url.username || url.password) return false;
  const host = url.hostname.toLowerCase();
  if (isLoopbackHost(host)) return true;
  if (!/^\d{1,3}(?:\.\d{1,3}){3}$/.test(host)) return false;
  const [first = 0, second = 0, ...rest] = host.split('.').map(Number);
  if ([first, second, ...rest].some((group) => group > 255)) return false;
  return (
    first === 10 ||
    (first === 192 && second === 168) ||
    (first === 172 && second >= 16 && second <= 31) ||
    (first === 100 && second >= 64 && second <= 127) ||
    (first === 198 && (second === 18 || second === 19))
  );
}
