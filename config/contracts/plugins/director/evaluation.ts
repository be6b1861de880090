// Where everything on the stage is at a moment. Reads the scene, and changes nothing.
import type { PoseBaseline } from '../../directorPoseBaselines.ts';
import { type ParsedMotion, parseMotionDsl, sampleMotion } from './motion.ts';
import { builtinMotionSource } from './motions.ts';
import { type PathSample, sampleCameraPath } from './path-sampler.ts';
import {
  type DirectorActor,
  type DirectorProp,
  type DirectorScene,
  type DirectorTimelineClip,
  type DirectorTimelineTrack,
  USUAL_FOV,
  type Vector,
} from './scene.ts';

/**
 * What an object track made of its target at one moment. rotationY is there when the track follows
 * its path and the path is really moving; otherwise placementOf takes the rotation of the entity
 * itself.
 */
export interface MovedObject {
  readonly position: Vector;
  readonly rotationY?: number;
  readonly sourcePathId: string;
}

/**
 * sourcePathId tells that a timeline path gave this view. renderedCamera leaves it out for a named
 * camera and for the view of the scene itself.
 */
export interface EvaluatedCamera {
  readonly position: Vector;
  readonly lookAt: Vector;
  readonly fov: number;
  readonly sourcePathId?: string;
}

/**
 * Both maps are keyed by target id and hold just what a track reached at atMs, so a missing key
 * means that the entity stays as the scene has it. Unresolved paths, targets and motions end up in
 * warnings as a code with the id behind a colon, and their track is passed over.
 */
export interface DirectorSceneEvaluation {
  readonly atMs: number;
  readonly objects: ReadonlyMap<string, MovedObject>;
  readonly actors: ReadonlyMap<string, { readonly pose: PoseBaseline; readonly sourceMotionId: string }>;
  readonly camera: EvaluatedCamera | undefined;
  readonly warnings: readonly string[];
}

/** Between two looks at a path, to know where something is heading. */
const STEP_MS = 16;
/**
 * A heading shorter than this has no direction. Math.atan2(0, 0) is 0, so without the check a
 * figure at rest would be turned to face along z.
 */
const NOTHING = 1e-8;

const endOf = ({ start, duration }: DirectorTimelineClip): number => start + duration;
/**
 * The id settles equal starts, so the choice does not hang on the order in which the clips are
 * stored.
 */
const byStart = (one: DirectorTimelineClip, other: DirectorTimelineClip): number =>
  one.start - other.start || one.id.localeCompare(other.id);

/**
 * Both ends of a clip belong to it, and of several that play the one that started last wins. With
 * clips 0–1000 and 1000–2000, atMs 1000 gives the second one with localMs 0.
 */
export function chooseTrackClip(
  { clips }: DirectorTimelineTrack,
  atMs: number,
  holdsEnd: boolean,
): { clip: DirectorTimelineClip; localMs: number } | undefined {
  // filter makes a new array, so the sort leaves the clips of the scene in their own order.
  const enabled = clips.filter((clip) => clip.enabled === true).sort(byStart);
  const playing = enabled.findLast((clip) => clip.start <= atMs && atMs <= endOf(clip));
  if (playing) return { clip: playing, localMs: atMs - playing.start };
  if (!holdsEnd) return undefined;
  // Held is the clip that ended last, not the one that started last: after A 0–5000 and B
  // 1000–2000, atMs 6000 holds A. Equal ends go to the later start.
  const last = enabled
    .filter((clip) => atMs > endOf(clip))
    .sort((one, other) => endOf(one) - endOf(other) || byStart(one, other))
    .at(-1);
  // The full duration as local time keeps the target at the end of its path.
  return last && { clip: last, localMs: last.duration };
}

/** Motions are read once: a film asks for the same ones with every picture. */
const parsedMotions = new WeakMap<object, Map<string, ParsedMotion>>();

/**
 * The source text is the key within a scene, so an edited motion is parsed anew, while a failed
 * parse is remembered like a good one. The weak map lets the entries go together with the scene
 * object.
 */
function motionOf(scene: DirectorScene, source: string): ParsedMotion {
  const known = parsedMotions.get(scene) ?? new Map<string, ParsedMotion>();
  parsedMotions.set(scene, known);
  const parsed = known.get(source) ?? parseMotionDsl(source);
  known.set(source, parsed);
  return parsed;
}

/**
 * Objects come first, because they write their new places into positions, which the camera paths
 * read afterwards. When two tracks of a kind reach the same target, the later track overwrites the
 * earlier.
 */
