// Where a point stands that has gone a part of a path, and which way it looks.
import type { Point } from '../values/geometry.ts';

export interface PathSample extends Point {
  /** In degrees: 0 to the right, 90 downwards. */
  rotation: number;
  angle: number;
}

export interface PathSampler {
  length: number;
  sample(fraction: number): PathSample;
}

/** The heading is read off the path this far before and behind a point. */
const PROBE = 0.05;
/** Probes that are further apart have a corner or a gap between them. */
const FARTHEST = 0.11;

export const fractionOf = (value: unknown): number => Math.min(1, Math.max(0, Number(value) || 0));

export function createPathSampler(d: string): PathSampler {
  const path = document.createElementNS('http://www.w3.org/2000/svg', 'path');
  path.setAttribute('d', d);
  const length = path.getTotalLength();
  const at = (distance: number): Point =>
    d.trim() === '' ? { x: 0, y: 0 } : path.getPointAtLength(distance);
  return {
    length,
    sample(fraction) {
      const distance = fractionOf(fraction) * length;
      const point = at(distance);
      const heading =
        length === 0
          ? 0
          : headingAt(point, at(Math.max(0, distance - PROBE)), at(Math.min(length, distance + PROBE)));
      return { x: point.x, y: point.y, rotation: heading, angle: heading };
    },
  };
}

function headingAt(point: Point, behind: Point, ahead: Point): number {
  let [from, to] = [behind, ahead];
  if (distanceOf(behind, ahead) > FARTHEST) {
    if (distanceOf(point, behind) < distanceOf(point, ahead)) to = point;
    else from = point;
  }
  return (Math.atan2(to.y - from.y, to.x - from.x) * 180) / Math.PI;
}

export const distanceOf = (one: Point, other: Point): number => Math.hypot(one.x - other.x, one.y - other.y);
