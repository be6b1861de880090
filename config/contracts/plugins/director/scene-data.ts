// Whether a stored scene is sound, and whether two scenes are the same.
import {
  clone,
  isBoolean,
  isFiniteNumber,
  isNonEmptyText,
  isObject,
  isText,
  type JsonObject,
  objectOf,
} from '../../json-values.ts';
import { DirectorError, type DirectorScene, type Vector } from './scene.ts';

type Test = (value: unknown) => boolean;

export const isVector = (value: unknown): value is Vector =>
  Array.isArray(value) && value.length === 3 && value.every(isFiniteNumber);

const absentOr =
  (test: Test): Test =>
  (value) =>
    value === undefined || test(value);
const isPositive: Test = (value) => isFiniteNumber(value) && value > 0;
const isLength: Test = (value) => isFiniteNumber(value) && value >= 0;
const number = absentOr(isFiniteNumber);
const flag = absentOr(isBoolean);
const vector = absentOr(isVector);

type Members = Readonly<Record<string, Test>>;
const has = (value: unknown, members: Members): boolean =>
  isObject(value) && Object.entries(members).every(([name, test]) => test(value[name]));

const ENTITY: Members = {
  id: isNonEmptyText,
  uniformScale: absentOr(isPositive),
  visible: flag,
  locked: flag,
};
const PLACED: Members = { ...ENTITY, position: isVector };
const ACTOR: Members = {
  ...PLACED,
  name: isNonEmptyText,
  pose: isText,
  rotationY: isFiniteNumber,
  shadowEnabled: flag,
};
const PROP: Members = {
  ...PLACED,
  type: isText,
  rotationY: isFiniteNumber,
  scale: isFiniteNumber,
  transformScale: vector,
};
const MODEL: Members = { ...PLACED, rotation: isVector, scale: isVector, shadowEnabled: flag };
const CAMERA: Members = {
  ...PLACED,
  lookAt: isVector,
  fov: isFiniteNumber,
  zoom: number,
  shadowEnabled: flag,
};
const POINT: Members = {
  position: isVector,
  in: vector,
  out: vector,
  tilt: number,
  fov: number,
  speed: number,
};
const PATH: Members = {
  id: isNonEmptyText,
  points: (points) => Array.isArray(points) && points.every((point) => has(point, POINT)),
  duration: isLength,
  visible: flag,
  closed: flag,
  fovStart: number,
  fovEnd: number,
};
const CLIP: Members = {
  id: isNonEmptyText,
  pathId: isText,
  start: isLength,
  duration: isLength,
  enabled: isBoolean,
};
const TRACK: Members = {
  id: isNonEmptyText,
  kind: (kind) => kind === 'camera' || kind === 'object' || kind === 'anim',
  clips: (clips) => Array.isArray(clips) && clips.every((clip) => has(clip, CLIP)),
};
const MOTION: Members = { id: isNonEmptyText, source: isText, defaultMs: absentOr(isLength), loop: flag };
const GROUP: Members = { id: isNonEmptyText, pivot: vector, locked: flag };
const ENVIRONMENT: Members = {
  panoramaRotationY: number,
  panoramaRadius: number,
  groundOpacity: number,
  groundHeight: number,
  showGround: flag,
  sceneScale: vector,
  sceneRotation: vector,
  scenePosition: vector,
};

/** Fails with the first part that is damaged. */
export function validateSceneData(data: unknown): asserts data is DirectorScene {
  const require = (condition: boolean, message: string) => {
    if (!condition) throw new DirectorError('SCENE_DATA_INVALID', message);
  };
  const scene: JsonObject = objectOf(data);
  const each = (name: string, value: unknown, test: Test) => {
    if (value === undefined) return;
    require(Array.isArray(value), `${name} is damaged`);
    for (const [index, entry] of (value as unknown[]).entries()) {
      require(test(entry), `${name}[${index}] is damaged`);
    }
  };
  const { actors, props, camTimeline, customMotions, characterGroups, environment } = scene;
  require(Array.isArray(actors) && Array.isArray(props), 'Director persisted characters/props are invalid');
  each('characters', actors, (actor) => has(actor, ACTOR));
  each('props', props, (prop) => has(prop, PROP));
  require(isVector(scene.cameraPos) &&
    isVector(scene.cameraTarget) &&
    isFiniteNumber(scene.fov), 'primary camera state is damaged');
  each('models', scene.models, (model) => has(model, MODEL));
  each(
    'cameras',
    scene.cameras,
    (camera) =>
      has(camera, CAMERA) &&
      isVector((camera as JsonObject).cameraRotation ?? (camera as JsonObject).rotation),
  );
  each('camPaths', scene.camPaths, (path) => has(path, PATH));
  const all = (list: unknown, test: Test) => Array.isArray(list) && list.every(test);
  require(camTimeline === undefined ||
    (isObject(camTimeline) && all(camTimeline.tracks, (track) => has(track, TRACK))), 'timeline is damaged');
  require(customMotions === undefined ||
    all(customMotions, (motion) => has(motion, MOTION)), 'custom motions are damaged');
  const isGroup: Test = (group) =>
    has(group, GROUP) && Array.isArray((group as JsonObject).memberIds ?? (group as JsonObject).characterIds);
  require(characterGroups === undefined || all(characterGroups, isGroup), 'groups are damaged');
  require(environment === undefined || has(environment, ENVIRONMENT), 'environment is damaged');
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
