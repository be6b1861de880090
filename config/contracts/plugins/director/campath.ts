// The moves of a camera, one statement a line:
//
//   campath "Around the hero"
//     look target "actor-main"        or: look at 0 1 0
//     easing easeInOut                linear, easeIn, easeOut, easeInOut
//     loop once                       once, loop, pingpong
//     from 0 1.6 6 fov 50
//     dolly in 2 3s                   also: dolly out, truck left|right, crane up|down
//     orbit right 90 4s radius 3 rise 1
//     move to 0 2 3 3s
//     hold 1s
import {
  clampWithWarning,
  type DirectorDslIssue,
  dslError,
  readDslLines,
  readDuration,
} from './dsl-lines.ts';
import { USUAL_FOV, type Vector } from './scene.ts';

/**
 * These lists serve twice: the types below are drawn from them, and the parser checks written
 * names against them. A new name here is accepted at once by both.
 */
export const EASINGS = ['linear', 'easeIn', 'easeOut', 'easeInOut'] as const;
export const LOOP_MODES = ['once', 'loop', 'pingpong'] as const;
export type Easing = (typeof EASINGS)[number];
export type LoopMode = (typeof LOOP_MODES)[number];

/**
 * The line goes along with each move so that the compiler, which no longer sees the text, can
 * still say where a problem is.
 */
interface Timed {
  readonly line: number;
  readonly durationMs: number;
}
export type CampathSegment = Timed &
  (
    | { readonly kind: 'move'; readonly position: Vector }
    | { readonly kind: 'hold' }
    | { readonly kind: 'crane'; readonly direction: 'up' | 'down'; readonly amount: number }
    | { readonly kind: 'dolly'; readonly direction: 'in' | 'out'; readonly amount: number }
    | { readonly kind: 'truck'; readonly direction: 'left' | 'right'; readonly amount: number }
    | {
        readonly kind: 'orbit';
        readonly direction: 'left' | 'right';
        readonly amount: number;
        readonly radius?: number;
        readonly rise?: number;
      }
  );

export type CampathLook = { readonly line: number } & (
  | { readonly mode: 'at'; readonly point: Vector }
  | { readonly mode: 'target'; readonly targetId: string }
);

/**
 * The path as written, before any position is worked out. Its duration is the sum of its segments.
 */
export interface CampathProgram {
  readonly label: string;
  readonly look: CampathLook | undefined;
  readonly from: { readonly line: number; readonly position: Vector; readonly fov: number };
  readonly easing: Easing;
  readonly loopMode: LoopMode;
  readonly durationMs: number;
  readonly segments: readonly CampathSegment[];
  /**
   * Missing after parsing; the compiler fills it in, and the start is counted.
   */
  readonly controlPointCount?: number;
}

/**
 * atMs counts from the start of the whole path, not of the segment.
 */
export interface CampathWaypoint {
  readonly position: Vector;
  readonly atMs: number;
}

export interface CompiledCampath {
  readonly program: CampathProgram;
  readonly waypoints: readonly CampathWaypoint[];
  readonly warnings: readonly DirectorDslIssue[];
  /**
   * Set only when the resolver answered with an id and not with a bare position.
   */
  readonly resolvedTargetId?: string;
}

interface Issues {
  readonly errors: readonly DirectorDslIssue[];
  readonly warnings: readonly DirectorDslIssue[];
}
export type ParsedCampath = Issues &
  ({ ok: true; program: CampathProgram } | { ok: false; program?: undefined });
export type CampathResult = Issues & ({ ok: true; program: CompiledCampath } | { ok: false });

/** Where a thing is that the camera looks at. May throw an error with a code. */
export type ResolveTarget = (
  id: string,
) => Vector | { readonly position: Vector; readonly id: string } | undefined;

/**
 * One capturing group for each number. The handlers below pick words by index, so another group in
 * here would shift them all. A leading plus or a bare .5 does not fit.
 */
