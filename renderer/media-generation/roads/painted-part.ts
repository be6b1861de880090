// A cloud service only paints whole pictures. Where a part of one is to change, or more is to be around it, it gets that part as
// a picture of its own, and what it makes of it is put into the picture here.
import type { CanvasNode, Size } from '../../../config/contracts/canvas-document.ts';
import type { PaintedPart } from '../../../config/contracts/cloud-media/cloud-orders.ts';
import { failure } from '../../../config/contracts/failure.ts';
import { type JsonObject, textOf } from '../../../config/contracts/json-values.ts';
import { imageAnnotationGuidanceColor } from '../../../config/contracts/media/image-processing/annotation-selection.ts';
import { refused } from '../../../config/contracts/media/image-processing/checks.ts';
import {
  imageExtensionOutputGeometry,
  outpaintFields,
} from '../../../config/contracts/media/image-processing/outpaint.ts';
import { normalizeImageProcessingSettings } from '../../../config/contracts/media/image-processing/recipe.ts';
import type { MaskStroke } from '../../../config/contracts/media/image-processing/strokes.ts';
import { IMAGE_REGION_EDITS, mediaActionSpec } from '../../../config/contracts/media/media-actions.ts';
import { dataOf } from '../../../config/contracts/node-data/node-data.ts';
import { imageActionSourceAssetId } from '../../media-actions/edits/action-source.ts';
import { NOTHING_PAINTED, paintStrokes } from '../../media-actions/edits/stroke-painting.ts';
import { type Box, frameAround, frameOver } from './part-frame.ts';

export interface PartToPaint {
  readonly part: PaintedPart;
  /** What the service sees of it. */
  readonly picture: Blob;
  readonly ratio: string;
  readonly prompt: string;
}

const EXTENDS = 'image.outpaint';
/** Of the longer side. Services paint no larger ones. */
const MOST_SENT = 1536;
/** What is marked needs no more. */
const MOST_MARKED = 1024;
/** Of the longer side of what is sent. */
const OUTLINE = 0.006;
/** Of the longer side of the picture: how soft the edge is between what was there and what is new. */
const SOFTNESS = 0.0025;
/** Of the longer side: what lies between the strokes of a scribble is meant as well. */
const GAP = 0.015;
const DIRECTIONS = 16;
const BLANK = '#fff';

/** Whose answer belongs into the picture of its card. */
export const paintsPart = ({ data }: Pick<CanvasNode, 'data'>, operation: string): boolean =>
  operation === 'edit' && IMAGE_REGION_EDITS.includes(dataOf({ data }).mediaActionId);

export async function partToPaint(
  node: CanvasNode,
  ratios: readonly string[],
  readAsset: (assetId: string) => Promise<Blob>,
): Promise<PartToPaint> {
  const { mediaActionId: actionId = '', editorSettings = {} } = dataOf(node);
  const assetId = imageActionSourceAssetId(node);
  const settings = settingsOf(actionId, editorSettings);
  const source = await createImageBitmap(await readAsset(assetId)).catch(() => {
    throw failure('reference_picture_unreadable');
  });
  try {
    const { width, height, left, top } = canvasOf(actionId, settings, source);
    const marks = actionId === EXTENDS ? undefined : marksOn(source, settings);
    const { ratio, ...box } = marks
      ? frameAround(markedBox(marks, source), source, ratios)
      : frameOver({ x: 0, y: 0, width, height }, { width, height }, ratios);
    const [x, y, across, down] = [box.x, box.y, box.width, box.height].map(Math.round);
    const frame = { x: x!, y: y!, width: across!, height: down! };
    const scale = Math.min(1, MOST_SENT / Math.max(frame.width, frame.height));
    const { sheet, pen } = sheetOf({ width: frame.width * scale, height: frame.height * scale });
    pen.fillStyle = BLANK;
    pen.fillRect(0, 0, sheet.width, sheet.height);
    const place = [left - frame.x, top - frame.y, source.width, source.height].map((side) => side * scale);
    pen.drawImage(source, ...(place as [number, number, number, number]));
    if (marks) drawOutline(sheet, pen, marks, place);
    return {
      part: { assetId, actionId, settings, frame },
      picture: await sheet.convertToBlob({ type: 'image/jpeg', quality: 0.95 }),
      ratio,
      prompt: promptOf(actionId, textOf(editorSettings.prompt).trim()),
    };
  } finally {
    source.close();
  }
}

