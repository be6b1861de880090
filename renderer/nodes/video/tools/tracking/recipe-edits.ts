// A plan for what to follow through a film is made step by step. What is not whole yet stays in the panel until it is.
import { type Failure, failureOf } from '../../../../../config/contracts/failure.ts';
import {
  type JsonObject,
  listOf,
  objectOf,
  withoutAbsent,
} from '../../../../../config/contracts/json-values.ts';
import {
  normalizeVideoTrackingRecipe,
  type TrackingKeyframe,
  type TrackingLayer,
  type TrackingMotion,
  type TrackingQuad,
  type TrackingTarget,
  type VideoTrackingRecipe,
} from '../../../../../config/contracts/media/video-tracking-recipe.ts';

export const MOST_TARGETS = 10;
export const MOST_LAYERS = 8;

/** A moment belongs to the correction beside it. */
const SAME_MOMENT = 0.02;
const MIDDLE: TrackingQuad = [
  [0.35, 0.35],
  [0.65, 0.35],
  [0.65, 0.65],
  [0.35, 0.65],
];

export type TrackingPlan = Pick<VideoTrackingRecipe, 'version' | 'targets' | 'motion' | 'lostPolicy'>;

export function trackingPlan({ trackingRecipe }: JsonObject, firstLabel: string): TrackingPlan {
  const { targets, motion, lostPolicy } = objectOf(trackingRecipe);
  const given = listOf(targets) as TrackingTarget[];
  return {
    version: 1,
    lostPolicy: lostPolicy === 'hide' ? 'hide' : 'fail',
    targets: given.length > 0 ? given : [newTarget([], firstLabel)],
    motion: { ...UNMOVED, ...(objectOf(motion) as Partial<TrackingMotion>) },
  };
}

const UNMOVED: TrackingMotion = { mode: 'none', zoom: 1.1, aspect: 'source' };

/** Why the plan can't be carried out yet, in the words of its rules. */
export function planProblem(plan: TrackingPlan): Failure | undefined {
  try {
    normalizeVideoTrackingRecipe(plan);
    return undefined;
  } catch (error) {
    return failureOf(error);
  }
}

export function newTarget(targets: readonly TrackingTarget[], label: string): TrackingTarget {
  const ids = new Set(targets.map(({ id }) => id));
  let number = targets.length + 1;
  while (ids.has(`object-${number}`)) number += 1;
  return {
    id: `object-${number}`,
    label,
    mode: 'plane',
    occludes: [],
    maskStrokes: [],
    keyframes: [{ time: 0, quad: MIDDLE, visible: true }],
    layers: [newLayer('blur')],
  };
}

export function newLayer(type: TrackingLayer['type']): TrackingLayer {
  const own: Partial<Record<TrackingLayer['type'], JsonObject>> = {
    text: { text: '', color: '#ffffff' },
    image: { assetId: '' },
    blur: { amount: 12 },
    mosaic: { amount: 16 },
    grade: { amount: 1 },
    erase: { method: 'inpaint' },
  };
  return { type, enabled: true, area: [0, 0, 1, 1], opacity: 1, amount: 1, ...own[type] };
}

/** What only the former effect had goes. */
export function asEffect(layer: TrackingLayer, type: TrackingLayer['type']): Partial<TrackingLayer> {
  if (layer.type === type) return layer;
  const none = { text: undefined, color: undefined, assetId: undefined, method: undefined };
  return { ...none, ...newLayer(type), opacity: layer.opacity };
}

/** Others may have stood behind it, and the picture may have followed it. */
export function withoutTarget(plan: TrackingPlan, id: string): TrackingPlan {
  const targets = plan.targets
    .filter((target) => target.id !== id)
    .map((target) => ({ ...target, occludes: target.occludes.filter((other) => other !== id) }));
  return { ...plan, targets, motion: plan.motion.targetId === id ? UNMOVED : plan.motion };
}

export const withTarget = (plan: TrackingPlan, changed: TrackingTarget): TrackingPlan => ({
  ...plan,
  targets: plan.targets.map((target) => (target.id === changed.id ? changed : target)),
});

/** The last correction up to this moment. What is followed may have moved on since. */
export const keyframeAt = ({ keyframes }: TrackingTarget, time: number): TrackingKeyframe =>
  keyframes.findLast((each) => each.time <= time + SAME_MOMENT) ?? keyframes[0]!;

/** Corrects where the object is from this moment on. */
export function withKeyframe(
  target: TrackingTarget,
  time: number,
  patch: Partial<TrackingKeyframe>,
): TrackingTarget {
  const current = keyframeAt(target, time);
  const isHere = Math.abs(current.time - time) <= SAME_MOMENT;
  const changed = { ...current, ...patch, time: isHere ? current.time : time };
  const others = isHere ? target.keyframes.filter((each) => each !== current) : target.keyframes;
  return { ...target, keyframes: [...others, changed].sort((one, other) => one.time - other.time) };
}

/** The first place always stays. */
export const withoutKeyframe = (target: TrackingTarget, time: number): TrackingTarget => ({
  ...target,
  keyframes: target.keyframes.filter((each) => each.time === 0 || each.time !== time),
});

export const withLayer = (
  target: TrackingTarget,
  index: number,
  patch: Partial<TrackingLayer>,
): TrackingTarget => ({
  ...target,
  layers: target.layers.map((layer, at) => (at === index ? withoutAbsent({ ...layer, ...patch }) : layer)),
});