const NUMBER = String.raw`(-?\d+(?:\.\d+)?(?:e[-+]?\d+)?)`;
const THREE = `${NUMBER} ${NUMBER} ${NUMBER}`;
/**
 * Asks only for a leading digit and leaves the rest to readDuration. A time it cannot read is thus
 * reported as BAD_DURATION and not as an unknown statement.
 */
const TIME = String.raw`(\d\S*)`;
const DIRECTIONS: Readonly<Record<string, readonly string[]>> = {
  crane: ['up', 'down'],
  dolly: ['in', 'out'],
  truck: ['left', 'right'],
  orbit: ['left', 'right'],
};
const FOV = [10, 120] as const;

/**
 * Reads the whole text and gathers its problems instead of stopping at the first. Whether a target
 * exists or a move is possible is left to compileCampath.
 */
export function parseCampathDsl(source: string): ParsedCampath {
  const errors: DirectorDslIssue[] = [];
  const warnings: DirectorDslIssue[] = [];
  const segments: CampathSegment[] = [];
  let label: string | undefined;
  let look: CampathLook | undefined;
  let from: CampathProgram['from'] | undefined;
  let easing: Easing = 'linear';
  let loopMode: LoopMode = 'once';
  /** Of the statement that is being read. */
  let line = 1;

  // Takes the line at the moment of the call, so the loop below must set it before it runs a
  // handler.
  const fail = (code: string, message: string) => void errors.push(dslError(code, line, message));
  const vector = (written: readonly (string | undefined)[]) =>
    written.slice(0, 3).map(Number) as unknown as Vector;
  const timed = (written = ''): Timed => {
    const durationMs = readDuration(written);
    if (durationMs === undefined) fail('BAD_DURATION', `Invalid duration: ${written}`);
    // The zero only lets reading go on. The error is recorded by then, so no program with it is
    // returned.
    return { line, durationMs: durationMs ?? 0 };
  };
  // Shared by crane, dolly, truck and orbit. A wrong direction adds no segment, while a negative
  // amount is reported and the segment still added, which does no harm because a program with
  // errors is not handed out.
  const travel = (kind: string, direction: string, amount: string, time: string, more: object = {}) => {
    const directions = DIRECTIONS[kind]!;
    if (!directions.includes(direction)) {
      fail('BAD_DIRECTION', `${kind} goes ${directions.join(' or ')}, not ${direction}`);
      return;
    }
    if (Number(amount) < 0) fail('BAD_AMOUNT', `${kind} takes no negative amount`);
    segments.push({ kind, direction, amount: Number(amount), ...timed(time), ...more } as CampathSegment);
  };

  // Each form must fit a whole line. Moves are appended in the order they are written; the other
  // statements set one value, so a later one of the same sort replaces the earlier.
  const statements: readonly (readonly [RegExp, (words: string[]) => void])[] = [
    [
      /^campath "([^"]*)"$/,
      ([name]) => {
        label = name;
      },
    ],
    [
      new RegExp(`^look at ${THREE}$`),
      (words) => {
        look = { mode: 'at', point: vector(words), line };
      },
    ],
    [
      /^look target "([^"]+)"$/,
      ([targetId = '']) => {
        look = { mode: 'target', targetId, line };
      },
    ],
    [
      /^easing (\w+)$/,
      ([name]) => {
        if (isOneOf(EASINGS, name)) easing = name;
        else fail('BAD_EASING', `Unknown easing ${name}`);
      },
    ],
    [
      /^loop (\w+)$/,
      ([name]) => {
        if (isOneOf(LOOP_MODES, name)) loopMode = name;
        else fail('BAD_LOOP', `Unknown loop mode ${name}`);
      },
    ],
    [
      new RegExp(`^from ${THREE}(?: fov ${NUMBER})?$`),
      (words) => {
        // The fov is the fourth number and may be left out. One outside 10 to 120 is brought to
        // the nearer bound with a warning, and the path stays valid.
        const fov = clampWithWarning(Number(words[3] ?? USUAL_FOV), FOV, 'fov', line, warnings);
        from = { line, position: vector(words), fov };
      },
    ],
    [
      new RegExp(`^move to ${THREE} ${TIME}$`),
      (words) => void segments.push({ kind: 'move', position: vector(words), ...timed(words[3]) }),
    ],
    [new RegExp(`^hold ${TIME}$`), ([time]) => void segments.push({ kind: 'hold', ...timed(time) })],
    [
      new RegExp(`^(crane|dolly|truck) (\\w+) ${NUMBER} ${TIME}$`),
      ([kind, direction, amount, time]) => travel(kind!, direction!, amount!, time!),
    ],
    [
      new RegExp(`^orbit (\\w+) ${NUMBER} ${TIME}(?: radius ${NUMBER})?(?: rise ${NUMBER})?$`),
      ([direction, amount, time, radius, rise]) =>
        travel('orbit', direction!, amount!, time!, {
          ...(radius !== undefined && { radius: Number(radius) }),
          ...(rise !== undefined && { rise: Number(rise) }),
        }),
    ],
  ];
  for (const written of readDslLines(source, 'Campath', errors)) {
    line = written.line;
    const statement = statements.find(([form]) => form.test(written.text));
    // Drops the full match, so that word 0 is the first group of the form.
    if (statement) statement[1](statement[0].exec(written.text)!.slice(1));
    else fail('BAD_STATEMENT', `Unknown statement: ${written.text}`);
  }
  // What is missing is told only when nothing else is wrong. Otherwise a misspelt from line would
  // be reported twice, as unknown and as missing.
  if (errors.length === 0) {
    if (label === undefined)
      errors.push(dslError('MISSING_HEADER', 1, 'The first statement is campath "<label>"'));
    if (!from) errors.push(dslError('MISSING_FROM', 1, 'A from statement is required'));
    if (segments.length === 0) errors.push(dslError('NO_SEGMENTS', 1, 'At least one move is required'));
  }
  // An error has been pushed already for a missing label or start; naming them again narrows their
  // types for the return below.
  if (errors.length > 0 || label === undefined || !from) return { ok: false, errors, warnings };
  const durationMs = segments.reduce((sum, segment) => sum + segment.durationMs, 0);
  return {
    ok: true,
    program: { label, look, from, easing, loopMode, durationMs, segments },
    errors,
    warnings,
  };
}

