// What can be done to a scene. Each operation changes the working copy that it gets, and answers the id of what it made or changed.
import {
  isBoolean,
  isFiniteNumber,
  isNonEmptyText,
  isObject,
  isText,
  type JsonObject,
  listOf,
  objectOf,
} from '../../json-values.ts';
import { campathFromSource } from './camera-paths.ts';
import type { ResolveTarget } from './campath.ts';
import { issueText } from './dsl-lines.ts';
import { removeSceneEntity, resolveByKind, resolveSceneEntity, type SceneEntity } from './entities.ts';
import { parseMotionDsl } from './motion.ts';
import { builtinMotionSource } from './motions.ts';
import {
  type DirectorActor,
  DirectorError,
  type DirectorPathPoint,
  type DirectorProp,
  type DirectorScene,
  type DirectorSceneCamera,
  type DirectorTimelineTrack,
  PRIMARY_CAMERA,
  USUAL_FOV,
  type Vector,
} from './scene.ts';
import { isVector } from './scene-data.ts';

/** The collections that a scene may lack are there. */
export type WorkingScene = DirectorScene &
  Required<
    Pick<
      DirectorScene,
      | 'models'
      | 'cameras'
      | 'codeModels'
      | 'camPaths'
      | 'camTimeline'
      | 'customMotions'
      | 'characterGroups'
      | 'environment'
    >
  >;

/**
 * The scene is changed in place. newId is asked when the caller gave no id, or for a track that
 * add_clip makes by itself.
 */
export interface OperationContext {
  readonly scene: WorkingScene;
  newId(kind: string): string;
}

/**
 * given comes in as plain JSON, so each operation checks the fields it uses and throws a
 * DirectorError for bad ones.
 */
type Operation = (context: OperationContext, given: JsonObject) => JsonObject & { id?: string };

/**
 * Builds the error without throwing it; the throw stands at the call, where the compiler can see
 * that the code ends there.
 */
const invalid = (message: string) => new DirectorError('INVALID_PARAMS', message);

/** As three numbers, or by their names. */
function vectorOf(value: unknown, name: string): Vector {
  // A missing axis becomes undefined and fails the same check as a wrong one.
  const { x, y, z } = isObject(value) ? value : { x: undefined, y: undefined, z: undefined };
  const given = Array.isArray(value) ? value : [x, y, z];
  if (!isVector(given)) throw invalid(`${name} must hold three finite numbers`);
  return given;
}

/**
 * Only undefined takes the fallback; null is checked like a given value. The fallback is handed on
 * as it is, not copied, so vectors are to be replaced as a whole rather than changed in place.
 */
function givenVector(value: unknown, name: string, otherwise: Vector): Vector {
  return value === undefined ? otherwise : vectorOf(value, name);
}

type Range = readonly [least: number, most: number];
const ANY: Range = [-Infinity, Infinity];

/**
 * Both bounds are allowed values, and a number written as text is refused rather than converted.
 * The message names the range when at least one bound is finite.
 */
function numberOf(value: unknown, name: string, [least, most]: Range = ANY): number {
  if (isFiniteNumber(value) && value >= least && value <= most) return value;
  const range = Number.isFinite(least) || Number.isFinite(most) ? ` from ${least} to ${most}` : '';
  throw invalid(`${name} must be a finite number${range}`);
}

/**
 * These collections share one space of ids, so a prop cannot take the id of a camera or a track.
 * An id from newId is used as it comes, without this comparison.
 */
function freeId({ scene, newId }: OperationContext, given: unknown, kind: string): string {
  if (given === undefined) return newId(kind);
  if (!isNonEmptyText(given)) throw invalid('id must be a non-empty string');
  const taken = [
    ...scene.actors,
    ...scene.props,
    ...scene.models,
    ...scene.codeModels,
    ...scene.cameras,
    ...scene.camPaths,
    ...scene.customMotions,
    ...scene.characterGroups,
    ...scene.camTimeline.tracks,
  ];
  if (taken.some(({ id }) => id === given)) throw new DirectorError('DUPLICATE_ID', `id is taken: ${given}`);
  return given;
}

