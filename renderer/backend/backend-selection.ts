// Which object becomes `window.localBackend`: a host bridge is never replaced or extended; a web client from an
// earlier load gains the methods it lacks.
import type { OfferedBackend } from '../../config/contracts/local-backend-api.ts';

export interface BackendSelection {
  backend?: OfferedBackend;
  source: 'existing' | 'client' | 'existing-fallback' | 'merged';
}

/**
 * The outcome is only returned, with `source` telling how it came about. A createClient that fails
 * doesn't make this call reject.
 */
export async function selectLocalBackend(
  existing: OfferedBackend | undefined,
  createClient: () => Promise<OfferedBackend>,
): Promise<BackendSelection> {
  // Decided before createClient is called, so beside a host bridge no client is made at all.
  if (existing && !isWebClient(existing)) return { backend: existing, source: 'existing' };
  let client: OfferedBackend;
  try {
    client = await createClient();
  } catch (error) {
    console.warn('[startup] no client for the local server', error);
    // Without an older client the `backend` key is left out altogether, not set to undefined.
    return { ...(existing && { backend: existing }), source: 'existing-fallback' };
  }
  if (!existing) return { backend: client, source: 'client' };
  // `in` also looks along the prototype chain, so a method that the older client inherits counts
  // as present and stays its own.
  const missing = Object.entries(client).filter(
    ([name, member]) => typeof member === 'function' && !(name in existing),
  );
  if (!missing.length) return { backend: existing, source: 'existing' };
  const { projectReadWebFileSupportsAbort = false } = client;
  // A new object on the older client's prototype, so the older one itself stays as it was. The
  // abort flag comes along only with the new projectReadWebFile: it has to describe the method
  // that is really there.
  const merged: OfferedBackend = Object.assign(
    Object.create(Object.getPrototypeOf(existing)),
    existing,
    Object.fromEntries(missing),
    missing.some(([name]) => name === 'projectReadWebFile') && { projectReadWebFileSupportsAbort },
  );
  return { backend: merged, source: 'merged' };
}

export const hasDesktopAuthority = (backend: OfferedBackend): boolean =>
  backend.authorityDescriptor?.desktopAuthority === true;

function isWebClient(backend: OfferedBackend): boolean {
  return !hasDesktopAuthority(backend) && backend.runtimeKind === 'web-local-backend';
}