/**
 * Narrows a written word to one of the listed names. An undefined word is in no list and gives
 * false.
 */
const isOneOf = <const Names extends readonly string[]>(
  names: Names,
  name: string | undefined,
): name is Names[number] => names.includes(name as string);

/**
 * Bound for x and z, on both sides of zero.
 */
const FARTHEST = 500;
const LOWEST = 0.02;
/**
 * Lengths up to this count as zero, which keeps the divisions below away from it.
 */
const NOTHING = 1e-8;
/**
 * Least distance to the look point. A dolly measures it in space, an orbit on the ground plane
 * only.
 */
const NEAREST = 0.5;
const MOST_POINTS = 48;
const QUARTER = 90;

/**
 * With times at -1 this subtracts, and with another factor it goes that far along b.
 */
const add = (a: Vector, b: Vector, times = 1): Vector => [
  a[0] + b[0] * times,
  a[1] + b[1] * times,
  a[2] + b[2] * times,
];
const lengthOf = ([x, y, z]: Vector): number => Math.hypot(x, y, z);

/** Where the camera is, and when. It looks at one point all the way. */
export function compileCampath(
  source: string,
  { resolveTarget }: { resolveTarget?: ResolveTarget } = {},
): CampathResult {
  const parsed = parseCampathDsl(source);
  if (!parsed.ok) return { ok: false, errors: parsed.errors, warnings: parsed.warnings };
  const { program } = parsed;
  const warnings = [...parsed.warnings];
  const errors: DirectorDslIssue[] = [];
  // A target that is not found is recorded and not thrown, so the moves are still checked. Each
  // orbit, dolly or truck then adds LOOK_POINT_REQUIRED, but the target's own error stays first in
  // the list, which is the one campathFromSource tells.
  const { point: target, id: resolvedTargetId } = lookPoint(program.look, resolveTarget, errors);

  const clamp = ([x, y, z]: Vector, line: number): Vector => [
    clampWithWarning(x, [-FARTHEST, FARTHEST], 'x', line, warnings),
    clampWithWarning(y, [LOWEST, Number.MAX_VALUE], 'y', line, warnings),
    clampWithWarning(z, [-FARTHEST, FARTHEST], 'z', line, warnings),
  ];
  // The start is clamped before any move, and so is each end below. Every distance is therefore
  // measured from where the camera really stands, not from where the text wished it.
  let at = clamp(program.from.position, program.look?.line ?? program.from.line);
  let clock = 0;
  const waypoints: CampathWaypoint[] = [{ position: at, atMs: 0 }];
  for (const segment of program.segments) {
    const { line, durationMs } = segment;
    const fail = (code: string, message: string) => void errors.push(dslError(code, line, message));
    // The points of an orbit are spread over its time, so the moment at which it began is needed
    // after the clock has moved on.
    const begun = clock;
    clock += durationMs;
    if (segment.kind === 'orbit') {
      const arc = orbitPoints(segment, at, target, fail);
      for (const [share, place] of arc) {
        // Each point is clamped by itself. The last one becomes the start of the next segment.
        at = clamp(place, line);
        waypoints.push({ position: at, atMs: begun + durationMs * share });
      }
      // The last orbit point has share 1 and already stands at the end of the segment; a further
      // one would double it.
      if (arc.length > 0) continue;
    } else if (segment.kind !== 'hold') {
      at = clamp(endOf(segment, at, target, fail, warnings), line);
    }
    // A hold adds the same place at a later time. A single hold 2s thus gives two points, at 0 and
    // at 2000.
    waypoints.push({ position: at, atMs: clock });
  }
  // Counted after the moves are laid out, because one orbit may give several points: 360 degrees
  // give four.
  if (waypoints.length > MOST_POINTS) {
    errors.push(
      dslError('TOO_MANY_CONTROL_POINTS', 1, `Campath may compile to at most ${MOST_POINTS} control points`),
    );
  }
  if (errors.length > 0) return { ok: false, errors, warnings };
  const compiled: CompiledCampath = {
    program: { ...program, controlPointCount: waypoints.length },
    waypoints,
    warnings,
    ...(resolvedTargetId !== undefined && { resolvedTargetId }),
  };
  return { ok: true, program: compiled, errors: [], warnings };
}

