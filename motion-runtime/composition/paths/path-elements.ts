// Draws parts of paths, and moves elements along them.
import { type CSSProperties, createElement, type ReactNode, type SVGAttributes, useMemo } from 'react';
import { trimPath } from './path-data.ts';
import { createPathSampler, type PathSampler } from './path-sampler.ts';

export type TrimPathProps = Omit<SVGAttributes<SVGPathElement>, 'd' | 'start' | 'end'> & {
  d: string;
  /** From 0 to 1 along the path. */
  start?: number;
  end?: number;
};

/** A line that grows or shrinks; it stands in an `svg`. */
export function TrimPath({ d, start = 0, end = 1, ...more }: TrimPathProps): ReactNode {
  const part = useMemo(() => trimPath(d, start, end), [d, start, end]);
  return createElement('path', { fill: 'none', stroke: 'currentColor', ...more, d: part });
}

/** To be spread into the style of an element: its middle stands on the path, turned the way that the path goes. */
export function followPath(
  path: PathSampler | string,
  fraction: number,
  { rotate = true }: { rotate?: boolean } = {},
): CSSProperties {
  const { x, y, rotation } = (typeof path === 'string' ? createPathSampler(path) : path).sample(fraction);
  const transform = `translate(-50%, -50%)${rotate ? ` rotate(${rotation}deg)` : ''}`;
  return { position: 'absolute', left: x, top: y, transform };
}

/** Measures the path once, not in each frame. */
export const usePath = (d: string): PathSampler => useMemo(() => createPathSampler(d), [d]);
