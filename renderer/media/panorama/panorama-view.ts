// Where somebody looks who stands in the middle of a panorama. Angles are in degrees.

export interface PanoramaView {
  yaw: number;
  pitch: number;
}

const PITCH_LIMIT = 85;
const USUAL_FIELD = 75;
const FIELD_LIMITS = [15, 110] as const;
const ZOOM_LIMITS = [0.25, 4] as const;
const ZOOM_PER_WHEEL = 0.001;

export const panoramaZoom = (zoom: number): number => within(ZOOM_LIMITS, zoom);
export const panoramaWheelZoom = (zoom: number, deltaY: number): number =>
  panoramaZoom(zoom * Math.exp(-deltaY * ZOOM_PER_WHEEL));

export function panoramaDirection(yaw: number, pitch: number): [x: number, y: number, z: number] {
  const up = radians(clampedPitch(pitch));
  const round = radians(yaw);
  return [-Math.cos(up) * Math.cos(round), Math.sin(up), -Math.cos(up) * Math.sin(round)];
}

export const panoramaFieldOfView = (zoom: number): number =>
  within(FIELD_LIMITS, USUAL_FIELD / panoramaZoom(zoom));

/** The picture follows the pointer, which has moved by so many pixels since the drag began. */
export function panoramaDragView(start: PanoramaView, dx: number, dy: number, height: number): PanoramaView {
  const perPixel = USUAL_FIELD / Math.max(height, 1);
  return { yaw: (start.yaw - dx * perPixel) % 360, pitch: clampedPitch(start.pitch + dy * perPixel) };
}

const radians = (degrees: number): number => (degrees * Math.PI) / 180;
const within = ([least, most]: readonly [number, number], value: number): number =>
  Math.min(most, Math.max(least, value));
const clampedPitch = (pitch: number): number => within([-PITCH_LIMIT, PITCH_LIMIT], pitch);
