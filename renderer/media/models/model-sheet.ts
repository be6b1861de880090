// Photographs a model from fixed cameras. The camera and the renderer that are lent for it come back as they were.
import { type PerspectiveCamera, type Scene, Vector2, type Vector3, type WebGLRenderer } from 'three';
import type { Size } from '../../../config/contracts/canvas-document.ts';
import { failure } from '../../../config/contracts/failure.ts';
import {
  MODEL_STORYBOARD_DEFAULT_PRESET,
  type MultiViewPreset,
  modelStoryboardCameraDistance,
  modelStoryboardCameraYaws,
  modelStoryboardSheetSize,
  type Place,
} from './multi-view-preset.ts';

export interface SheetRequest {
  renderer: WebGLRenderer;
  scene: Scene;
  camera: PerspectiveCamera;
  target: Vector3;
  bounds: { readonly min: Place; readonly max: Place };
  preset?: MultiViewPreset;
}

/**
 * A shot size that is not listed, such as medium, keeps the plain distance. From a base of 4, wide
 * stands at 6 and close at 3.
 */
const SHOT_DISTANCE: Readonly<Record<string, number | undefined>> = { wide: 1.5, close: 0.75 };

/**
 * Draws the preset's cameras one after another with the one renderer and copies each picture into
 * its cell of a flat canvas. What can be refused is refused before anything lent is changed.
 */
export function renderModelStoryboardSheet(request: SheetRequest): HTMLCanvasElement {
  const { renderer, scene, camera, target, bounds, preset = MODEL_STORYBOARD_DEFAULT_PRESET } = request;
  const size = modelStoryboardSheetSize(preset);
  const { cell, columns, cameras } = preset;
  // The limit applies to one cell and not to the sheet, because the renderer never draws more than
  // a cell at a time.
  const largest = renderer.capabilities.maxTextureSize;
  if (largest && Math.max(cell.width, cell.height) > largest) throw failure('model_views_too_large_to_draw');
  // Has to be read before the loop, which moves this same camera.
  const yaws = modelStoryboardCameraYaws(camera.position, target, preset);
  const sheet = document.createElement('canvas');
  Object.assign(sheet, size);
  const context = sheet.getContext('2d');
  if (!context) throw failure('model_views_not_drawn');
  // Takes the shape of the cell, since the camera still has that of the window here.
  const base = modelStoryboardCameraDistance(bounds, camera.fov, cell.width / cell.height);

  const restore = lend(renderer, scene, camera);
  try {
    renderer.setPixelRatio(1);
    // The last argument leaves the canvas's style alone, so its place on the page keeps its size.
    renderer.setSize(cell.width, cell.height, false);
    camera.aspect = cell.width / cell.height;
    camera.updateProjectionMatrix();
    for (const [index, { label, verticalAngle = 0, shotSize = 'medium' }] of cameras.entries()) {
      const distance = base * (SHOT_DISTANCE[shotSize] ?? 1);
      const [yaw, elevation] = [yaws[index]!, (verticalAngle * Math.PI) / 180];
      // Set anew for each shot, because the one before may have looked straight down. At 90
      // degrees up becomes 0, 0, -1 and at -90 it is 0, 0, 1.
      camera.up.set(0, 1, 0);
      // Straight above or below there is no up but the model's own.
      if (Math.abs(verticalAngle) === 90) camera.up.set(0, 0, -Math.sign(verticalAngle));
      // Yaw 0 stands on the z side of the target, a quarter turn on the x side. A distance of 4 at
      // yaw 0 and 30 degrees of elevation gives 2 up and about 3.46 along z.
      camera.position.set(
        target.x + distance * Math.cos(elevation) * Math.sin(yaw),
        target.y + distance * Math.sin(elevation),
        target.z + distance * Math.cos(elevation) * Math.cos(yaw),
      );
      camera.lookAt(target);
      renderer.render(scene, camera);
      // Cells fill row by row: with three columns, index 4 lands in the second column of the
      // second row.
      const [x, y] = [(index % columns) * cell.width, Math.floor(index / columns) * cell.height];
      context.drawImage(renderer.domElement, x, y, cell.width, cell.height);
      drawLabel(context, label, x, y, cell.width);
    }
  } finally {
    restore();
  }
  return sheet;
}

/** One picture as large as wanted, just as the camera stands. */
export function renderModelView(
  renderer: WebGLRenderer,
  scene: Scene,
  camera: PerspectiveCamera,
  { width, height }: Size,
): HTMLCanvasElement {
  const picture = document.createElement('canvas');
  Object.assign(picture, { width, height });
  const context = picture.getContext('2d');
  if (!context) throw failure('model_views_not_drawn');
  const restore = lend(renderer, scene, camera);
  try {
    renderer.setPixelRatio(1);
    renderer.setSize(width, height, false);
    camera.aspect = width / height;
    camera.updateProjectionMatrix();
    renderer.render(scene, camera);
    // Must come before the restore, which draws the old view over this one.
    context.drawImage(renderer.domElement, 0, 0);
  } finally {
    restore();
  }
  return picture;
}

/**
 * Notes how camera and renderer stand and answers what puts them back. The vectors are cloned
 * because they are changed in place. Zoom and field of view are not noted, so whoever borrows must
 * leave them alone.
 */
function lend(renderer: WebGLRenderer, scene: Scene, camera: PerspectiveCamera): () => void {
  const { aspect } = camera;
  const [position, quaternion, up] = [camera.position.clone(), camera.quaternion.clone(), camera.up.clone()];
  const size = renderer.getSize(new Vector2());
  const ratio = renderer.getPixelRatio();
  return () => {
    camera.position.copy(position);
    camera.quaternion.copy(quaternion);
    camera.up.copy(up);
    camera.aspect = aspect;
    camera.updateProjectionMatrix();
    camera.updateMatrixWorld();
    renderer.setPixelRatio(ratio);
    renderer.setSize(size.x, size.y, false);
    // Setting the size clears the canvas, so the view is drawn again at once rather than left
    // blank.
    renderer.render(scene, camera);
  };
}

function drawLabel(
  context: CanvasRenderingContext2D,
  label: string,
  x: number,
  y: number,
  cellWidth: number,
) {
  // Eighteen pixels for each character and eighteen more, at least 76 and otherwise no wider than
  // the cell allows: two characters give 76, five give 108.
  const width = Math.max(76, Math.min(cellWidth - 16, 18 * label.length + 18));
  context.fillStyle = 'rgba(12, 20, 30, .78)';
  context.fillRect(x + 8, y + 8, width, 26);
  context.fillStyle = '#fff';
  context.font = '16px sans-serif';
  // The last argument squeezes a long label into its box instead of letting it run out.
  context.fillText(label, x + 16, y + 27, width - 16);
}
