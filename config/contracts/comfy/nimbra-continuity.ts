// The files with which the maker's video model makes clips that go on from each other.

import product from '../../nimbra-continuity.json' with { type: 'json' };
import { objectOf } from '../json-values.ts';
import { classOf } from './prompt-graph.ts';

export interface NimbraProduct {
  readonly id: string;
  readonly version: number;
  readonly variants: readonly { readonly id: string; readonly file: string; readonly isDefault?: boolean }[];
  readonly dependencies: { readonly [role: string]: string };
  readonly adapters: readonly {
    readonly file: string;
    readonly variants: readonly string[];
    readonly isDefault?: boolean;
  }[];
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
    /** The first that goes with the model by default. */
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
  const lora = adapters.find((each) => each.isDefault && each.variants.includes(variant.id))?.file;
  const models = { unet: variant.file, textEncoder, videoVae, audioVae, ...(lora && { lora }) };
  return { id, version, models, requiredClasses };
}

export const NIMBRA_CONTINUITY_WORKFLOW_MANIFEST = continuityManifest(product);

export interface ContinuityCheck {
  readonly valid: boolean;
  readonly missing: readonly string[];
  readonly hasVideo: boolean;
  /** The last frame is saved, with which the next clip begins. */
  readonly hasTail: boolean;
  /** Against which it was held. */
  readonly manifest: string;
}

/** Only a clip that goes on from another one begins with a picture. */
const NOT_ALWAYS = 'LoadImage';

export function checkContinuityWorkflowClasses(apiGraph: unknown): ContinuityCheck {
  const { id, version, requiredClasses } = NIMBRA_CONTINUITY_WORKFLOW_MANIFEST;
  const found = new Set(Object.values(objectOf(apiGraph)).map(classOf));
  const missing = requiredClasses.filter((name) => name !== NOT_ALWAYS && !found.has(name));
  const hasVideo = found.has('VHS_VideoCombine');
  const hasTail = found.has('SaveImage');
  const valid = missing.length === 0 && hasVideo && hasTail;
  return { valid, missing, hasVideo, hasTail, manifest: `${id}@${version}` };
}