/**
 * Gives an empty object both for a path without a look and for a target that failed. Only the
 * second leaves an error behind, so a path without a look may still move, hold or crane.
 */
function lookPoint(
  look: CampathLook | undefined,
  resolveTarget: ResolveTarget | undefined,
  errors: DirectorDslIssue[],
): { point?: Vector; id?: string } {
  if (!look) return {};
  if (look.mode === 'at') return { point: look.point };
  try {
    const found = resolveTarget?.(look.targetId);
    // An array has no key named position, which tells the bare vector from the answer with an id.
    if (found && 'position' in found) return { point: found.position, id: found.id };
    if (found) return { point: found };
    const message = `look target ${look.targetId} did not resolve uniquely`;
    errors.push(dslError('TARGET_NOT_FOUND', look.line, message));
  } catch (error) {
    // A code that the resolver threw is kept, so its own reason reaches the reader.
    const { code = 'TARGET_NOT_FOUND', message } = error as Error & { code?: string };
    errors.push(dslError(code, look.line, message));
  }
  return {};
}

type Fail = (code: string, message: string) => void;

/** Up to 90 degrees a step, so that the points lie on the circle. The share says when each is reached. */
function orbitPoints(
  { direction, amount, radius: given, rise = 0 }: Extract<CampathSegment, { kind: 'orbit' }>,
  at: Vector,
  target: Vector | undefined,
  fail: Fail,
): [share: number, place: Vector][] {
  if (!target) {
    fail('LOOK_POINT_REQUIRED', 'orbit requires a resolvable look point');
    return [];
  }
  // Height plays no part in the circle: a camera straight above the look point has distance 0 and
  // is refused.
  const [dx, dz] = [at[0] - target[0], at[2] - target[2]];
  const distance = Math.hypot(dx, dz);
  if (distance < NEAREST) {
    fail('ORBIT_TOO_CLOSE', 'orbit start must be at least 0.5m from look point');
    return [];
  }
  // A radius that is left out, or 0, keeps the present distance. Another one holds from the first
  // point on, so the camera changes its distance during the first step.
  const radius = given || distance;
  // The angle is 0 on the +z side and grows towards +x, which is why sine goes with x and cosine
  // with z below. Right makes it grow: from 0 1 5, right 90 ends at 5 1 0.
  const start = Math.atan2(dx, dz);
  const turn = ((direction === 'right' ? 1 : -1) * amount * Math.PI) / 180;
  // 100 degrees make two steps of 50. An orbit by 0 degrees still gets one step, so its time is
  // kept.
  const steps = Math.max(1, Math.ceil(amount / QUARTER));
  return Array.from({ length: steps }, (_, index) => {
    const share = (index + 1) / steps;
    const angle = start + turn * share;
    // The rise is that of the whole move, not of one step: 180 degrees with rise 1 from height 1
    // pass 1.5 and end at 2.
    return [
      share,
      [target[0] + Math.sin(angle) * radius, at[1] + rise * share, target[2] + Math.cos(angle) * radius],
    ];
  });
}

