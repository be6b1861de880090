// Has the user's own ComfyUI up before a product is run on it. Nothing that he didn't choose is started for that.

import { isObject, objectOf, textOf } from '../../config/contracts/json-values.ts';
import { isLoopbackHost } from '../../config/contracts/values/loopback-url.ts';
import { COMFY_MANAGED_PORT } from './comfy-access.ts';
import type { PrewarmRequest } from './web-runtime-service.ts';

export interface ComfyConnection {
  inferenceServiceMode?: string;
  localComfyUrl?: string;
}

export interface PrewarmCollaborators {
  isDesktopServer: boolean;
  /** Fails when its address can't be read. */
  readConnection(): ComfyConnection | Promise<ComfyConnection>;
  /** The folder that the user has saved; empty without one. */
  managedRoot(): string;
  launchArgs(): string;
  /** How a model product is run; nothing for one that isn't known. */
  executionProfile(productId: string): unknown;
  prewarm(request: PrewarmRequest): Promise<unknown>;
}

/**
 * A selection may hold at most 16 ids of 1 to 256 characters each; selectionOf throws beyond that
 * instead of cutting it down.
 */
const MAX_PRODUCTS = 16;
const MAX_ID_LENGTH = 256;

export function createComfyPrewarm(collaborators: PrewarmCollaborators) {
  return async ({ productId, productIds }: { productId?: string; productIds?: unknown } = {}) => {
    const skip = (skipped: string) => ({ skipped });
    // A call without productId counts as one of the desktop's lifecycle, even if it brings
    // productIds, so another server stops here before the connection is read.
    if (productId === undefined && !collaborators.isDesktopServer) return skip('NOT_DESKTOP_LIFECYCLE');
    if (!isManaged(await collaborators.readConnection())) return skip('NOT_MANAGED_COMFY_CONNECTION');
    const managedRoot = collaborators.managedRoot();
    if (!managedRoot) return skip('COMFY_MANAGED_ROOT_REQUIRED');
    // The list wins over the single id, and with neither the selection is empty, which is valid:
    // the prewarm then goes on without a product's wish. A malformed selection throws, while the
    // other refusals come back as a skipped code.
    const selection = selectionOf(productIds ?? (productId === undefined ? [] : [productId]));
    const profiles = selection
      .map((id) => collaborators.executionProfile(id))
      .filter(isObject)
      .filter((profile) => !profile.runtimeSelection);
    // Products that are unknown or have a runtimeSelection were dropped above. If that leaves none
    // of those asked for, nothing is started; one remaining product is enough to go on.
    if (selection.length > 0 && profiles.length === 0)
      return skip('COMFY_PRODUCT_PREPARATION_NOT_APPLICABLE');
    const wishes = profiles
      .map(({ runtimePolicy }) => objectOf(runtimePolicy).disablePinnedMemoryOnWindowsRocm)
      .filter((wish) => typeof wish === 'boolean');
    // The set folds equal wishes together: true, true leaves one value and passes, true, false
    // leaves a second one and is a conflict. Without a boolean wish the value is undefined.
    const [disablePinnedMemoryOnWindowsRocm, ...others] = new Set(wishes);
    if (others.length > 0) return skip('COMFY_PREPARATION_POLICY_CONFLICT');
    return collaborators.prewarm({
      managedRoot,
      launchArgs: collaborators.launchArgs(),
      disablePinnedMemoryOnWindowsRocm,
    });
  };
}

function isManaged({ inferenceServiceMode, localComfyUrl }: ComfyConnection): boolean {
  // URL.parse gives null for unreadable text instead of throwing. The port comparison then fails,
  // so url.hostname is not reached.
  const url = URL.parse(textOf(localComfyUrl));
  return (
    inferenceServiceMode === 'local-comfyui' &&
    url?.port === String(COMFY_MANAGED_PORT) &&
    isLoopbackHost(url.hostname)
  );
}

function selectionOf(value: unknown): string[] {
  const isId = (id: unknown): id is string =>
    typeof id === 'string' && id !== '' && id.length <= MAX_ID_LENGTH;
  if (!Array.isArray(value) || value.length > MAX_PRODUCTS || !value.every(isId)) {
    throw new Error('COMFY_PREPARATION_SELECTION_INVALID');
  }
  return value;
}
