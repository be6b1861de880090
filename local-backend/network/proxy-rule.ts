// Reads the route that a system's proxy settings give for an address: "PROXY 10.0.0.2:3128; DIRECT".
import { isIPv6 } from 'node:net';
import { failure } from '../../config/contracts/failure.ts';

/** A proxy's URL, "direct", or "unusable" for what can't be read. */
export type ProxyPath = string;

const SCHEMES: Record<string, [scheme: string, port: number]> = {
  PROXY: ['http', 80],
  HTTP: ['http', 80],
  HTTPS: ['https', 443],
  SOCKS: ['socks4', 1080],
  SOCKS4: ['socks4', 1080],
  SOCKS5: ['socks5', 1080],
};
const DIRECTIVE = /^(\w+) ([a-z\d.-]+|\[([a-f\d:.]+)\])(?::(\d{1,5}))?$/i;

/** The proxy's URL; nothing for "DIRECT". */
export function desktopProxyEndpoint(directive: string): string | undefined {
  if (directive.toUpperCase() === 'DIRECT') return undefined;
  const [, keyword = '', host, ipv6, givenPort] = DIRECTIVE.exec(directive) ?? [];
  const [scheme, defaultPort] = SCHEMES[keyword.toUpperCase()] ?? [];
  const port = Number(givenPort ?? defaultPort);
  if (!scheme || port < 1 || port > 65535 || (ipv6 && !isIPv6(ipv6))) {
    throw failure('DESKTOP_PROXY_SCHEME_UNAVAILABLE');
  }
  return `${scheme}://${host}:${port}`;
}

export function proxyPaths(rule: string): ProxyPath[] {
  const directives = rule.split(';').map((directive) => directive.trim());
  const paths = directives.filter(Boolean).map((directive) => {
    try {
      return desktopProxyEndpoint(directive) ?? 'direct';
    } catch {
      return 'unusable';
    }
  });
  if (paths.length === 0) throw failure('DESKTOP_PROXY_SCHEME_UNAVAILABLE');
  return paths;
}
