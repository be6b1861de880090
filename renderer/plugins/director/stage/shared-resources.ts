// What several scenes draw with stays when one of them is cleared away.
import { DirectionalLight, type Material, type Object3D, SkinnedMesh } from 'three';

const SHARED = 'directorSharedResource';

export function markShared<Part extends Object3D>(root: Part): Part {
  root.traverse((part) => {
    part.userData[SHARED] = true;
  });
  return root;
}

interface Drawn {
  geometry?: { dispose(): void };
  material?: Material | Material[];
}

export function disposeSceneRoot(root: Object3D): void {
  root.traverse((part) => {
    if (part instanceof DirectionalLight) part.dispose();
    if (part instanceof SkinnedMesh) part.skeleton.dispose();
    if (part.userData[SHARED]) return;
    const { geometry, material } = part as Drawn;
    geometry?.dispose();
    for (const each of [material ?? []].flat()) each.dispose();
  });
}

/** For good, when nobody draws with it any more. */
export function disposeShared(root: Object3D): void {
  root.traverse((part) => {
    const { geometry, material } = part as Drawn;
    geometry?.dispose();
    for (const each of [material ?? []].flat()) each.dispose();
  });
}
