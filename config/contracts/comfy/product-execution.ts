// What a model product was compiled to. It is stored with the run, since the product may be another one when the run ends.
import type { JsonObject } from '../json-values.ts';
import * as s from '../schema.ts';
import type { IntegerConstraint } from './comfy-dimension-constraints.ts';
import { CLIP_CONTEXT } from './compiler/clip-composition.ts';
import { IMAGE_REGION } from './compiler/image-region-mask.ts';
import { VIDEO_REGION } from './compiler/video-region.ts';

const text = s.optional(s.text);

/** A file of a weight. */
const FILE = s.record({
  /** Under which ComfyUI loads it. */
  runtimeName: text,
  filePath: text,
  /** With links resolved. */
  realPath: text,
});
const files = s.optional(s.list(FILE));

const APPLIED_LORA = s.record({
  id: text,
  artifactId: text,
  enabled: s.optional(s.flag),
  /** By strength control. */
  strengths: s.optional(s.object),
  files,
});
export type AppliedLora = s.Of<typeof APPLIED_LORA>;

const SLOT = s.record({ kind: text, role: text });
const slots = s.optional(s.list(SLOT));

/** An input that takes the name under which ComfyUI lists a file. */
const MODEL_BINDING = s.record({
  nodeId: s.text,
  parameter: s.text,
  configuredName: s.text,
  runtimeName: s.text,
});
export type RuntimeModelBinding = s.Of<typeof MODEL_BINDING>;

const LIMITS: s.Schema<IntegerConstraint> = s.record({
  min: s.optional(s.number),
  max: s.optional(s.number),
  step: s.optional(s.number),
});

/** How a model product's template was reviewed. */
const TEMPLATE_REVIEW = s.record({
  sourceSha256: s.text,
  graphSha256: s.text,
  /** By "<node id>.<parameter>". */
  integerInputConstraints: s.optional(s.byName(LIMITS)),
});
export type TemplateReview = s.Of<typeof TEMPLATE_REVIEW>;

export const PRODUCT_EXECUTION = s.record({
  productId: text,
  productLabel: text,
  primaryArtifactId: text,
  executionProfileId: text,
  modeId: text,
  nodeKind: text,
  operation: text,
  mediaActionId: text,
  /** One that can't be read stays in its place: with a LoRA less it would be another use of the product. */
  loras: s.optional(s.list(s.otherwise({}, APPLIED_LORA))),
  inputs: slots,
  outputs: slots,
  /** What the mode takes, used or not. */
  declaredInputSlots: slots,
  artifacts: s.optional(s.list(s.record({ role: text, artifactId: text, files }))),
  /** Where the value of each control stands in the graph. */
  effectiveParameters: s.optional(s.list(s.record({ controlId: text, node_id: text, parameter: text }))),
  imageRegionMask: s.optional(IMAGE_REGION),
  videoRegionMask: s.optional(VIDEO_REGION),
  clipComposition: s.optional(CLIP_CONTEXT),
  templateReview: s.optional(TEMPLATE_REVIEW),
  /** Runs use the installation that lies with this artifact's files. */
  runtimeSelection: s.optional(s.record({ strategy: text, artifactId: text })),
  reviewedProfileId: text,
  disablePinnedMemoryOnWindowsRocm: s.optional(s.flag),
  /** For whoever looks into the run. */
  configurationDigest: text,
  configurationSourceDigest: text,
  compilerVersion: text,
  templateVariantId: text,
  templateAuthority: text,
  sourceSha256: text,
  graphSha256: text,
  bindingSha256: text,
  weightInspections: s.optional(s.anything),
  storyboardExecution: s.optional(s.anything),
  cameraConditioning: s.optional(s.anything),
  /** As it was submitted. */
  finalGraphSha256: text,
  runtimeModelBindings: s.optional(s.list(MODEL_BINDING)),
});
export type ProductExecution = s.Of<typeof PRODUCT_EXECUTION>;

export interface TextBinding {
  readonly node_id: string;
  readonly parameter: string;
}

export interface CompiledProduct {
  readonly snapshot: ProductExecution;
  readonly digest: string;
  /** What ComfyUI must have. */
  readonly modelFiles: readonly string[];
  /** The inputs that take the words of the nodes before. */
  readonly contextTextBindings: readonly TextBinding[];
}

/** A request for a run, whose product is compiled where it names one. Nobody else may bring that. */
export interface CompiledRequest extends JsonObject {
  readonly productExecution?: CompiledProduct;
}
