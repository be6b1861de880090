// The page's own code against a running server.
import { createLocalBackendClient } from './local-backend-client.ts';

/** From now on this process is a page of the server. */
export async function standForPage({ origin, token }: { origin: string; token: string }): Promise<void> {
  const address = new URL(`${origin}/#fabrio-session=${token}`);
  const page = { location: address, history: { replaceState() {} }, addEventListener() {} };
  Object.assign(globalThis, { ...page, window: undefined });
  Object.assign(globalThis, { window: { localBackend: await createLocalBackendClient() } });
}
