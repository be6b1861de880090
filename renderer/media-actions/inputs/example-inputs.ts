// A model product and pictures that are connected to its node, for tests.

import type { ProductMode } from '../../../config/contracts/models/model-product.ts';
import type { ModeInputSlot } from '../../../config/contracts/models/registry/capability-profiles.ts';
import type { LocalBackend } from '../../backend/local-backend.ts';
import { testBackend } from '../../backend/test-backend.ts';
import type { ConnectedMediaReference } from '../../media/connected-media-inputs.ts';

/**
 * The role is left out when none is given, because a strict deep comparison tells a missing key
 * from one that is undefined.
 */
export const picture = (id: string, role?: ConnectedMediaReference['role']): ConnectedMediaReference => ({
  nodeId: id,
  title: id,
  kind: 'image',
  assetId: `asset:${id}`,
  ...(role && { role }),
});
/**
 * With the default minimum of 0 a slot may stay empty; pass 1 to make it required.
 */
export const slot = (role: string, maximum = 1, minimum = 0): ModeInputSlot => ({
  id: role,
  kind: 'image',
  role,
  minimum,
  maximum,
});
/**
 * Each mode generates, which a mode must do to be picked for connected pictures.
 */
export const mode = (id: string, ...inputs: ModeInputSlot[]): ProductMode => ({
  id,
  label: id,
  operation: 'generate',
  inputs,
  outputs: [],
  controls: [],
});

/**
 * Wraps the modes in a catalog with this one product and no LoRAs. The template bindings are
 * empty, so no workflow is bound to it.
 */
export function backendOfProduct(id: string, nodeKind: string, modes: readonly ProductMode[]): LocalBackend {
  const product = {
    id,
    nodeKind,
    status: 'indexed',
    defaultLoras: [],
    dependencies: [],
    capabilityProfile: { id: 'p', controls: [], modes },
    executionProfile: { templateBindings: {} },
  };
  const productRegistry = { status: 'valid', configurationDigest: 'd', products: [product], loras: [] };
  return testBackend({ modelCatalog: async () => ({ productRegistry }) });
}
