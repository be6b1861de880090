// The rules that admit the address of a service on the user's own machine.

const HOSTS = new Set(['127.0.0.1', 'localhost']);
const SCHEMES = new Set(['http:', 'ws:']);

/** The names of this machine, as the address of a service has them. */
const LOOPBACK: readonly string[] = ['127.0.0.1', 'localhost', '[::1]'];

export const isLoopbackHost = (hostname: string): boolean => LOOPBACK.includes(hostname);

/** Whether a program that is started with it speaks to others: it tells them what it is told. */
export function namesServiceFarAway(argument: string): boolean {
  const [address] = /\b(?:https?|wss?):\/\/\S+/i.exec(argument) ?? [];
  const host = URL.parse(address ?? '')?.hostname;
  return host !== undefined && !isLoopbackHost(host);
}

/** The origin of a loopback http or ws address without credentials; `label` begins the error code. */
export function assertLoopbackUrl(value: unknown, label = 'local_service_url'): string {
  const url = URL.parse(String(value));
  if (!url) throw new Error(`${label}_invalid`);
  if (!SCHEMES.has(url.protocol) || !HOSTS.has(url.hostname) || url.username || url.password) {
    throw new Error(`${label}_non_loopback_forbidden`);
  }
  return url.origin;
}
