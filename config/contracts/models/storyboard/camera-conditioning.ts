// Some image models were trained to follow camera angles that are written as fixed phrases. A requested camera becomes the
// phrases of the nearest trained pose, and a receipt says how near that is. What is shown and what is sampled ask this rule.
import { clone, hasOnly, isFiniteNumber, isNonBlank, isObject, isTextUpTo } from '../../json-values.ts';

export interface CameraGrid {
  readonly format: 'descriptor-grid-v1';
  readonly quantization: 'nearest';
  readonly prefix: string;
  /**
   * The order counts: of two equally near angles the earlier entry is chosen.
   */
  readonly azimuths: readonly CameraPhrase[];
  readonly elevations: readonly CameraPhrase[];
  readonly distances: Readonly<Record<ShotSize, string>>;
  /** Where the trained grid is published, at one revision. */
  readonly source: { readonly url: string; readonly revision: string };
}

export interface CameraPhrase {
  readonly angle: number;
  readonly text: string;
}

/**
 * The single list of sizes: the type comes from it, and so do the runtime checks of grids and
 * requests.
 */
const SHOT_SIZES = ['wide', 'medium', 'close'] as const;
export type ShotSize = (typeof SHOT_SIZES)[number];

export interface CameraRequest {
  /** In degrees around the subject. */
  readonly horizontal: number;
  readonly vertical: number;
  readonly shotSize: ShotSize;
}

export interface CameraPose {
  readonly applied: { readonly horizontal: number; readonly vertical: number };
  readonly azimuth: CameraPhrase;
  readonly elevation: CameraPhrase;
  readonly horizontalChanged: boolean;
  readonly verticalChanged: boolean;
  readonly quantization: 'nearest';
  readonly source: CameraGrid['source'];
}

/**
 * The receipt keeps the requested camera beside the applied one, so a reader can see what the
 * rounding to a trained pose did.
 */
export interface ConditionedShot {
  readonly prompt: string;
  readonly receipt: {
    readonly control: 'trained-angle-text-conditioning';
    readonly requested: CameraRequest;
    readonly applied: CameraRequest;
    readonly quantization: 'nearest';
    readonly approximate: boolean;
    readonly source: CameraGrid['source'];
  };
}

/**
 * Limits the creative prompt alone; the camera phrases and the line break come on top.
 */
const MAX_PROMPT_LENGTH = 18000;

/**
 * Returns the object that it was given, not a copy, so later changes to the declaration would show
 * through.
 */
export function validateStoryboardCameraConditioning(declaration: unknown): CameraGrid {
  if (!isCameraGrid(declaration)) throw new Error('STORYBOARD_CAMERA_DECLARATION_INVALID');
  return declaration;
}

/**
 * The declaration is checked before the camera, so with both wrong the declaration's error is the
 * one thrown. The camera may carry further members here, such as a shot size; only its two angles
 * are read.
 */
export function projectStoryboardCameraPose(camera: unknown, declaration: unknown): CameraPose {
  const { azimuths, elevations, quantization, source } = validateStoryboardCameraConditioning(declaration);
  if (!hasAngles(camera)) throw new Error('STORYBOARD_CAMERA_REQUEST_REQUIRED');
  // The azimuth is measured around the circle, the elevation along a straight scale, because -90
  // and 90 are opposite ends and don't meet.
  const azimuth = nearest(azimuths, ({ angle }) => turnBetween(camera.horizontal, angle));
  const elevation = nearest(elevations, ({ angle }) => Math.abs(camera.vertical - angle));
  // Phrases and source are copied, so changing a pose doesn't alter the grid. The horizontal
  // change is measured as a turn: a request of -180 answered by 180 counts as unchanged.
  return {
    applied: { horizontal: azimuth.angle, vertical: elevation.angle },
    azimuth: { ...azimuth },
    elevation: { ...elevation },
    horizontalChanged: turnBetween(camera.horizontal, azimuth.angle) !== 0,
    verticalChanged: camera.vertical !== elevation.angle,
    quantization,
    source: clone(source),
  };
}

