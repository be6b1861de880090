// A scene as something to draw. What can't be drawn is left out and named; the rest of the stage is there all the same.
import {
  BufferGeometry,
  Color,
  DirectionalLight,
  Fog,
  GridHelper,
  Group,
  HemisphereLight,
  Line,
  LineBasicMaterial,
  type Material,
  MathUtils,
  Mesh,
  type Object3D,
  PerspectiveCamera,
  Scene,
  Vector3,
} from 'three';
import {
  type DirectorSceneEvaluation,
  type EvaluatedCamera,
  evaluateDirectorScene,
  placementOf,
  renderedCamera,
} from '../../../../config/contracts/plugins/director/evaluation.ts';
import {
  type DirectorActor,
  DirectorError,
  type DirectorProp,
  type DirectorScene,
} from '../../../../config/contracts/plugins/director/scene.ts';
import { buildBlockOutSet } from './block-out-set.ts';
import { buildCodeModelObject } from './code-model-object.ts';
import { applyActor, poseFigure } from './human-rig.ts';
import type { DirectorResourceCache } from './resource-cache.ts';
import { disposeSceneRoot } from './shared-resources.ts';

/**
 * Every root is in the scene, but just the figures and props are also selectables. The camera is
 * never added to the scene.
 */
export interface DirectorSceneBundle {
  readonly scene: Scene;
  readonly camera: PerspectiveCamera;
  /** All that is freed with the scene. */
  readonly roots: readonly Object3D[];
  /** The figures and things that one can take hold of. */
  readonly selectables: readonly Object3D[];
  /** What could not be drawn, and why. */
  readonly missing: readonly { id: string; code: string; message: string }[];
}

export interface BundleOptions {
  aspect?: number;
  atMs?: number;
  cameraId?: string | undefined;
  /** Without the helps that one sees only while editing. */
  isClean?: boolean;
}

const SKY = '#080c15';
/**
 * A scale of 0 would flatten a prop to nothing and leave a matrix that can't be inverted.
 */
const LEAST_SCALE = 0.05;
export const ENTITY_ID = 'directorEntityId';

/**
 * Throws when the human body isn't loaded, before anything is built. After that, a figure, prop or
 * code model that fails to build ends up in `missing`, and the others are still drawn.
 */
export function buildDirectorSceneBundle(
  data: DirectorScene,
  resources: DirectorResourceCache,
  { aspect = 16 / 9, atMs, cameraId, isClean = false }: BundleOptions = {},
): DirectorSceneBundle {
  const body = resources.humanBody;
  if (!body) throw new DirectorError('HUMAN_BASEMESH_NOT_READY', 'MakeHuman neutral basemesh is not loaded');
  const { environment = {}, camPaths = [], codeModels = [] } = data;
  const scene = new Scene();
  // An empty colour falls back too, since `||` is used and not `??`.
  const sky = new Color().setStyle(environment.skyColor || SKY);
  scene.background = sky;
  // Fog in the colour of the background starts 18 units from the camera and is complete at 58, so
  // far things fade into the sky.
  scene.fog = new Fog(sky, 18, 58);
  const roots: Object3D[] = [];
  const selectables: Object3D[] = [];
  const missing: { id: string; code: string; message: string }[] = [];
  const add = (root: Object3D) => {
    scene.add(root);
    roots.push(root);
  };
  /** One broken thing takes nothing else off the stage. */
  const attempt = (id: string, build: () => Object3D, isSelectable: boolean) => {
    try {
      // Building comes before adding: when it throws, neither the scene nor `roots` nor
      // `selectables` has been touched.
      const root = build();
      add(root);
      if (isSelectable) selectables.push(root);
    } catch (error) {
      // The usual code stands in only where the error has none; a plain Error from three is listed
      // as ENGINE_NOT_READY.
      const { code = 'ENGINE_NOT_READY', message } = error as DirectorError;
      missing.push({ id, code, message });
    }
  };

  add(new HemisphereLight('#B6D7FF', '#1B2130', 2.1));
  add(sun());
  add(buildBlockOutSet(data.scenePreset));
  if (!isClean && environment.showGround !== false) {
    add(groundGrid(environment.groundHeight ?? 0, environment.groundOpacity ?? 0.35));
  }
  for (const actor of data.actors) {
    if (actor.visible === false) continue;
    attempt(
      actor.id,
      () => {
        const instance = resources.acquireHumanBasemesh()!;
        // Runs on the bare instance; entityRoot then wraps it, so the actor's place on the stage
        // is set on the group around it.
        applyActor(body, instance, actor);
        return entityRoot(actor, instance);
      },
      true,
    );
  }
  for (const prop of data.props) {
    if (prop.visible === false) continue;
    attempt(prop.id, () => propRoot(prop, resources), true);
  }
  for (const model of codeModels) {
    // Not selectable, so placeBundle doesn't move code models later; a hidden one is skipped and
    // isn't listed as missing.
    if (model.visible !== false) attempt(model.id, () => buildCodeModelObject(model), false);
  }
  for (const { id, visible, points } of isClean ? [] : camPaths) {
    // A line needs two points; a path with one is left out without a word.
    if (visible === false || points.length < 2) continue;
    const course = new BufferGeometry().setFromPoints(points.map(({ position }) => new Vector3(...position)));
    const line = new Line(course, new LineBasicMaterial({ color: '#67E8F9' }));
    line.name = id;
    add(line);
  }
  // The 50 degrees hold only until placeBundle below writes the view's own `fov`.
  const camera = new PerspectiveCamera(50, aspect, 0.02, 200);
  const bundle = { scene, camera, roots, selectables, missing };
  // Moment 0 is evaluated like any other; only an undefined `atMs` leaves the scene without an
  // evaluation.
  const evaluation = atMs === undefined ? undefined : evaluateDirectorScene(data, atMs);
  // First placing and later moves go the same way, so a new bundle stands as a moved one would.
  placeBundle(bundle, data, evaluation, renderedCamera(data, evaluation, cameraId));
  return bundle;
}

