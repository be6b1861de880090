// Has the host prepare the local runtime for the models that a canvas uses, before the first generation waits for it.
import type { CanvasNode } from '../../../config/contracts/canvas-document.ts';
import type { LocalBackend } from '../../../config/contracts/local-backend-api.ts';
import type { MediaRoute } from '../../../config/contracts/models/media-routes.ts';
import type { ApplicationSettings } from '../../settings/application-settings.ts';

type Route = MediaRoute | undefined;

export interface ComfyRuntimeWarmup {
  /** Asks again only when the models or the settings of the runtime changed. */
  update(settings: ApplicationSettings, nodes: readonly CanvasNode[], enabled: boolean): void;
  dispose(): void;
}

const MAX_PRODUCTS = 16;
const DEFERRAL_MS = 250;

export function createComfyRuntimeWarmup(
  backend: LocalBackend | undefined,
  routeOfNode: (node: CanvasNode) => Route,
): ComfyRuntimeWarmup {
  let requested = '';
  let scheduled = '';
  let timer: ReturnType<typeof setTimeout> | undefined;

  function request(key: string, prepareProductIds: string[]): void {
    scheduled = '';
    requested = key;
    if (!backend?.runtimeEnsure) return;
    Promise.resolve(backend.runtimeEnsure({ kind: 'comfyui', prepareProductIds })).catch(() => {
      if (requested === key) requested = '';
    });
  }

  function cancel(): void {
    clearTimeout(timer);
    scheduled = '';
  }

  return Object.freeze<ComfyRuntimeWarmup>({
    update(settings, nodes, enabled) {
      if (!enabled) return cancel();
      const products = localProducts([
        ...Object.values(settings.mediaRoutes ?? {}),
        ...nodes.map(routeOfNode),
      ]);
      const { inferenceServiceMode, localComfyUrl, comfyuiManagedRoot, comfyLaunchArgs } = settings;
      const parts = [inferenceServiceMode, localComfyUrl, comfyuiManagedRoot, comfyLaunchArgs, products];
      const key = JSON.stringify(parts);
      if (key === scheduled) return;
      cancel();
      if (key === requested) return;
      scheduled = key;
      timer = setTimeout(() => request(key, products), DEFERRAL_MS);
    },
    dispose: cancel,
  });
}

export function localProducts(routes: readonly Route[]): string[] {
  const ids = routes.flatMap((route) =>
    route?.source === 'local' && route.providerId === 'comfyui' ? [route.productId ?? route.modelId] : [],
  );
  return [...new Set(ids)].sort().slice(0, MAX_PRODUCTS);
}
