// Draws a picture of the film as the exported one shows it: layers in their boxes, transitions, captions.
import { evenLines } from '../../../config/canvas-model/kinds/even-lines.ts';
import { objectOf, textOf } from '../../../config/contracts/json-values.ts';
import {
  captionMargin,
  defaultClipTransform,
  finiteTimelineNumber as finite,
} from '../../../config/contracts/media/clip-caption-presentation.ts';
import type { FrameSize } from '../../../config/contracts/plugins/clip-project/editor-records.ts';
import { within } from '../../../config/contracts/values/number-grid.ts';
import { captionLook } from '../film/captions.ts';
import type { FilmClip } from '../film/film.ts';
import type { SeenLayer } from '../film/seen.ts';
import { captionFace, lineHeights } from './caption-faces.ts';
import { cssFilterOf } from './effects.ts';

export type Picture = HTMLVideoElement | HTMLImageElement;
/** Nothing for a clip whose picture isn't there yet. */
export type PictureOf = (clip: FilmClip) => Picture | undefined;

type Context = CanvasRenderingContext2D | OffscreenCanvasRenderingContext2D;

const sizeOf = (picture: Picture): FrameSize =>
  picture instanceof HTMLVideoElement
    ? { width: picture.videoWidth, height: picture.videoHeight }
    : { width: picture.naturalWidth, height: picture.naturalHeight };

/** Where a clip stands: from the centre of the frame, in its pixels. */
export function boxOf(clip: FilmClip, frame: FrameSize) {
  const transform = objectOf(clip.transform);
  const [position, scale] = [objectOf(transform.position), objectOf(transform.scale)];
  const { x: centreX, y: centreY } = defaultClipTransform.position;
  const isCentred = position.x === centreX && position.y === centreY;
  const [x, y] = isCentred ? [0, 0] : [finite(position.x), finite(position.y)];
  const width = Math.abs(finite(scale.x, 1)) * frame.width;
  const height = Math.abs(finite(scale.y, 1)) * frame.height;
  const fitMode = textOf(transform.fitMode) || 'contain';
  return { x: frame.width / 2 + x - width / 2, y: frame.height / 2 + y - height / 2, width, height, fitMode };
}

function drawClip(context: Context, clip: FilmClip, picture: Picture | undefined, frame: FrameSize): void {
  const { x, y, width, height, fitMode } = boxOf(clip, frame);
  const size = picture ? sizeOf(picture) : frame;
  if (!picture || size.width === 0) return;
  const [across, down] = [width / size.width, height / size.height];
  const by = fitMode === 'cover' ? Math.max(across, down) : Math.min(across, down);
  const shown =
    fitMode === 'stretch' ? { width, height } : { width: size.width * by, height: size.height * by };
  const [left, top] = [x + (width - shown.width) / 2, y + (height - shown.height) / 2];
  const { rotation, opacity, scale: signs } = objectOf(clip.transform);
  const { x: signX, y: signY } = objectOf(signs);
  context.save();
  context.globalAlpha *= within(finite(opacity, 1), 0, 1);
  context.translate(x + width / 2, y + height / 2);
  context.rotate((finite(rotation) * Math.PI) / 180);
  context.scale(finite(signX, 1) < 0 ? -1 : 1, finite(signY, 1) < 0 ? -1 : 1);
  context.translate(-x - width / 2, -y - height / 2);
  context.beginPath();
  context.rect(x, y, width, height);
  context.clip();
  if (fitMode === 'contain' && (shown.width < width - 1 || shown.height < height - 1)) {
    // Beside the picture its box is black.
    context.fillStyle = '#000';
    context.fillRect(x, y, left - x, height);
    context.fillRect(left + shown.width, y, left - x, height);
    context.fillRect(x, y, width, top - y);
    context.fillRect(x, top + shown.height, width, top - y);
  }
  context.filter = cssFilterOf(clip.effects);
  context.drawImage(picture, left, top, shown.width, shown.height);
  context.restore();
}

const smoothly = (from: number, to: number, value: number): number => {
  const share = within((value - from) / (to - from), 0, 1);
  return share * share * (3 - 2 * share);
};

type Draw = (context: Context) => void;
/** `left` goes from 1 to 0 while the transition lasts. */
type Transition = (context: Context, left: number, frame: FrameSize, out: Draw, into: Draw) => void;

const shifted = (context: Context, x: number, draw: Draw) => {
  context.save();
  context.translate(x, 0);
  draw(context);
  context.restore();
};

const faded = (context: Context, alpha: number, draw: Draw, frame: FrameSize) => {
  const layer = new OffscreenCanvas(
    Math.ceil(frame.width / LAYER_SCALE),
    Math.ceil(frame.height / LAYER_SCALE),
  );
  const own = layer.getContext('2d')!;
  own.scale(1 / LAYER_SCALE, 1 / LAYER_SCALE);
  draw(own);
  context.save();
  context.globalAlpha = within(alpha, 0, 1);
  context.drawImage(layer, 0, 0, frame.width, frame.height);
  context.restore();
};
const LAYER_SCALE = 1.5;

