// The runtimes that the server lends.
import { objectOf } from '../../config/contracts/json-values.ts';
import type { WebRuntimeService } from '../../local-backend/runtime/web-runtime-service.ts';
import { answered, type Controller } from './controller.ts';

/** Has ComfyUI ready for the products that the user is about to run. */
export type PrewarmComfy = (request: { productId?: string; productIds?: unknown }) => Promise<unknown>;

/**
 * Gives a controller whose `route` answers null for a method and path it doesn't have, and
 * otherwise waits for the operation and wraps its result.
 */
export function createRuntimeHttpController(
  runtimeService: Pick<WebRuntimeService, 'status' | 'ensure' | 'release'>,
  prewarmComfy: PrewarmComfy,
): Controller {
  // A request for 'comfyui' that names products goes to `prewarmComfy`, any other to the service.
  // So { kind: 'comfyui', prepareProductId: 'a' } prewarms, and { kind: 'comfyui' } alone ensures.
  // A `prepareProductId` that isn't a string is dropped; `prepareProductIds` is passed on
  // unchecked.
  const ensure = (request: ReturnType<typeof objectOf>) => {
    const { kind, prepareProductId, prepareProductIds: productIds } = request;
    const productId = typeof prepareProductId === 'string' ? prepareProductId : undefined;
    const isPrewarm = kind === 'comfyui' && (productId !== undefined || productIds !== undefined);
    return isPrewarm ? prewarmComfy({ productId, productIds }) : runtimeService.ensure(request as never);
  };
  // `status` is handed over unbound and called without its service, so it must not rely on `this`.
  const routes: Readonly<Record<string, (request: ReturnType<typeof objectOf>) => unknown>> = {
    'GET /api/runtime/status': runtimeService.status,
    'POST /api/runtime/ensure': ensure,
    'POST /api/runtime/release': (request) => runtimeService.release(request as never),
  };
  return Object.freeze({
    async route(method: string, { pathname }: URL, body: unknown) {
      const name = `${method} ${pathname}`;
      const operation = Object.hasOwn(routes, name) ? routes[name] : undefined;
      return operation ? answered(await operation(objectOf(body))) : null;
    },
  });
}
