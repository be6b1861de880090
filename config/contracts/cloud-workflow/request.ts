// What a bound workflow offers on its card, and the values that a generation sends to it.
import { isFiniteNumber, isWholeNumber, type JsonObject, objectOf } from '../json-values.ts';
import { type MediaControlCapabilities, mediaDimensionsForRatio } from '../models/media-controls.ts';
import {
  type CloudWorkflowConfig,
  type CloudWorkflowSource,
  type CloudWorkflowValue,
  invalidWorkflow,
  type ReferenceKind,
  validateCloudWorkflow,
} from './binding.ts';

const RATIOS = ['1:1', '4:3', '3:4', '3:2', '2:3', '16:9', '9:16', '21:9', '9:21'];
const MAX_SEED = 2_147_483_647;
/**
 * Used where the bound steps input holds 0, which would be below the control's minimum of 1.
 */
const USUAL_STEPS = 20;
const MAX_STEPS = 150;

export interface CloudWorkflowAssignment {
  nodeId: string;
  fieldName: string;
  fieldValue: CloudWorkflowValue;
}

/**
 * A ratio wins over an aspectRatio, and a width or height given outright wins over both. A seed of
 * 0 asks for a new random one.
 */
export interface CloudWorkflowRequest {
  prompt?: string;
  negativePrompt?: string;
  ratio?: string;
  aspectRatio?: string;
  resolution?: string;
  width?: number;
  height?: number;
  duration?: number;
  seed?: number;
  /** `uploaded` is what the service calls the file. */
  images?: readonly { kind: ReferenceKind; uploaded?: string }[];
  controls?: JsonObject;
}

/**
 * Offers only what a bound input can follow: declared ratios, for instance, are left out when no
 * width and height are bound. Seed and steps are derived from the inputs themselves.
 */
export function cloudWorkflowCapabilities(
  config: CloudWorkflowConfig | undefined,
): MediaControlCapabilities | undefined {
  if (!config) return undefined;
  // Declared controls and seed are taken out here so that they can't get in through the rest.
  const { controls: _, seed: __, ...declared } = (config.capabilities ?? {}) as MediaControlCapabilities;
  const ownValue = (source: CloudWorkflowSource) =>
    config.fields.find((field) => field.source === source)?.fieldValue;
  const numbers = (source: CloudWorkflowSource) =>
    config.fields.filter((field) => field.source === source).map(({ fieldValue }) => Number(fieldValue));
  const [hasSize, hasSeed, hasSteps] = [
    ownValue('width') !== undefined && ownValue('height') !== undefined,
    ownValue('seed') !== undefined,
    ownValue('steps') !== undefined,
  ];
  const { ratios, dimensions, resolutions, duration, ...rest } = declared;
  // Without size inputs this is -Infinity, which does no harm because ownSize is then not used.
  // Otherwise it is rounded to a multiple of 8 and kept from 64 to 4096: 1004 gives 1008, and 5000
  // gives 4096.
  const longest = Math.round(Math.max(...numbers('width'), ...numbers('height')) / 8) * 8;
  const ownSize = {
    ratios: RATIOS,
    dimensions: {
      minimum: 64,
      maximum: 4096,
      multipleOf: 8,
      defaultLongestEdge: Math.min(4096, Math.max(64, longest)),
    },
  };
  // A workflow with 200 steps raises the maximum to 200, so that its own default stays in range;
  // isAccepted allows the same.
  const steps = Number(ownValue('steps')) || USUAL_STEPS;
  return {
    ...rest,
    ...(hasSize && (ratios ? { ratios, ...(dimensions && { dimensions }) } : ownSize)),
    ...(ownValue('resolution') !== undefined && resolutions && { resolutions }),
    ...(ownValue('duration') !== undefined && duration !== undefined && { duration }),
    ...(hasSeed && {
      seed: { minimum: 0, maximum: MAX_SEED, step: 1, integer: true, default: ownSeed(ownValue('seed')) },
    }),
    ...(hasSteps && {
      controls: [
        {
          key: 'workflowSteps',
          label: '采样步数',
          type: 'integer',
          minimum: 1,
          maximum: Math.max(MAX_STEPS, steps),
          step: 1,
          default: steps,
          presentation: 'primary',
        },
      ],
    }),
  } as MediaControlCapabilities;
}

