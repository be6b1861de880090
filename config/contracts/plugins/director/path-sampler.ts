// Where something is on its path at a time. The points are reached in even steps of time, unless they say how fast one goes.
import type { DirectorCameraPath, DirectorPathPoint, Vector } from './scene.ts';

/**
 * Too few points give a warning alone. Otherwise position is set, and lookAt and fov are left out
 * where nothing yields them.
 */
export interface PathSample {
  readonly position?: Vector;
  readonly lookAt?: Vector;
  readonly fov?: number;
  readonly warning?: string;
}

/**
 * Each curve keeps 0 at 0 and 1 at 1, so easing changes the pace but not the ends. The halves of
 * easeInOut meet at 0.5; a share of 0.25 becomes 0.125.
 */
const EASING: Readonly<Record<string, (share: number) => number>> = {
  linear: (share) => share,
  easeIn: (share) => share * share,
  easeOut: (share) => share * (2 - share),
  easeInOut: (share) => (share < 0.5 ? 2 * share * share : 1 - 2 * (1 - share) ** 2),
};
const MIDDLE_OF_BODY = 1;

export function sampleCameraPath(
  path: DirectorCameraPath,
  localMs: number,
  clipMs: number,
  positions: ReadonlyMap<string, Vector>,
): PathSample {
  const { id, closed, easing = 'linear', loopMode = 'once', fovStart, fovEnd } = path;
  // The first point is added again as the end of a last segment that leads back to it.
  const points = closed && path.points.length > 1 ? [...path.points, path.points[0]!] : path.points;
  if (points.length < 2) return { warning: `PATH_POINT_COUNT:${id}` };
  const ease = EASING[easing] ?? EASING.linear!;
  // Easing works on the path as a whole, before a segment is chosen, so things don't slow down at
  // each point.
  const share = ease(shareOf(localMs, clipMs, path.duration, loopMode));
  const { index, along } = segmentAt(points, share);
  const [from, to] = [points[index]!, points[index + 1]!];
  const position = curveAt(from, to, along);
  // The points' own values win, but both ends of the segment must have one. Next comes the path's
  // pair, mixed over the whole share, then whichever of the two is there.
  const fov = mixed(from.fov, to.fov, along) ?? mixed(fovStart, fovEnd, share) ?? fovStart ?? fovEnd;
  const target = path.lookAtTarget === undefined ? undefined : positions.get(path.lookAtTarget);
  const lookAt = target ? ([target[0], target[1] + MIDDLE_OF_BODY, target[2]] as Vector) : path.lookAt;
  return { position, ...(lookAt && { lookAt }), ...(fov !== undefined && { fov }) };
}

/** A path that goes round takes its own time for it; one that is gone once fills the clip. */
function shareOf(localMs: number, clipMs: number, pathMs: number, loopMode: string): number {
  if (loopMode === 'once' || pathMs <= 0) return clipMs > 0 ? Math.min(1, Math.max(0, localMs / clipMs)) : 0;
  const rounds = localMs / pathMs;
  const part = rounds % 1;
  if (loopMode === 'loop') return part;
  // Odd rounds run backwards: 1.25 rounds give 0.75.
  return Math.floor(rounds) % 2 === 0 ? part : 1 - part;
}

function segmentAt(points: readonly DirectorPathPoint[], share: number): { index: number; along: number } {
  // A segment takes the speed of the point it leads to. Speeds of 1 and 2 give times of 1 and 0.5,
  // so a share of 0.5 leaves 0.75, which falls in the first segment.
  const times = points.slice(1).map(({ speed = 1 }) => 1 / Math.max(0.01, speed));
  let left = share * times.reduce((sum, time) => sum + time, 0);
  for (const [index, time] of times.entries()) {
    if (left <= time || index === times.length - 1) return { index, along: Math.min(1, left / time) };
    left -= time;
  }
  return { index: 0, along: 0 };
}

/** Through the handles where there are any; else straight. */
function curveAt(from: DirectorPathPoint, to: DirectorPathPoint, along: number): Vector {
  const back = 1 - along;
  return [0, 1, 2].map((axis) => {
    const [start, end] = [from.position[axis]!, to.position[axis]!];
    // Without handles the cubic below would slow down at both ends, so the straight case is worked
    // out apart.
    if (!from.out && !to.in) return start + (end - start) * along;
    const one = start + (from.out?.[axis] ?? 0);
    const other = end + (to.in?.[axis] ?? 0);
    return back ** 3 * start + 3 * back ** 2 * along * one + 3 * back * along ** 2 * other + along ** 3 * end;
  }) as unknown as Vector;
}

const mixed = (from: number | undefined, to: number | undefined, share: number): number | undefined =>
  from === undefined || to === undefined ? undefined : from + (to - from) * share;
