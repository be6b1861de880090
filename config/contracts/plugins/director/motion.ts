// How a figure moves, joint by joint:
//
//   motion "Wave"
//     loop                            plays again and again; "cycle 800ms" says how long one round takes
//     duration 2s
//     at 0ms
//       shoulder_right: raise 120
//     at 400ms
//       elbow_right: bend 60
//
// Between two moments a joint goes evenly from the one angle to the other. "neutral" is the angle of the pose in which the figure
// stands, "hold" the one of the moment before.
import type { PoseAngles, PoseBaseline } from '../../directorPoseBaselines.ts';
import {
  clampWithWarning,
  type DirectorDslIssue,
  dslError,
  readDslLines,
  readDuration,
} from './dsl-lines.ts';

/**
 * One statement for one single joint; a plural such as elbows has become two of these by now.
 * degrees is missing for hold and neutral.
 */
export interface JointInstruction {
  /** As the joints of a figure are called. */
  readonly joint: string;
  readonly action: string;
  readonly degrees?: number;
  readonly line: number;
}

/**
 * parseMotionDsl lets atMs only rise from one moment to the next, and sampleMotion relies on it.
 */
export interface MotionMoment {
  readonly atMs: number;
  readonly joints: readonly JointInstruction[];
}

/**
 * cycleMs is one round, or the time at which a motion without loop comes to rest. durationMs is
 * how long the whole takes, and may span several rounds: sampleMotion needs just the first, its
 * caller the second.
 */
export interface MotionProgram {
  readonly label: string;
  readonly loop: boolean;
  readonly cycleMs: number;
  readonly durationMs: number;
  readonly moments: readonly MotionMoment[];
}

/**
 * Check ok before using program. Warnings may come with a good result as well as with a failed
 * one.
 */
export type ParsedMotion = {
  readonly errors: readonly DirectorDslIssue[];
  readonly warnings: readonly DirectorDslIssue[];
} & ({ ok: true; program: MotionProgram } | { ok: false; program?: undefined });

/**
 * range bounds the degrees that one may write; angles are multiplied by them to give the three
 * turns.
 */
type Action = { readonly range: readonly [least: number, most: number]; readonly angles: PoseAngles };
type Family = Readonly<Record<string, Action>>;

/** The angles are what one degree of the action turns: forwards, sideways to the left, about its own length. */
const action = (most: number, ...angles: PoseAngles): Action => ({ range: [0, most], angles });
/**
 * The sign of side mirrors the second and third angle, while bending forwards and back is the same
 * for both sides. So raise 120 is +120 on the left and -120 on the right.
 */
const limb = (side: 1 | -1) => ({
  shoulder: {
    forward: action(180, 1, 0, 0),
    back: action(80, -1, 0, 0),
    raise: action(170, 0, side, 0),
    across: action(60, 0, -side, 0),
    turn: action(90, 0, 0, side),
  },
  elbow: { bend: action(150, 1, 0, 0), out: action(90, 0, side, 0) },
  hip: {
    forward: action(130, 1, 0, 0),
    back: action(60, -1, 0, 0),
    raise: action(80, 0, side, 0),
    turn: action(60, 0, 0, side),
  },
  knee: { bend: action(150, -1, 0, 0) },
});
const [LEFT, RIGHT] = [limb(1), limb(-1)];
/**
 * Opposite turns have names of their own, such as bow and lean, because a range starts at 0 and so
 * has no room for negative degrees.
 */
const SPINE: Family = {
  bow: action(90, -1, 0, 0),
  lean: action(40, 1, 0, 0),
  'lean-left': action(45, 0, -1, 0),
  'lean-right': action(45, 0, 1, 0),
  'turn-left': action(90, 0, 0, -1),
  'turn-right': action(90, 0, 0, 1),
};

/**
 * Both JOINTS and BASELINE_NAMES are built from this list, so a new paired joint needs an entry
 * here and in limb.
 */
const PAIRED = ['shoulder', 'elbow', 'hip', 'knee'] as const;
/**
 * From the name in a statement to the single joints it moves. Singular names lead to one pair, and
 * sampleMotion counts on that when it looks up the family of a joint.
 */
const JOINTS: Readonly<Record<string, readonly (readonly [joint: string, family: Family])[]>> = {
  pelvis: [['pelvis', SPINE]],
  chest: [['chest', SPINE]],
  head: [['head', SPINE]],
  ...Object.fromEntries(
    PAIRED.flatMap((joint) => [
      [`${joint}_left`, [[`${joint}_left`, LEFT[joint]]]],
      [`${joint}_right`, [[`${joint}_right`, RIGHT[joint]]]],
      // Both at once, the one a mirror of the other.
      [
        `${joint}s`,
        [
          [`${joint}_left`, LEFT[joint]],
          [`${joint}_right`, RIGHT[joint]],
        ],
      ],
    ]),
  ),
};

