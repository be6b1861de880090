// The 3D stage by itself, for whoever wants to look closely.
import { GLTFLoader } from 'three/addons/loaders/GLTFLoader.js';
import type { DirectorScene } from '../../config/contracts/plugins/director/scene.ts';
import { createDirectorViewport } from '../../renderer/plugins/director/stage/director-viewport.ts';
import { createDirectorResourceCache } from '../../renderer/plugins/director/stage/resource-cache.ts';

/**
 * Puts a function on window that shows a director scene on a new canvas, so that a script which
 * drives the page can call it. The resource cache belongs to the module and is shared by the
 * stages opened one after another.
 */
const FIGURE = new URL('../../renderer/public/assets/director/figure.glb', import.meta.url).href;
const resources = createDirectorResourceCache(async () => (await new GLTFLoader().loadAsync(FIGURE)).scene);

async function openStage(scene: DirectorScene) {
  await resources.preloadHumanBasemesh();
  const canvas = document.createElement('canvas');
  Object.assign(canvas.style, { width: '960px', height: '540px' });
  // Takes the canvas before it out of the document; disposing of its viewport is left to the
  // caller.
  document.body.replaceChildren(canvas);
  const viewport = createDirectorViewport({ canvas, resources, onSelect: () => {}, onTransform: () => {} });
  viewport.setData(scene);
  return viewport;
}

declare global {
  interface Window {
    openStage: typeof openStage;
  }
}

window.openStage = openStage;
