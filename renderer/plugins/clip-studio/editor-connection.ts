// Finds the page of the clip editor on the local server, and makes sure that it is there before anything is shown.
import { failure, finding } from '../../../config/contracts/failure.ts';
import { objectOf } from '../../../config/contracts/json-values.ts';
import type { LocalBackend } from '../../../config/contracts/local-backend-api.ts';
import { isLoopbackHost } from '../../../config/contracts/values/loopback-url.ts';

export interface BrevloEditorConnection {
  /** The address of the page. */
  readonly ready: Promise<string>;
  /**
   * Breaks off a start that is still under way, waits until it has settled and then gives the
   * runtime back.
   */
  close(): Promise<void>;
}

const PAGE_MS = 15_000;
const LEFTOVER = /brevlo/i;
const LEFTOVER_CACHE = /^brevlo(?:-|$)/i;
/**
 * This name alone doesn't tell whose worker it is, so it counts only together with a stale cache.
 */
const GENERIC_WORKER = /\/sw\.js(?:\?.*)?$/;

/** Of the package that is installed. */
export async function brevloEditorAddress(backend: LocalBackend): Promise<string> {
  const { plugins = [] } = (await backend.pluginList()) ?? {};
  const address = plugins.find(({ id }) => id === 'clip-studio')?.staticEntryUrl;
  if (!address) throw failure('clip_editor_unreadable');
  // A relative entry address is completed with this origin; an absolute one keeps its own.
  const origin = isDesktop(backend) ? backend.agentBridgeOrigin : location.origin;
  return new URL(address, origin).href;
}

const isDesktop = (backend: LocalBackend) => backend.authorityDescriptor?.desktopAuthority === true;

/**
 * Begins at once, without waiting for anyone to read `ready`. The runtime is held from
 * `runtimeEnsure` until `close`, or until the start fails.
 */
export function bootBrevloEditorConnection(
  backend: LocalBackend,
  findAddress: () => Promise<string>,
  fetcher: typeof fetch = fetch,
): BrevloEditorConnection {
  const closing = new AbortController();
  let isHeld = false;
  const release = async () => {
    if (!isHeld) return;
    // Cleared before the wait, so that a second call meanwhile releases nothing twice.
    isHeld = false;
    await backend.runtimeRelease({ kind: 'agent-bridge' });
  };
  const requireOpen = () => {
    if (closing.signal.aborted) throw new DOMException('Editor closed', 'AbortError');
  };

  async function start(): Promise<string> {
    if (!backend.offers('runtimeEnsure', 'runtimeRelease')) throw failure('clip_editor_connection_missing');
    const { status, port } = objectOf(await backend.runtimeEnsure({ kind: 'agent-bridge' }));
    // Set before the status is looked at: a runtime that answers without being ready must be
    // released too.
    isHeld = true;
    if (status !== 'ready') throw failure('clip_editor_connection_not_ready');
    // Closing doesn't interrupt the wait for the runtime, so it is noticed only here.
    requireOpen();
    const address = await findAddress();
    if (isDesktop(backend)) requireOwnServer(address, backend.agentBridgeOrigin, port);
    await requirePage(address.split('#', 1)[0]!, fetcher, closing.signal);
    requireOpen();
    return address;
  }

  const ready = start().catch(async (error) => {
    // A release that fails must not hide why the start failed.
    await release().catch(() => {});
    throw error;
  });
  // Keeps a failed start that nobody waits for from being reported as an unhandled rejection.
  // Whoever awaits `ready` still gets the error.
  ready.catch(() => {});
  return Object.freeze({
    ready,
    async close() {
      closing.abort();
      // Without this wait, a runtime that is just being obtained would not count as held yet, and
      // would stay behind.
      await ready.catch(() => {});
      await release();
    },
  });
}

/**
 * The page must have the same origin as the bridge, which must be plain http on a loopback host.
 * `URL.parse` gives null for what is no address, and that fails the check. `URL.port` is empty for
 * the default port, hence the 80.
 */
function requireOwnServer(address: string, own: string | undefined, port: unknown): void {
  const [page, server] = [URL.parse(address), URL.parse(own ?? '')];
  const isOwn =
    server?.protocol === 'http:' &&
    isLoopbackHost(server.hostname) &&
    page?.origin === server.origin &&
    (port === undefined || Number(page.port || 80) === Number(port));
  if (!isOwn) throw failure('clip_editor_foreign_address');
}

async function requirePage(address: string, fetcher: typeof fetch, signal: AbortSignal): Promise<void> {
  const answer = await fetcher(address, {
    cache: 'no-store',
    signal: AbortSignal.any([signal, AbortSignal.timeout(PAGE_MS)]),
  });
  const isPage = answer.ok && /text\/html/i.test(answer.headers.get('content-type') ?? '');
  if (!isPage) throw failure('clip_editor_unreadable');
  if ((await answer.text()) === '') throw failure('clip_editor_empty');
}

/** Earlier builds of the editor left workers and caches that would answer in its place. */
export async function clearEditorLeftovers(): Promise<void> {
  const names = 'caches' in globalThis ? await caches.keys() : [];
  const stale = names.filter((name) => LEFTOVER_CACHE.test(name));
  // A page that comes from a file has none, and may not ask.
  const workers =
    globalThis.location?.protocol === 'file:'
      ? []
      : ((await navigator.serviceWorker?.getRegistrations()) ?? []);
  for (const worker of workers) {
    const scripts = [worker.active, worker.waiting, worker.installing].flatMap(
      (each) => each?.scriptURL ?? [],
    );
    const isLeft = scripts.some(
      (script) => LEFTOVER.test(script) || (stale.length > 0 && GENERIC_WORKER.test(script)),
    );
    if (isLeft) await worker.unregister();
  }
  for (const name of stale) await caches.delete(name);
}

/** What the status line says when one of the exchanges with the editor fails. */
export const brevloFailureText = (
  step: 'start' | 'sync' | 'asset-load' | 'asset-read' | 'asset-save' | 'export',
) => finding(`clip_editor_failed_${step.replace('-', '_')}`);
