// The files with which the maker's video model makes clips that go on from each other.
import product from '../../nimbra-continuity.json' with { type: 'json' };

export interface NimbraProduct {
  readonly id: string;
  readonly version: number;
  readonly variants: readonly { readonly id: string; readonly file: string; readonly isDefault?: boolean }[];
  readonly dependencies: { readonly [role: string]: string };
  readonly adapters: readonly { readonly file: string; readonly variants: readonly string[] }[];
  readonly requiredClasses: readonly string[];
}

export interface ContinuityManifest {
  readonly id: string;
  readonly version: number;
  readonly models: {
    readonly unet: string;
    readonly textEncoder: string;
    readonly videoVae: string;
    readonly audioVae: string;
    /** Of several that fit the model, the first. */
    readonly lora?: string;
  };
  readonly requiredClasses: readonly string[];
}

export function continuityManifest(nimbra: NimbraProduct): ContinuityManifest {
  const { id, version, variants, dependencies, adapters, requiredClasses } = nimbra;
  const variant = variants.find(({ isDefault }) => isDefault);
  const { textEncoder, videoVae, audioVae } = dependencies;
  if (!variant || !textEncoder || !videoVae || !audioVae) {
    throw new Error('NIMBRA_PRODUCT_DEPENDENCY_ROLES_MISSING');
  }
  const lora = adapters.find((adapter) => adapter.variants.includes(variant.id))?.file;
  const models = { unet: variant.file, textEncoder, videoVae, audioVae, ...(lora && { lora }) };
  return { id, version, models, requiredClasses };
}

export const NIMBRA_CONTINUITY_WORKFLOW_MANIFEST = continuityManifest(product);
