// The one accessor through which the whole page reaches its backend.
import type { LocalBackend } from '../../config/contracts/local-backend-api.ts';
import { hasDesktopAuthority, selectLocalBackend } from './backend-selection.ts';
import { type CanvasScope, scopedToCanvas } from './canvas-scope.ts';
import type { RenderedClip } from './http-transport.ts';

declare global {
  interface Window {
    localBackend?: LocalBackend;
  }
}

export type { CanvasScope, LocalBackend };

const withFinalizer = new WeakMap<LocalBackend, LocalBackend>();

/** The backend object, or a view of it that fills in the scope's canvas. Nothing where there is no page. */
export function getLocalBackend(scope?: CanvasScope): LocalBackend | undefined {
  const backend = globalThis.window?.localBackend;
  if (!backend) return undefined;
  const complete =
    hasDesktopAuthority(backend) && typeof backend.clipFinalizeRendered !== 'function'
      ? finalizing(backend)
      : backend;
  return scope ? scopedToCanvas(complete, scope) : complete;
}

export async function ensureLocalBackend(remoteNodePicker = false): Promise<void> {
  const existing = window.localBackend;
  const { backend } = await selectLocalBackend(existing, async () => {
    const { createLocalBackendClient } = await import('./local-backend-client.ts');
    return createLocalBackendClient({ remoteNodePicker });
  });
  if (backend && backend !== existing) window.localBackend = backend;
}

/** The host's bridge carries no video bytes; rendered clips go to the server over HTTP instead. */
function finalizing(bridge: LocalBackend): LocalBackend {
  let augmented = withFinalizer.get(bridge);
  if (!augmented) {
    let finalizer: Promise<(clip: RenderedClip) => Promise<unknown>> | undefined;
    augmented = {
      ...bridge,
      async clipFinalizeRendered(clip: RenderedClip) {
        finalizer ??= import('./http-transport.ts').then((transport) =>
          transport.createDesktopClipRenderedFinalizer(),
        );
        return (await finalizer)(clip);
      },
    };
    withFinalizer.set(bridge, augmented);
  }
  return augmented;
}
