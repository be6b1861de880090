// A 3D model that the user turns. It is drawn when something has changed, and leaves nothing behind on the graphics card.
import type { Object3D } from 'three';
import { OrbitControls } from 'three/addons/controls/OrbitControls.js';
import type { ModelCamera } from '../resources/model-view.ts';
import { createRenderer, disposeRenderer } from './model-renderer.ts';
import {
  applyModelCamera,
  applyStudioEnvironment,
  createModelScene,
  disposeModelTree,
  frameModelCamera,
  rotateModel,
  serializeModelCamera,
} from './model-scene.ts';
import { renderModelStoryboardSheet } from './model-sheet.ts';
import { frontHeading, headingDegrees, type MultiViewPreset } from './multi-view-preset.ts';

export interface ModelViewerOptions {
  model: Object3D;
  /** Takes the picture in, and says how large it is. */
  viewport: HTMLElement;
  label: string;
  rotation: unknown;
  camera?: ModelCamera;
  /** The user looks at the model from somewhere else now. */
  onView(camera: ModelCamera): void;
}

export type ModelViewer = ReturnType<typeof createModelViewer>;

/**
 * Sets up scene, renderer and controls once, and the returned methods then share them. The order
 * matters: the viewport is measured first, then the camera is placed, and only then do the
 * listeners start, so the steps of the setup ask for no frames of their own.
 */
export function createModelViewer(options: ModelViewerOptions) {
  const { model, viewport, label, onView } = options;
  const { scene, wrapped, bounds, center, radius, camera } = createModelScene(model, options.rotation);
  const renderer = createRenderer();
  const disposeEnvironment = applyStudioEnvironment(scene, renderer);
  const { domElement } = renderer;
  domElement.setAttribute('role', 'img');
  domElement.setAttribute('aria-label', label);
  viewport.append(domElement);
  const controls = new OrbitControls(camera, domElement);
  controls.target.copy(center);
  // Both limits grow with the model: a radius of 2 lets the camera come as near as 0.3 and go as
  // far as 60.
  controls.minDistance = radius * 0.15;
  controls.maxDistance = radius * 30;
  // The last view that was told, as JSON. A click that turns nothing ends a gesture too, and this
  // keeps it from being told as a new view.
  let reported = '';
  let isReady = false;
  let frame = 0;

  function render(): void {
    renderer.render(scene, camera);
    viewport.dataset.cameraPosition = camera.position
      .toArray()
      .map((each) => each.toFixed(5))
      .join(',');
  }

  function requestRender(): void {
    // However many changes come before the next frame, they share one drawing. The number is
    // cleared before drawing, so that a later change can ask for a frame again.
    frame ||= requestAnimationFrame(() => {
      frame = 0;
      render();
    });
  }

  function report(): void {
    const view = serializeModelCamera(camera, controls.target);
    const text = JSON.stringify(view);
    if (text === reported) return;
    reported = text;
    onView(view);
  }

  function resize(): void {
    // A hidden viewport measures 0 by 0, and 0 / 0 would make the aspect NaN.
    const width = Math.max(1, viewport.clientWidth);
    const height = Math.max(1, viewport.clientHeight);
    camera.aspect = width / height;
    camera.updateProjectionMatrix();
    renderer.setSize(width, height);
    render();
    // The first call comes before the camera has its place, and that view must not reach the
    // caller.
    if (isReady) report();
  }

  function resetView(): void {
    controls.target.copy(center);
    frameModelCamera(camera, center, radius);
    controls.update();
    render();
    report();
  }

  resize();
  if (options.camera) {
    controls.target.copy(applyModelCamera(camera, options.camera));
    controls.update();
    render();
    report();
  } else resetView();
  controls.addEventListener('change', requestRender);
  // The caller hears of a view when a gesture ends, while drawing follows each change in between.
  controls.addEventListener('end', report);
  const observer = new ResizeObserver(resize);
  observer.observe(viewport);
  isReady = true;

  return Object.freeze({
    resetView,

    setRotation(rotation: unknown): void {
      // The model turns and the camera stays, so there is no new view to report.
      viewport.dataset.modelRotation = rotateModel(wrapped, rotation).join(',');
      render();
    },

    /** Pictures of the model from fixed places; where the user looks from is its front. */
    photograph(preset: MultiViewPreset): { sheet: HTMLCanvasElement; heading: number } {
      // Read before the sheet is drawn, because the same camera is handed on for that.
      const heading = frontHeading(camera.position, center);
      // The model may have been turned since the box was last measured, and the box decides how
      // far away the pictures are taken.
      bounds.setFromObject(wrapped);
      const sheet = renderModelStoryboardSheet({ renderer, scene, camera, target: center, bounds, preset });
      return { sheet, heading: headingDegrees(heading) };
    },

    dispose(): void {
      // A frame still waiting would draw with a renderer that is already gone. The observer and
      // the controls stop for the same reason before the scene is emptied.
      cancelAnimationFrame(frame);
      observer.disconnect();
      controls.dispose();
      disposeModelTree(scene);
      scene.clear();
      disposeEnvironment();
      disposeRenderer(renderer);
    },
  });
}
