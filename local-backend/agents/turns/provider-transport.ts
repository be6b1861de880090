// Sends the requests of one turn. Each is on record before it leaves, and none is led elsewhere: it carries a key, and all that
// was said.
import type { Dispatcher } from 'undici';
import { failure } from '../../../config/contracts/failure.ts';
import { errorCode } from '../../files/error-code.ts';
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
async function routeTo({ endpoint, proxyUrl }: Pick<HttpTurnPlan, 'endpoint' | 'proxyUrl'>) {
  const isNear = isLoopbackEndpoint(endpoint);
  if (isNear || proxyUrl) {
    const { createDesktopProxyTransport } = await import('../../network/proxy-transport.ts');
    return createDesktopProxyTransport([isNear ? 'direct' : proxyUrl!], PATIENT);
  }
  const { getGlobalDispatcher } = await import('undici');
  // The system's settings may be in force only from the first request on.
  const dispatch: Dispatcher['dispatch'] = (options, handler) =>
    getGlobalDispatcher().dispatch({ ...options, ...PATIENT }, handler);
  return { dispatch, close: async () => {} };
}

export function createProviderHttpTransport(
  plan: Pick<HttpTurnPlan, 'endpoint' | 'proxyUrl'>,
  { admit }: { admit?: () => Promise<unknown> } = {},
): ProviderHttpTransport {
  let route: ReturnType<typeof routeTo> | undefined;
  return Object.freeze({
    async fetch({ headers, body, signal }: ProviderRequest) {
      if (signal.aborted) throw signal.reason ?? failure('AGENT_REQUEST_CANCELLED');
      await admit?.();
      route ??= routeTo(plan);
      const init = { method: 'POST', headers, body, signal, redirect: 'manual', dispatcher: await route };
      const response = await fetch(plan.endpoint, init as unknown as RequestInit).catch((error: unknown) => {
        throw UNREACHED.includes(errorCode((error as Error).cause))
          ? failure('AGENT_PROVIDER_UNREACHABLE', {}, { cause: error })
          : error;
      });
      if (response.status >= 300 && response.status < 400) throw await providerHttpError(response);
      return response;
    },
    close: async () => (await route)?.close(),
  });
}
