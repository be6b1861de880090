// The one way into a drawing: whoever stores or shows one has it from here. What isn't named is dropped.

import { failure } from '../failure.ts';
import { isObject, isTextUpTo, type JsonObject, objectOf } from '../json-values.ts';
import {
  DRAWING_CUE_KINDS,
  DRAWING_SCENE_LIMITS,
  type DrawingCue,
  type DrawingKeyframe,
  type DrawingLayer,
  type DrawingScene,
  type DrawingSound,
} from './drawing-scene.ts';
import { isDrawingEasing } from './drawingEasing.ts';
import { normalizePoints } from './normalize-points.ts';
import { drawingFault, inRange } from './scene-checks.ts';

const LIMITS = DRAWING_SCENE_LIMITS;
/**
 * Built without flags, so `test` keeps no position between calls and one object can serve them
 * all.
 */
const LAYER_ID = new RegExp(LIMITS.idPattern);
const COLOR = new RegExp(LIMITS.colorPattern);
/**
 * Typed as unknown so that `includes` takes values that have not been checked yet.
 */
const LAYER_TYPES: readonly unknown[] = ['rect', 'ellipse', 'text', 'image', 'path'];
const CUE_KINDS: readonly unknown[] = DRAWING_CUE_KINDS;
const DEFAULT_COLOR = '#146bd1';
/**
 * Bounds the work of a drawing: at 24 frames per second it is reached after 150 seconds.
 */
const MAX_FRAMES = 3600;
const MAX_TEXT = 500;
const MAX_ASSET_ID = 160;

/**
 * Also used for edits, so that an id is judged there by the same pattern as in a stored scene.
 */
export const isLayerId = (value: unknown): value is string =>
  typeof value === 'string' && LAYER_ID.test(value);

/** The drawing in its stored form, or a failure that names the first fault. */
export function normalizeDrawingScene(raw: unknown): DrawingScene {
  // Nothing given at all has a code of its own, apart from a scene that is there but faulty.
  if (raw === undefined || raw === null) {
    throw failure('DRAWING_SCENE_REQUIRED');
  }
  if (!isObject(raw)) throw drawingFault('drawing_incomplete');
  if (raw.version !== 1) {
    throw failure('DRAWING_SCENE_VERSION_UNSUPPORTED');
  }

  const width = inRange(raw.width, 'drawing_width_out_of_range', LIMITS.sceneWidth);
  const height = inRange(raw.height, 'drawing_height_out_of_range', LIMITS.sceneHeight);
  if (width % 2 !== 0 || height % 2 !== 0) throw drawingFault('drawing_sides_odd');
  const fps = inRange(raw.fps, 'drawing_rate_out_of_range', LIMITS.fps);
  const duration = inRange(raw.duration, 'drawing_length_out_of_range', LIMITS.duration);
  // A begun frame counts as a whole one: 24 × 2.01 = 48.24 makes 49.
  if (!Number.isInteger(fps) || Math.ceil(fps * duration) > MAX_FRAMES)
    throw drawingFault('drawing_frame_count_invalid');

  // The order of these checks decides which fault is named when there are several. Layers, cues
  // and sounds need the duration checked above, as their times must lie within it.
  const layers = normalizeLayers(raw.layers, duration);
  if (raw.paper !== undefined && raw.paper !== 'warm-grain') throw drawingFault('drawing_paper_unknown');
  const cues = raw.cues === undefined ? [] : normalizeCues(raw.cues, duration);
  const sounds = raw.sounds === undefined ? [] : normalizeSounds(raw.sounds, duration);
  // Fields are written in a fixed order, and empty or absent extras are left out, so equal
  // drawings give equal JSON. The background is checked only here, after everything else.
  return {
    version: 1,
    width,
    height,
    fps,
    duration,
    background: colorOf(raw.background),
    layers,
    ...(raw.paper !== undefined && { paper: raw.paper }),
    ...(cues.length > 0 && { cues }),
    ...(sounds.length > 0 && { sounds }),
  };
}

function normalizeLayers(raw: unknown, duration: number): DrawingLayer[] {
  if (!Array.isArray(raw)) throw drawingFault('drawing_layers_invalid');
  const taken = new Set<string>();
  // `Array.from` visits holes too, so a missing entry is refused as no object instead of staying a
  // gap.
  return Array.from(raw, (layer: unknown, index) => {
    if (!isObject(layer) || !isLayerId(layer.id) || taken.has(layer.id)) {
      throw drawingFault('drawing_layer_id_invalid');
    }
    // Noted before the layer is normalised; a second layer with this id fails above.
    taken.add(layer.id);
    return normalizeLayer(layer, layer.id, index, duration);
  });
}

function normalizeLayer(raw: JsonObject, id: string, index: number, duration: number): DrawingLayer {
  const type = raw.type as DrawingLayer['type'];
  if (!LAYER_TYPES.includes(type)) throw drawingFault('drawing_layer_type_unknown');
  const { name } = raw;
  if (!isTextUpTo(name, LIMITS.maxName)) throw drawingFault('drawing_layer_name_too_long');
  const keyframes = normalizeKeyframes(raw.keyframes, duration);
  // Shared by all types. A null colour counts as none and gets the default, while width and height
  // have to be given.
  const box = {
    width: inRange(raw.width, 'drawing_layer_width_out_of_range', LIMITS.layerWidth),
    height: inRange(raw.height, 'drawing_layer_height_out_of_range', LIMITS.layerHeight),
    color: colorOf(raw.color ?? DEFAULT_COLOR),
    keyframes,
  };
  switch (type) {
    case 'text':
      return { id, name, type, ...box, ...normalizeText(raw) };
    case 'image':
      return { id, name, type, ...box, assetId: assetOf(raw.assetId, 'drawing_picture_required') };
    case 'path':
      // The place, such as `layers[0] (id="line")`, begins the fault of a bad point, and the box
      // gives the bounds for the points.
      return { id, name, type, ...box, ...normalizeStroke(raw, `layers[${index}] (id="${id}")`, box) };
    // Rect and ellipse need nothing more; unknown types were refused at the start.
    default:
      return { id, name, type, ...box };
  }
}