/**
 * name goes before label, and an empty name does not hide a good label.
 */
const nameOf = (given: JsonObject): string | undefined =>
  [given.name, given.label].find(isNonEmptyText) as string | undefined;

const FOV: Range = [10, 120];
/**
 * Starts above zero, so that a scale cannot flatten a thing to nothing.
 */
const POSITIVE: Range = [0.01, 100];
const HEIGHT: Range = [0.6, 3];
/**
 * The kinds that have a place on the stage: they can be moved, looked at and grouped.
 */
const PLACED = ['character', 'prop', 'model', 'codeModel'] as const;
/**
 * In milliseconds, up to one hour.
 */
const TIMES: Range = [0, 3_600_000];
const FLAGS = ['visible', 'locked', 'shadowEnabled'] as const;

/**
 * To be called before the first write. An entity without the flag counts as unlocked.
 */
function requireUnlocked({ entity, id }: SceneEntity): void {
  if ((entity as DirectorActor).locked === true) throw new DirectorError('ENTITY_LOCKED', `${id} is locked`);
}

/**
 * Without an id the primary camera is meant.
 */
function cameraOf(scene: WorkingScene, id: unknown): DirectorSceneCamera {
  const wanted = id ?? PRIMARY_CAMERA;
  return resolveByKind(scene.cameras, wanted, 'camera');
}

/**
 * Gives the camera path parser a way to turn an id into a point without knowing the scene. A
 * target at [2, 0, 3] is looked at in [2, 1, 3].
 */
function targetResolver(scene: WorkingScene): ResolveTarget {
  return (targetId) => {
    const { id, entity } = resolveSceneEntity(scene, { targetId }, 'targetId', PLACED);
    const [x, y, z] = (entity as DirectorActor).position;
    // The camera looks at the middle of it, not at its feet.
    return { id, position: [x, y + 1, z] };
  };
}

/**
 * A point may be three numbers, an object with a position, or an object that has x, y and z
 * itself. The index goes into the message, so that one finds the bad point in a long list.
 */
function pathPoints(value: unknown): DirectorPathPoint[] {
  const points = listOf(value).map((point, index): DirectorPathPoint => {
    if (Array.isArray(point)) return { position: vectorOf(point, `points[${index}]`) };
    const given = objectOf(point);
    // When the field is missing this gives false, and spreading false adds no key; so an absent
    // handle stays absent instead of being stored as undefined.
    const handle = (name: 'in' | 'out') =>
      given[name] !== undefined && { [name]: vectorOf(given[name], name) };
    const number = (name: 'tilt' | 'fov' | 'speed') =>
      given[name] !== undefined && { [name]: numberOf(given[name], name) };
    return {
      position: vectorOf(given.position ?? given, `points[${index}].position`),
      ...handle('in'),
      ...handle('out'),
      ...number('tilt'),
      ...number('fov'),
      ...number('speed'),
    };
  });
  // One point is a place, not a course.
  if (points.length < 2) throw invalid('points must hold at least two positions');
  return points;
}

/**
 * Shared by add_clip and set_clip. The latter passes the clip as it was in usual, so that fields
 * not given keep their values; a new clip falls back to the defaults.
 */
function clipFields(
  scene: WorkingScene,
  kind: DirectorTimelineTrack['kind'],
  given: JsonObject,
  usual?: JsonObject,
) {
  // motionId is another word for the same field, and pathId wins when both are given.
  const pathId = given.pathId ?? given.motionId ?? usual?.pathId;
  const motion = isText(pathId) && builtinMotionSource(pathId) ? { id: pathId } : undefined;
  // The kind decides where the id is looked up: an anim plays a motion, the others a camera path.
  // An id of the wrong sort thus fails here and not when the film is rendered.
  const played =
    kind === 'anim'
      ? (motion ?? resolveByKind(scene.customMotions, pathId, 'motion'))
      : resolveByKind(scene.camPaths, pathId, 'campath');
  // Lets a new clip last as long as its path: for a path of 5000 ms, a clip without duration gets
  // 5000 and not 2000.
  const length = 'duration' in played ? played.duration : undefined;
  // enabled left out keeps the old state, and is on for a new clip; given, nothing but true turns
  // it on.
  return {
    pathId: played.id,
    start: numberOf(given.start ?? usual?.start ?? 0, 'start', TIMES),
    duration: numberOf(given.duration ?? usual?.duration ?? length ?? 2000, 'duration', TIMES),
    enabled: given.enabled === undefined ? usual?.enabled !== false : given.enabled === true,
  };
}

