// Whether the weights that the registry declares are on this machine, told from the index of model files alone.
import type { CapabilityProfile, ConfiguredProduct, ExecutionProfile } from './model-product.ts';

/** In the order of weight: of several files or parts, the first of these that any has is the status of the whole. */
export type ArtifactStatus = 'missing' | 'ambiguous' | 'mismatch' | 'unverified' | 'indexed';

export interface ArtifactAvailability {
  readonly artifactId: string;
  readonly status: ArtifactStatus;
  /** Every indexed file that matched. */
  readonly modelIds: readonly string[];
}

export interface ComponentResolution extends ArtifactAvailability {
  readonly role: string;
  /** Only where there are alternatives: the main one first. */
  readonly candidateArtifactIds?: readonly string[];
  readonly candidates?: readonly ArtifactAvailability[];
}

/** A product as menus, inspection and runs see it. */
export interface ModelProduct extends ConfiguredProduct {
  readonly status: 'disabled' | ArtifactStatus;
  readonly primary: ArtifactAvailability;
  readonly dependencies: readonly ComponentResolution[];
  readonly runtimeVerified: false;
  /** Former ids under which this very weight was stored. */
  readonly compatibilityModelIds: readonly string[];
  readonly capabilityProfile: CapabilityProfile;
  readonly executionProfile: ExecutionProfile;
}
