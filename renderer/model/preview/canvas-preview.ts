// The small picture by which lists show a canvas that is not open: drawn from its nodes and stored beside it.
import { mediaKindOf } from '../../../config/canvas-model/kinds/kinds.ts';
import type { CanvasNode } from '../../../config/contracts/canvas-document.ts';
import type { CanvasPreview } from '../../../config/contracts/canvas-preview.ts';
import { MAX_PREVIEW_BASE64, MAX_PREVIEW_BYTES } from '../../../config/contracts/canvas-preview.ts';
import { failureOf } from '../../../config/contracts/failure.ts';
import { PROJECT_ID } from '../../../config/contracts/identifiers.ts';
import type { LocalBackend } from '../../../config/contracts/local-backend-api.ts';
import { drawPreviewNode } from './preview-drawing.ts';

export type PreviewOutcome = { ok: true; preview: CanvasPreview } | { ok: false; reason: string };
/**
 * When `blank` is true, what was stored only marks the canvas as empty and holds no image data.
 */
export type PublishOutcome = { ok: true; blank: boolean } | { ok: false; reason: string };

export interface PublishRequest {
  projectId: string;
  /** The project's own canvas when absent. */
  canvasId?: string;
  /**
   * Left out, it counts as an empty list, so a blank preview is stored.
   */
  nodes?: readonly CanvasNode[];
  revision: number;
  authority: LocalBackend;
  signal?: AbortSignal;
}

/**
 * Width to height is 1.6, and `cropAround` derives its shape from these two; drawing relies on
 * both using the same pair.
 */
const WIDTH = 480;
const HEIGHT = 300;
const MARGIN = 48;
const BACKGROUND = '#f4f5f7';
/** What is lost first: colours, then sharpness. */
const ENCODINGS = [
  { format: 'png', quality: 1, scale: 1 },
  { format: 'jpeg', quality: 0.82, scale: 1 },
  { format: 'jpeg', quality: 0.6, scale: 1 },
  { format: 'jpeg', quality: 0.7, scale: 0.5 },
  { format: 'jpeg', quality: 0.6, scale: 0.25 },
] as const;
const ABORTED = { ok: false, reason: 'canvas-preview-aborted' } as const;

/**
 * Checks the backend and the id first, as they cost nothing, then renders and stores. A store call
 * that rejects comes back as a reason instead of an exception.
 */
export async function publishCanvasPreview(request: PublishRequest): Promise<PublishOutcome> {
  const { projectId, canvasId = projectId, nodes = [], revision, authority, signal } = request;
  if (!authority.offers('projectCanvasPreviewSet'))
    return { ok: false, reason: 'canvas-preview-api-unavailable' };
  if (!PROJECT_ID.test(canvasId)) return { ok: false, reason: 'canvas-preview-id-invalid' };
  const rendered = await renderCanvasPreview(nodes, revision, Date.now(), projectId, signal);
  if (!rendered.ok) return rendered;
  // The last look at the signal: once the store call has begun, an abort no longer changes the
  // outcome.
  if (signal?.aborted) return ABORTED;
  try {
    await authority.projectCanvasPreviewSet({ projectId, canvasId, preview: rendered.preview });
    return { ok: true, blank: 'blank' in rendered.preview };
  } catch (error) {
    return { ok: false, reason: failureOf(error).code };
  }
}

/**
 * Draws onto a surface that is never attached to the page. Blank is decided before the document is
 * asked for, so an empty canvas succeeds even where there is no DOM.
 */