export function evaluateDirectorScene(scene: DirectorScene, atMs: number): DirectorSceneEvaluation {
  const { actors: figures, props, camPaths = [], camTimeline, customMotions = [] } = scene;
  const tracks = camTimeline?.tracks ?? [];
  const objects = new Map<string, MovedObject>();
  const actors = new Map<string, { pose: PoseBaseline; sourceMotionId: string }>();
  const warnings: string[] = [];
  // Resting places of actors and props. A track that aims at something else finds no position here
  // and ends in MISSING_TRACK_TARGET.
  const positions = new Map([...figures, ...props].map(({ id, position }) => [id, position]));
  let camera: EvaluatedCamera | undefined;

  const pathOf = (id: string) => {
    const path = camPaths.find((each) => each.id === id);
    if (!path) warnings.push(`MISSING_PATH:${id}`);
    return path;
  };
  // As a type guard it lets the callers use sample.position without another check; a sample
  // without one leaves its warning behind.
  const placed = (sample: PathSample): sample is PathSample & { position: Vector } => {
    if (sample.position) return true;
    warnings.push(sample.warning ?? 'PATH_WITHOUT_POSITION');
    return false;
  };
  const targetOf = ({
    targetId = '',
  }: DirectorTimelineTrack): { id: string; position: Vector } | undefined => {
    const position = positions.get(targetId);
    if (!position) warnings.push(`MISSING_TRACK_TARGET:${targetId}`);
    return position && { id: targetId, position };
  };
  const of = (kind: DirectorTimelineTrack['kind']) => tracks.filter((track) => track.kind === kind);

  for (const track of of('object')) {
    const chosen = chooseTrackClip(track, atMs, true);
    // The chain stops at the first gap: no clip gives no warning, and a missing path is reported
    // without also looking for the target.
    const path = chosen && pathOf(chosen.clip.pathId);
    const target = path && targetOf(track);
    if (!chosen || !path || !target) continue;
    const { localMs } = chosen;
    const { duration } = chosen.clip;
    const sampleAt = (ms: number) => sampleCameraPath(path, ms, duration, positions);
    const sample = sampleAt(localMs);
    if (!placed(sample)) continue;
    const { position } = sample;
    const isOver = localMs >= duration;
    // Looks ahead while the clip runs and back once it is over, since there is nothing beyond the
    // end. With a duration of 2000, local time 1000 is compared with 1016, and 2000 with 1984.
    const near = sampleAt(isOver ? Math.max(0, localMs - STEP_MS) : Math.min(duration, localMs + STEP_MS));
    // Puts the pair in order of travel, so that looking back does not turn the figure round. A
    // neighbour without a position gives a zero heading.
    const [from, to] = isOver ? [near.position ?? position, position] : [position, near.position ?? position];
    const heading = to.map((value, axis) => value - from[axis]!) as unknown as Vector;
    const isTurned = track.orient === 'follow' && Math.hypot(...heading) > NOTHING;
    // Degrees about the y axis: 0 looks along +z, and a heading of [1, 0, 0] gives 90.
    const rotationY = (Math.atan2(heading[0], heading[2]) * 180) / Math.PI;
    objects.set(target.id, { position, ...(isTurned && { rotationY }), sourcePathId: path.id });
    // Object tracks after this one, and the cameras, now see the target where it has moved to.
    positions.set(target.id, position);
  }

  for (const track of of('anim')) {
    // Unlike an object, a figure does not hold the end: outside its clips it has no entry in
    // actors.
    const chosen = chooseTrackClip(track, atMs, false);
    if (!chosen) continue;
    const { pathId, duration } = chosen.clip;
    // A motion of the scene goes before a built-in one with the same id.
    const custom = customMotions.find(({ id }) => id === pathId);
    const source = custom?.source ?? builtinMotionSource(pathId);
    if (!source) {
      warnings.push(`MISSING_MOTION:${pathId}`);
      continue;
    }
    const target = targetOf(track);
    if (!target) continue;
    const sourceMotionId = custom?.id ?? pathId;
    const parsed = motionOf(scene, source);
    if (!parsed.ok) {
      warnings.push(`INVALID_MOTION:${sourceMotionId}`);
      continue;
    }
    const { program } = parsed;
    // Stretches the motion over the clip: with a clip of 4000 ms and a motion of 2000 ms, local
    // time 1000 samples at 500. Math.max keeps a clip of no length from dividing by zero.
    const pose = sampleMotion(program, (chosen.localMs * program.durationMs) / Math.max(1, duration));
    actors.set(target.id, { pose, sourceMotionId });
  }

  for (const track of of('camera')) {
    const chosen = chooseTrackClip(track, atMs, false);
    const path = chosen && pathOf(chosen.clip.pathId);
    if (!chosen || !path) continue;
    const sample = sampleCameraPath(path, chosen.localMs, chosen.clip.duration, positions);
    if (!placed(sample)) continue;
    // What the path leaves open comes from here: a look at one unit above the origin, and the
    // field of view of the scene.
    const { position, lookAt = [0, 1, 0], fov = scene.fov ?? USUAL_FOV } = sample;
    camera = { position, lookAt, fov, sourcePathId: path.id };
  }
  return { atMs, objects, actors, camera, warnings };
}

/** Through which one looks: a camera that is asked for by name goes before the path that plays. */
export function renderedCamera(
  scene: DirectorScene,
  evaluation: DirectorSceneEvaluation | undefined,
  cameraId?: string,
): EvaluatedCamera {
  // An id that no camera bears is no error; the view falls through to the playing path, then to
  // the scene.
  const own = scene.cameras?.find(({ id }) => id === cameraId);
  if (own) return { position: own.position, lookAt: own.lookAt, fov: own.fov };
  return (
    evaluation?.camera ?? {
      position: scene.cameraPos ?? [4, 3, 7],
      lookAt: scene.cameraTarget ?? [0, 1, 0],
      fov: scene.fov || USUAL_FOV,
    }
  );
}

/**
 * Position and rotation fall back separately, so an object that moves without following keeps its
 * own rotation at the new place.
 */
export function placementOf(
  { id, position, rotationY }: DirectorActor | DirectorProp,
  evaluation: DirectorSceneEvaluation | undefined,
): { position: Vector; rotationY: number } {
  const moved = evaluation?.objects.get(id);
  return {
    position: moved?.position ?? position ?? [0, 0, 0],
    rotationY: moved?.rotationY ?? rotationY ?? 0,
  };
}