const trackOfClip = (scene: WorkingScene, id: unknown) => {
  const clip = resolveByKind(
    scene.camTimeline.tracks.flatMap(({ clips }) => clips),
    id,
    'clip',
  );
  // includes compares by identity, so this relies on clip being the very object from the track and
  // not a copy.
  return { clip, track: scene.camTimeline.tracks.find(({ clips }) => clips.includes(clip))! };
};

/**
 * Looked up by name. The operations write straight into the working copy, and some check a field
 * after writing another: set_camera has already set position when it looks at fov. After an error
 * the copy may therefore be half changed.
 */
export const SCENE_OPERATIONS: Readonly<Record<string, Operation>> = {
  add_character(context, given) {
    const id = freeId(context, given.id, 'actor');
    // These defaults stand in for undefined alone; a null goes on to the checks and is refused
    // there.
    const {
      pose = 'stand_neutral',
      color = '#6d6cff',
      bodyType = 'mannequin',
      rotationY = 0,
      height = 1.78,
    } = given;
    if (![pose, color, bodyType].every(isNonEmptyText))
      throw invalid('pose, color and bodyType must be texts');
    // The whole actor is built before push runs, so a bad height or position leaves the list as it
    // was. The usual name counts those present: with two actors the next is 角色 3.
    context.scene.actors.push({
      id,
      name: nameOf(given) ?? `角色 ${context.scene.actors.length + 1}`,
      role: 'support',
      color: String(color),
      height: numberOf(height, 'height', HEIGHT),
      bodyType: String(bodyType),
      pose: String(pose),
      position: givenVector(given.position, 'position', [0, 0, 0]),
      rotationY: numberOf(rotationY, 'rotationY'),
      uniformScale: 1,
      visible: true,
      locked: false,
      shadowEnabled: true,
    });
    return { id };
  },

  add_prop(context, given) {
    // assetId wins over propType. The type also serves as the name when none is given.
    const type = given.assetId ?? given.propType;
    if (!isNonEmptyText(type)) throw invalid('assetId is required');
    const id = freeId(context, given.id, 'prop');
    context.scene.props.push({
      id,
      type,
      name: nameOf(given) ?? type,
      ...(isNonEmptyText(given.color) && { color: given.color }),
      position: givenVector(given.position, 'position', [0, 0, 0]),
      rotationY: numberOf(given.rotationY ?? 0, 'rotationY'),
      scale: numberOf(given.scale ?? 1, 'scale', POSITIVE),
    });
    return { id };
  },

  add_camera(context, given) {
    const id = freeId(context, given.id, 'camera');
    // What is not given comes from the view of the scene, so a bare add_camera starts where the
    // scene already looks from.
    context.scene.cameras.push({
      id,
      label: nameOf(given) ?? `机位 ${context.scene.cameras.length + 1}`,
      position: givenVector(given.position, 'position', context.scene.cameraPos),
      lookAt: givenVector(given.lookAt, 'lookAt', context.scene.cameraTarget),
      cameraRotation: [0, 0, 0],
      fov: numberOf(given.fov ?? context.scene.fov ?? USUAL_FOV, 'fov', FOV),
    });
    return { id };
  },

  set_camera({ scene }, given) {
    const camera = cameraOf(scene, given.id);
    camera.position = givenVector(given.position, 'position', camera.position);
    camera.lookAt = givenVector(given.lookAt, 'lookAt', camera.lookAt);
    if (given.fov !== undefined) camera.fov = numberOf(given.fov, 'fov', FOV);
    // The scene keeps the primary view a second time in its own fields, which renderedCamera reads
    // when neither a named camera nor a path gives one. Without this the two would drift apart.
    if (camera.id === PRIMARY_CAMERA) {
      scene.cameraPos = camera.position;
      scene.cameraTarget = camera.lookAt;
      scene.fov = camera.fov;
    }
    return { id: camera.id };
  },

  set_transform({ scene }, given) {
    const found = resolveSceneEntity(scene, given, 'id', PLACED);
    // Comes before the first write, so a locked entity stays untouched.
    requireUnlocked(found);
    const entity = found.entity as DirectorActor & DirectorProp & { rotation?: Vector };
    entity.position = givenVector(given.position, 'position', entity.position);
    if (given.rotationY !== undefined) {
      const degrees = numberOf(given.rotationY, 'rotationY');
      // Some entities keep three rotations and others a single rotationY. Of the three only the
      // middle one changes: [10, 0, 5] with 90 becomes [10, 90, 5].
      if ('rotation' in entity) entity.rotation = [entity.rotation![0], degrees, entity.rotation![2]];
      else entity.rotationY = degrees;
    }
    if (given.uniformScale !== undefined) {
      entity.uniformScale = numberOf(given.uniformScale, 'uniformScale', POSITIVE);
    }
    return { id: found.id };
  },

  set_pose({ scene }, given) {
    const found = resolveSceneEntity(scene, given, 'id', ['character']);
    requireUnlocked(found);
    // Checks that there is a text, not that a pose of that name exists.
    if (!isNonEmptyText(given.pose)) throw invalid('pose must be a non-empty string');
    (found.entity as DirectorActor).pose = given.pose;
    return { id: found.id };
  },

  set_appearance({ scene }, given) {
    const found = resolveSceneEntity(scene, given, 'id', PLACED);
    const entity = found.entity as DirectorActor;
    // A call that itself says locked: false may pass, or a locked entity could not be opened
    // again. The same call may change other fields too.
    if (given.locked !== false) requireUnlocked(found);
    for (const name of FLAGS) {
      const value = given[name];
      if (value === undefined) continue;
      // Strictly true or false: the text "false" would otherwise count as true.
      if (!isBoolean(value)) throw invalid(`${name} must be true or false`);
      entity[name] = value;
    }
    for (const name of ['color', 'bodyType'] as const) {
      const value = given[name];
      if (value === undefined) continue;
      if (!isNonEmptyText(value)) throw invalid(`${name} must be a non-empty string`);
      entity[name] = value;
    }
    if (given.assetId !== undefined) {
      // Only a prop has an asset to exchange; it is stored as the type of the prop, just as
      // add_prop does.
      if (found.kind !== 'prop' || !isNonEmptyText(given.assetId))
        throw invalid('assetId names another kind of prop');
      (found.entity as DirectorProp).type = given.assetId;
    }
    if (given.height !== undefined) entity.height = numberOf(given.height, 'height', HEIGHT);
    return { id: found.id };
  },

  rename({ scene }, given) {
    const name = nameOf(given);
    if (!name) throw invalid('name must be a non-empty string');
    // Cameras are looked for here first, and the general lookup follows when none has the id.
    const camera = scene.cameras.find(({ id }) => id === given.id);
    if (camera) camera.label = name;
    else {
      const { entity, kind } = resolveSceneEntity(scene, given);
      // Characters and props carry their name in name, the other kinds in label.
      Object.assign(entity, kind === 'character' || kind === 'prop' ? { name } : { label: name });
    }
    return { id: String(given.id) };
  },

  remove({ scene }, given) {
    const camera = scene.cameras.find(({ id }) => id === given.id);
    const group = scene.characterGroups.find(({ id }) => id === given.id);
    // set_camera falls back to this camera when no id is given, so it has to remain.
    if (camera?.id === PRIMARY_CAMERA) throw invalid('the primary camera stays');
    if (camera) scene.cameras = scene.cameras.filter((each) => each !== camera);
    else if (group) scene.characterGroups = scene.characterGroups.filter((each) => each !== group);
    else {
      // Neither camera nor group: such an entity is subject to its lock, and removeSceneEntity
      // takes it out.
      const found = resolveSceneEntity(scene, given);
      requireUnlocked(found);
      removeSceneEntity(scene, found.id);
      return { id: found.id };
    }
    return { id: String(given.id) };
  },

  set_environment({ scene }, given) {
    const { skyColor, showGround, scenePreset } = given;
    if (skyColor !== undefined && !isNonEmptyText(skyColor)) throw invalid('skyColor must be a colour');
    if (showGround !== undefined && !isBoolean(showGround)) throw invalid('showGround must be true or false');
    // The preset lives on the scene itself, while the other three settings of this operation go
    // into environment.
    if (scenePreset !== undefined) {
      if (!isNonEmptyText(scenePreset)) throw invalid('scenePreset must be a non-empty string');
      scene.scenePreset = scenePreset;
    }
    const number = (name: 'groundHeight' | 'groundOpacity', range?: Range) =>
      given[name] !== undefined && { [name]: numberOf(given[name], name, range) };
    // Spreads the old settings first, so whatever is not given stays. Ground opacity runs from 0
    // to 1, ground height has no bounds.
    scene.environment = {
      ...scene.environment,
      ...(skyColor !== undefined && { skyColor }),
      ...(showGround !== undefined && { showGround }),
      ...number('groundHeight'),
      ...number('groundOpacity', [0, 1]),
    };
    // Nothing with an id was made or changed, hence the empty answer.
    return {};
  },

  /** A new path, or another course for one that is there: whatever plays it goes on doing so. */
  set_path(context, given) {
    const { scene } = context;
    // A known id means replacement, so freeId, which would call it taken, is asked only when no
    // path has it.
    const before = scene.camPaths.find(({ id }) => id === given.id);
    const id = before?.id ?? freeId(context, given.id, 'path');
    const isWritten = isNonEmptyText(given.source);
    // A written source decides the course alone, and given points and duration are then not looked
    // at. Without one, missing fields come from the path as it was. Warnings are split off here,
    // so that they go into the answer and not into the scene.
    const { warnings = [], ...course } = isWritten
      ? campathFromSource(given.source as string, targetResolver(scene))
      : {
          label: '镜头路径',
          points: pathPoints(given.points ?? before?.points),
          duration: numberOf(given.duration ?? before?.duration ?? 3000, 'duration', [1, TIMES[1]]),
        };
    const { lookAt, lookAtTarget } = given;
    // Later spreads win, so the new course lies over the old path. When points replace a written
    // course, source is cleared, as the text no longer tells what the points are. With a new
    // source, the old path passes on just its id and, if no name is given, its label.
    const path = {
      ...(before && !isWritten && { ...before, source: undefined }),
      id,
      ...course,
      label: nameOf(given) ?? before?.label ?? course.label,
      ...(given.visible !== undefined && { visible: given.visible === true }),
      ...(given.closed !== undefined && { closed: given.closed === true }),
      ...(!isWritten && lookAt !== undefined && { lookAt: vectorOf(lookAt, 'lookAt') }),
      ...(!isWritten &&
        lookAtTarget !== undefined && {
          lookAtTarget: resolveSceneEntity(scene, given, 'lookAtTarget', PLACED).id,
        }),
    };
    // Drops the keys that are undefined, so that a cleared source is really gone from the stored
    // path.
    const stored = Object.fromEntries(
      Object.entries(path).filter(([, value]) => value !== undefined),
    ) as typeof path;
    if (before) {
      scene.camPaths[scene.camPaths.indexOf(before)] = stored;
      // Otherwise the camera would jump out of a longer course half way.
      for (const clip of scene.camTimeline.tracks.flatMap(({ clips }) => clips)) {
        // Only clips that ran the full old length follow. When a path goes from 3000 to 5000, a
        // clip of 3000 becomes 5000, and one of 1500 keeps its length.
        if (clip.pathId === id && clip.duration === before.duration) clip.duration = stored.duration;
      }
    } else scene.camPaths.push(stored);
    return { id, ...(warnings.length > 0 && { warnings }) };
  },

  set_motion(context, given) {
    const { customMotions } = context.scene;
    if (!isNonEmptyText(given.source)) throw invalid('source is required');
    // Parsed before it is stored, so a text with errors does not get into the scene. The program
    // itself is not kept: the source is, and is read again when played.
    const parsed = parseMotionDsl(given.source);
    if (!parsed.ok) throw new DirectorError('DSL_INVALID', issueText(parsed.errors[0]!));
    const { label, durationMs: defaultMs, loop } = parsed.program;
    const before = customMotions.find(({ id }) => id === given.id);
    const id = before?.id ?? freeId(context, given.id, 'motion');
    // A given name goes before the label in the text. For an id that exists this replaces the old
    // entry as a whole, and clips that name the id play the new motion.
    const motion = { id, label: nameOf(given) ?? label, source: given.source, defaultMs, loop };
    if (before) customMotions[customMotions.indexOf(before)] = motion;
    else customMotions.push(motion);
    return { id };
  },

  /** On the track of its kind and target, which is made when there is none. */
  add_clip(context, given) {
    const { scene, newId } = context;
    const { kind = 'camera' } = given;
    if (kind !== 'camera' && kind !== 'object' && kind !== 'anim')
      throw invalid('kind must be camera, object or anim');
    // A camera track has no target, so camera clips share the one track without one. An anim needs
    // a character, while an object track also moves props.
    const target =
      kind === 'camera'
        ? undefined
        : resolveSceneEntity(
            scene,
            given,
            'targetId',
            kind === 'anim' ? ['character'] : ['character', 'prop'],
          ).id;
    // Worked out before a track is looked for, so a bad path or time does not leave an empty track
    // behind.
    const fields = clipFields(scene, kind, given);
    const { tracks } = scene.camTimeline;
    let track = tracks.find((each) => each.kind === kind && each.targetId === target);
    if (!track) {
      track = { id: newId('track'), kind, clips: [], ...(target !== undefined && { targetId: target }) };
      tracks.push(track);
    }
    // orient belongs to the track, so it changes how the target turns in its older clips as well.
    // "follow" is the value that the evaluation acts on.
    if (given.orient !== undefined) track.orient = String(given.orient);
    const id = freeId(context, given.id, 'clip');
    track.clips.push({ id, ...fields });
    return { id, trackId: track.id };
  },

  set_clip({ scene }, given) {
    const { clip, track } = trackOfClip(scene, given.id);
    // The kind comes from the track, so a clip cannot turn from a camera path into a motion.
    // clipFields returns no id, so the clip keeps its own.
    Object.assign(clip, clipFields(scene, track.kind, given, { ...clip }));
    return { id: clip.id };
  },

  remove_clip({ scene }, given) {
    const { clip, track } = trackOfClip(scene, given.id);
    track.clips = track.clips.filter((each) => each !== clip);
    // The last clip takes its track along, orient included; add_clip makes a new one when it is
    // needed.
    if (track.clips.length === 0) {
      scene.camTimeline.tracks = scene.camTimeline.tracks.filter((each) => each !== track);
    }
    return { id: clip.id };
  },

  group(context, given) {
    const memberIds = listOf(given.memberIds).map(
      (id) => resolveSceneEntity(context.scene, { id }, 'id', PLACED).id,
    );
    // Counted after doubles are dropped: the same figure named twice is one member and is refused.
    if (new Set(memberIds).size < 2) throw invalid('a group has at least two members');
    const id = freeId(context, given.id, 'group');
    context.scene.characterGroups.push({ id, memberIds: [...new Set(memberIds)] });
    return { id };
  },
};
