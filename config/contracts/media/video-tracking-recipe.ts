// What to follow through a video, and what to put on it. Stored and compared as text: the order of the fields stays.
import { type FailureValues, failure } from '../failure.ts';
import {
  hasOnly,
  isAbsentOr,
  isFiniteNumber,
  isNonBlank,
  isTextUpTo,
  isWrittenDigest,
  type JsonObject,
  objectOf,
  withoutAbsent,
} from '../json-values.ts';

/** Fractions of the frame, downwards; in the order top left, top right, bottom right, bottom left. */
export type TrackingQuad = [TrackingPoint, TrackingPoint, TrackingPoint, TrackingPoint];
type TrackingPoint = [x: number, y: number];

export interface TrackingKeyframe {
  /**
   * From 0 to 600. The first of a target is exactly 0, and each later one is greater than the one
   * before it.
   */
  time: number;
  quad: TrackingQuad;
  /** Hidden until a later one finds it again. */
  visible: boolean;
}

export interface TrackingLayer extends JsonObject {
  type: 'text' | 'image' | 'blur' | 'mosaic' | 'grade' | 'erase' | 'mask';
  enabled: boolean;
  /** x, y, width and height inside the object, as fractions of it. */
  area: [number, number, number, number];
  /**
   * From 0 to 1. A layer at 0 doesn't count as showing anything, even when it is enabled.
   */
  opacity: number;
  /**
   * From -3 to 3 for a grade and from 0.1 to 100 for the other types; 1 when absent.
   */
  amount: number;
  text?: string;
  color?: string;
  assetId?: string;
  method?: 'flat' | 'inpaint';
}

export interface TrackingTarget {
  /**
   * Unique within the recipe, because occludes and the targetId of the motion refer to it.
   */
  id: string;
  label: string;
  mode: 'fixed' | 'point' | 'plane' | 'mesh';
  keyframes: TrackingKeyframe[];
  layers: TrackingLayer[];
  /** The objects behind this one. */
  occludes: string[];
  /**
   * Points run from 0 to 100 on both axes, not from 0 to 1 as the corners do; the size runs from 8
   * to 96.
   */
  maskStrokes: { mode: 'erase' | 'keep'; size: number; points: { x: number; y: number }[] }[];
}

export interface TrackingMotion {
  mode: 'none' | 'stabilize' | 'follow';
  /**
   * Names a target of the same recipe, unless the mode is none: then it isn't looked up.
   */
  targetId?: string;
  zoom: number;
  aspect: 'source' | '9:16' | '16:9' | '1:1';
}

export interface VideoTrackingRecipe {
  version: 1;
  sourceSha256?: string;
  lostPolicy: 'fail' | 'hide';
  targets: TrackingTarget[];
  motion: TrackingMotion;
}

export type VideoTrackingSettings =
  | { trackingRecipe: VideoTrackingRecipe }
  /** A recipe that is a file of the project. */
  | { trackingRecipeAssetId: string };

/**
 * Held against the length of the JSON text, so it counts UTF-16 units and not bytes.
 */
const LONGEST_TEXT = 65_536;
/**
 * Typed as unknown so that includes takes values that haven't been checked yet; the same goes for
 * the lists below.
 */
const MODES: readonly unknown[] = ['fixed', 'point', 'plane', 'mesh'];
const LAYER_TYPES: readonly unknown[] = ['text', 'image', 'blur', 'mosaic', 'grade', 'erase', 'mask'];
const MOTIONS: readonly unknown[] = ['none', 'stabilize', 'follow'];
const ASPECTS: readonly unknown[] = ['source', '9:16', '16:9', '1:1'];
/** How far a corner has to turn, or the shape is a line. */
const SMALLEST_TURN = 0.00001;

/**
 * The asset id decides the branch: without one the recipe itself must be there and is normalized.
 * Other keys of the settings are ignored and left out of the result.
 */
