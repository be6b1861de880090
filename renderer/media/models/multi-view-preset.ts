// Which pictures are taken of a 3D model: fixed cameras around it, side by side on one sheet.
import type { Size } from '../../../config/contracts/canvas-document.ts';
import { failure } from '../../../config/contracts/failure.ts';
import { isFiniteNumber, isNonBlank } from '../../../config/contracts/json-values.ts';

export interface MultiViewCamera {
  readonly label: string;
  /** Around the model, from its front on. */
  readonly offsetDegrees: number;
  readonly verticalAngle?: number;
  /** "wide", "medium" or "close". */
  readonly shotSize?: string;
}

export interface MultiViewPreset {
  readonly id: string;
  /** In pixels. */
  readonly cell: Readonly<Size>;
  readonly columns: number;
  readonly cameras: readonly MultiViewCamera[];
}

export interface Place {
  readonly x: number;
  readonly y: number;
  readonly z: number;
}

/** Of every camera here, in degrees from top to bottom. */
export const MODEL_FOV = 40;

export const MODEL_STORYBOARD_DEFAULT_PRESET: MultiViewPreset = {
  id: 'cardinal-four-16x9',
  cell: { width: 512, height: 288 },
  columns: 2,
  cameras: [
    { label: '正面', offsetDegrees: 0 },
    { label: '右侧', offsetDegrees: 90 },
    { label: '背面', offsetDegrees: 180 },
    { label: '左侧', offsetDegrees: 270 },
  ],
};

const SHOT_SIZES: readonly unknown[] = [undefined, 'wide', 'medium', 'close'];
const MAX_CELL_SIDE = 4096;
const MAX_COLUMNS = 8;
const MAX_CAMERAS = 36;
const MAX_SHEET_SIDE = 8192;
const MAX_SHEET_PIXELS = 16_777_216;
/** Room around the model. */
const MARGIN = 1.15;

const isWithin = (value: unknown, lowest: number, highest: number): value is number =>
  isFiniteNumber(value) && value >= lowest && value <= highest;
const isCountUpTo = (value: unknown, highest: number) =>
  isWithin(value, 1, highest) && Number.isInteger(value);

function isCamera({ label, offsetDegrees, verticalAngle, shotSize }: MultiViewCamera): boolean {
  return (
    isNonBlank(label) &&
    isFiniteNumber(offsetDegrees) &&
    (verticalAngle === undefined || isWithin(verticalAngle, -90, 90)) &&
    SHOT_SIZES.includes(shotSize)
  );
}

/** Of the whole sheet, once the preset is sound. */
export function modelStoryboardSheetSize(preset: MultiViewPreset = MODEL_STORYBOARD_DEFAULT_PRESET): Size {
  const { cell, columns, cameras } = preset;
  const isSound =
    isCountUpTo(cell.width, MAX_CELL_SIDE) &&
    isCountUpTo(cell.height, MAX_CELL_SIDE) &&
    isCountUpTo(columns, MAX_COLUMNS) &&
    isCountUpTo(cameras.length, MAX_CAMERAS) &&
    cameras.every(isCamera);
  if (!isSound) throw failure('model_views_invalid');
  const width = cell.width * columns;
  const height = cell.height * Math.ceil(cameras.length / columns);
  if (Math.max(width, height) > MAX_SHEET_SIDE || width * height > MAX_SHEET_PIXELS) {
    throw failure('model_views_too_large');
  }
  return { width, height };
}

/** From where the user looks is the front: the angle around the model, from +z towards +x. */
export function frontHeading(position: Place, target: Place): number {
  const places = [position.x, position.y, position.z, target.x, target.y, target.z];
  if (!places.every(Number.isFinite)) throw failure('model_view_camera_invalid');
  const [x, z] = [position.x - target.x, position.z - target.z];
  if (Math.hypot(x, z) < 1e-6) throw failure('model_front_required');
  return Math.atan2(x, z);
}

/** From 0 on, below 360, with two decimals. */
export const headingDegrees = (radians: number): number => {
  const degrees = Math.round((radians * 18_000) / Math.PI) / 100;
  return ((degrees % 360) + 360) % 360;
};

/** In radians, one for each camera. */
export function modelStoryboardCameraYaws(
  position: Place,
  target: Place,
  preset: MultiViewPreset = MODEL_STORYBOARD_DEFAULT_PRESET,
): number[] {
  modelStoryboardSheetSize(preset);
  const heading = frontHeading(position, target);
  return preset.cameras.map(({ offsetDegrees }) => heading + (offsetDegrees * Math.PI) / 180);
}

/** How far away the whole model fits into a picture. `fov` is the vertical field of view in degrees. */
export function modelStoryboardCameraDistance(
  { min, max }: { readonly min: Place; readonly max: Place },
  fov: number,
  aspect: number,
): number {
  const isEmpty = max.x < min.x || max.y < min.y || max.z < min.z;
  const isSound = isFiniteNumber(fov) && fov > 0 && fov < 180 && isFiniteNumber(aspect) && aspect > 0;
  if (isEmpty || !isSound) throw failure('model_view_camera_invalid');
  const radius = Math.hypot(max.x - min.x, max.y - min.y, max.z - min.z) / 2;
  if (!(radius > 0 && Number.isFinite(radius))) throw failure('model_extent_invalid');
  const vertical = (fov * Math.PI) / 360;
  const horizontal = Math.atan(Math.tan(vertical) * aspect);
  const distance = (radius / Math.sin(Math.min(vertical, horizontal))) * MARGIN;
  if (!(distance > 0 && Number.isFinite(distance))) throw failure('model_camera_distance_invalid');
  return distance;
}
