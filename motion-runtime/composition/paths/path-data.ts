// Paths as the attribute `d` of an element has them.
import type { Point } from '../values/geometry.ts';
import { createPathSampler, distanceOf, fractionOf } from './path-sampler.ts';

export interface PathEnds {
  start?: Point;
  end?: Point;
}

export interface PathOptions extends PathEnds {
  kind?: 'polyline' | 'cubic';
  closed?: boolean;
}

/** A line between things that move: its first and last point are theirs, the others stay. */
export function bindPathEndpoints(points: readonly Point[], { start, end }: PathEnds = {}): Point[] {
  const bound = [...points];
  if (start) bound[0] = start;
  if (end) bound[Math.max(bound.length - 1, start ? 1 : 0)] = end;
  return bound;
}

export function pathData(
  points: readonly Point[],
  { kind = 'polyline', closed = false, ...ends }: PathOptions = {},
): string {
  const [first, ...further] = bindPathEndpoints(points, ends);
  if (!first) return '';
  const parts: (string | number)[] = ['M', first.x, first.y];
  if (kind !== 'polyline' && further.length % 3 !== 0) {
    throw new Error('三次曲线每段需要两个控制点和一个终点。');
  }
  for (const [index, { x, y }] of further.entries()) {
    if (kind === 'polyline') parts.push('L');
    else if (index % 3 === 0) parts.push('C');
    parts.push(x, y);
  }
  if (closed) parts.push('Z');
  return parts.join(' ');
}

/** Near enough that a curve stays one. */
const STEP = 0.5;

/** The part of a path between two fractions of its length. */
export function trimPath(d: string, start: number, end: number): string {
  const [from, to] = [fractionOf(start), fractionOf(end)];
  if (from >= to) return '';
  if (from === 0 && to === 1) return d;
  const { length, sample } = createPathSampler(d);
  const steps = Math.max(1, Math.ceil(((to - from) * length) / STEP));
  const runs: Point[][] = [];
  let last: Point | undefined;
  for (let step = 0; step <= steps; step += 1) {
    const point = sample(from + ((to - from) * step) / steps);
    // Further than the path goes in one step: another part of it begins.
    if (last && distanceOf(last, point) <= STEP * 1.01) runs.at(-1)!.push(point);
    else runs.push([point]);
    last = point;
  }
  return runs.map((run) => pathData(run)).join(' ');
}