const through =
  (color: string): Transition =>
  (context, left, frame, out, into) => {
    const [goes, comes] = [smoothly(0.8, 1, left) * left, (1 - smoothly(0.2, 1, left)) * (1 - left)];
    context.fillStyle = '#000';
    context.fillRect(0, 0, frame.width, frame.height);
    context.save();
    context.globalCompositeOperation = 'lighter';
    context.globalAlpha = 1 - goes - comes;
    context.fillStyle = color;
    context.fillRect(0, 0, frame.width, frame.height);
    context.globalAlpha = 1;
    faded(context, goes, out, frame);
    faded(context, comes, into, frame);
    context.restore();
  };

const TRANSITIONS: Readonly<Record<string, Transition>> = {
  crossfade(context, left, frame, out, into) {
    out(context);
    faded(context, 1 - left, into, frame);
  },
  dip_black: through('#000'),
  dip_white: through('#fff'),
  wipe(context, left, { width, height }, out, into) {
    out(context);
    context.save();
    context.beginPath();
    context.rect(width * left, 0, width, height);
    context.clip();
    into(context);
    context.restore();
  },
  slide(context, left, { width }, out, into) {
    shifted(context, -width * (1 - left), out);
    shifted(context, width * left, into);
  },
  push(context, left, { width }, out, into) {
    shifted(context, width * (1 - left), out);
    shifted(context, -width * left, into);
  },
  zoom(context, left, frame, out, into) {
    const by = 1 / Math.max(0.02, smoothly(0.5, 1, left));
    context.save();
    context.translate(frame.width / 2, frame.height / 2);
    context.scale(by, by);
    context.translate(-frame.width / 2, -frame.height / 2);
    out(context);
    context.restore();
    faded(context, 1 - smoothly(0, 0.5, left), into, frame);
  },
  whip(context, left, frame, out, into) {
    out(context);
    faded(
      context,
      1,
      (layer) => {
        into(layer);
        const edge = layer.createLinearGradient(frame.width * (2 * left - 1), 0, frame.width * 2 * left, 0);
        for (const share of [0, 0.25, 0.5, 0.75, 1])
          edge.addColorStop(share, `rgb(0 0 0 / ${smoothly(0, 1, share)})`);
        layer.globalCompositeOperation = 'destination-in';
        layer.fillStyle = edge;
        layer.fillRect(0, 0, frame.width, frame.height);
      },
      frame,
    );
  },
};

export function drawFilm(
  context: Context,
  { layers, captions }: { layers: readonly SeenLayer[]; captions: readonly FilmClip[] },
  pictureOf: PictureOf,
  frame: FrameSize,
): void {
  context.fillStyle = '#000';
  context.fillRect(0, 0, frame.width, frame.height);
  for (const { clip, next } of layers) {
    const draw = (each: FilmClip) => (target: Context) => drawClip(target, each, pictureOf(each), frame);
    const transition = next && TRANSITIONS[next.type];
    if (transition) transition(context, 1 - next.progress, frame, draw(clip), draw(next.clip));
    else draw(clip)(context);
  }
  for (const caption of captions) drawCaption(context, caption, frame);
}

const SIDE_MARGIN = 0.08;
const OUTLINE = 3;

function drawCaption(context: Context, caption: FilmClip, frame: FrameSize): void {
  const { text, position, fontSize, color, fontFamily } = captionLook(caption, frame);
  const isBold = Number(objectOf(caption.style).fontWeight) >= 600;
  const face = captionFace(fontFamily);
  const room = frame.width - 2 * Math.round(frame.width * SIDE_MARGIN);
  const lines = text
    .split(/\r?\n/)
    .flatMap((words) => evenLines(words, room / fontSize))
    .map((words) => ({ words, ...lineHeights(face, words) }));
  const height = lines.reduce((sum, { above, below }) => sum + (above + below) * fontSize, 0);
  let top =
    position === 'top'
      ? captionMargin('top', frame.height)
      : position === 'center'
        ? (frame.height - height) / 2
        : frame.height - captionMargin('bottom', frame.height) - height;
  context.save();
  context.font = `${isBold ? 700 : 400} ${fontSize}px ${face.family}`;
  context.textAlign = 'center';
  context.textBaseline = 'alphabetic';
  context.lineJoin = 'round';
  context.lineWidth = 2 * OUTLINE;
  for (const { words, above, below } of lines) {
    const y = top + above * fontSize;
    context.strokeStyle = 'rgb(0 0 0 / 50%)';
    context.strokeText(words, frame.width / 2 + 1, y + 1);
    context.strokeStyle = '#101010';
    context.strokeText(words, frame.width / 2, y);
    context.fillStyle = color;
    context.fillText(words, frame.width / 2, y);
    top += (above + below) * fontSize;
  }
  context.restore();
}
