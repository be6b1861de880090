// Sends the requests of one turn. Each is on record before it leaves, and none is led elsewhere: it carries a key, and all that
// was said.
import { type Dispatcher, getGlobalDispatcher } from 'undici';
import { failure } from '../../../config/contracts/failure.ts';
import { errorCode } from '../../files/error-code.ts';
import { createDesktopProxyTransport } from '../../network/proxy-transport.ts';
import type { HttpTurnPlan } from '../drivers/provider-driver.ts';
import { providerHttpError } from '../drivers/provider-failures.ts';

export interface ProviderRequest {
  headers: Record<string, string>;
  body: string;
  signal: AbortSignal;
}

export interface ProviderHttpTransport {
  fetch(request: ProviderRequest): Promise<Response>;
  close(): Promise<void>;
}

/** The activity deadline of the turn decides, not the client. */
const PATIENT = { headersTimeout: 0, bodyTimeout: 0 };
/** Nobody has heard anything: it may be sent again. */
const UNREACHED: readonly unknown[] = [
  'ECONNREFUSED',
  'ENOTFOUND',
  'EAI_AGAIN',
  'EHOSTUNREACH',
  'ENETUNREACH',
];
const LOOPBACK = /^(?:localhost|.+\.localhost|::1|127\.\d+\.\d+\.\d+|::ffff:7f[0-9a-f]{2}:.*)$/;

export function isLoopbackEndpoint(endpoint: string): boolean {
  const host = URL.parse(endpoint)?.hostname ?? '';
  return LOOPBACK.test(host.replace(/^\[|\]$/g, '').toLowerCase());
}

/** To this machine directly, elsewhere by the provider's own proxy, or as the system's settings have it. */
function routeTo({ endpoint, proxyUrl }: Pick<HttpTurnPlan, 'endpoint' | 'proxyUrl'>) {
  const isNear = isLoopbackEndpoint(endpoint);
  if (isNear || proxyUrl) return createDesktopProxyTransport([isNear ? 'direct' : proxyUrl!], PATIENT);
  const patiently: Dispatcher.DispatcherComposeInterceptor = (dispatch) => (options, handler) =>
    dispatch({ ...options, ...PATIENT }, handler);
  return { dispatch: getGlobalDispatcher().compose(patiently), close: async () => {} };
}

export function createProviderHttpTransport(
  plan: Pick<HttpTurnPlan, 'endpoint' | 'proxyUrl'>,
  { admit }: { admit?: () => Promise<unknown> } = {},
): ProviderHttpTransport {
  const route = routeTo(plan);
  return Object.freeze({
    async fetch({ headers, body, signal }: ProviderRequest) {
      if (signal.aborted) throw signal.reason ?? failure('AGENT_REQUEST_CANCELLED');
      await admit?.();
      const init = { method: 'POST', headers, body, signal, redirect: 'manual', dispatcher: route };
      const response = await fetch(plan.endpoint, init as unknown as RequestInit).catch((error: unknown) => {
        throw UNREACHED.includes(errorCode((error as Error).cause))
          ? failure('AGENT_PROVIDER_UNREACHABLE', {}, { cause: error })
          : error;
      });
      if (response.status >= 300 && response.status < 400) throw await providerHttpError(response);
      return response;
    },
    close: () => route.close(),
  });
}
