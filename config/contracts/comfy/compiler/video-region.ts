// What every repair of a film's region has in common: its request, its interval, and the one film that it works on.
import { failure } from '../../failure.ts';
import { isFiniteNumber, type JsonObject } from '../../json-values.ts';
import type { ModelProductExecutionPlan } from '../../models/execution-plan.ts';
import type { TemplateBinding } from '../../models/model-product.ts';
import * as s from '../../schema.ts';
import type { ComfyPromptGraph } from '../prompt-graph.ts';
import type { SourceBinding } from './repeated-inputs.ts';

export interface RegionMaskRequest {
  readonly binding: TemplateBinding;
  readonly plan: Pick<ModelProductExecutionPlan, 'nodeKind' | 'operation' | 'mediaActionId'>;
  readonly finalGraph: ComfyPromptGraph;
  readonly values: JsonObject;
  readonly parameterBindings: readonly JsonObject[];
  readonly sourceBindings: readonly SourceBinding[];
}

/** A length that can't be read fits nothing: a damaged region is refused, never repaired elsewhere. */
const length = s.otherwise(Number.NaN, s.number);

/** The template's declaration, with the interval that is repaired. */
export const VIDEO_REGION = s.record({
  strategy: s.optional(s.oneOf('cropped-reference', 'native-latent-mask')),
  start: length,
  duration: length,
  fps: length,
  maskSourceNodeId: s.optional(s.text),
  /** Of the graph: it saves the repaired film. */
  outputNodeId: s.optional(s.text),
  /** While the selection follows what it was drawn on. */
  tracking: s.optional(s.record({ maskOutputNodeId: s.optional(s.text) })),
  /** How the model works on it, for whoever looks into the run. */
  workDimensions: s.optional(s.anything),
  frameCount: s.optional(s.anything),
  workBudget: s.optional(s.anything),
  frameCountAuthority: s.optional(s.text),
  cropDimensionsAuthority: s.optional(s.text),
});
export type VideoRegionMask = s.Of<typeof VIDEO_REGION>;

export type RegionProblem = 'MASK' | 'SOURCE' | 'TIME' | 'WORK_SIZE';

/** Lengths in seconds are compared with this in hand. */
export const TOLERANCE = 0.000001;

export function ensureRegion(holds: unknown, problem: RegionProblem = 'MASK'): asserts holds {
  if (!holds) throw failure(`MODEL_TEMPLATE_VIDEO_REGION_${problem}_INVALID`);
}

export const isPositive = (value: unknown): value is number => isFiniteNumber(value) && value > 0;

export function intervalOf(declared: JsonObject, values: JsonObject): { start: unknown; duration: unknown } {
  const of = (id: unknown) => (typeof id === 'string' && Object.hasOwn(values, id) ? values[id] : undefined);
  return { start: of(declared.startParameterId), duration: of(declared.durationParameterId) };
}

/** The film and its mask both come from one film of the canvas. */
export function requireOneFilm(declared: JsonObject, sources: readonly SourceBinding[]): void {
  const bound = sources.filter(
    ({ node_id: id }) => id === declared.sourceNodeId || id === declared.maskSourceNodeId,
  );
  ensureRegion(bound.length === 2 && areOneFilm(bound), 'SOURCE');
}

export const areOneFilm = (sources: readonly SourceBinding[]): boolean =>
  sources.every(({ kind, sourceNodeId }) => kind === 'video' && sourceNodeId === sources[0]?.sourceNodeId);

/** The template cuts out just the interval that was asked for. */
export function requireInterval(
  declared: JsonObject,
  values: JsonObject,
  slice: JsonObject,
): { start: number; duration: number } {
  const { start, duration } = intervalOf(declared, values);
  ensureRegion(
    isFiniteNumber(start) &&
      start >= 0 &&
      isPositive(duration) &&
      slice.start_time === start &&
      slice.duration === duration,
    'TIME',
  );
  return { start, duration };
}