/** One value for each input, in the binding's order. `random` answers a number from 0 up to 1. */
export function compileCloudWorkflow(
  config: unknown,
  request: CloudWorkflowRequest,
  providerId: string,
  kind: string,
  random: () => number = Math.random,
): CloudWorkflowAssignment[] {
  // Comes first, as all that follows relies on known sources and well-formed fields.
  const workflow = validateCloudWorkflow(config, providerId, kind);
  const { ratios, resolutions, dimensions } = cloudWorkflowCapabilities(workflow)!;
  const ratio = request.ratio ?? request.aspectRatio;
  // Where the workflow has no size inputs, ratios is undefined and a given ratio is passed over
  // without an error.
  if (ratio !== undefined && ratios && !ratios.includes(ratio)) {
    throw new Error('MEDIA_PROVIDER_RATIO_UNSUPPORTED');
  }
  if (request.resolution !== undefined && resolutions && !resolutions.includes(request.resolution)) {
    throw new Error('MEDIA_PROVIDER_RESOLUTION_UNSUPPORTED');
  }
  const size = ratio !== undefined && dimensions ? mediaDimensionsForRatio({ dimensions }, ratio) : undefined;
  // A copy, because valueFor takes entries off it and the request's list must stay whole.
  const references = [...(request.images ?? [])];
  const slots = workflow.fields.filter(({ source }) => source === 'reference');
  // The position decides: the first reference goes to the first slot, and the kinds must match.
  // One reference too many finds no slot and is refused here too; one too few is noticed in
  // valueFor.
  if (references.some(({ kind: given }, index) => slots[index]?.referenceKind !== given)) {
    throw new Error('MEDIA_PROVIDER_REFERENCE_UNSUPPORTED');
  }
  const hasSteps = workflow.fields.some(({ source }) => source === 'steps');
  const { workflowSteps, ...others } = objectOf(request.controls);
  // Without a steps input, workflowSteps counts as unknown as well. Keys whose value is undefined
  // are let through.
  const unknown = hasSteps ? Object.values(others) : [workflowSteps, ...Object.values(others)];
  if (unknown.some((value) => value !== undefined)) throw new Error('MEDIA_PROVIDER_PARAMETERS_UNSUPPORTED');

  const valueFor = (source: CloudWorkflowSource, own: CloudWorkflowValue): unknown => {
    switch (source) {
      case 'prompt':
        return String(request.prompt ?? '');
      case 'negativePrompt':
        // An empty text also falls back to the workflow's own, which ?? wouldn't do.
        return String(request.negativePrompt || own);
      case 'reference': {
        // Takes the next reference, so valueFor must run once for each field and in the binding's
        // order.
        const uploaded = references.shift()?.uploaded;
        if (!uploaded) throw new Error('CLOUD_WORKFLOW_REFERENCE_REQUIRED');
        return uploaded;
      }
      case 'steps':
        return workflowSteps ?? own;
      case 'seed': {
        // With no seed in the request, a usable own seed such as 7 is sent again, and one that is
        // too large is replaced by a drawn one. A requested 0 is drawn, 42 is sent as it is, and
        // -1 goes on to isAccepted, which refuses it.
        const isFresh = request.seed === undefined ? !isSeed(own) : request.seed === 0;
        return isFresh ? Math.floor(random() * MAX_SEED) : (request.seed ?? own);
      }
      case 'width':
      case 'height':
        // Each edge is decided by itself: with only a width given, the height still comes from the
        // ratio or the workflow.
        return request[source] ?? size?.[source] ?? own;
      case 'duration':
      case 'resolution':
        return request[source] ?? own;
      default:
        return own;
    }
  };
  return workflow.fields.map(({ nodeId, fieldName, fieldValue: own, source }) => {
    const fieldValue = valueFor(source, own) as CloudWorkflowValue;
    if (!isAccepted(source, fieldValue, own)) throw invalidWorkflow();
    return { nodeId, fieldName, fieldValue };
  });
}

const isSeed = (value: unknown): value is number => isWholeNumber(value) && value >= 0 && value <= MAX_SEED;

/** ComfyUI draws seeds that the services refuse: such a one stands for none. */
const ownSeed = (value: unknown): number => (isSeed(value) ? value : 0);

/**
 * Seed and steps have ranges; of other numbers it asks only that they are finite.
 */
function isAccepted(source: CloudWorkflowSource, value: unknown, own: CloudWorkflowValue): boolean {
  if (typeof value === 'number' && !isFiniteNumber(value)) return false;
  if (source === 'seed') return isSeed(value);
  if (source === 'steps') {
    return isWholeNumber(value) && value >= 1 && value <= Math.max(MAX_STEPS, Number(own));
  }
  return true;
}
