// Pictures of the stage for whoever has to judge it: moments of the timeline, and models from their fixed sides.

import {
  Box3,
  Color,
  DirectionalLight,
  HemisphereLight,
  type Object3D,
  PerspectiveCamera,
  Scene,
  Vector3,
  WebGLRenderer,
} from 'three';
import {
  type CaptureFrame,
  type CaptureSheet,
  contactSheetGrid,
  DIRECTOR_MULTI_VIEWS,
  type DirectorCaptureRequest,
  type SnapshotCapture,
  SurfaceAbortError,
  sheetGridOf,
} from '../../../../config/contracts/plugins/director/captures.ts';
import {
  type DirectorCodeModel,
  DirectorError,
} from '../../../../config/contracts/plugins/director/scene.ts';
import { randomUUID } from '../../../../config/contracts/values/random-uuid.ts';
import { buildCodeModelObject } from './code-model-object.ts';
import { frameCodeModelBounds } from './framing.ts';
import { disposeSceneRoot } from './shared-resources.ts';

const QUALITY = 0.92;
const GREY = '#D1D5DB';
const FOV = 38;

/**
 * Puts all models into one lit scene with only the first visible. Each root is moved to the origin
 * and turned back to zero, so the pictures don't depend on where a model stands. The caller picks
 * a model with showOnly and must call dispose at the end.
 */
export function buildCodeModelCaptureScene(models: readonly DirectorCodeModel[]) {
  const scene = new Scene();
  scene.background = new Color(GREY);
  const sun = new DirectionalLight('#ffffff', 2.8);
  sun.position.set(4, 7, 5);
  scene.add(new HemisphereLight('#ffffff', '#64748B', 2.2), sun);
  const roots = models.map((model, index): Object3D => {
    const root = buildCodeModelObject(model);
    root.position.set(0, 0, 0);
    root.rotation.set(0, 0, 0);
    root.visible = index === 0;
    scene.add(root);
    return root;
  });
  return {
    scene,
    roots,
    showOnly: (shown: number) => {
      for (const [index, root] of roots.entries()) root.visible = index === shown;
    },
    dispose: () => {
      for (const root of roots) disposeSceneRoot(root);
    },
  };
}

/**
 * Gives one JPEG for each model and view, model by model and in the order of the views, which the
 * contact sheets rely on. One renderer and one camera serve the whole call.
 */
export function renderCodeModelViews({ models, views, size }: DirectorCaptureRequest): CaptureFrame[] {
  const canvas = Object.assign(document.createElement('canvas'), { width: size, height: size });
  let renderer: WebGLRenderer;
  try {
    // The drawing buffer is preserved so that toDataURL can still read the picture after the
    // render.
    renderer = new WebGLRenderer({ canvas, antialias: true, preserveDrawingBuffer: true });
  } catch {
    // Without WebGL there are no frames; the caller gets an empty list instead of an error.
    return [];
  }
  const stage = buildCodeModelCaptureScene(models);
  try {
    // With a pixel ratio of 1 the canvas is exactly size by size pixels, also on a dense screen.
    renderer.setPixelRatio(1);
    renderer.setSize(size, size, false);
    const camera = new PerspectiveCamera(FOV, 1, 0.001, 10_000);
    return models.flatMap(({ id: modelId }, index) => {
      stage.showOnly(index);
      const root = stage.roots[index]!;
      root.updateMatrixWorld(true);
      // Framed once for each model, so all its views share the same distance and appear at the
      // same scale.
      const framing = frameCodeModelBounds(new Box3().setFromObject(root), { fov: FOV, margin: 1.15 });
      return views.map((view): CaptureFrame => {
        // The view has to be one of the known labels: for another one find gives undefined, and
        // taking it apart throws.
        const { direction, up } = DIRECTOR_MULTI_VIEWS.find(({ label }) => label === view)!;
        const away = new Vector3(...direction).normalize().multiplyScalar(framing.distance);
        // Set before lookAt, which uses it to decide how the camera is rolled. This matters most
        // when looking straight down or up.
        camera.up.set(...up);
        camera.position.copy(framing.center).add(away);
        camera.near = framing.near;
        camera.far = framing.far;
        camera.lookAt(framing.center);
        camera.updateProjectionMatrix();
        renderer.render(stage.scene, camera);
        return { modelId, view, dataUrl: canvas.toDataURL('image/jpeg', QUALITY), width: size, height: size };
      });
    });
  } finally {
    // Runs after a failed render too. Browsers allow only a limited number of live WebGL contexts,
    // so this one is given up at once instead of waiting for garbage collection.
    stage.dispose();
    renderer.dispose();
    renderer.forceContextLoss();
  }
}

/**
 * Settles once: with the decoded image, with CAPTURE_FAILED if it can't be read, or with an abort
 * error. An abort also empties the source to stop the loading.
 */
