// For services that answer only when their work is done: the usual client gives up after five minutes, whatever time its
// caller has.
import { proxyPaths } from './proxy-rule.ts';
import type { DesktopProxyTransport } from './proxy-transport.ts';

const PATIENT = { headersTimeout: 0, bodyTimeout: 0 };

/** `resolveProxy` answers as the system does: "PROXY host:port; DIRECT". The caller bounds the time. */
export function createPatientFetch(resolveProxy: (url: string) => Promise<string>): typeof fetch {
  const transports = new Map<string, DesktopProxyTransport>();

  return async (input, init) => {
    const { createDesktopProxyTransport } = await import('./proxy-transport.ts');
    const rule = await resolveProxy(input instanceof Request ? input.url : String(input));
    const dispatcher = transports.get(rule) ?? createDesktopProxyTransport(proxyPaths(rule), PATIENT);
    transports.set(rule, dispatcher);
    return fetch(input, { ...init, dispatcher } as unknown as RequestInit);
  };
}