/**
 * The number is optional in the pattern, so "raise" without degrees matches and is then refused as
 * a bad action, which names the joint. "hold 20" goes the same way: it is read as an action called
 * hold, which no family has.
 */
const STATEMENT = /^([a-z_]+):\s+(hold|neutral|([a-z-]+)(?:\s+(-?[\d.]+))?)$/;

/**
 * Throws nothing itself: problems go into the lists of the caller, and the empty result lets the
 * caller spread it without a check.
 */
export function parseJointStatement(
  text: string,
  line: number,
  warnings: DirectorDslIssue[],
  errors: DirectorDslIssue[],
): JointInstruction[] {
  const fail = (code: string, message: string): JointInstruction[] => {
    errors.push(dslError(code, line, message));
    return [];
  };
  const [, name = '', whole = '', word = '', number] = STATEMENT.exec(text) ?? [];
  if (name === '') return fail('BAD_JOINT_STATEMENT', `Invalid joint statement: ${text}`);
  // hasOwn keeps a word like "constructor" from being found on the prototype of the table.
  const joints = Object.hasOwn(JOINTS, name) ? JOINTS[name]! : [];
  if (joints.length === 0) return fail('UNKNOWN_JOINT', `Unknown joint ${name}`);
  if (whole === 'hold' || whole === 'neutral') {
    return joints.map(([joint]) => ({ joint, action: whole, line }));
  }
  // The first family speaks for both sides, since left and right have the same actions and ranges
  // and differ in sign alone.
  const [, family] = joints[0]!;
  const known = Object.hasOwn(family, word) ? family[word] : undefined;
  // [\d.]+ also lets "1.2.3" through, which Number turns into NaN; the finite check catches it.
  if (!known || number === undefined || !Number.isFinite(Number(number))) {
    return fail('BAD_JOINT_ACTION', `Invalid ${name} action ${whole}`);
  }
  // Too many degrees are not an error here: the range and the list of warnings go along, and the
  // statement still yields its instructions.
  const degrees = clampWithWarning(Number(number), known.range, `${name}.${word}`, line, warnings);
  return joints.map(([joint]) => ({ joint, action: word, degrees, line }));
}

/**
 * Stands in for the length when the last moment is at 0 or there is none. A round of 0 ms would
 * make the remainder in sampleMotion NaN.
 */
const USUAL_MS = 1000;

/**
 * Goes on after an error, so one run gathers the problems of the whole text. A program comes out
 * when there is a label and not a single error.
 */
export function parseMotionDsl(source: string): ParsedMotion {
  const errors: DirectorDslIssue[] = [];
  const warnings: DirectorDslIssue[] = [];
  const moments: { atMs: number; joints: JointInstruction[] }[] = [];
  let label: string | undefined;
  let loop = false;
  const lengths: { cycle?: number; duration?: number } = {};
  for (const { line, text } of readDslLines(source, 'Motion', errors)) {
    const [, header] = /^motion "([^"]*)"$/.exec(text) ?? [];
    // Whatever is neither header, loop nor a timed word falls through to the joint parser, so a
    // misspelt keyword is reported as a joint statement.
    const [, word, written] = /^(cycle|duration|at) (\S+)$/.exec(text) ?? [];
    if (header !== undefined) label = header;
    else if (text === 'loop') loop = true;
    else if (word !== undefined) {
      const ms = readDuration(written!);
      // Zero is a fine moment to start at, but no length for a round or a motion.
      if (ms === undefined || (ms === 0 && word !== 'at')) {
        errors.push(dslError('BAD_DURATION', line, `Invalid duration: ${written}`));
      } else if (word !== 'at') lengths[word as 'cycle' | 'duration'] = ms;
      else if (moments.length > 0 && moments.at(-1)!.atMs >= ms) {
        errors.push(dslError('BAD_ORDER', line, 'Each moment comes after the one before it'));
      } else moments.push({ atMs: ms, joints: [] });
    } else {
      const joints = parseJointStatement(text, line, warnings, errors);
      // Joints before the first "at" belong to 0 ms. An "at 0ms" after them is then refused, as
      // moments must strictly rise.
      if (moments.length === 0) moments.push({ atMs: 0, joints: [] });
      moments.at(-1)!.joints.push(...joints);
    }
  }
  // Reported only when nothing else went wrong.
  if (errors.length === 0 && label === undefined) {
    errors.push(dslError('MISSING_HEADER', 1, 'The first statement is motion "<label>"'));
  }
  if (errors.length > 0 || label === undefined) return { ok: false, errors, warnings };
  const last = moments.at(-1)?.atMs || USUAL_MS;
  // A loop without cycle takes its duration as the round, and a motion without loop takes its last
  // moment. With "duration 2s" and a last moment at 400 ms, the loop has rounds of 2000, while the
  // other arrives at 400 and rests until 2000.
  const cycleMs = lengths.cycle ?? (loop ? (lengths.duration ?? last) : last);
  const durationMs = lengths.duration ?? cycleMs;
  return { ok: true, program: { label, loop, cycleMs, durationMs, moments }, errors, warnings };
}