function normalizeKeyframes(raw: unknown, duration: number): DrawingKeyframe[] {
  if (!Array.isArray(raw) || raw.length === 0 || raw.length > LIMITS.maxKeyframes) {
    throw drawingFault('drawing_keyframes_count_invalid');
  }
  // An entry that is no object, such as null, has no time and so fails as a time out of range. The
  // array is a new one, so sorting it leaves the caller's order alone.
  const keyframes = Array.from(raw, (entry: unknown) => {
    const { time, x, y, rotation, scale, opacity, easing } = objectOf(entry);
    // Time, x and y must be given; for the rest null and undefined mean the default. The easing is
    // only judged below.
    return {
      time: inRange(time, 'drawing_keyframe_time_out_of_range', [0, duration]),
      x: inRange(x, 'drawing_keyframe_x_out_of_range', [-3840, 3840]),
      y: inRange(y, 'drawing_keyframe_y_out_of_range', [-2160, 2160]),
      rotation: inRange(rotation ?? 0, 'drawing_rotation_out_of_range', [-3600, 3600]),
      scale: inRange(scale ?? 1, 'drawing_scale_out_of_range', [0.05, 4]),
      opacity: inRange(opacity ?? 1, 'drawing_opacity_out_of_range', [0, 1]),
      easing: easing ?? 'linear',
    };
  }).sort((one, other) => one.time - other.time);
  // After sorting, equal times are neighbours, so comparing each with the one before finds every
  // duplicate. The first has none before it and is compared with undefined. A single keyframe at
  // 0.1 is refused, because a layer needs a pose from the very start.
  const isSound =
    keyframes[0]!.time === 0 &&
    keyframes.every(
      ({ time, easing }, index) => isDrawingEasing(easing) && time !== keyframes[index - 1]?.time,
    );
  if (!isSound) throw drawingFault('drawing_keyframes_invalid');
  return keyframes as DrawingKeyframe[];
}

function normalizeText({ text, fontSize }: JsonObject): { text: string; fontSize: number } {
  if (!isTextUpTo(text, MAX_TEXT) || text.includes('\n')) {
    throw drawingFault('drawing_text_invalid');
  }
  return { text, fontSize: inRange(fontSize ?? 40, 'drawing_font_size_out_of_range', [8, 240]) };
}

function assetOf(
  assetId: unknown,
  missing: 'drawing_picture_required' | 'drawing_project_sound_required',
): string {
  // The empty text is within the length but names nothing, so it counts as missing.
  if (!isTextUpTo(assetId, MAX_ASSET_ID) || assetId === '') throw drawingFault(missing);
  return assetId;
}

function normalizeStroke(raw: JsonObject, place: string, box: { width: number; height: number }) {
  const points = normalizePoints(raw.points, place, box);
  const strokeWidth = inRange(raw.strokeWidth ?? 4, 'drawing_line_width_out_of_range', LIMITS.strokeWidth);
  // Only an actual `true` fills. Anything else is dropped without a fault, so `fill: false` leaves
  // no trace in the stored form.
  if (raw.fill !== true) return { points, strokeWidth };
  // Two points make a line but enclose no area.
  if (points.length < 3) throw drawingFault('drawing_fill_needs_points');
  return { points, strokeWidth, fill: true as const };
}

function normalizeCues(raw: unknown, duration: number): DrawingCue[] {
  if (!Array.isArray(raw) || raw.length > LIMITS.maxCues) {
    throw drawingFault('drawing_sounds_limit');
  }
  // Cues stay in the order given and, unlike keyframes, may share a time.
  return Array.from(raw, (entry: unknown) => {
    const { kind, time, gain } = objectOf(entry);
    if (!CUE_KINDS.includes(kind)) throw drawingFault('drawing_sound_unknown');
    return {
      kind: kind as DrawingCue['kind'],
      ...heardAt({ time, gain }, duration),
    };
  });
}

function normalizeSounds(raw: unknown, duration: number): DrawingSound[] {
  if (!Array.isArray(raw) || raw.length > LIMITS.maxSounds)
    throw drawingFault('drawing_project_sounds_limit');
  return Array.from(raw, (entry: unknown) => {
    // The rest may still hold unknown fields; `heardAt` picks only time and gain from it.
    const { assetId, ...heard } = objectOf(entry);
    return { assetId: assetOf(assetId, 'drawing_project_sound_required'), ...heardAt(heard, duration) };
  });
}

/**
 * Neither has a default, so a sound without a gain is refused. One at the very end of the drawing
 * is still allowed.
 */
const heardAt = ({ time, gain }: JsonObject, duration: number) => ({
  time: inRange(time, 'drawing_sound_time_out_of_range', [0, duration]),
  gain: inRange(gain, 'drawing_sound_volume_out_of_range', [0, 1]),
});

/**
 * The spelling is kept: '#AbCdEf' is not turned into lower case.
 */
function colorOf(value: unknown): string {
  if (typeof value !== 'string' || !COLOR.test(value)) throw drawingFault('drawing_colour_invalid');
  return value;
}
