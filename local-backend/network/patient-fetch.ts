// For services that answer only when their work is done: the usual client gives up after five minutes, whatever time its
// caller has.
import { Agent, type Dispatcher, ProxyAgent } from 'undici';

const PATIENT = { headersTimeout: 0, bodyTimeout: 0 };

/** `resolveProxy` answers as the system does: "DIRECT" or "PROXY host:port". The caller bounds the time. */
export function createPatientFetch(resolveProxy: (url: string) => Promise<string>): typeof fetch {
  const dispatchers = new Map<string, Dispatcher>();

  function dispatcherFor(rule: string): Dispatcher {
    let dispatcher = dispatchers.get(rule);
    if (!dispatcher) {
      const proxy = /^PROXY (\S+)$/.exec(rule)?.[1];
      dispatcher = proxy ? new ProxyAgent({ uri: `http://${proxy}`, ...PATIENT }) : new Agent(PATIENT);
      dispatchers.set(rule, dispatcher);
    }
    return dispatcher;
  }

  return async (input, init) => {
    const url = input instanceof Request ? input.url : String(input);
    const dispatcher = dispatcherFor(await resolveProxy(url));
    return fetch(input, { ...init, dispatcher } as RequestInit);
  };
}
