// Whether a stored scene is sound, what of a damaged one is, and whether two scenes are the same.
import { messageOf } from '../../failure.ts';
import {
  clone,
  equalJson,
  isBoolean,
  isFiniteNumber,
  isNonEmptyText,
  isObject,
  isText,
  type JsonObject,
  listOf,
  objectOf,
} from '../../json-values.ts';
import { DirectorError, type DirectorScene, USUAL_FOV, type Vector } from './scene.ts';

type Test = (value: unknown) => boolean;

export const isVector = (value: unknown): value is Vector =>
  Array.isArray(value) && value.length === 3 && value.every(isFiniteNumber);

/**
 * Just undefined counts as absent; null goes on to the test.
 */
const absentOr =
  (test: Test): Test =>
  (value) =>
    value === undefined || test(value);
const isLength: Test = (value) => isFiniteNumber(value) && value >= 0;
const number = absentOr(isFiniteNumber);
const flag = absentOr(isBoolean);
const vector = absentOr(isVector);
const words = absentOr(isText);
const names = absentOr((value) => Array.isArray(value) && value.every(isText));

/**
 * What a part of a scene holds. It is damaged where one of its `members` isn't sound, and can't be shown where one of `more` isn't: then
 * what is `usual` stands in its place.
 */
interface Shape {
  /**
   * These tests also decide whether a scene is refused, while those in `more` affect just what is
   * shown.
   */
  readonly members: Readonly<Record<string, Test>>;
  readonly more?: Readonly<Record<string, Test>>;
  readonly usual?: JsonObject;
  /**
   * Each name must hold an array for the scene to be sound, and its entries are tested against the
   * shape given here.
   */
  readonly lists?: Readonly<Record<string, Shape>>;
}

const ORIGIN = [0, 0, 0];
const WHOLE = [1, 1, 1];
/**
 * Only id has no usual value in the shapes that spread this, so an entity with a bad id is dropped
 * while one with a bad position gets a usual place.
 */
const ENTITY = {
  id: isNonEmptyText,
  uniformScale: absentOr((value) => isFiniteNumber(value) && value > 0),
  visible: flag,
  locked: flag,
  position: isVector,
};
const SHOWN = { name: words, label: words, color: words, shadowEnabled: flag };
const ACTOR: Shape = {
  members: {
    ...ENTITY,
    name: isNonEmptyText,
    pose: isText,
    rotationY: isFiniteNumber,
    shadowEnabled: flag,
  },
  more: { label: words, color: words, height: number, bodyType: words, role: words },
  usual: { name: '?', pose: 'stand_neutral', position: ORIGIN, rotationY: 0 },
};
const PROP: Shape = {
  members: {
    ...ENTITY,
    type: isText,
    rotationY: isFiniteNumber,
    scale: isFiniteNumber,
    transformScale: vector,
  },
  more: SHOWN,
  usual: { type: '', position: ORIGIN, rotationY: 0, scale: 1 },
};
const MODEL: Shape = {
  members: { ...ENTITY, rotation: isVector, scale: isVector, shadowEnabled: flag },
  more: SHOWN,
  usual: { position: ORIGIN, rotation: ORIGIN, scale: WHOLE },
};
const CAMERA: Shape = {
  members: { ...ENTITY, lookAt: isVector, fov: isFiniteNumber, zoom: number, shadowEnabled: flag },
  more: { ...SHOWN, cameraRotation: vector },
  usual: { position: [0, 1.4, 4], lookAt: [0, 1, 0], fov: USUAL_FOV },
};
/**
 * There is no usual position, so a point without a sound one is left out of its path and the rest
 * stay.
 */
const POINT: Shape = {
  members: { position: isVector, in: vector, out: vector, tilt: number, fov: number, speed: number },
};
const PATH: Shape = {
  members: {
    id: isNonEmptyText,
    duration: isLength,
    visible: flag,
    closed: flag,
    fovStart: number,
    fovEnd: number,
  },
  more: {
    label: isText,
    source: words,
    lookAtTarget: words,
    lookAt: vector,
    easing: words,
    loopMode: words,
  },
  usual: { label: '', duration: 0 },
  lists: { points: POINT },
};
/**
 * A clip with no sound id or pathId is dropped, since neither has a usual value.
 */
const CLIP: Shape = {
  members: { id: isNonEmptyText, pathId: isText, start: isLength, duration: isLength, enabled: isBoolean },
  usual: { start: 0, duration: 0, enabled: true },
};
const TRACK: Shape = {
  members: {
    id: isNonEmptyText,
    kind: (kind) => kind === 'camera' || kind === 'object' || kind === 'anim',
  },
  more: { targetId: words, orient: words },
  lists: { clips: CLIP },
};
/**
 * Nothing is asked of the timeline itself but that its tracks are a list.
 */
