// What this page's backend offers: the host's bridge with what the server does for it, or the HTTP client. Everybody else
// reaches it through `local-backend.ts`.
import { DEFAULT_PROJECT_ID } from '../../config/contracts/identifiers.ts';
import type { OfferedBackend, RenderedClip, RenderedFilm } from '../../config/contracts/local-backend-api.ts';
import type {
  DirectorComparisonMetrics,
  DirectorComparisonRequest,
} from '../../config/contracts/media/director-snapshots.ts';
import { SERVER_OPERATIONS } from '../../config/contracts/operations/index.ts';
import { registerExitGuard } from '../persistence/persistence-registry.ts';
import { hasDesktopAuthority, selectLocalBackend } from './backend-selection.ts';
import { isPairedPage } from './bridge-session.ts';

declare global {
  interface Window {
    localBackend?: OfferedBackend;
  }
}

/** The host's bridge has no versions of texts, and carries no video bytes: the server does that work over HTTP. */
const SERVER_METHODS = Object.keys(SERVER_OPERATIONS);
const NOTHING: OfferedBackend = {};
const completed = new WeakMap<OfferedBackend, OfferedBackend>();

/** Nothing where there is no page. */
export function offeredBackend(): OfferedBackend {
  const backend = globalThis.window?.localBackend;
  if (!backend) return NOTHING;
  return hasDesktopAuthority(backend) ? completeBridge(backend) : backend;
}

export async function ensureLocalBackend(remoteNodePicker = false): Promise<void> {
  const existing = window.localBackend;
  const { backend } = await selectLocalBackend(existing, async () => {
    const { createLocalBackendClient } = await import('./local-backend-client.ts');
    return createLocalBackendClient({ remoteNodePicker: remoteNodePicker || isPairedPage() });
  });
  if (backend && backend !== existing) window.localBackend = backend;
}

function completeBridge(bridge: OfferedBackend): OfferedBackend {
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
      submitMediaGeneration: guarded(bridge.submitMediaGeneration),
      cloudOrderAnswer: guarded(bridge.cloudOrderAnswer),
      codexImageGenerate: guarded(bridge.codexImageGenerate),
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

/** What comes with the answer is paid for: whoever closes the window meanwhile is told so at once. */
function guarded<Request, Answer>(method: ((request: Request) => Promise<Answer>) | undefined) {
  if (!method) return undefined;
  return async (request: Request): Promise<Answer> => {
    const release = registerExitGuard('window_order_under_way');
    return method(request).finally(release);
  };
}
