import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { CanvasViewport } from '../../../config/contracts/canvas-document.ts';
import type { CanvasCamera } from '../../model/viewport/canvas-camera.ts';
import { buildCanvasScene } from '../scene/canvas-scene.ts';
import { createSurfaceStore } from '../scene/surface-state.ts';
import { attachPointerGestures, type GestureProperties } from './pointer-gestures.ts';

/** As much of an element as gestures ask of the canvas. */
class Surface extends EventTarget {
  /**
   * takeUp writes the kind of gesture here and stop deletes it.
   */
  dataset = {};
  /**
   * With no match for any selector, each press counts as one on the bare canvas.
   */
  closest = () => null;
  getBoundingClientRect = () => ({ left: 0, top: 0 });
  setPointerCapture() {}
}

test('a finger that the system took away pinches nothing with the next one', (t) => {
  const page = new EventTarget();
  const host = new Surface();
  Object.assign(globalThis, { window: page, Element: Surface });
  t.after(() => Object.assign(globalThis, { window: undefined, Element: undefined }));
  let live: CanvasViewport = { x: 0, y: 0, zoom: 1 };
  const camera = {
    get live() {
      return live;
    },
    change: (viewport: CanvasViewport) => {
      live = viewport;
    },
    commit() {},
  } as unknown as CanvasCamera;
  const scene = buildCanvasScene({ version: 1, title: '', nodes: [], edges: [] });
  attachPointerGestures({
    host: host as unknown as HTMLElement,
    camera,
    state: createSurfaceStore(1, { width: 800, height: 600 }),
    scene: () => scene,
    properties: () =>
      ({ selectedNodeIds: [], tool: 'select', locked: false }) as unknown as GestureProperties,
    hitEdge: () => undefined,
    setDrag() {},
    markTarget() {},
  });
  // These targets have no common tree to bubble through, so host and window each get an event of
  // their own.
  const finger = (type: string, pointerId: number, clientX: number, clientY: number) => {
    const fields = { pointerId, clientX, clientY, pointerType: 'touch', button: 0 };
    for (const target of [host, page]) target.dispatchEvent(Object.assign(new Event(type), fields));
  };

  finger('pointerdown', 1, 100, 100);
  finger('pointermove', 1, 150, 100);
  finger('pointercancel', 1, 150, 100);
  finger('pointerdown', 2, 300, 300);
  finger('pointermove', 2, 340, 320);
  // The first finger moved the view by 50, the second by 40 and 20. Had the first still counted,
  // the second would have begun a pinch.
  assert.deepEqual(live, { x: 90, y: 20, zoom: 1 });
});