/** The picture with what the service has made of its part. */
export async function withPaintedPart(
  { actionId, settings, frame }: PaintedPart,
  original: Blob,
  answer: Blob,
): Promise<Blob> {
  const [source, painted] = await Promise.all([original, answer].map((each) => createImageBitmap(each)));
  const { width, height, outputWidth, outputHeight, inner } = canvasOf(actionId, settings, source!);
  const { sheet, pen } = sheetOf({ width: outputWidth, height: outputHeight });
  const scale = outputWidth / width;
  if (actionId === EXTENDS) {
    const place = [frame.x, frame.y, frame.width, frame.height].map((side) => side * scale);
    pen.drawImage(painted!, ...(place as [number, number, number, number]));
    pen.drawImage(source!, inner.x, inner.y, inner.width, inner.height);
  } else {
    pen.drawImage(source!, 0, 0);
    const layer = sheetOf(frame);
    layer.pen.drawImage(painted!, 0, 0, layer.sheet.width, layer.sheet.height);
    layer.pen.globalCompositeOperation = 'destination-in';
    layer.pen.drawImage(softened(marksOn(source!, settings)), -frame.x, -frame.y, width, height);
    pen.drawImage(layer.sheet, frame.x, frame.y, frame.width, frame.height);
  }
  source!.close();
  painted!.close();
  return sheet.convertToBlob({ type: 'image/png' });
}

/** Only what says where: a recipe is valid settings for itself. */
function settingsOf(actionId: string, given: JsonObject): JsonObject {
  if (actionId === EXTENDS) return { ...outpaintFields(given) };
  return normalizeImageProcessingSettings('image.annotation-composite', given);
}

/** What the picture lies on, which is larger than it where it is extended. */
function canvasOf(actionId: string, settings: JsonObject, { width, height }: Size) {
  if (actionId === EXTENDS) return imageExtensionOutputGeometry(width, height, outpaintFields(settings));
  const inner = { x: 0, y: 0, width, height };
  return { width, height, left: 0, top: 0, outputWidth: width, outputHeight: height, inner };
}

function promptOf(actionId: string, words: string): string {
  if (actionId === EXTENDS) {
    const { task = '' } = mediaActionSpec(actionId) ?? {};
    return [task, '纯白的部分就是待补全的新增区域，补全后不留白边', words].filter(Boolean).join('。');
  }
  return `图中有一处用红线圈出。只修改圈内，要求：${words}。圈外的内容、构图、光线和画幅保持原样，结果里不要出现红线。`;
}

function sheetOf({ width, height }: Size) {
  const sheet = new OffscreenCanvas(Math.max(1, Math.round(width)), Math.max(1, Math.round(height)));
  // It is read back each time, which a graphics card is slow at.
  const pen = sheet.getContext('2d', { willReadFrequently: true })!;
  pen.imageSmoothingQuality = 'high';
  return { sheet, pen };
}

/** What is marked is opaque. */
function marksOn({ width, height }: Size, settings: JsonObject): OffscreenCanvas {
  const scale = Math.min(1, MOST_MARKED / Math.max(width, height));
  const { sheet, pen } = sheetOf({ width: width * scale, height: height * scale });
  const { annotationSelectionMode: mode, maskStrokes, cropX, cropY, cropWidth, cropHeight } = settings;
  if (mode === 'brush') {
    const strokes = maskStrokes as MaskStroke[];
    paintStrokes(sheet, strokes, NOTHING_PAINTED, { erase: BLANK });
    pen.setTransform(1, 0, 0, 1, 0, 0);
    const isTakenBack = strokes.some((stroke) => stroke.mode === 'keep');
    return isTakenBack ? sheet : withoutGaps(sheet);
  }
  // Only the picture program finds what has the same colour.
  if (mode !== undefined) throw failure('MODEL_PRODUCT_ANNOTATION_PREPARATION_REQUIRED');
  const [x, y, across, down] = [cropX, cropY, cropWidth, cropHeight].map((share) => Number(share) / 100);
  pen.fillRect(x! * sheet.width, y! * sheet.height, across! * sheet.width, down! * sheet.height);
  return sheet;
}

