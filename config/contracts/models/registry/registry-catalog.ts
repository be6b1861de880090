// The products and LoRAs of the registry as menus and settings see them.
import type { ControlValues } from '../model-controls.ts';
import type { ModelLora } from '../model-product.ts';
import type { ArtifactAvailability, ModelProduct } from '../product-projection.ts';
import type { ModelRuntimeAssessment } from '../runtime/product-runtime.ts';
import type { WeightFileInspection, WeightStatus } from '../weights/weight-inspection.ts';
import type { ModelProductRegistrySnapshot } from './registry-snapshot.ts';

export type InspectionScope = 'artifact' | 'selected-mode' | 'product-common' | 'catalog-all-modes';

/** What an inspection covers, so that nobody takes it for more. */
export interface WeightInspectionRequirements {
  /**
   * Literal types like this one fix what the object may claim: code that builds it cannot name a
   * wider scope or turn a false into true without a type error.
   */
  readonly scope: 'declared-file-identity-only';
  readonly selectionScope: InspectionScope;
  readonly artifactIdsWithRequiredInspection: readonly string[];
  readonly artifactIdsWithoutDeclaredInspection: readonly string[];
  readonly missingDeclarationsCauseRejection: false;
  readonly generationReadinessVerified: false;
  readonly runtimeVerificationScope: 'this-inspection-only-not-historical-runtime-state';
}

/**
 * Every entry carries its artifact id, so files of several artifacts can lie in one list. The
 * three statuses of the second form come with no further details.
 */
export type InspectedFile = { readonly artifactId: string } & (
  | WeightFileInspection
  | { readonly status: 'not-inspected' | 'ambiguous' | 'missing' }
);

export interface CachedWeightInspection {
  /**
   * Only false fits, so a cached result cannot be passed on as proof that the model runs.
   */
  readonly runtimeVerified: false;
  readonly inspectionRequirements: WeightInspectionRequirements;
  readonly files: readonly InspectedFile[];
}

export interface ModelProductUse {
  readonly productId: string;
  readonly loras: readonly { readonly id: string; readonly strengths: ControlValues }[];
  readonly completedAt: number;
  readonly runId: string;
  readonly projectId: string;
  readonly provenLatest?: boolean;
}

export type ListedProduct = ModelProduct & {
  readonly lastUsedLoras?: ModelProductUse;
  /**
   * Required although the last use is optional, so a product without one still has to say whether
   * its history is complete.
   */
  readonly loraHistoryComplete: boolean;
  readonly weightInspection?: CachedWeightInspection;
};

export type ListedLora = ModelLora & {
  readonly availability: ArtifactAvailability;
  readonly weightInspection?: CachedWeightInspection;
  readonly runtimeVerified: false;
};

/**
 * The three configuration members are taken out of the snapshot, and the entries of both lists
 * must have the listed form with its inspection and history members.
 */
export type ModelProductRegistryCatalog = Omit<
  ModelProductRegistrySnapshot,
  'configuration' | 'overrides' | 'bundledConfiguration'
> & {
  readonly products: readonly ListedProduct[];
  readonly loras: readonly ListedLora[];
};

/**
 * The two forms exclude each other: the id that does not belong is typed as undefined, so a
 * request with both does not compile, and testing one id narrows to its form. LoRAs, mode,
 * parameters and the runtime check can be given only with a product.
 */
export type ModelProductInspectRequest = {
  /** Hashes the weights too. */
  readonly verifyContent?: boolean;
  readonly force?: boolean;
} & (
  | { readonly artifactId: string; readonly productId?: undefined }
  | {
      readonly productId: string;
      readonly artifactId?: undefined;
      readonly loraIds?: readonly string[];
      /** Asks about the machine, not the weights. */
      readonly runtimeCheck?: boolean;
      readonly modeId?: string;
      readonly parameters?: ControlValues;
    }
);

export interface ModelProductInspection {
  readonly productId?: string;
  /**
   * Present in every answer, also when the request named a product; the product id is the optional
   * one here.
   */
  readonly artifactId: string;
  readonly configurationDigest: string;
  readonly modeId?: string;
  readonly inspectionRequirements: WeightInspectionRequirements;
  readonly status: WeightStatus | 'not-inspected';
  /**
   * The artifact id may be missing from a file here, unlike in the cached form, so a reader has to
   * allow for undefined.
   */
  readonly files: readonly (WeightFileInspection & { readonly artifactId?: string })[];
  readonly runtimeAssessment?: ModelRuntimeAssessment;
  /**
   * Stays false even when a runtime assessment is attached.
   */
  readonly runtimeVerified: false;
}
