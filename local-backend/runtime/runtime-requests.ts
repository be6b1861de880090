// The runtimes that the server lends, as clients ask for them.
import type { HelperLease, NamedHelper } from '../../config/contracts/operations/runtimes.ts';
import type { WebRuntimeService } from './web-runtime-service.ts';

/** Has ComfyUI ready for the products that the user is about to run. */
export type PrewarmComfy = (request: { productId?: string; productIds?: unknown }) => Promise<unknown>;

export function createRuntimeRequests(
  runtimes: Pick<WebRuntimeService, 'status' | 'ensure' | 'release'>,
  prewarmComfy: PrewarmComfy,
) {
  return Object.freeze({
    status: () => runtimes.status(),
    ensure(request: HelperLease) {
      const { kind, prepareProductId, prepareProductIds: productIds } = request;
      const productId = typeof prepareProductId === 'string' ? prepareProductId : undefined;
      const isPrewarm = kind === 'comfyui' && (productId !== undefined || productIds !== undefined);
      return isPrewarm ? prewarmComfy({ productId, productIds }) : runtimes.ensure(request);
    },
    release: (named: NamedHelper) => runtimes.release(named),
  });
}
