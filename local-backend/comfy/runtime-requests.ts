// The runtimes that the server lends, as clients ask for them.
import type { HelperLease, NamedHelper } from '../../config/contracts/operations/runtimes.ts';
import type { WebRuntimeService } from './web-runtime-service.ts';

/** Has ComfyUI ready for the products that the user is about to run. */
export type PrewarmComfy = (request: { productId?: string; productIds?: unknown }) => Promise<unknown>;

/** What the user has saved of his ComfyUI; empty where there is nothing. */
export interface SavedComfy {
  managedRoot(): string;
  launchArgs(): string;
}

export function createRuntimeRequests(
  runtimes: Pick<WebRuntimeService, 'status' | 'ensure' | 'release'>,
  prewarmComfy: PrewarmComfy,
  saved: SavedComfy,
) {
  /** The same process as for a run: another one would be reloaded for it. */
  const asSaved = (request: HelperLease) => ({
    managedRoot: saved.managedRoot() || undefined,
    launchArgs: saved.launchArgs() || undefined,
    ...request,
    kind: 'comfyui' as const,
  });

  return Object.freeze({
    status: () => runtimes.status(),
    ensure(request: HelperLease) {
      const { kind, prepareProductId, prepareProductIds: productIds } = request;
      const productId = typeof prepareProductId === 'string' ? prepareProductId : undefined;
      const isPrewarm = kind === 'comfyui' && (productId !== undefined || productIds !== undefined);
      if (isPrewarm) return prewarmComfy({ productId, productIds });
      return runtimes.ensure(kind === 'comfyui' ? asSaved(request) : request);
    },
    release: (named: NamedHelper) => runtimes.release(named),
  });
}
