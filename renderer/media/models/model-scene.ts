// A 3D model under the light in which it is shown and photographed.
import {
  Box3,
  Color,
  DirectionalLight,
  Group,
  HemisphereLight,
  MathUtils,
  type Object3D,
  PerspectiveCamera,
  PMREMGenerator,
  Scene,
  Sphere,
  Texture,
  Vector3,
  type WebGLRenderer,
} from 'three';
import { RoomEnvironment } from 'three/addons/environments/RoomEnvironment.js';
import { type ModelCamera, resourceModelRotation, type Vector } from '../resources/model-view.ts';
import { MODEL_FOV, modelStoryboardCameraDistance } from './multi-view-preset.ts';

const BACKGROUND = 0x172130;
/** The first look is from the front, a little from above. */
const FIRST_LOOK = new Vector3(0, 0.3, 1).normalize();

export interface ModelScene {
  readonly scene: Scene;
  /** What turns the model. */
  readonly wrapped: Group;
  /**
   * Measured with the rotation that the scene was made with; rotateModel does not measure it
   * again.
   */
  readonly bounds: Box3;
  readonly center: Vector3;
  readonly radius: number;
  readonly camera: PerspectiveCamera;
}

/** Turns the model about its own middle. */
export function wrapModelForPreview(model: Object3D): Group {
  // The group takes the middle as its place and the model moves back by as much, so nothing shifts
  // on screen. A model at 0 whose box runs from 0 to 2 gets a group at 1 and its own place at -1.
  const center = new Box3().setFromObject(model).getCenter(new Vector3());
  const wrapped = new Group();
  wrapped.position.copy(center);
  model.position.sub(center);
  wrapped.add(model);
  return wrapped;
}

/**
 * Takes an unchecked value, turns the model by it in radians and answers the degrees that were
 * used. The matrices are renewed at once, so the turned model can be measured before the next
 * drawing.
 */
export function rotateModel(wrapped: Object3D, rotation: unknown): Vector {
  const degrees = resourceModelRotation(rotation);
  const [x, y, z] = degrees.map(MathUtils.degToRad) as Vector;
  wrapped.rotation.set(x, y, z);
  wrapped.updateMatrixWorld(true);
  return degrees;
}

export function createModelScene(model: Object3D, rotation: unknown): ModelScene {
  const scene = new Scene();
  scene.background = new Color(BACKGROUND);
  const wrapped = wrapModelForPreview(model);
  rotateModel(wrapped, rotation);
  const sun = new DirectionalLight(0xffffff, 3.5);
  sun.position.set(4, 7, 5);
  scene.add(wrapped, new HemisphereLight(0xddeeff, 0x617080, 2.5), sun);
  // Must follow the rotation, or the box would fit the model as it lay before.
  const bounds = new Box3().setFromObject(wrapped);
  const { center, radius: half } = bounds.getBoundingSphere(new Sphere());
  // A model without extent would put the near plane at 0, where a perspective camera can not work.
  // A radius of 2 gives planes at 0.002 and 2000.
  const radius = Math.max(half, 0.001);
  const camera = new PerspectiveCamera(MODEL_FOV, 1, radius / 1000, radius * 1000);
  return { scene, wrapped, bounds, center, radius, camera };
}

/** Gives back what the graphics card holds of the model. */
export function disposeModelTree(model: Object3D): void {
  model.traverse((part) => {
    const { geometry, material } = part as Partial<{
      geometry: Disposable;
      material: Disposable | Disposable[];
    }>;
    geometry?.dispose();
    // Makes one list of no material, a single one or several.
    for (const each of [material ?? []].flat()) {
      // Disposing of a material leaves its textures on the graphics card, so they are looked for
      // among its properties.
      for (const value of Object.values(each)) {
        if (!(value instanceof Texture)) continue;
        // Only decoded bitmaps have a close method; other kinds of image are passed over.
        (value.image as Partial<ImageBitmap> | undefined)?.close?.();
        value.dispose();
      }
      each.dispose();
    }
  });
}

interface Disposable {
  dispose(): void;
}

/** The light of a neutral room; answers what takes it away. */
export function applyStudioEnvironment(scene: Scene, renderer: WebGLRenderer): () => void {
  const generator = new PMREMGenerator(renderer);
  const room = new RoomEnvironment();
  // The room is drawn once into this target. Room and generator can go right after, while the
  // target has to live as long as the scene is lit by it.
  const target = generator.fromScene(room, 0.04);
  room.dispose();
  generator.dispose();
  scene.environment = target.texture;
  scene.environmentIntensity = 0.8;
  let isGone = false;
  return () => {
    if (isGone) return;
    isGone = true;
    // Another environment may have been set since; that one stays.
    if (scene.environment === target.texture) scene.environment = null;
    target.dispose();
  };
}

export function frameModelCamera(camera: PerspectiveCamera, center: Vector3, radius: number): void {
  // Half the side of a cube whose corners lie on the sphere: for a radius of 3 it is 1.73. The
  // distance thus depends on the radius and not on the proportions of the model's box.
  const side = new Vector3().setScalar(radius / Math.sqrt(3));
  const bounds = { min: center.clone().sub(side), max: center.clone().add(side) };
  const distance = modelStoryboardCameraDistance(bounds, camera.fov, camera.aspect);
  camera.up.set(0, 1, 0);
  // Undoes an earlier zoom; it takes effect with the new projection matrix below.
  camera.zoom = 1;
  camera.position.copy(center).addScaledVector(FIRST_LOOK, distance);
  camera.lookAt(center);
  camera.updateProjectionMatrix();
}

/** Rounded, so that the same view is the same record. */
export function serializeModelCamera(camera: PerspectiveCamera, target: Vector3): ModelCamera {
  // Seven significant digits: 1.23456789 becomes 1.234568.
  const rounded = (value: number) => Number(value.toPrecision(7));
  const vector = ({ x, y, z }: Vector3) => [rounded(x), rounded(y), rounded(z)] as Vector;
  const { fov, aspect, near, far, zoom } = camera;
  return {
    position: vector(camera.position),
    target: vector(target),
    up: vector(camera.up),
    fov,
    aspect: rounded(aspect),
    near: rounded(near),
    far: rounded(far),
    zoom,
  };
}

/** The window into which the camera looks keeps its own shape. Answers what it looks at. */
export function applyModelCamera(camera: PerspectiveCamera, saved: ModelCamera): Vector3 {
  const target = new Vector3(...saved.target);
  camera.position.set(...saved.position);
  // Place and up must be set before lookAt, which works out the turn of the camera from both.
  camera.up.set(...saved.up);
  // The saved aspect is left out on purpose, as the window decides it.
  const { fov, near, far, zoom } = saved;
  Object.assign(camera, { fov, near, far, zoom });
  camera.lookAt(target);
  camera.updateProjectionMatrix();
  return target;
}
