// Has the user's ComfyUI up for the models of a canvas, before the first generation waits for its start.

import type { LocalBackend } from '../../../config/contracts/local-backend-api.ts';
import type { MediaRoute } from '../../../config/contracts/models/media-routes.ts';
import type { ApplicationSettings } from '../../settings/application-settings.ts';

export interface WarmupInputs {
  readonly settings: ApplicationSettings;
  /** Of the settings and of every node. */
  readonly routes: readonly (MediaRoute | undefined)[];
}

export interface ComfyRuntimeWarmup {
  /** Something may have changed. It is looked at once there is a moment of rest. */
  touch(): void;
  /** What was asked before holds no more. */
  restart(): void;
  dispose(): void;
}

const MAX_PRODUCTS = 16;
const REST_MS = 500;

/** Asks again only when the models or the settings of ComfyUI are others. One that fails tells the generation why. */
export function createComfyRuntimeWarmup(
  backend: Pick<LocalBackend, 'runtimeEnsure'>,
  read: () => WarmupInputs,
): ComfyRuntimeWarmup {
  let asked = '';
  let timer: ReturnType<typeof setTimeout> | undefined;

  function look(): void {
    const { settings, routes } = read();
    const { inferenceServiceMode, localComfyUrl, comfyuiManagedRoot, comfyLaunchArgs } = settings;
    const prepareProductIds = localProducts(routes);
    const key = JSON.stringify([
      inferenceServiceMode,
      localComfyUrl,
      comfyuiManagedRoot,
      comfyLaunchArgs,
      prepareProductIds,
    ]);
    if (key === asked) return;
    asked = key;
    backend.runtimeEnsure({ kind: 'comfyui', prepareProductIds }).catch(() => undefined);
  }

  function touch(): void {
    clearTimeout(timer);
    timer = setTimeout(look, REST_MS);
  }

  return Object.freeze<ComfyRuntimeWarmup>({
    touch,
    restart() {
      asked = '';
      touch();
    },
    dispose: () => clearTimeout(timer),
  });
}

function localProducts(routes: WarmupInputs['routes']): string[] {
  const ids = routes.flatMap((route) =>
    route?.source === 'local' && route.providerId === 'comfyui' ? [route.productId ?? route.modelId] : [],
  );
  return [...new Set(ids)].sort().slice(0, MAX_PRODUCTS);
}
