// A box in the picture: where its anchor stands, how large it is, and how it is turned and scaled about that anchor.
import { isBoolean, isFiniteNumber, isObject } from '../../../config/contracts/json-values.ts';

export type GeometryUnit = 'px' | 'composition-percent';

export interface Point {
  x: number;
  y: number;
}

export interface GeometryValue {
  unit: GeometryUnit;
  /** The place of the anchor. */
  x: number;
  y: number;
  width: number;
  height: number;
  /** In degrees. */
  rotation: number;
  /** As fractions of the box: 0 is its left or top edge, 1 its right or bottom one. */
  anchorX: number;
  anchorY: number;
  scaleX: number;
  scaleY: number;
  aspectLocked: boolean;
}

/** Of the composition, in pixels. */
export interface CompositionSize {
  width: number;
  height: number;
}

export const GEOMETRY_NUMBERS = [
  'x',
  'y',
  'width',
  'height',
  'rotation',
  'anchorX',
  'anchorY',
  'scaleX',
  'scaleY',
] as const;

export const isGeometryUnit = (unit: unknown): unit is GeometryUnit =>
  unit === 'px' || unit === 'composition-percent';

export const isGeometryValue = (value: unknown): value is GeometryValue =>
  isObject(value) &&
  isGeometryUnit(value.unit) &&
  GEOMETRY_NUMBERS.every((name) => isFiniteNumber(value[name])) &&
  Number(value.width) >= 0 &&
  Number(value.height) >= 0 &&
  isBoolean(value.aspectLocked);

/** A whole value from the members that matter. */
export const geometryValue = (members: Partial<GeometryValue> = {}): GeometryValue => ({
  unit: 'px',
  x: 0,
  y: 0,
  width: 100,
  height: 100,
  rotation: 0,
  anchorX: 0,
  anchorY: 0,
  scaleX: 1,
  scaleY: 1,
  aspectLocked: false,
  ...members,
});

/** To be spread into the style of an element that stands directly in the composition. */
export function geometryStyle(value: GeometryValue) {
  const { unit, x, y, width, height, rotation, anchorX, anchorY, scaleX, scaleY } = value;
  const suffix = unit === 'px' ? 'px' : '%';
  return {
    position: 'absolute' as const,
    left: `${x - anchorX * width}${suffix}`,
    top: `${y - anchorY * height}${suffix}`,
    width: `${width}${suffix}`,
    height: `${height}${suffix}`,
    transformOrigin: `${anchorX * 100}% ${anchorY * 100}%`,
    transform: `rotate(${rotation}deg) scale(${scaleX}, ${scaleY})`,
  };
}

export function convertGeometryUnit(
  value: GeometryValue,
  unit: GeometryUnit,
  size: CompositionSize,
): GeometryValue {
  if (value.unit === unit) return value;
  const [across, down] =
    unit === 'px' ? [size.width / 100, size.height / 100] : [100 / size.width, 100 / size.height];
  return {
    ...value,
    unit,
    x: value.x * across,
    y: value.y * down,
    width: value.width * across,
    height: value.height * down,
  };
}

/** Where a point of the box stands in the picture, in the unit of the value. */
export function geometryPointAtFraction(value: GeometryValue, fraction: Point, size: CompositionSize): Point {
  const box = convertGeometryUnit(value, 'px', size);
  const across = (fraction.x - box.anchorX) * box.width * box.scaleX;
  const down = (fraction.y - box.anchorY) * box.height * box.scaleY;
  const angle = (box.rotation * Math.PI) / 180;
  const point = {
    x: box.x + across * Math.cos(angle) - down * Math.sin(angle),
    y: box.y + across * Math.sin(angle) + down * Math.cos(angle),
  };
  if (value.unit === 'px') return point;
  return { x: (point.x * 100) / size.width, y: (point.y * 100) / size.height };
}

/** With `preserveAppearance` the box stays where it is seen, else the anchor stays and the box moves. */
export function changeGeometryAnchor(
  value: GeometryValue,
  anchor: Point,
  size: CompositionSize,
  preserveAppearance = true,
): GeometryValue {
  const place = preserveAppearance ? geometryPointAtFraction(value, anchor, size) : {};
  return { ...value, ...place, anchorX: anchor.x, anchorY: anchor.y };
}

export interface GeometryResize {
  width?: number;
  height?: number;
  /** Otherwise as the value has it. With both sides given, the width decides. */
  lockAspect?: boolean;
  /** The point of the box that stays in place; otherwise its anchor. */
  fixedFraction?: Point;
}

export function resizeGeometry(
  value: GeometryValue,
  { width, height, lockAspect = value.aspectLocked, fixedFraction }: GeometryResize,
  size: CompositionSize,
): GeometryValue {
  const resized = { ...value, width: width ?? value.width, height: height ?? value.height };
  if (lockAspect && width !== undefined && value.width > 0) {
    resized.height = (value.height * width) / value.width;
  } else if (lockAspect && height !== undefined && value.height > 0) {
    resized.width = (value.width * height) / value.height;
  }
  if (!fixedFraction) return resized;
  const before = geometryPointAtFraction(value, fixedFraction, size);
  const after = geometryPointAtFraction(resized, fixedFraction, size);
  return { ...resized, x: value.x + before.x - after.x, y: value.y + before.y - after.y };
}