/** Moves what is there to where it is at the moment. Nothing is built anew. */
export function placeBundle(
  { selectables, camera }: Pick<DirectorSceneBundle, 'selectables' | 'camera'>,
  data: DirectorScene,
  evaluation: DirectorSceneEvaluation | undefined,
  view: EvaluatedCamera,
): void {
  const actors = new Map(data.actors.map((actor) => [actor.id, actor]));
  const props = new Map(data.props.map((prop) => [prop.id, prop]));
  for (const root of selectables) {
    const id: string = root.userData[ENTITY_ID];
    // A prop that shares its id with an actor isn't taken for it, because only figures are looked
    // up among the actors.
    const actor = root.userData.isFigure ? actors.get(id) : undefined;
    const entity = actor ?? props.get(id);
    // What the data no longer names stays where it was; taking it away needs a new bundle.
    if (!entity) continue;
    const { position, rotationY } = placementOf(entity, evaluation);
    root.position.set(...position);
    // Only the turn about the upright axis is kept: 90 degrees become about 1.571 radians, and x
    // and z go back to 0.
    root.rotation.set(0, MathUtils.degToRad(rotationY), 0);
    const motion = evaluation?.actors.get(id)?.pose;
    // A figure without motion is posed once more after its last moving moment, to bring it back to
    // its own pose. With motion at one call and none at the next two, the first two calls pose it
    // and the third skips it.
    if (!actor || (!motion && !root.userData.isMoving)) continue;
    root.userData.isMoving = motion !== undefined;
    // The first child is the body instance that entityRoot put into the group.
    poseFigure(root.children[0]!, actor.pose, motion);
  }
  applyCamera(camera, view);
}

/**
 * The position must be set before `lookAt`, which turns the camera from where it stands. A new
 * `fov` has no effect until the projection is updated, and the world matrix is refreshed so that
 * points can be projected without rendering first.
 */
export function applyCamera(camera: PerspectiveCamera, { position, lookAt, fov }: EvaluatedCamera): void {
  camera.fov = fov;
  camera.position.set(...position);
  camera.lookAt(...lookAt);
  camera.updateProjectionMatrix();
  camera.updateMatrixWorld(true);
}

/**
 * Walks `roots` and not the scene's children, since that list shrinks with each removal. Parts
 * marked as shared keep their geometry and materials.
 */
export function disposeBundle({ roots, scene }: DirectorSceneBundle): void {
  for (const root of roots) {
    disposeSceneRoot(root);
    scene.remove(root);
  }
}

function sun(): DirectionalLight {
  const light = new DirectionalLight('#ffffff', 2.5);
  light.position.set(5, 9, 5);
  light.castShadow = true;
  light.shadow.mapSize.set(2048, 2048);
  const { camera } = light.shadow;
  // Shadows are drawn within 12 units to each side of the light's axis. The light stands about
  // 11.4 units from the origin it points at, so a depth of 40 reaches well past it.
  Object.assign(camera, { left: -12, right: 12, top: 12, bottom: -12, far: 40 });
  return light;
}

function groundGrid(height: number, opacity: number): GridHelper {
  // 40 units in 40 divisions, so one cell is one unit wide.
  const grid = new GridHelper(40, 40, '#39607A', '#18273A');
  grid.position.y = height;
  for (const material of [grid.material as Material | Material[]].flat()) {
    // Without `transparent`, three would ignore the opacity.
    Object.assign(material, { transparent: true, opacity });
  }
  return grid;
}

function entityRoot({ id, shadowEnabled }: DirectorActor, instance: Object3D): Group {
  const root = new Group();
  root.name = id;
  root.add(instance);
  root.userData.isFigure = true;
  return tagged(root, id, shadowEnabled !== false);
}

function propRoot(prop: DirectorProp, resources: DirectorResourceCache): Group {
  const thing = resources.acquireCatalog(prop.type);
  if (!thing) {
    throw new DirectorError('ENGINE_NOT_READY', `Director scene resource is not renderable: ${prop.id}`);
  }
  // A 0 counts as not given: `uniformScale` 0 with `scale` 2 gives 2, and both at 0 give 1.
  const usual = prop.uniformScale || prop.scale || 1;
  const scale = prop.transformScale ?? [usual, usual, usual];
  // Signs are dropped and small values raised: [-2, 0, 1] becomes [2, 0.05, 1]. The scale sits on
  // the inner thing, so the root placed by placeBundle stays unscaled.
  thing.scale.set(
    ...(scale.map((each) => Math.max(LEAST_SCALE, Math.abs(each))) as [number, number, number]),
  );
  const root = new Group();
  root.name = prop.id;
  root.add(thing);
  return tagged(root, prop.id, prop.shadowEnabled !== false);
}

/**
 * Each part carries the id, so a mesh deep inside still leads to its entity. It must run after the
 * content is added, or the traversal would miss it.
 */
function tagged(root: Group, id: string, castsShadow: boolean): Group {
  root.traverse((part) => {
    part.userData[ENTITY_ID] = id;
    if (!(part instanceof Mesh)) return;
    part.castShadow = castsShadow;
    part.receiveShadow = true;
  });
  return root;
}
