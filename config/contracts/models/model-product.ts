// The registry of local model products: what can run, with which weights, through which reviewed workflow. All of it is
// data. No rule here knows a model, a backend or a mode by its name.

import type { License } from '../downloads/download-offer.ts';
import type { JsonObject } from '../json-values.ts';
import type { FrameMapping } from './frame-mapping.ts';
import type { ControlValue, ControlValues, ModelControl } from './model-controls.ts';
import type { ModeInputSlot, ModeOutput } from './registry/capability-profiles.ts';
import { COLLECTIONS } from './registry/check.ts';
import type { ModelRuntimePolicy } from './runtime/runtime-policy.ts';
import type { WeightInspectionRule } from './weights/weight-structure.ts';

/** Stands in the place of a project id where changes of the registry are told. */
export const MODEL_PRODUCT_CONFIGURATION_EVENT_ID = 'catalog-model-products';

export const MODEL_PRODUCT_RECORD_PATCH_LIMIT = 128;

export interface ModelProductConfiguration {
  readonly schemaVersion: 2;
  readonly revision: number;
  readonly artifacts: readonly ModelArtifact[];
  readonly capabilityProfiles: readonly CapabilityProfile[];
  readonly componentSets: readonly ComponentSet[];
  readonly executionProfiles: readonly ExecutionProfile[];
  readonly loras: readonly ModelLora[];
  readonly products: readonly ConfiguredProduct[];
  readonly aliases: readonly ModelAlias[];
  readonly disabledProductIds?: readonly string[] | null;
  /** Relative paths of further shipped files; only in the shipped base file. */
  readonly bundledFragments?: readonly string[];
}

/** What the user's own file holds: records may lie over shipped ones, or name them. */
export type ModelProductFragment = Partial<ModelProductConfiguration> &
  Pick<ModelProductConfiguration, 'schemaVersion' | 'revision'>;

/** Weight files that together are one loadable weight. */
export interface ModelArtifact {
  readonly id: string;
  readonly role: string;
  readonly componentKind?: string;
  readonly files: readonly ArtifactFile[];
}

/** Picks one catalogued file: by its path, the end of its path, or its id. */
export interface ArtifactFile {
  readonly root?: string;
  readonly relativePath?: string;
  readonly pathSuffix?: string;
  readonly modelId?: string;
  readonly bytes?: number;
  readonly sha256?: string;
  /** The name under which ComfyUI loads it. */
  readonly runtimeName?: string;
  readonly runtimeCategories?: readonly string[];
  readonly inspection?: WeightInspectionRule;
  /** Where it can be fetched. */
  readonly source?: ModelFileSource;
}

export interface ModelFileSource {
  readonly repoId: string;
  readonly path: string;
  readonly license?: License;
  /** Of the file that lies there, where the product accepts others too. */
  readonly bytes?: number;
  readonly sha256?: string;
  /** For people, where only the digest is known exactly. */
  readonly aboutBytes?: number;
}

export interface CapabilityProfile {
  readonly id: string;
  readonly audioTask?: 'speech' | 'music';
  readonly modes: readonly ProductMode[];
  readonly controls: readonly ModelControl[];
  readonly parameterPresets?: readonly ParameterPresetGroup[];
  readonly inputConstraints?: { readonly maximumFiles?: number };
}

export interface ProductMode {
  readonly id: string;
  readonly label: string;
  readonly operation: string;
  readonly allowEmptyPrompt?: true;
  readonly defaultLoras?: readonly string[];
  readonly preferredForPromptEffects?: boolean;
  readonly mediaActionId?: string;
  readonly inputs: readonly ModeInputSlot[];
  readonly outputs: readonly ModeOutput[];
  readonly controls: readonly ModelControl[];
  readonly parameterPresets?: readonly ParameterPresetGroup[];
  readonly totalMaximum?: number;
}

export interface ParameterPresetGroup {
  readonly id: string;
  readonly label: string;
  readonly options: readonly {
    readonly id: string;
    readonly label: string;
    readonly parameters: ControlValues;
  }[];
}

/** What a product loads besides its primary weight. */
export interface ComponentSet {
  readonly id: string;
  readonly components: readonly ModelComponent[];
}

export interface ModelComponent {
  readonly role: string;
  readonly artifactId: string;
  readonly alternativeArtifactIds?: readonly string[];
}

export interface ExecutionProfile {
  readonly id: string;
  readonly backend: string;
  readonly adapterId: string;
  /** Runs use the installation that lies with this artifact's files. */
  readonly runtimeSelection?: { readonly strategy: 'model-package'; readonly artifactId: string };
  readonly runtimePolicy?: ModelRuntimePolicy;
  readonly templateBindings?: Readonly<Record<string, TemplateBinding>>;
  readonly templateVariants?: Readonly<Record<string, readonly TemplateVariant[] | null>>;
  readonly bindingDefaults?: TemplateBinding;
  readonly frameMapping?: FrameMapping;
  readonly clipRatioDimensions?: Readonly<Record<string, ControlValues>>;
  readonly clipControlFields?: Readonly<Record<string, string>>;
}

/** Ties a mode to a reviewed workflow, or to the one of another mode. What else it holds is the compiler's to read. */
export interface TemplateBinding extends JsonObject {
  readonly workflowId?: string;
  readonly reuseMode?: string;
  readonly artifactBindings?: readonly { readonly role?: string; readonly artifactId?: string }[];
  readonly requiredLoraIds?: readonly string[];
  readonly nodeParameterPolicy?: string;
}

/** Takes the binding's place, whole, while a control has this value. */
export interface TemplateVariant {
  readonly id: string;
  readonly when: { readonly controlId: string; readonly equals: ControlValue };
  readonly binding: TemplateBinding;
}

export interface ModelLora {
  readonly id: string;
  readonly label: string;
  readonly artifactId: string;
  readonly strengthControls: readonly ModelControl[];
  readonly compatibility: {
    readonly productIds?: readonly string[];
    readonly executionProfileIds?: readonly string[];
  };
  readonly recommendedParameters?: ControlValues;
  readonly incompatibleLoraIds?: readonly string[];
}

/** A product as the registry declares it; menus see `ModelProduct`, which says whether it can run. */
export interface ConfiguredProduct {
  readonly id: string;
  readonly label: string;
  readonly nodeKind: string;
  readonly primaryArtifactId: string;
  readonly capabilityProfileId: string;
  readonly executionProfileId: string;
  readonly componentSetId: string;
  readonly defaultLoras: readonly string[];
  readonly familyId?: string;
}

/** A former id of a product or model. */
export interface ModelAlias {
  readonly id: string;
  readonly productId: string;
  readonly primaryArtifactId?: string;
}

/**
 * Where the user changed nothing. It says nothing about disabled products, so what ships disabled stays so: an empty list
 * would switch all of them on.
 */
export function unchangedModelProducts(): ModelProductFragment {
  const { disabledProductIds: _, ...unchanged } = emptyModelProductConfiguration();
  return unchanged;
}

/** A new empty registry. */
export function emptyModelProductConfiguration(revision = 0): ModelProductConfiguration {
  const collections = Object.fromEntries(COLLECTIONS.map((name) => [name, []]));
  return {
    schemaVersion: 2,
    revision,
    ...collections,
    disabledProductIds: [],
  } as unknown as ModelProductConfiguration;
}
