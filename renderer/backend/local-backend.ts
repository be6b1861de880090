// The one accessor through which the whole page reaches its backend.
import { DEFAULT_PROJECT_ID } from '../../config/contracts/identifiers.ts';
import type { LocalBackend, RenderedClip, RenderedFilm } from '../../config/contracts/local-backend-api.ts';
import type {
  DirectorComparisonMetrics,
  DirectorComparisonRequest,
} from '../../config/contracts/media/director-snapshots.ts';
import { SERVER_OPERATIONS } from '../../config/contracts/operations/index.ts';
import { hasDesktopAuthority, selectLocalBackend } from './backend-selection.ts';
import { isPairedPage } from './bridge-session.ts';
import { type CanvasScope, scopedToCanvas } from './canvas-scope.ts';

declare global {
  interface Window {
    localBackend?: LocalBackend;
  }
}

export type { CanvasScope, LocalBackend };

/** The host's bridge has no versions of texts, and carries no video bytes: the server does that work over HTTP. */
const SERVER_METHODS = Object.keys(SERVER_OPERATIONS);
const completed = new WeakMap<LocalBackend, LocalBackend>();

/** The backend object, or a view of it that fills in the scope's canvas. Nothing where there is no page. */
export function getLocalBackend(scope?: CanvasScope): LocalBackend | undefined {
  const backend = globalThis.window?.localBackend;
  if (!backend) return undefined;
  const complete = hasDesktopAuthority(backend) ? completeBridge(backend) : backend;
  return scope ? scopedToCanvas(complete, scope) : complete;
}

export async function ensureLocalBackend(remoteNodePicker = false): Promise<void> {
  const existing = window.localBackend;
  const { backend } = await selectLocalBackend(existing, async () => {
    const { createLocalBackendClient } = await import('./local-backend-client.ts');
    return createLocalBackendClient({ remoteNodePicker: remoteNodePicker || isPairedPage() });
  });
  if (backend && backend !== existing) window.localBackend = backend;
}

function completeBridge(bridge: LocalBackend): LocalBackend {
  let complete = completed.get(bridge);
  if (!complete) {
    const transport = () => import('./http-transport.ts');
    let finalizer: Promise<(clip: RenderedClip) => Promise<unknown>> | undefined;
    complete = {
      ...Object.fromEntries(
        SERVER_METHODS.map((method) => [
          method,
          async (payload: Record<string, unknown>) => (await transport()).callServer(method, payload),
        ]),
      ),
      async clipFinalizeRendered(clip: RenderedClip) {
        finalizer ??= transport().then(({ createDesktopClipRenderedFinalizer }) =>
          createDesktopClipRenderedFinalizer(),
        );
        return (await finalizer)(clip);
      },
      async directorFinalizeRendered(film: RenderedFilm) {
        return (await transport()).createDesktopDirectorRenderedFinalizer()(film);
      },
      ...bridge,
      /** The host compares within the first project only, and only where its Python is installed. */
      async directorModelCompare(request: DirectorComparisonRequest) {
        if (request.projectId === DEFAULT_PROJECT_ID) {
          const compared = await bridge.directorModelCompare!(request);
          if (compared.ok || compared.error.phase !== 'readiness') return compared;
        }
        const answer = await (await transport()).callServer('directorModelCompare', { ...request });
        return answer as DirectorComparisonMetrics;
      },
    };
    completed.set(bridge, complete);
  }
  return complete;
}
