// Draws a picture of the film as the exported one shows it: layers in their boxes, transitions, captions.
import {
  balancedLines,
  evenLines,
  hasWordsWithoutBlanks,
} from '../../../config/canvas-model/kinds/even-lines.ts';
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
import { presenceAt, type SeenLayer } from '../film/seen.ts';
import { captionFace, lineHeights } from './caption-faces.ts';
import { drawOver, effectSteps, isSoft } from './effects.ts';
import { filterOf } from './filters.ts';
import { type Context, drawTransition, pixelOf } from './transition-pictures.ts';

export type Picture = HTMLVideoElement | HTMLImageElement;
/** Nothing for a clip whose picture isn't there yet. */
export type PictureOf = (clip: FilmClip) => Picture | undefined;

/**
 * The size of the file itself, whatever the element's own; a video has 0 until its metadata is
 * there.
 */
const sizeOf = (picture: Picture): FrameSize =>
  picture instanceof HTMLVideoElement
    ? { width: picture.videoWidth, height: picture.videoHeight }
    : { width: picture.naturalWidth, height: picture.naturalHeight };

/** Where a clip stands: from the centre of the frame, in its pixels. */
export function boxOf(clip: FilmClip, frame: FrameSize) {
  const transform = objectOf(clip.transform);
  const [position, scale] = [objectOf(transform.position), objectOf(transform.scale)];
  const { x: centreX, y: centreY } = defaultClipTransform.position;
  // The default position stands for the centre; its numbers are no offsets then.
  const isCentred = position.x === centreX && position.y === centreY;
  const [x, y] = isCentred ? [0, 0] : [finite(position.x), finite(position.y)];
  // A negative scale mirrors, which `drawClip` does by its sign; the box needs the size alone.
  const width = Math.abs(finite(scale.x, 1)) * frame.width;
  const height = Math.abs(finite(scale.y, 1)) * frame.height;
  const fitMode = textOf(transform.fitMode) || 'contain';
  // At half scale and x = 100 in a frame 1920 wide, the box is 960 wide and starts at 960 + 100 -
  // 480 = 580.
  return { x: frame.width / 2 + x - width / 2, y: frame.height / 2 + y - height / 2, width, height, fitMode };
}

function drawClip(
  context: Context,
  { clip, presence }: { clip: FilmClip; presence: number },
  picture: Picture | undefined,
  frame: FrameSize,
): void {
  const { x, y, width, height, fitMode } = boxOf(clip, frame);
  const size = picture ? sizeOf(picture) : frame;
  // A width of 0 would make the scales below infinite. It also occurs for an image that couldn't
  // be read.
  if (!picture || size.width === 0) return;
  const [across, down] = [width / size.width, height / size.height];
  // An upright picture of 1080 × 1920 in a box of 1920 × 1080 has the scales 1.78 and 0.56:
  // contained it is 607.5 wide, while to cover it gets 3413 high and is cut.
  const by = fitMode === 'cover' ? Math.max(across, down) : Math.min(across, down);
  const shown =
    fitMode === 'stretch' ? { width, height } : { width: size.width * by, height: size.height * by };
  const [left, top] = [x + (width - shown.width) / 2, y + (height - shown.height) / 2];
  const { rotation, opacity, scale: signs } = objectOf(clip.transform);
  const { x: signX, y: signY } = objectOf(signs);
  context.save();
  // Multiplied, because the context may already carry an opacity.
  context.globalAlpha *= within(finite(opacity, 1), 0, 1) * presence;
  // The origin goes to the centre of the box and back again, so that turning and mirroring leave
  // the box in its place. What is drawn is mirrored first and turned after.
  context.translate(x + width / 2, y + height / 2);
  context.rotate((finite(rotation) * Math.PI) / 180);
  context.scale(finite(signX, 1) < 0 ? -1 : 1, finite(signY, 1) < 0 ? -1 : 1);
  context.translate(-x - width / 2, -y - height / 2);
  // Set after the turn, so the cut turns with the box.
  context.beginPath();
  context.rect(x, y, width, height);
  context.clip();
  // A gap of up to one pixel comes from rounding and gets no bars.
  if (fitMode === 'contain' && (shown.width < width - 1 || shown.height < height - 1)) {
    // Beside the picture its box is black.
    context.fillStyle = '#000';
    // On the side where the picture fills its box, the bars have no size and paint nothing.
    context.fillRect(x, y, left - x, height);
    context.fillRect(left + shown.width, y, left - x, height);
    context.fillRect(x, y, width, top - y);
    context.fillRect(x, top + shown.height, width, top - y);
  }
  const steps = effectSteps(clip.effects, pixelOf(context), size.height);
  // Drawn twice only where it is opaque: two layers of half opacity would add up to three
  // quarters.
  const draw = () => context.drawImage(picture, left, top, shown.width, shown.height);
  // A soft picture would fade at its edges.
  if (context.globalAlpha === 1 && isSoft(clip.effects)) draw();
  context.filter = filterOf(steps);
  draw();
  // Otherwise the grain and the vignette would pass through the clip's filter, too.
  context.filter = 'none';
  drawOver(context, clip.effects, { x, y, width, height });
  context.restore();
}