const RADIANS = Math.PI / 180;

/** The angles of the joints that the motion moves; the others stay as the figure stands. */
export function sampleMotion({ loop, cycleMs, moments }: MotionProgram, atMs: number): PoseBaseline {
  // In a loop of 800 ms, 900 becomes 100; without loop, time stands still at cycleMs.
  const time = loop ? atMs % cycleMs : Math.min(atMs, cycleMs);
  // For each joint its own row of angles in radians. null means that the motion asks nothing of
  // the joint there.
  const tracks = new Map<string, { atMs: number; angles: PoseAngles | null }[]>();
  for (const moment of moments) {
    // Statements for the same joint within a moment add up, so "forward 20" and "turn 10" give a
    // joint turned both ways. They are gathered here first, so that the row gets one entry for the
    // moment.
    const together = new Map<string, PoseAngles | null>();
    for (const { joint, action: name, degrees = 0 } of moment.joints) {
      // Rows grow only after the moment is complete, so hold takes the angles of an earlier
      // moment, not of a line above it in the same one.
      const before = tracks.get(joint)?.at(-1)?.angles ?? null;
      if (name === 'hold') together.set(joint, before);
      else if (name === 'neutral') together.set(joint, null);
      else {
        const [one, two, three] = together.get(joint) ?? [0, 0, 0];
        const [, family] = JOINTS[joint]![0]!;
        // The action was checked when parsing, hence the lookup without a guard. raise 120 on
        // shoulder_right gives about [0, -2.09, 0].
        const [x, y, z] = family[name]!.angles.map((turn) => turn * degrees * RADIANS) as [
          number,
          number,
          number,
        ];
        together.set(joint, [one + x, two + y, three + z]);
      }
    }
    // A joint that a moment does not mention gets no entry there, and so goes evenly from its last
    // mention to its next.
    for (const [joint, angles] of together) {
      const track = tracks.get(joint) ?? [];
      track.push({ atMs: moment.atMs, angles });
      tracks.set(joint, track);
    }
  }
  const pose: Record<string, PoseAngles> = {};
  for (const [joint, track] of tracks) {
    // -1 means that time is at or past the last entry of this joint.
    const next = track.findIndex((moment) => moment.atMs > time);
    // A round ends where it began.
    const to = next < 0 ? (loop ? { ...track[0]!, atMs: cycleMs } : track.at(-1)!) : track[next]!;
    // Wave has elbow_right at 50 at 0 ms and 85 at 400 ms, in a round of 800. At 600 it is half
    // way from 85 back to 50, so 67.5. Without loop, a time before the first entry gives that
    // entry at both ends, and the joint waits in it.
    const from =
      next === 0
        ? loop
          ? { ...track.at(-1)!, atMs: track.at(-1)!.atMs - cycleMs }
          : track[0]!
        : track.at(next < 0 ? -1 : next - 1)!;
    const span = to.atMs - from.atMs;
    // When both ends are the same moment there is nothing to divide by, and the share of 1 takes
    // the angles of to.
    const share = span > 0 ? Math.min(1, Math.max(0, (time - from.atMs) / span)) : 1;
    const angles = between(from.angles, to.angles, share);
    // A joint without angles is left out rather than set to zero. elbow_left becomes leftElbow
    // here; pelvis, chest and head keep their names.
    if (angles) pose[BASELINE_NAMES[joint] ?? joint] = angles;
  }
  return pose;
}

/** As the tables of poses call them. */
const BASELINE_NAMES: Readonly<Record<string, string>> = Object.fromEntries(
  PAIRED.flatMap((joint) =>
    ['left', 'right'].map((side) => [
      `${joint}_${side}`,
      `${side}${joint[0]!.toUpperCase()}${joint.slice(1)}`,
    ]),
  ),
);

/**
 * Where one end is null it counts as zero angles, so a joint fades in and out: from null to 60
 * degrees, a share of 0.5 gives 30 degrees in radians. Both null stays null.
 */
function between(one: PoseAngles | null, other: PoseAngles | null, share: number): PoseAngles | null {
  if (!one && !other) return null;
  const still: PoseAngles = [0, 0, 0];
  const [from, to] = [one ?? still, other ?? still];
  return from.map((angle, index) => angle + (to[index]! - angle) * share) as unknown as PoseAngles;
}