const TIMELINE: Shape = { members: {}, lists: { tracks: TRACK } };
const MOTION: Shape = {
  members: { id: isNonEmptyText, source: isText, defaultMs: absentOr(isLength), loop: flag },
  more: { label: words },
};
const GROUP: Shape = {
  members: { id: isNonEmptyText, pivot: vector, locked: flag },
  more: { memberIds: names, characterIds: names },
};
const ENVIRONMENT: Shape = {
  members: {
    panoramaRotationY: number,
    panoramaRadius: number,
    groundOpacity: number,
    groundHeight: number,
    showGround: flag,
    sceneScale: vector,
    sceneRotation: vector,
    scenePosition: vector,
  },
  more: { skyColor: words },
};
/**
 * Each member has a usual value here, so a stored object yields a scene however damaged it is.
 * soundScene relies on that.
 */
const SCENE: Shape = {
  members: { cameraPos: isVector, cameraTarget: isVector, fov: isFiniteNumber },
  more: {
    title: words,
    scenePreset: words,
    focalLength: words,
    cameraMovement: words,
    selectedActorId: words,
    compiledDsl: words,
    operationHistory: absentOr(Array.isArray),
  },
  usual: { cameraPos: [0, 1.4, 4], cameraTarget: [0, 1, 0], fov: USUAL_FOV },
  lists: { actors: ACTOR, props: PROP },
};
/** Scenes of earlier versions have none of these. */
const LATER: Readonly<Record<string, Shape>> = {
  models: MODEL,
  cameras: CAMERA,
  codeModels: { ...MODEL, usual: { ...MODEL.usual, label: '', uniformScale: 1 } },
  camPaths: PATH,
  customMotions: MOTION,
  characterGroups: GROUP,
};

/**
 * This leaves `more` alone: a wrong colour doesn't make a part damaged. Together with holds it
 * goes down through nested lists, such as tracks and their clips.
 */
const has = (value: unknown, { members, lists = {} }: Shape): boolean =>
  isObject(value) &&
  Object.entries(members).every(([name, test]) => test(value[name])) &&
  Object.entries(lists).every(([name, shape]) => holds(value[name], shape));
const holds = (list: unknown, shape: Shape): boolean =>
  Array.isArray(list) && list.every((part) => has(part, shape));

/** Fails with the first part that is damaged. */
export function validateSceneData(data: unknown): asserts data is DirectorScene {
  const require = (condition: boolean, message: string) => {
    if (!condition) throw new DirectorError('SCENE_DATA_INVALID', message);
  };
  const scene: JsonObject = objectOf(data);
  // A list that is absent passes. One bad entry is reported by its place, as in props[2] is
  // damaged.
  const each = (name: string, value: unknown, test: Test) => {
    if (value === undefined) return;
    require(Array.isArray(value), `${name} is damaged`);
    for (const [index, entry] of (value as unknown[]).entries()) {
      require(test(entry), `${name}[${index}] is damaged`);
    }
  };
  const { actors, props, camTimeline, customMotions, characterGroups, environment } = scene;
  // This has to come first, because the helper above lets an undefined list through.
  require(Array.isArray(actors) && Array.isArray(props), 'Director persisted characters/props are invalid');
  each('characters', actors, (actor) => has(actor, ACTOR));
  each('props', props, (prop) => has(prop, PROP));
  // The lists are left out of the shape, or a damaged actor would be reported as a damaged camera.
  require(has(scene, { members: SCENE.members }), 'primary camera state is damaged');
  each('models', scene.models, (model) => has(model, MODEL));
  // The rotation may stand under either name. It is tested here because CAMERA has cameraRotation
  // among `more`, which has doesn't look at.
  each('cameras', scene.cameras, (camera) => {
    const { cameraRotation, rotation } = objectOf(camera);
    return has(camera, CAMERA) && isVector(cameraRotation ?? rotation);
  });
  each('camPaths', scene.camPaths, (path) => has(path, PATH));
  require(camTimeline === undefined || has(camTimeline, TIMELINE), 'timeline is damaged');
  require(customMotions === undefined || holds(customMotions, MOTION), 'custom motions are damaged');
  // One of the two lists must be there. GROUP has both among `more`, so the shape alone wouldn't
  // notice.
  const hasMembers = (group: JsonObject) => Array.isArray(group.memberIds ?? group.characterIds);
  // The order matters: holds first proves that these are objects in an array, and then their
  // members can be read.
  require(characterGroups === undefined ||
    (holds(characterGroups, GROUP) &&
      (characterGroups as JsonObject[]).every(hasMembers)), 'groups are damaged');
  require(environment === undefined || has(environment, ENVIRONMENT), 'environment is damaged');
}

/** In a list, since what lacks a name or a place can't be shown at all. */
function soundParts(given: unknown, { members, more, usual, lists = {} }: Shape): JsonObject[] {
  if (!isObject(given)) return [];
  // Where both name the same member, the test in `members` wins.
  const tests: Shape['members'] = { ...more, ...members };
  // A name that has no test is kept as it is. A known one that fails is taken out, which lets the
  // usual value show through below.
  const kept = Object.entries(given).filter(
    ([name, value]) => !Object.hasOwn(tests, name) || tests[name]!(value),
  );
  // A part that can't be mended comes back as an empty list, so flatMap drops it without touching
  // its neighbours.
  const within = Object.entries(lists).map(([name, shape]) => [
    name,
    listOf(given[name]).flatMap((part) => soundParts(part, shape)),
  ]);
  // Later spreads win: what was given covers what is usual, and the mended lists cover the raw
  // ones still among `kept`.
  const part = { ...usual, ...Object.fromEntries([...kept, ...within]) };
  // The tests run again on the mended part. An actor with pose 7 now has stand_neutral and stays;
  // one without an id still fails and is gone.
  return Object.entries(tests).every(([name, test]) => test(part[name])) ? [part] : [];
}