export function normalizeVideoTrackingSettings(settings: unknown = {}): VideoTrackingSettings {
  const { trackingRecipe, trackingRecipeAssetId: assetId } = objectOf(settings);
  if (assetId === undefined) return { trackingRecipe: normalizeVideoTrackingRecipe(trackingRecipe) };
  ensure(trackingRecipe === undefined, 'tracking_plan_given_twice');
  // Up to 154 characters may follow the prefix of 6, so an id has 160 at most.
  const isAsset = typeof assetId === 'string' && /^asset:[a-zA-Z0-9:_-]{1,154}$/.test(assetId);
  ensure(isAsset, 'tracking_plan_file_required');
  return { trackingRecipeAssetId: assetId as string };
}

/**
 * Checks the outer fields first, then the targets one by one, and last what needs all of them:
 * occlusion, motion and whether anything shows. The first broken rule throws, so no partial recipe
 * comes back. The result is built field by field in a fixed order, whatever the order of the
 * input.
 */
export function normalizeVideoTrackingRecipe(raw: unknown): VideoTrackingRecipe {
  const keys = ['version', 'sourceSha256', 'targets', 'motion', 'lostPolicy'];
  const { version, sourceSha256, lostPolicy, targets, motion } = only(raw, keys, '跟踪方案');
  // A wrong version, a value that is no list and a list of more than 10 all become an empty list,
  // so they fail with the same code as having no targets.
  const given = version === 1 && isListUpTo(targets, 10) ? targets : [];
  ensure(given.length > 0, 'tracking_targets_invalid');
  // Measures the input as given, before defaults are filled in and before the targets are walked
  // through.
  ensure(JSON.stringify(raw).length <= LONGEST_TEXT, 'tracking_plan_too_large');
  ensure(isAbsentOr(sourceSha256, isWrittenDigest), 'tracking_source_digest_invalid');
  ensure([undefined, 'fail', 'hide'].includes(lostPolicy as string), 'tracking_loss_policy_unknown');
  // Filled by targetOf as it goes, then read by the occlusion and motion checks, which therefore
  // have to come after the map.
  const ids = new Set<unknown>();
  const normalized = given.map((target) => targetOf(target, ids));
  // Waits until all ids are known, so a target may name one that comes later in the list.
  ensure(
    normalized.every(({ occludes }) => occludes.every((id) => ids.has(id))),
    'tracking_occluder_unknown',
  );
  const framing = motionOf(motion ?? { mode: 'none' }, ids);
  const shows = normalized.some(({ layers }) =>
    layers.some(({ enabled, opacity }) => enabled && opacity > 0),
  );
  // One layer that is enabled with an opacity above 0 is enough, and so is a motion other than
  // none. A hidden keyframe plays no part in this.
  ensure(shows || framing.mode !== 'none', 'tracking_changes_nothing');
  // motionOf fills in the zoom but leaves its range to this line.
  requireWithin(framing.zoom, 1, 4, '重构图缩放');
  return {
    version: 1,
    ...(isWrittenDigest(sourceSha256) && { sourceSha256: sourceSha256.toLowerCase() }),
    lostPolicy: lostPolicy === 'hide' ? 'hide' : 'fail',
    targets: normalized,
    motion: framing,
  };
}

/** `known` are the ids so far; this one is added. */
function targetOf(raw: unknown, known: Set<unknown>): TrackingTarget {
  const keys = ['id', 'label', 'mode', 'keyframes', 'layers', 'occludes', 'maskStrokes'];
  const target = only(raw, keys, '跟踪对象');
  const { id, label, mode, keyframes, layers } = target;
  // A repeated id fails here too: the first target with the id a adds it to the set, and the
  // second finds it there.
  const isNew = typeof id === 'string' && /^[a-zA-Z0-9_-]{1,80}$/.test(id) && !known.has(id);
  ensure(isNew, 'tracking_target_id_invalid');
  known.add(id);
  ensure(MODES.includes(mode), 'tracking_mode_unknown');
  ensure(isNonBlank(label) && label.length <= 80, 'tracking_target_unnamed');
  const hasKeyframes = isListUpTo(keyframes, 128) && keyframes.length > 0;
  ensure(hasKeyframes, 'tracking_corrections_count_invalid');
  const frames = keyframesOf(keyframes as unknown[]);
  // Times only rise within the list, so the first frame is also the earliest. A list that begins
  // at 0.5 is refused, since the time before it would have no corners.
  ensure(frames[0]?.time === 0, 'tracking_start_corners_missing');
  ensure(isListUpTo(layers, 8), 'tracking_layers_limit');
  return {
    id: id as string,
    label: (label as string).trim(),
    mode: mode as TrackingTarget['mode'],
    keyframes: frames,
    layers: (layers as unknown[]).map(layerOf),
    occludes: occludedBy(target.occludes ?? [], id),
    maskStrokes: strokesOf(target.maskStrokes ?? []),
  };
}

