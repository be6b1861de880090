// One moment of a drawing on a canvas, as the exported film shows it.
import {
  type DrawingFrameLayer,
  type DrawingPathLayer,
  type DrawingScene,
  drawingFrame,
} from '../../../config/contracts/drawingAnimation.ts';
import { scenePaper } from './scene-paper.ts';

type Pictures = ReadonlyMap<string, ImageBitmap>;

/**
 * The canvas takes the size of the scene. A selected layer gets a dashed box, also where it can't be seen itself.
 * Transparent means: without paper and background.
 */
export function drawDrawingSceneFrame(
  surface: HTMLCanvasElement,
  scene: DrawingScene,
  time: number,
  pictures: Pictures,
  selectedLayerId?: string,
  isTransparent = false,
): void {
  const { width, height } = scene;
  // Setting a size clears the canvas and costs a new one.
  if (surface.width !== width) surface.width = width;
  if (surface.height !== height) surface.height = height;
  const pen = surface.getContext('2d');
  if (!pen) return;
  drawBackground(pen, scene, isTransparent);
  for (const layer of drawingFrame(scene, time)) {
    const isSelected = layer.id === selectedLayerId;
    if (layer.opacity <= 0 && !isSelected) continue;
    pen.save();
    pen.translate(layer.x, layer.y);
    pen.rotate((layer.rotation * Math.PI) / 180);
    pen.scale(layer.scale, layer.scale);
    pen.save();
    pen.globalAlpha = layer.opacity;
    pen.fillStyle = layer.color;
    pen.strokeStyle = layer.color;
    drawLayer(pen, layer, pictures);
    pen.restore();
    if (isSelected) drawSelection(pen, layer, selectionColor(surface));
    pen.restore();
  }
}

export const drawingFont = (fontSize: number): string => `${fontSize}px "Microsoft YaHei", sans-serif`;

function drawBackground(pen: CanvasRenderingContext2D, scene: DrawingScene, isTransparent: boolean): void {
  if (isTransparent) {
    pen.clearRect(0, 0, scene.width, scene.height);
  } else if (scene.paper) {
    pen.drawImage(scenePaper(scene), 0, 0);
  } else {
    pen.fillStyle = scene.background;
    pen.fillRect(0, 0, scene.width, scene.height);
  }
}

/** The middle of the layer is where the pen stands. */
function drawLayer(pen: CanvasRenderingContext2D, layer: DrawingFrameLayer, pictures: Pictures): void {
  const { width, height } = layer;
  switch (layer.type) {
    case 'rect':
      pen.fillRect(-width / 2, -height / 2, width, height);
      return;
    case 'ellipse':
      pen.beginPath();
      pen.ellipse(0, 0, width / 2, height / 2, 0, 0, 2 * Math.PI);
      pen.fill();
      return;
    case 'text':
      pen.beginPath();
      pen.rect(-width / 2, -height / 2, width, height);
      pen.clip();
      pen.font = drawingFont(layer.fontSize);
      pen.textAlign = 'center';
      pen.textBaseline = 'middle';
      pen.fillText(layer.text, 0, 0);
      return;
    case 'path':
      drawStroke(pen, layer);
      return;
    case 'image': {
      const picture = pictures.get(layer.assetId);
      if (!picture) return;
      const fit = Math.min(width / picture.width, height / picture.height);
      const [wide, high] = [picture.width * fit, picture.height * fit];
      pen.drawImage(picture, -wide / 2, -high / 2, wide, high);
    }
  }
}

function drawStroke(
  pen: CanvasRenderingContext2D,
  { width, height, points, strokeWidth, fill }: DrawingPathLayer,
): void {
  pen.beginPath();
  for (let index = 0; index < points.length; index += 1) {
    const point = points[index]!;
    // The first line only moves there.
    pen.lineTo(point[0] - width / 2, point[1] - height / 2);
  }
  pen.lineWidth = strokeWidth;
  pen.lineJoin = 'round';
  if (!fill) {
    pen.stroke();
    return;
  }
  pen.closePath();
  pen.fill();
}

/** As strong on the screen at any scale. */
function drawSelection(
  pen: CanvasRenderingContext2D,
  { width, height, scale }: DrawingFrameLayer,
  color: string,
): void {
  pen.strokeStyle = color;
  pen.lineWidth = 2 / scale;
  pen.setLineDash([5 / scale, 4 / scale]);
  pen.strokeRect(-width / 2, -height / 2, width, height);
}

const selectionColor = (surface: HTMLCanvasElement): string =>
  getComputedStyle(surface).getPropertyValue('--canvas-controls-text').trim() || '#146bd1';
