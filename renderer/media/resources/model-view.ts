// From where a 3D model is looked at, and how it is turned.
import { isFiniteNumber, objectOf } from '../../../config/contracts/json-values.ts';
import { isVector } from '../../../config/contracts/plugins/director/scene-data.ts';

export type Vector = [x: number, y: number, z: number];

export interface ModelCamera {
  position: Vector;
  target: Vector;
  up: Vector;
  fov: number;
  aspect: number;
  near: number;
  far: number;
  zoom: number;
}

/**
 * Counts both ways: an aspect may go from 1/20 = 0.05 to 20, both included.
 */
const WIDEST_ASPECT = 20;

/** A copy, once it is sound. */
export function resourceModelCamera(camera: unknown): ModelCamera | undefined {
  // No camera at all is no error and gives `undefined`; one that is there but unsound throws
  // below.
  if (!camera) return undefined;
  const { position, target, up, ...lens } = objectOf(camera);
  const { fov, aspect, near, far, zoom } = lens;
  // Besides the ranges, the view needs a direction: position and target must differ in at least
  // one axis, and `up` may not be all zeros.
  const isSound =
    [position, target, up].every(isVector) &&
    [fov, aspect, near, far, zoom].every((value) => isFiniteNumber(value) && value > 0) &&
    Number(fov) < 180 &&
    Number(far) > Number(near) &&
    Number(aspect) >= 1 / WIDEST_ASPECT &&
    Number(aspect) <= WIDEST_ASPECT &&
    (position as Vector).some((value, axis) => value !== (target as Vector)[axis]) &&
    (up as Vector).some((value) => value !== 0);
  if (!isSound) throw new Error('model_camera_invalid');
  // New arrays, so that a later change to the vectors passed in doesn't reach the camera.
  const copied = (vector: unknown) => [...(vector as Vector)] as Vector;
  // Built from named members, so anything else that came with the input is dropped.
  return {
    position: copied(position),
    target: copied(target),
    up: copied(up),
    ...({ fov, aspect, near, far, zoom } as Omit<ModelCamera, 'position' | 'target' | 'up'>),
  };
}

/** In degrees from 0 on, below 360. */
export const resourceModelRotation = (value: unknown): Vector =>
  isVector(value) ? (value.map((angle) => ((angle % 360) + 360) % 360) as Vector) : [0, 0, 0];
