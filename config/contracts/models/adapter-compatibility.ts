// What the adapter registry says of one model file: which adapter runs it, or what is still missing for that.

import type { JsonObject } from '../json-values.ts';
import type {
  AdapterKind,
  AdapterVoiceCatalog,
  ConditioningCapability,
  RuntimeEngine,
} from './adapter-manifest.ts';
import type { GenerationOperation } from './generation-operations.ts';
import type { MediaControlCapabilities } from './media-controls.ts';

/** A family of models that is known without an adapter. */
export interface ModelFamilyFacts {
  readonly id: string;
  readonly label: string;
  readonly kind: AdapterKind;
  readonly formats: readonly string[];
  readonly operations: readonly GenerationOperation[];
  /**
   * A plain string, wider than `RuntimeEngine`: narrow it before it is used as one.
   */
  readonly preferredEngine: string;
  readonly officialProfiles?: readonly JsonObject[];
  readonly runtimeConfigurationSchema?: string;
  readonly runtimePreparation?: {
    readonly adapterId: string;
    readonly worker: string;
    readonly packages: readonly string[];
  };
}

/**
 * Nothing here ties the optional members to a `status`, so a reader checks that each is there
 * instead of inferring it from the status. Family, kind and engine are different: they have to be
 * written out, as null where they are not known.
 */
export interface AdapterCompatibility {
  status: 'adapter-conflict' | 'runtime-configured' | 'runtime-missing' | 'adapter-required' | 'unrecognized';
  familyId: string | null;
  familyLabel: string | null;
  kind: AdapterKind | null;
  operations: readonly GenerationOperation[];
  conditioning: readonly ConditioningCapability[];
  preferredEngine: string | null;
  /**
   * The type admits no other value, so even `runtime-configured` can't be passed on as proof that
   * a runtime has worked.
   */
  runtimeVerified: false;
  recommendedSkillId: 'model-adapter-builder';
  adapterIds?: string[];
  adapterId?: string;
  adapterLabel?: string;
  runtimeEngine?: RuntimeEngine;
  voiceCatalog?: AdapterVoiceCatalog;
  capabilities?: MediaControlCapabilities;
  officialProfiles?: readonly JsonObject[];
  /**
   * Its one value marks capabilities as declared, not as observed in a run.
   */
  capabilityBasis?: 'official-declaration-not-runtime';
  runtimeConfigurationSchema?: string;
  runtimeConfigurationIssue?: string;
}
