// The motions that every stage has, and how one reads them and those of the scene.
import { type JsonObject, textOf } from '../../json-values.ts';
import { issueText } from './dsl-lines.ts';
import { resolveByKind } from './entities.ts';
import { parseMotionDsl } from './motion.ts';
import { DirectorError, type DirectorScene } from './scene.ts';

/**
 * The second half mirrors the first: 500 ms is 0 ms with left and right exchanged, and 750 ms is
 * 250 ms. Change one side and the other must follow, or the figure limps. The elbows are named
 * once and so stay at 20.
 */
const WALK = `motion "Walk"
  loop
  cycle 1s
  at 0ms
    hip_left: forward 28
    knee_left: bend 6
    hip_right: back 20
    knee_right: bend 24
    shoulder_left: back 24
    shoulder_right: forward 24
    elbows: bend 20
  at 250ms
    hip_left: forward 4
    knee_left: bend 4
    hip_right: forward 8
    knee_right: bend 48
    shoulder_left: forward 0
    shoulder_right: forward 0
  at 500ms
    hip_left: back 20
    knee_left: bend 24
    hip_right: forward 28
    knee_right: bend 6
    shoulder_left: forward 24
    shoulder_right: back 24
  at 750ms
    hip_left: forward 8
    knee_left: bend 48
    hip_right: forward 4
    knee_right: bend 4
    shoulder_left: forward 0
    shoulder_right: forward 0`;

/**
 * Two mirrored moments, half a round apart; the round closes by going back to the first. Chest and
 * elbows keep their angles throughout.
 */
const RUN = `motion "Run"
  loop
  cycle 640ms
  at 0ms
    chest: bow 12
    hip_left: forward 68
    knee_left: bend 80
    hip_right: back 28
    knee_right: bend 50
    shoulder_left: back 50
    shoulder_right: forward 42
    elbows: bend 92
  at 320ms
    hip_left: back 28
    knee_left: bend 50
    hip_right: forward 68
    knee_right: bend 80
    shoulder_left: forward 42
    shoulder_right: back 50`;

/**
 * The shoulder keeps the arm up while the elbow swings from 50 to 85 and back within the round.
 */
const WAVE = `motion "Wave"
  loop
  cycle 800ms
  at 0ms
    shoulder_right: raise 100
    elbow_right: out 50
  at 400ms
    elbow_right: out 85`;

/**
 * Has neither cycle nor duration, so the last moment gives both: 1000 ms.
 */
const NOD = `motion "Nod"
  at 0ms
    head: bow 0
  at 250ms
    head: bow 22
  at 500ms
    head: bow 0
  at 750ms
    head: bow 18
  at 1s
    head: bow 0`;

/**
 * The holds at 1500 ms keep the figure down. Without them the chest would rise evenly from 900 to
 * 2400 ms and already be at 33 degrees by then.
 */
const BOW = `motion "Bow"
  at 0ms
    chest: bow 0
    head: bow 0
  at 900ms
    chest: bow 55
    head: bow 15
  at 1500ms
    chest: hold
    head: hold
  at 2400ms
    chest: bow 0
    head: bow 0`;

/**
 * Between raise and back the one fades as the other grows: at 175 ms the shoulders have 4 degrees
 * of raise and 20 of back.
 */
const JUMP = `motion "Jump"
  at 0ms
    hips: forward 0
    knees: bend 0
    shoulders: raise 8
  at 350ms
    hips: forward 60
    knees: bend 90
    shoulders: back 40
  at 600ms
    hips: forward 0
    knees: bend 0
    shoulders: raise 150
  at 1s
    hips: forward 30
    knees: bend 50
    shoulders: raise 40
  at 1300ms
    hips: forward 0
    knees: bend 0
    shoulders: raise 8`;

/**
 * Clips name these keys as their pathId, so a renamed key leaves such clips with MISSING_MOTION.
 */
export const BUILTIN_MOTIONS: Readonly<Record<string, string>> = {
  'motion-walk': WALK,
  'motion-run': RUN,
  'motion-wave': WAVE,
  'motion-nod': NOD,
  'motion-bow': BOW,
  'motion-jump': JUMP,
};

/**
 * An id that is merely inherited from the object prototype must not count as a motion.
 */
export const builtinMotionSource = (id: string): string | undefined =>
  Object.hasOwn(BUILTIN_MOTIONS, id) ? BUILTIN_MOTIONS[id] : undefined;

/**
 * Lists the built-in motions before those of the scene and parses the chosen one afresh, so label
 * and times come from the text, not from what the scene stores beside it.
 */
export function readMotion(scene: DirectorScene, params: JsonObject): JsonObject {
  const candidates = [
    ...Object.entries(BUILTIN_MOTIONS).map(([id, source]) => ({ id, source, builtin: true })),
    ...(scene.customMotions ?? []).map(({ id, source }) => ({ id, source, builtin: false })),
  ];
  const { id, source, builtin } = resolveByKind(candidates, params.id, 'motion');
  const parsed = parseMotionDsl(textOf(source));
  // Throws with the first problem alone, although the parser gathers more.
  if (!parsed.ok) throw new DirectorError('DSL_INVALID', issueText(parsed.errors[0]!));
  const { label, loop, cycleMs, durationMs } = parsed.program;
  const warnings = parsed.warnings.map(({ code, line, message }) => ({ code, line, message }));
  return { id, builtin, label, loop, cycleMs, defaultMs: durationMs, source, warnings };
}