export function loadCaptureImage(
  url: string,
  signal: AbortSignal,
  image = new Image(),
): Promise<HTMLImageElement> {
  return new Promise((resolve, reject) => {
    const stop = () => {
      image.src = '';
      reject(new SurfaceAbortError('capture image decode aborted'));
    };
    // A listener added to a signal that has already aborted is never called, so this case is
    // handled first.
    if (signal.aborted) {
      stop();
      return;
    }
    // Removes the abort listener before settling, or a later abort would empty an image already
    // handed out.
    const settle = (end: () => void) => () => {
      signal.removeEventListener('abort', stop);
      end();
    };
    signal.addEventListener('abort', stop, { once: true });
    image.onload = settle(() => resolve(image));
    image.onerror = settle(() =>
      reject(new DirectorError('CAPTURE_FAILED', 'model capture image decode failed')),
    );
    image.src = url;
  });
}

function sheetCanvas(width: number, height: number, otherwise: string) {
  const canvas = Object.assign(document.createElement('canvas'), { width, height });
  const brush = canvas.getContext('2d');
  if (!brush) throw new DirectorError('CAPTURE_FAILED', otherwise);
  return { canvas, brush };
}

/**
 * Draws one sheet for each model and writes the name of the view into each cell. The frames of a
 * model must come in the order of the views, as they are matched to the cells by index. At size
 * 512 the cell in row 1, column 2 starts at x 1024, y 512.
 */
export async function composeModelContactSheets(
  { models, views, size }: DirectorCaptureRequest,
  frames: readonly CaptureFrame[],
  signal: AbortSignal,
): Promise<CaptureSheet[]> {
  const { columns, rows } = contactSheetGrid(views.length);
  const grid = sheetGridOf(views);
  const sheets: CaptureSheet[] = [];
  for (const { id: modelId } of models) {
    const [width, height] = [columns * size, rows * size];
    const { canvas, brush } = sheetCanvas(width, height, 'contact sheet canvas unavailable');
    brush.fillStyle = GREY;
    brush.fillRect(0, 0, width, height);
    const own = frames.filter((frame) => frame.modelId === modelId);
    for (const [index, { view, row, col }] of grid.entries()) {
      const [x, y] = [col * size, row * size];
      brush.drawImage(await loadCaptureImage(own[index]!.dataUrl, signal), x, y, size, size);
      brush.fillStyle = 'rgba(0,0,0,.72)';
      brush.fillRect(x + 8, y + 8, 132, 26);
      brush.fillStyle = '#ffffff';
      brush.font = '14px sans-serif';
      brush.fillText(view, x + 16, y + 26);
    }
    sheets.push({ modelId, dataUrl: canvas.toDataURL('image/jpeg', QUALITY), width, height, grid });
  }
  return sheets;
}

const WIDEST_CELL = 960;
const ON_A_SHEET = 4;

/** Four moments on a sheet. */
export function composeTimelineSheets(
  frames: readonly { canvas: HTMLCanvasElement; tMs: number }[],
  signal: AbortSignal,
): (SnapshotCapture & { label: string })[] {
  const sheets: (SnapshotCapture & { label: string })[] = [];
  for (let first = 0; first < frames.length; first += ON_A_SHEET) {
    signal.throwIfAborted();
    const group = frames.slice(first, first + ON_A_SHEET);
    // The loop never makes an empty group, so there is a first frame, and its shape sets the cells
    // of the whole sheet.
    const [{ canvas: shape }] = group as [(typeof group)[number]];
    // A frame of 1920 by 1080 gets a cell of 960 by 540, and four of them a sheet of 1920 by 1080.
    // Narrower frames keep their width.
    const cellWidth = Math.min(WIDEST_CELL, shape.width);
    const cellHeight = Math.round((shape.height * cellWidth) / shape.width);
    // A single frame fills its sheet alone. Three make two columns and two rows, with the last
    // cell left undrawn, which a JPEG shows as black.
    const columns = Math.min(2, group.length);
    const rows = Math.ceil(group.length / columns);
    const [width, height] = [columns * cellWidth, rows * cellHeight];
    const { canvas, brush } = sheetCanvas(width, height, 'contact sheet unavailable');
    const cells = group.map(({ canvas: picture, tMs }, index) => {
      const [row, col] = [Math.floor(index / columns), index % columns];
      brush.drawImage(picture, col * cellWidth, row * cellHeight, cellWidth, cellHeight);
      return { tMs, row, col };
    });
    const label = `timeline-${sheets.length + 1}`;
    const dataUrl = canvas.toDataURL('image/jpeg', QUALITY);
    sheets.push({ id: `director-sheet-${randomUUID()}`, label, dataUrl, width, height, cells });
  }
  return sheets;
}