/**
 * Later layers cover earlier ones, and captions lie on top. The context must already be scaled to
 * pixels of the frame.
 */
export function drawFilm(
  context: Context,
  { at, layers, captions }: { at: number; layers: readonly SeenLayer[]; captions: readonly FilmClip[] },
  pictureOf: PictureOf,
  frame: FrameSize,
): void {
  context.fillStyle = '#000';
  context.fillRect(0, 0, frame.width, frame.height);
  for (const { clip, next } of layers) {
    // Drawing is put off, so that a transition can choose the surface for either clip.
    const draw = (each: FilmClip) => (target: Context) =>
      drawClip(target, { clip: each, presence: presenceAt(each, at) }, pictureOf(each), frame);
    if (!next) draw(clip)(context);
    else drawTransition(context, frame, { ...next, out: draw(clip), into: draw(next.clip) });
  }
  for (const caption of captions) drawCaption(context, caption, frame);
}

const SIDE_MARGIN = 0.08;
const OUTLINE = 3;

function drawCaption(context: Context, caption: FilmClip, frame: FrameSize): void {
  const { text, position, fontSize, color, fontFamily } = captionLook(caption, frame);
  // Two weights are used, and one that isn't a number counts as regular.
  const isBold = Number(objectOf(caption.style).fontWeight) >= 600;
  const face = captionFace(fontFamily);
  // In a frame 1920 wide each margin is 154, which leaves 1612.
  const room = frame.width - 2 * Math.round(frame.width * SIDE_MARGIN);
  context.save();
  context.font = `${isBold ? 700 : 400} ${fontSize}px ${face.family}`;
  // In heights of letters, like the room. It measures with the font set above, which therefore has
  // to come first.
  const widthOf = (words: string) => context.measureText(words).width / fontSize;
  const lines = text
    .split(/\r?\n/)
    .flatMap((line) =>
      hasWordsWithoutBlanks(line)
        ? evenLines(line, room / fontSize)
        : balancedLines(line, room / fontSize, widthOf),
    )
    .map((words) => ({ words, ...lineHeights(face, words) }));
  const height = lines.reduce((sum, { above, below }) => sum + (above + below) * fontSize, 0);
  // Any position but top and center stands at the bottom, measured upwards by the height of all
  // lines.
  let top =
    position === 'top'
      ? captionMargin('top', frame.height)
      : position === 'center'
        ? (frame.height - height) / 2
        : frame.height - captionMargin('bottom', frame.height) - height;
  context.textAlign = 'center';
  context.textBaseline = 'alphabetic';
  context.lineJoin = 'round';
  // Half of a stroke lies inside the letter, under its fill, so twice the width leaves `OUTLINE`
  // outside.
  context.lineWidth = 2 * OUTLINE;
  for (const { words, above, below } of lines) {
    // The baseline. A face without metrics has it 1.16 heights down: 92.8 pixels at size 80.
    const y = top + above * fontSize;
    // The order counts: shadow, outline, then the fill, which covers the inner half of the
    // outline.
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
