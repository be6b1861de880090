// Where everything stands, on machines that can't draw it.
import { type Camera, type Object3D, Vector3 } from 'three';
import { ENTITY_ID } from './scene-bundle.ts';

/**
 * Paints a grid and a labelled dot for each thing on the stage, using nothing but a 2d context.
 * World positions go through the same camera that a WebGL picture would use, and from there to
 * canvas pixels. Nothing is remembered between calls; each one paints over the whole canvas.
 */
const STEP = 32;

export function drawFlatPreview(
  brush: CanvasRenderingContext2D,
  selectables: readonly Object3D[],
  camera: Camera,
  selectedId: string | null,
): void {
  const { width, height } = brush.canvas;
  brush.fillStyle = '#080c15';
  brush.fillRect(0, 0, width, height);
  brush.strokeStyle = 'rgba(80,120,150,.25)';
  brush.lineWidth = 1;
  brush.beginPath();
  for (let x = 0; x <= width; x += STEP) {
    brush.moveTo(x, 0);
    brush.lineTo(x, height);
  }
  for (let y = 0; y <= height; y += STEP) {
    brush.moveTo(0, y);
    brush.lineTo(width, y);
  }
  brush.stroke();
  for (const root of selectables) {
    const place = root.getWorldPosition(new Vector3()).project(camera);
    // Behind a perspective camera z comes out above 1; without this such things would appear
    // mirrored.
    if (place.z < -1 || place.z > 1) continue;
    // Canvas pixels count downwards, hence the minus: (0.5, 0.5) on 800 by 600 lands at (600,
    // 150).
    const [x, y] = [(place.x * 0.5 + 0.5) * width, (-place.y * 0.5 + 0.5) * height];
    const id = String(root.userData[ENTITY_ID]);
    const isSelected = id === selectedId;
    brush.fillStyle = isSelected ? '#f8fafc' : '#38bdf8';
    brush.beginPath();
    brush.arc(x, y, isSelected ? 13 : 9, 0, Math.PI * 2);
    brush.fill();
    brush.fillStyle = '#dbeafe';
    brush.font = '11px system-ui';
    brush.fillText(id, x + 15, y + 4);
  }
  brush.fillStyle = '#fbbf24';
  brush.font = '11px system-ui';
  brush.fillText('Canvas2D compatibility preview — WebGL unavailable', 12, height - 12);
}