function keyframesOf(raw: unknown[]): TrackingKeyframe[] {
  // Below the lowest time allowed, so that a first frame at 0 passes the comparison.
  let previous = -1;
  return raw.map((each) => {
    const { time, quad, visible = true } = only(each, ['time', 'quad', 'visible'], '校正关键帧');
    const at = requireWithin(time, 0, 600, '关键帧时间');
    // Strictly greater: frames at 0, 2 and 2 fail at the third.
    ensure(at > previous, 'tracking_corrections_out_of_order');
    previous = at;
    ensure(typeof visible === 'boolean', 'tracking_visibility_invalid');
    return { time: at, quad: quadOf(quad), visible: visible as boolean };
  });
}

/** Refuses corners that cross or lie upon one another. */
export function quadOf(raw: unknown): TrackingQuad {
  ensure(isListUpTo(raw, 4) && raw.length === 4, 'tracking_corners_required');
  const corners = (raw as unknown[]).map((corner) => {
    ensure(isListUpTo(corner, 2) && corner.length === 2, 'tracking_corner_invalid');
    return (corner as unknown[]).map((place) => requireWithin(place, 0, 1, '跟踪坐标'));
  }) as TrackingQuad;
  // Takes the cross product of each side and the next. With y downwards it is positive for a
  // clockwise turn, and four such turns make a convex shape that can't cross itself. The unit
  // square gives 1 × 1 − 0 × 0 = 1 at its first turn; (0,0), (1,1), (1,0) gives 1 × −1 − 1 × 0 =
  // −1 and is refused. The limit also refuses tiny shapes: a square with sides of 0.003 turns by
  // only 0.000009.
  const turnsRight = corners.every(([px, py], index) => {
    // Wraps around, so the last corner is measured with the first and second.
    const [qx, qy] = corners[(index + 1) % 4] as TrackingPoint;
    const [rx, ry] = corners[(index + 2) % 4] as TrackingPoint;
    return (qx - px) * (ry - qy) - (qy - py) * (rx - qx) > SMALLEST_TURN;
  });
  ensure(turnsRight, 'tracking_corners_crossed');
  return corners;
}

function layerOf(raw: unknown): TrackingLayer {
  const keys = ['type', 'enabled', 'area', 'opacity', 'text', 'color', 'assetId', 'amount', 'method'];
  const layer = only(raw, keys, '局部效果');
  // These defaults replace undefined only, so a null for enabled goes on to the check below and
  // fails.
  const { type, enabled = true, text, assetId, color, method, opacity = 1, amount = 1 } = layer;
  ensure(LAYER_TYPES.includes(type), 'tracking_effect_unknown');
  ensure(typeof enabled === 'boolean', 'tracking_effect_switch_invalid');
  ensure(type !== 'text' || (isNonBlank(text) && text.length <= 160), 'tracking_text_invalid');
  const isAsset = isTextUpTo(assetId, 300) && assetId.startsWith('asset:');
  ensure(type !== 'image' || isAsset, 'tracking_picture_required');
  const isColor = typeof color === 'string' && /^#[a-f0-9]{6}$/i.test(color);
  ensure(color === undefined || isColor, 'tracking_colour_invalid');
  const area = layer.area ?? [0, 0, 1, 1];
  ensure(isArea(area), 'tracking_effect_area_invalid');
  ensure([undefined, 'flat', 'inpaint'].includes(method as string), 'tracking_fill_unknown');
  requireWithin(opacity, 0, 1, '不透明度');
  // A grade may go below 0, the other types may not. The default of 1 lies within both ranges.
  const [weakest, strongest] = type === 'grade' ? [-3, 3] : [0.1, 100];
  requireWithin(amount, weakest as number, strongest as number, '效果强度');
  // Given fields keep their places; the others follow.
  return Object.assign(withoutAbsent(layer), { enabled, area, opacity, amount }) as unknown as TrackingLayer;
}

