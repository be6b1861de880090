// What of a stored scene is sound, and whether two scenes are the same.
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

/** What a part of a scene holds: how each member is known to be sound, and what stands for one that isn't. */
interface Shape {
  readonly members: Readonly<Record<string, Test>>;
  readonly usual?: JsonObject;
  readonly lists?: Readonly<Record<string, Shape>>;
}

const ORIGIN = [0, 0, 0];
const WHOLE = [1, 1, 1];
const ENTITY = {
  id: isNonEmptyText,
  name: words,
  label: words,
  color: words,
  uniformScale: absentOr((value) => isFiniteNumber(value) && value > 0),
  visible: flag,
  locked: flag,
  shadowEnabled: flag,
  position: isVector,
};
const ACTOR: Shape = {
  members: {
    ...ENTITY,
    name: isNonEmptyText,
    pose: isText,
    rotationY: isFiniteNumber,
    height: number,
    bodyType: words,
    role: words,
  },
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
  usual: { type: '', position: ORIGIN, rotationY: 0, scale: 1 },
};
const MODEL: Shape = {
  members: { ...ENTITY, rotation: isVector, scale: isVector },
  usual: { position: ORIGIN, rotation: ORIGIN, scale: WHOLE },
};
const CAMERA: Shape = {
  members: { ...ENTITY, lookAt: isVector, cameraRotation: vector, fov: isFiniteNumber, zoom: number },
  usual: { position: [0, 1.4, 4], lookAt: [0, 1, 0], fov: USUAL_FOV },
};
const POINT: Shape = {
  members: { position: isVector, in: vector, out: vector, tilt: number, fov: number, speed: number },
};
const PATH: Shape = {
  members: {
    id: isNonEmptyText,
    label: isText,
    duration: isLength,
    visible: flag,
    closed: flag,
    fovStart: number,
    fovEnd: number,
    source: words,
    lookAtTarget: words,
    lookAt: vector,
    easing: words,
    loopMode: words,
  },
  usual: { label: '', duration: 0 },
  lists: { points: POINT },
};
const CLIP: Shape = {
  members: { id: isNonEmptyText, pathId: isText, start: isLength, duration: isLength, enabled: isBoolean },
  usual: { start: 0, duration: 0, enabled: true },
};
const TRACK: Shape = {
  members: {
    id: isNonEmptyText,
    kind: (kind) => kind === 'camera' || kind === 'object' || kind === 'anim',
    targetId: words,
    orient: words,
  },
  lists: { clips: CLIP },
};
const MOTION: Shape = {
  members: { id: isNonEmptyText, label: words, source: isText, defaultMs: absentOr(isLength), loop: flag },
};
const GROUP: Shape = {
  members: { id: isNonEmptyText, pivot: vector, locked: flag, memberIds: names, characterIds: names },
};
const ENVIRONMENT: Shape = {
  members: { skyColor: words, groundOpacity: number, groundHeight: number, showGround: flag },
};
const SCENE: Shape = {
  members: {
    title: words,
    scenePreset: words,
    cameraPos: isVector,
    cameraTarget: isVector,
    fov: isFiniteNumber,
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

/** In a list, since what lacks a name or a place can't be shown at all. */
function soundParts(given: unknown, { members, usual, lists = {} }: Shape): JsonObject[] {
  if (!isObject(given)) return [];
  const kept = Object.entries(given).filter(
    ([name, value]) => !Object.hasOwn(members, name) || members[name]!(value),
  );
  const within = Object.entries(lists).map(([name, shape]) => [
    name,
    listOf(given[name]).flatMap((part) => soundParts(part, shape)),
  ]);
  const part = { ...usual, ...Object.fromEntries([...kept, ...within]) };
  return Object.entries(members).every(([name, test]) => test(part[name])) ? [part] : [];
}

/** What a card holds may be damaged, or come from elsewhere: the stage shows as much of it as it can. */
export function soundScene(stored: JsonObject): DirectorScene {
  const later = Object.keys(LATER).filter((name) => stored[name] !== undefined);
  const lists = { ...SCENE.lists, ...Object.fromEntries(later.map((name) => [name, LATER[name]!])) };
  const [scene] = soundParts(stored, { ...SCENE, lists }) as [JsonObject];
  const { camTimeline, environment } = stored;
  const whole = {
    ...scene,
    ...(camTimeline !== undefined && {
      camTimeline: soundParts(objectOf(camTimeline), { members: {}, lists: { tracks: TRACK } })[0],
    }),
    ...(environment !== undefined && { environment: soundParts(objectOf(environment), ENVIRONMENT)[0] }),
  };
  return (equalJson(whole, stored) ? stored : whole) as unknown as DirectorScene;
}

const RECORDS = ['operationHistory', 'sceneHistory', 'snapshots', 'captureSets', 'snapshotComparisons'];

/** The scene without the records of what was done to it. */
export function sceneStateProjection(data: object): JsonObject {
  return clone(Object.fromEntries(Object.entries(data).filter(([name]) => !RECORDS.includes(name))));
}

/** Fails unless both are the same plain JSON values. */
export function assertCanonicalScene(value: unknown, canonical: unknown, path = 'scene'): void {
  const require = (condition: boolean, message: string) => {
    if (!condition) throw new DirectorError('SCENE_CANONICAL_MISMATCH', `${path} ${message}`);
  };
  if (typeof canonical !== 'object' || canonical === null) {
    require(Object.is(value, canonical), 'differs from the canonical scene');
    return;
  }
  require(typeof value === 'object' &&
    value !== null &&
    Array.isArray(value) === Array.isArray(canonical), 'shape differs from the canonical scene');
  if (Array.isArray(value) && Array.isArray(canonical)) {
    require(value.length === canonical.length, 'length differs from the canonical scene');
    require(Reflect.ownKeys(value).length === value.length + 1 &&
      Object.keys(value).length === value.length, 'must be a dense JSON array without extra properties');
    for (const [index, each] of canonical.entries()) {
      assertCanonicalScene(value[index], each, `${path}[${index}]`);
    }
    return;
  }
  const one = value as JsonObject;
  const other = canonical as JsonObject;
  require(Object.getPrototypeOf(one) === Object.prototype ||
    Object.getPrototypeOf(one) === null, 'must be a plain JSON object');
  require(Reflect.ownKeys(one).every((key) => typeof key === 'string'), 'must contain only JSON object keys');
  const descriptors = Object.values(Object.getOwnPropertyDescriptors(one));
  require(descriptors.every(
    (each) => each.enumerable && 'value' in each,
  ), 'must contain only enumerable JSON data properties');
  const keys = Object.keys(other);
  require(Object.keys(one).length === keys.length &&
    keys.every((key) => Object.hasOwn(one, key)), 'keys differ from the canonical scene');
  for (const key of keys) assertCanonicalScene(one[key], other[key], `${path}.${key}`);
}