/**
 * Gives the end of a straight move, not yet clamped. On a problem it reports and still returns a
 * position, so that later segments can be checked too.
 */
function endOf(
  segment: Exclude<CampathSegment, { kind: 'orbit' | 'hold' }>,
  at: Vector,
  target: Vector | undefined,
  fail: Fail,
  warnings: DirectorDslIssue[],
): Vector {
  if (segment.kind === 'move') {
    if (lengthOf(add(segment.position, at, -1)) <= NOTHING) {
      fail('ZERO_MOVE', 'move endpoint must differ from current point');
    }
    return segment.position;
  }
  const { kind, direction, amount, line } = segment;
  // Stands before the look point is asked for, because a crane needs none.
  if (kind === 'crane') return add(at, [0, direction === 'up' ? amount : -amount, 0]);
  const toTarget = target && add(target, at, -1);
  const distance = toTarget ? lengthOf(toTarget) : 0;
  if (!toTarget || distance <= NOTHING) {
    fail('LOOK_POINT_REQUIRED', `${kind} requires a resolvable look point`);
    return at;
  }
  // Has length 1, so the amounts below are distances along the line of sight.
  const ahead = add([0, 0, 0], toTarget, 1 / distance);
  if (kind === 'truck') {
    // Lies level, so a truck keeps its height. From 0 1 5 towards 0 1 0, ahead is 0 0 -1 and this
    // is -1 0 0: truck right 2 ends at x -2. Stored paths count on that sign, so do not turn it
    // round.
    const side: Vector = [ahead[2], 0, -ahead[0]];
    const length = lengthOf(side);
    if (length <= NOTHING) {
      fail('TRUCK_AXIS_UNDEFINED', 'truck direction is undefined when look direction is vertical');
      return at;
    }
    // A view that slopes up or down makes side shorter than 1. Dividing by its length keeps the
    // travelled distance equal to the amount.
    return add(at, side, (direction === 'right' ? amount : -amount) / length);
  }
  // Has no bound of its own: out 900 from z 3 gives 903, which the clamp in compileCampath brings
  // to 500.
  if (direction === 'out') return add(at, ahead, -amount);
  // From 0 1 3 to 0 1 0 there are 3 and so 2.5 of room; dolly in 5 warns and ends at z 0.5. At
  // exactly 0.5 no room is left, and the move is an error.
  const room = distance - NEAREST;
  if (room <= 0) {
    fail('DOLLY_NO_SPACE', 'dolly in starts within 0.5m of look point');
    return at;
  }
  if (amount > room) {
    const message = 'dolly in clamped to preserve 0.5m from look point';
    warnings.push({ severity: 'warning', code: 'DOLLY_CLAMPED', line, message });
  }
  return add(at, ahead, Math.min(amount, room));
}