/**
 * The sides may touch the edge but not pass it: [0.5, 0, 0.5, 1] ends at exactly 1 and holds,
 * while [0.5, 0, 0.6, 1] ends at 1.1 and doesn't. A width or height of 0 is refused.
 */
function isArea(area: unknown): boolean {
  if (!isListUpTo(area, 4) || area.length !== 4 || !area.every(isFiniteNumber)) return false;
  const [x, y, width, height] = area as [number, number, number, number];
  return x >= 0 && y >= 0 && width > 0 && height > 0 && x + width <= 1 && y + height <= 1;
}

/**
 * At most 9, because a recipe has 10 targets and none may name itself. Repeated ids shrink the set
 * and fail. Whether the ids exist is left to normalizeVideoTrackingRecipe, which knows them all.
 */
function occludedBy(raw: unknown, id: unknown): string[] {
  const isSound =
    isListUpTo(raw, 9) &&
    raw.every((other) => typeof other === 'string' && other !== id) &&
    new Set(raw).size === raw.length;
  ensure(isSound, 'tracking_occlusion_invalid');
  return raw as string[];
}

/**
 * Checks the strokes where they stand and hands back the same array, not a copy: a later change to
 * the input would show in the recipe.
 */
function strokesOf(raw: unknown): TrackingTarget['maskStrokes'] {
  ensure(isListUpTo(raw, 256), 'tracking_strokes_limit');
  for (const each of raw as unknown[]) {
    const { mode, size, points } = only(each, ['mode', 'size', 'points'], '蒙版笔画');
    const isStroke = (mode === 'erase' || mode === 'keep') && isListUpTo(points, 2048) && points.length > 0;
    ensure(isStroke, 'tracking_stroke_invalid');
    requireWithin(size, 8, 96, '画笔大小');
    for (const point of points as unknown[]) {
      const { x, y } = only(point, ['x', 'y'], '蒙版坐标');
      requireWithin(x, 0, 100, '蒙版横坐标');
      requireWithin(y, 0, 100, '蒙版纵坐标');
    }
  }
  return raw as TrackingTarget['maskStrokes'];
}

function motionOf(raw: unknown, ids: ReadonlySet<unknown>): TrackingMotion {
  const motion = only(raw, ['mode', 'targetId', 'zoom', 'aspect'], '重构图');
  const { mode, targetId, zoom = 1.1, aspect = 'source' } = motion;
  // The mode is tested first, so an unknown one fails with the same code as a missing target.
  const isAimed = MOTIONS.includes(mode) && (mode === 'none' || ids.has(targetId));
  ensure(isAimed, 'tracking_motion_target_required');
  ensure(ASPECTS.includes(aspect), 'tracking_format_unknown');
  return Object.assign(withoutAbsent(motion), { zoom, aspect }) as unknown as TrackingMotion;
}

/**
 * Returns nothing that narrows a type, which is why callers still cast values after a check has
 * passed.
 */
function ensure(holds: boolean, code: string, values?: FailureValues): void {
  if (!holds) throw failure(code, values);
}

/**
 * Both bounds are allowed. The label names the setting in the message, since all ranges share one
 * code.
 */
function requireWithin(value: unknown, minimum: number, maximum: number, label: string): number {
  ensure(isFiniteNumber(value) && value >= minimum && value <= maximum, 'tracking_value_out_of_range', {
    label,
  });
  return value as number;
}

/**
 * Refuses unknown keys instead of dropping them, so a misspelt setting fails rather than being
 * ignored.
 */
function only(value: unknown, keys: readonly string[], label: string): JsonObject {
  ensure(hasOnly(value, keys), 'tracking_setting_unknown', { label });
  return value as JsonObject;
}

const isListUpTo = (value: unknown, most: number): value is unknown[] =>
  Array.isArray(value) && value.length <= most;
