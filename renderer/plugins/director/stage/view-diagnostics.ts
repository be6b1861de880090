// What the stage shows, in numbers: programs that can't look at the picture go by them.
import {
  Box3,
  type Camera,
  type Material,
  type Object3D,
  SkinnedMesh,
  Vector3,
  type WebGLRenderer,
} from 'three';
import { ENTITY_ID } from './scene-bundle.ts';

/**
 * Measured in pixels from the top left corner of the picture and cut off at its edges.
 */
export interface SeenEntity {
  readonly id: string;
  readonly left: number;
  readonly top: number;
  readonly width: number;
  readonly height: number;
  readonly inFront: boolean;
  readonly brightPixels: number;
}

/**
 * On a scale from 0 to 255; exactly 135 doesn't count as bright.
 */
const BRIGHT = 135;
const BOX = 'directorOwnBox';

/** A box is measured once; moving something moves it along. */
function boxOf(root: Object3D): Box3 {
  const known = root.userData[BOX] as Box3 | undefined;
  // The kept box is in the root's own space and follows its world matrix, which must be up to date
  // here. A pose changed since the first measuring doesn't alter it.
  if (known) return known.clone().applyMatrix4(root.matrixWorld);
  root.updateMatrixWorld(true);
  const box = new Box3().setFromObject(root);
  // Both clones matter: `applyMatrix4` and `invert` change what they are called on, which would
  // spoil the returned box and the root's matrix.
  root.userData[BOX] = box.clone().applyMatrix4(root.matrixWorld.clone().invert());
  return box;
}

/**
 * Without roots the result is three's empty box, whose minimum lies above its maximum.
 */
export function boundsOf(roots: readonly Object3D[]): Box3 {
  return roots.reduce((all, root) => all.union(boxOf(root)), new Box3());
}

export function seenEntities(
  selectables: readonly Object3D[],
  camera: Camera,
  { width, height }: { width: number; height: number },
  renderer?: WebGLRenderer,
): SeenEntity[] {
  const rounded = (value: number) => Math.round(value * 10) / 10;
  return selectables.map((root) => {
    const { min, max } = boxOf(root);
    // All eight corners are projected, since any of them may be outermost once seen through the
    // camera.
    const corners = [min.x, max.x].flatMap((x) =>
      [min.y, max.y].flatMap((y) => [min.z, max.z].map((z) => new Vector3(x, y, z).project(camera))),
    );
    const across = corners.map(({ x }) => (x * 0.5 + 0.5) * width);
    // Projected y points up and pixels count down: at a height of 600, y 1 becomes 0, y 0 becomes
    // 300 and y -1 becomes 600.
    const down = corners.map(({ y }) => (-y * 0.5 + 0.5) * height);
    const left = Math.max(0, Math.min(...across));
    const top = Math.max(0, Math.min(...down));
    const right = Math.min(width, Math.max(...across));
    const bottom = Math.min(height, Math.max(...down));
    // Tests depth only: one corner between the near and far planes is enough, even if it lies
    // beside the picture.
    const inFront = corners.some(({ z }) => z >= -1 && z <= 1);
    return {
      id: String(root.userData[ENTITY_ID] ?? root.name),
      left: rounded(left),
      top: rounded(top),
      width: rounded(Math.max(0, right - left)),
      height: rounded(Math.max(0, bottom - top)),
      inFront,
      brightPixels: renderer && inFront ? brightPixels(renderer, { left, top, right, bottom }, height) : 0,
    };
  });
}

function brightPixels(
  renderer: WebGLRenderer,
  { left, top, right, bottom }: Record<'left' | 'top' | 'right' | 'bottom', number>,
  height: number,
): number {
  // Rounded outwards so that partly covered pixels count: left 10.4 and right 12.2 give x 10 and a
  // width of 3.
  const [x, y] = [Math.floor(left), Math.floor(top)];
  const [width, rows] = [Math.ceil(right) - x, Math.ceil(bottom) - y];
  // What lies wholly beside the picture leaves no area to read.
  if (width <= 0 || rows <= 0) return 0;
  const gl = renderer.getContext();
  const pixels = new Uint8Array(width * rows * 4);
  // Its rows are counted from below.
  gl.readPixels(x, height - y - rows, width, rows, gl.RGBA, gl.UNSIGNED_BYTE, pixels);
  let count = 0;
  for (let at = 0; at < pixels.length; at += 4) {
    // Weighs the channels as the eye does, green most; pure green gives about 182 and is bright,
    // pure red about 54 and isn't.
    const light = 0.2126 * pixels[at]! + 0.7152 * pixels[at + 1]! + 0.0722 * pixels[at + 2]!;
    if (light > BRIGHT) count += 1;
  }
  return count;
}

/** Figures share their shape; only what poses them is their own. */
export function rigDiagnostics(selectables: readonly Object3D[]) {
  // Sets compare by identity, so three figures with one geometry and a skeleton each count as 1
  // geometry and 3 skeletons.
  const owners = new Set<unknown>();
  const skeletons = new Set<unknown>();
  const geometries = new Set<unknown>();
  const materials = new Set<Material>();
  let skinnedMeshes = 0;
  for (const root of selectables) {
    root.traverse((part) => {
      if (!(part instanceof SkinnedMesh)) return;
      skinnedMeshes += 1;
      owners.add(part.userData[ENTITY_ID]);
      skeletons.add(part.skeleton);
      geometries.add(part.geometry);
      for (const material of [part.material].flat()) materials.add(material);
    });
  }
  return {
    actorCount: owners.size,
    skinnedMeshes,
    uniqueSkeletons: skeletons.size,
    uniqueRigGeometries: geometries.size,
    uniqueRigMaterials: materials.size,
  };
}