/** What a card holds may be damaged, or come from elsewhere: the stage shows as much of it as it can. */
export function soundScene(stored: JsonObject): DirectorScene {
  // Just the lists that are stored are asked for. Otherwise soundParts would add empty ones, and a
  // sound older scene would no longer equal what was stored.
  const later = Object.keys(LATER).filter((name) => stored[name] !== undefined);
  const lists = { ...SCENE.lists, ...Object.fromEntries(later.map((name) => [name, LATER[name]!])) };
  const [scene] = soundParts(stored, { ...SCENE, lists }) as [JsonObject];
  // These are single objects and not lists, so they are mended apart from the rest. No test of
  // theirs fails on an absent value, so there is a first part to take.
  const { camTimeline, environment } = stored;
  const whole = {
    ...scene,
    ...(camTimeline !== undefined && { camTimeline: soundParts(objectOf(camTimeline), TIMELINE)[0] }),
    ...(environment !== undefined && { environment: soundParts(objectOf(environment), ENVIRONMENT)[0] }),
  };
  // A scene that needed no mending is handed back as the same object, not as a copy.
  if (equalJson(whole, stored)) return stored as unknown as DirectorScene;
  // This runs just to find a reason for the log. Where merely something in `more` was wrong it
  // doesn't fail, and nothing is logged.
  try {
    validateSceneData(stored);
  } catch (error) {
    console.warn('[director] a stored scene is shown as far as it is sound:', messageOf(error));
  }
  return whole as unknown as DirectorScene;
}

const RECORDS = ['operationHistory', 'sceneHistory', 'snapshots', 'captureSets', 'snapshotComparisons'];

/** The scene without the records of what was done to it. */
export function sceneStateProjection(data: object): JsonObject {
  // Names are looked at on the top level only. The records are taken out before cloning, so they
  // aren't copied in vain.
  return clone(Object.fromEntries(Object.entries(data).filter(([name]) => !RECORDS.includes(name))));
}

/** Fails unless both are the same plain JSON values. */
export function assertCanonicalScene(value: unknown, canonical: unknown, path = 'scene'): void {
  // The path grows with each level, so a message can begin with scene.actors[0].pose.
  const require = (condition: boolean, message: string) => {
    if (!condition) throw new DirectorError('SCENE_CANONICAL_MISMATCH', `${path} ${message}`);
  };
  if (typeof canonical !== 'object' || canonical === null) {
    // Object.is tells 0 from -0 and takes NaN as equal to itself.
    require(Object.is(value, canonical), 'differs from the canonical scene');
    return;
  }
  // An array and an object are both of type object, so they have to be told apart here.
  require(typeof value === 'object' &&
    value !== null &&
    Array.isArray(value) === Array.isArray(canonical), 'shape differs from the canonical scene');
  if (Array.isArray(value) && Array.isArray(canonical)) {
    require(value.length === canonical.length, 'length differs from the canonical scene');
    // An array's own keys include length, hence the one more: [1, 2] has three. A hole or an extra
    // property alone upsets the count.
    require(Reflect.ownKeys(value).length === value.length + 1 &&
      Object.keys(value).length === value.length, 'must be a dense JSON array without extra properties');
    for (const [index, each] of canonical.entries()) {
      assertCanonicalScene(value[index], each, `${path}[${index}]`);
    }
    return;
  }
  const one = value as JsonObject;
  const other = canonical as JsonObject;
  // This turns away class instances, such as a Date or a Map.
  require(Object.getPrototypeOf(one) === Object.prototype ||
    Object.getPrototypeOf(one) === null, 'must be a plain JSON object');
  // Object.keys passes over symbols, so the comparison of keys below wouldn't notice them.
  require(Reflect.ownKeys(one).every((key) => typeof key === 'string'), 'must contain only JSON object keys');
  // Descriptors show a getter without running it, so this must come before any value is read.
  const descriptors = Object.values(Object.getOwnPropertyDescriptors(one));
  require(descriptors.every(
    (each) => each.enumerable && 'value' in each,
  ), 'must contain only enumerable JSON data properties');
  // Equal counts and no canonical key missing mean the same keys, in whatever order. A key that
  // holds undefined still counts, so it doesn't match an absent one.
  const keys = Object.keys(other);
  require(Object.keys(one).length === keys.length &&
    keys.every((key) => Object.hasOwn(one, key)), 'keys differ from the canonical scene');
  for (const key of keys) assertCanonicalScene(one[key], other[key], `${path}.${key}`);
}