export function compileStoryboardCameraConditioning(
  { camera, creativePrompt }: { readonly camera?: unknown; readonly creativePrompt?: unknown },
  declaration: unknown,
): ConditionedShot {
  // Needed before the request is looked at, so that a bad declaration is reported first here too.
  const { prefix, distances } = validateStoryboardCameraConditioning(declaration);
  if (!isCameraRequest(camera)) throw new Error('STORYBOARD_CAMERA_REQUEST_REQUIRED');
  if (!isTextUpTo(creativePrompt, MAX_PROMPT_LENGTH)) {
    throw new Error('STORYBOARD_CAMERA_CREATIVE_PROMPT_REQUIRED');
  }
  // The angles go through the exported projection instead of a second calculation, so a pose that
  // is shown and one that is compiled can't disagree.
  const pose = projectStoryboardCameraPose(camera, declaration);
  const { azimuth, elevation, applied, quantization, source } = pose;
  const { shotSize } = camera;
  // The prefix is joined without a space, so it has to bring its own, as '<sks> ' does. The shot
  // size isn't rounded: it is applied as requested, and approximate depends on the angles alone.
  return {
    prompt: `${prefix}${azimuth.text} ${elevation.text} ${distances[shotSize]}\n${creativePrompt}`,
    receipt: {
      control: 'trained-angle-text-conditioning',
      requested: { ...camera },
      applied: { ...applied, shotSize },
      quantization,
      approximate: pose.horizontalChanged || pose.verticalChanged,
      source,
    },
  };
}

function isCameraGrid(value: unknown): value is CameraGrid {
  if (!isObject(value)) return false;
  const { distances, source } = value;
  // The order matters: distances and source must be known to be objects before their members are
  // read. All three sizes need a phrase, since a request may name any of them. The revision has to
  // be 40 hexadecimal digits, so a branch name is refused.
  return (
    value.format === 'descriptor-grid-v1' &&
    value.quantization === 'nearest' &&
    isPhrase(value.prefix, 80) &&
    arePhrases(value.azimuths, 180) &&
    arePhrases(value.elevations, 90) &&
    hasOnly(distances, SHOT_SIZES) &&
    SHOT_SIZES.every((size) => isPhrase(distances[size], 80)) &&
    hasOnly(source, ['url', 'revision']) &&
    isTextUpTo(source.url, 2048) &&
    source.url.startsWith('https://') &&
    typeof source.revision === 'string' &&
    /^[a-f0-9]{40}$/i.test(source.revision)
  );
}

const isPhrase = (value: unknown, maxLength: number): boolean =>
  isNonBlank(value) && value.length <= maxLength;

function arePhrases(value: unknown, limit: number): boolean {
  // At least one entry is required because nearest reduces without a starting value, which throws
  // on an empty list.
  if (!Array.isArray(value) || value.length < 1 || value.length > 64) return false;
  const areValid = value.every(
    (entry) => hasOnly(entry, ['angle', 'text']) && isAngle(entry.angle, limit) && isPhrase(entry.text, 120),
  );
  // Repeated angles make the set smaller than the list and are refused. areValid has to come
  // first: destructuring an entry that is null would throw instead of giving false. -180 and 180
  // count as different here, though they are the same direction.
  return areValid && new Set(value.map(({ angle }) => angle)).size === value.length;
}

/**
 * Both ends are included, so 180 and -180 pass a limit of 180.
 */
const isAngle = (value: unknown, limit: number): value is number =>
  isFiniteNumber(value) && Math.abs(value) <= limit;

const hasAngles = (camera: unknown): camera is { horizontal: number; vertical: number } =>
  isObject(camera) && isAngle(camera.horizontal, 180) && isAngle(camera.vertical, 90);

/**
 * Stricter than hasAngles: a further member such as roll is refused, not ignored. The size is
 * compared with the list instead of looked up in an object, so 'toString' doesn't pass.
 */
const isCameraRequest = (camera: unknown): camera is CameraRequest =>
  hasOnly(camera, ['horizontal', 'vertical', 'shotSize']) &&
  SHOT_SIZES.some((size) => size === camera.shotSize) &&
  hasAngles(camera);

/** 170 and -170 degrees lie 20 apart. */
function turnBetween(one: number, other: number): number {
  // The shorter way round. For -170 and 180 the difference is 350, and 360 - 350 gives 10. For
  // -180 and 180 the remainder of 360 is 0, so they coincide.
  const turn = Math.abs(one - other) % 360;
  return Math.min(turn, 360 - turn);
}

/** Of equally near ones the first. */
const nearest = (phrases: readonly CameraPhrase[], distance: (phrase: CameraPhrase) => number) =>
  phrases.reduce((chosen, phrase) => (distance(phrase) < distance(chosen) ? phrase : chosen));