export async function renderCanvasPreview(
  nodes: readonly CanvasNode[],
  revision: number,
  capturedAt = Date.now(),
  projectId = '',
  signal?: AbortSignal,
): Promise<PreviewOutcome> {
  if (signal?.aborted) return ABORTED;
  // Holes in the list are dropped too. `hidden` is not part of the node type, hence the cast.
  const visible = nodes.filter((node) => node && !(node as { hidden?: boolean }).hidden);
  if (visible.length === 0) return { ok: true, preview: { blank: true, revision, capturedAt } };
  if (!globalThis.document) return { ok: false, reason: 'canvas-unavailable' };
  const surface = surfaceOf(WIDTH, HEIGHT);
  const context = surface.getContext('2d');
  if (!context) return { ok: false, reason: 'canvas-context-unavailable' };
  const crop = cropAround(visible);
  // Both scales come out equal, apart from rounding of fractions, because the crop has the shape
  // of the surface: a crop 1196 wide and 747.5 high gives about 0.401 for each.
  const [scaleX, scaleY] = [WIDTH / crop.width, HEIGHT / crop.height];
  context.fillStyle = BACKGROUND;
  context.fillRect(0, 0, WIDTH, HEIGHT);
  // One after another, not in parallel: a later node covers an earlier one where they overlap,
  // however long each picture takes to load.
  for (const node of visible) {
    const { x, y, width, height } = boxOf(node);
    const place = {
      x: (x - crop.x) * scaleX,
      y: (y - crop.y) * scaleY,
      width: width * scaleX,
      height: height * scaleY,
    };
    await drawPreviewNode(context, node, place, projectId, signal);
    if (signal?.aborted) return ABORTED;
  }
  const picture = encode(surface);
  if (!picture) return { ok: false, reason: 'canvas-preview-encode-failed' };
  // The first image node stands as the source, else the first visible node; there is one, since an
  // empty list has returned above.
  const source = visible.find(({ type }) => mediaKindOf(type) === 'image') ?? visible[0]!;
  // Only the record is rounded, each value by itself, so 1196 by 747.5 becomes 1196 by 748; the
  // drawing used the exact crop.
  const whole = Object.fromEntries(
    Object.entries(crop).map(([name, value]) => [name, Math.round(value)]),
  ) as typeof crop;
  const origin = { fit: 'contain', crop: whole, sourceNodeId: source.id, revision, capturedAt } as const;
  return { ok: true, preview: { ...picture, ...origin } };
}

/**
 * A node without position or size counts as a point at the origin or at its place, which keeps NaN
 * out of the crop.
 */
function boxOf({ position, size }: CanvasNode) {
  const { x = 0, y = 0 } = position ?? {};
  const { width = 0, height = 0 } = size ?? {};
  return { x, y, width, height };
}

/** All nodes with a margin, in the shape of the picture: nothing is stretched. */
export function cropAround(nodes: readonly CanvasNode[]) {
  // The list must not be empty: the minimum of nothing is Infinity. `renderCanvasPreview` returns
  // before that.
  const boxes = nodes.map(boxOf);
  const left = Math.min(...boxes.map(({ x }) => x)) - MARGIN;
  const top = Math.min(...boxes.map(({ y }) => y)) - MARGIN;
  const right = Math.max(...boxes.map(({ x, width }) => x + width)) + MARGIN;
  const bottom = Math.max(...boxes.map(({ y, height }) => y + height)) + MARGIN;
  // The side that is too short for the shape is widened. One node of 100 by 100 spans 196 with
  // margins; 196 * 1.6 = 313.6 is more, so the crop is 313.6 by 196 with the node in its middle.
  const width = Math.max(right - left, ((bottom - top) * WIDTH) / HEIGHT);
  const height = (width * HEIGHT) / WIDTH;
  return { x: (left + right - width) / 2, y: (top + bottom - height) / 2, width, height };
}

function encode(surface: HTMLCanvasElement) {
  // The first encoding within both limits wins, so the order of the list is the order of
  // preference.
  for (const { format, quality, scale } of ENCODINGS) {
    const scaled = scale === 1 ? surface : scaledSurface(surface, scale);
    const data = scaled?.toDataURL(`image/${format}`, quality).split(',')[1] ?? '';
    // Four base64 characters carry three bytes, so 8 characters count as 6. Padding is counted as
    // well, which can only overstate the size.
    const fits = data.length <= MAX_PREVIEW_BASE64 && Math.floor((data.length * 3) / 4) <= MAX_PREVIEW_BYTES;
    if (scaled && data && fits) return { format, data, width: scaled.width, height: scaled.height };
  }
  return undefined;
}

function scaledSurface(surface: HTMLCanvasElement, scale: number): HTMLCanvasElement | undefined {
  // Half scale makes 240 by 150, a quarter 120 by 75; no side falls below one pixel.
  const side = (length: number) => Math.max(1, Math.round(length * scale));
  const scaled = surfaceOf(side(surface.width), side(surface.height));
  const context = scaled.getContext('2d');
  context?.drawImage(surface, 0, 0, scaled.width, scaled.height);
  return context ? scaled : undefined;
}

function surfaceOf(width: number, height: number): HTMLCanvasElement {
  return Object.assign(document.createElement('canvas'), { width, height });
}