/** In pixels of the picture. */
function markedBox(marks: OffscreenCanvas, { width, height }: Size): Box {
  const { data } = marks.getContext('2d')!.getImageData(0, 0, marks.width, marks.height);
  let [left, top, right, bottom] = [marks.width, marks.height, -1, -1];
  for (let y = 0; y < marks.height; y += 1) {
    for (let x = 0; x < marks.width; x += 1) {
      if (data[(y * marks.width + x) * 4 + 3] === 0) continue;
      left = Math.min(left, x);
      right = Math.max(right, x);
      top = Math.min(top, y);
      bottom = y;
    }
  }
  if (right < 0) throw refused('erase_strokes_required');
  const scale = width / marks.width;
  const box = { x: left, y: top, width: right - left + 1, height: bottom - top + 1 };
  return {
    x: box.x * scale,
    y: (box.y * height) / marks.height,
    width: box.width * scale,
    height: (box.height * height) / marks.height,
  };
}

/** Around what is marked, never on it: should the service leave the line, nothing of it comes into the picture. */
function drawOutline(
  sheet: OffscreenCanvas,
  pen: OffscreenCanvasRenderingContext2D,
  marks: OffscreenCanvas,
  [x = 0, y = 0, width = 0, height = 0]: readonly number[],
): void {
  const line = sheetOf(sheet);
  line.pen.drawImage(marks, x, y, width, height);
  widen(line, Math.max(2, OUTLINE * Math.max(sheet.width, sheet.height)));
  line.pen.globalCompositeOperation = 'source-in';
  line.pen.fillStyle = imageAnnotationGuidanceColor;
  line.pen.fillRect(0, 0, sheet.width, sheet.height);
  line.pen.globalCompositeOperation = 'destination-out';
  line.pen.drawImage(marks, x, y, width, height);
  pen.drawImage(line.sheet, 0, 0);
}

type Sheet = ReturnType<typeof sheetOf>;

/** What is painted on it reaches that much further to all sides. */
function widen({ sheet, pen }: Sheet, reach: number): void {
  const before = sheetOf(sheet);
  before.pen.drawImage(sheet, 0, 0);
  for (let step = 0; step < DIRECTIONS; step += 1) {
    const angle = (2 * Math.PI * step) / DIRECTIONS;
    pen.drawImage(before.sheet, Math.round(reach * Math.cos(angle)), Math.round(reach * Math.sin(angle)));
  }
}

function withoutGaps(marks: OffscreenCanvas): OffscreenCanvas {
  const reach = GAP * Math.max(marks.width, marks.height);
  const wide = sheetOf(marks);
  wide.pen.drawImage(marks, 0, 0);
  widen(wide, reach);
  const around = rest(wide.sheet);
  widen(around, reach);
  const closed = rest(around.sheet);
  closed.pen.drawImage(marks, 0, 0);
  return closed.sheet;
}

/** Painted where the other is not. */
function rest(other: OffscreenCanvas): Sheet {
  const { sheet, pen } = sheetOf(other);
  pen.fillRect(0, 0, sheet.width, sheet.height);
  pen.globalCompositeOperation = 'destination-out';
  pen.drawImage(other, 0, 0);
  pen.globalCompositeOperation = 'source-over';
  return { sheet, pen };
}

/** Soft towards the edge, and never beyond it. Where the picture ends nothing is soft: what was there would shine through. */
function softened(marks: OffscreenCanvas): OffscreenCanvas {
  const { sheet, pen } = sheetOf(marks);
  const picture = blurred(marks);
  const everything = blurred(rest(sheet).sheet).data;
  for (let at = 3; at < everything.length; at += 4) {
    // At the edge half of it is left.
    picture.data[at] = 255 * ((2 * picture.data[at]!) / everything[at]! - 1);
  }
  pen.putImageData(picture, 0, 0);
  return sheet;
}

function blurred(marks: OffscreenCanvas): ImageData {
  const { sheet, pen } = sheetOf(marks);
  pen.filter = `blur(${Math.max(1, SOFTNESS * Math.max(marks.width, marks.height))}px)`;
  pen.drawImage(marks, 0, 0);
  return pen.getImageData(0, 0, sheet.width, sheet.height);
}
