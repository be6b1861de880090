// Draws how one clip becomes the next, as the exported film does: what neither of them covers stays open to what lies below.
import type { FrameSize } from '../../../config/contracts/plugins/clip-project/editor-records.ts';
import { within } from '../../../config/contracts/values/number-grid.ts';

export type Context = CanvasRenderingContext2D;
type Draw = (context: Context) => void;

interface Change {
  readonly type: string;
  /** From 0 to 1. */
  readonly progress: number;
  readonly out: Draw;
  readonly into: Draw;
}

/** `left` goes from 1 to 0 while the transition lasts. */
type Transition = (context: Context, left: number, frame: FrameSize, out: Draw, into: Draw) => void;

/** How large a pixel of the film is here. */
export const pixelOf = (context: Context): number => {
  // The length of the transformed x axis, so a turned context gives the same answer as an upright
  // one: a = 0.6 and b = 0.8 make 1. The height is not looked at, which assumes the same scale
  // both ways.
  const { a, b } = context.getTransform();
  return Math.hypot(a, b);
};

const smoothly = (from: number, to: number, value: number): number => {
  // Values outside the range are held at 0 or 1. Inside, the curve starts and ends flat:
  // `smoothly(0.8, 1, 0.9)` has a share of 0.5 and gives 0.5, while a share of 0.25 gives about
  // 0.16. `from` and `to` must differ.
  const share = within((value - from) / (to - from), 0, 1);
  return share * share * (3 - 2 * share);
};

/** Puts a picture of its own on another one. */
function createLayer() {
  // One canvas is kept and used again by each call of the same layer, so `draw` must not call that
  // layer itself: it would empty the picture being made.
  let canvas: HTMLCanvasElement | undefined;
  return (context: Context, { width, height }: FrameSize, draw: Draw, alpha = 1): void => {
    canvas ??= document.createElement('canvas');
    const by = pixelOf(context);
    // A size that is set anew empties it.
    Object.assign(canvas, { width: Math.ceil(width * by), height: Math.ceil(height * by) });
    const own = canvas.getContext('2d')!;
    // Scales by the rounded size, so the frame fills the canvas to its last pixel. Setting the
    // size has also reset the transform and blend mode, so nothing adds up from call to call.
    own.scale(canvas.width / width, canvas.height / height);
    draw(own);
    context.save();
    // Replaces the alpha of the target instead of multiplying it. Its blend mode stays in force,
    // which is how 'lighter' reaches the picture drawn next.
    context.globalAlpha = within(alpha, 0, 1);
    context.drawImage(canvas, 0, 0, width, height);
    context.restore();
  };
}
/**
 * Two layers, because a transition drawn into the first draws its parts through the second.
 */
const drawJoint = createLayer();
const drawPart = createLayer();

/** Both together are as dense as one. */
function mixed(context: Context, frame: FrameSize, share: number, out: Draw, into: Draw): void {
  // Adding makes shares of 0.3 and 0.7 of two opaque pictures fully opaque. Laid over each other
  // in the usual way they would reach only 0.79, and what lies below would shine through.
  context.globalCompositeOperation = 'lighter';
  drawPart(context, frame, out, share);
  drawPart(context, frame, into, 1 - share);
}

function shifted(context: Context, x: number, draw: Draw): void {
  context.save();
  context.translate(x, 0);
  draw(context);
  context.restore();
}

function cut(context: Context, from: number, to: number, height: number, draw: Draw): void {
  context.save();
  context.beginPath();
  context.rect(from, 0, to - from, height);
  context.clip();
  draw(context);
  context.restore();
}

const through =
  (color: string): Transition =>
  (context, left, frame, out, into) => {
    // The three shares add up to 1. With `left` at 0.5 the old picture has gone (it ends at 0.8),
    // the new one has about 0.34 and the colour the remaining 0.66.
    const [goes, comes] = [smoothly(0.8, 1, left) * left, (1 - smoothly(0.2, 1, left)) * (1 - left)];
    // Relies on the fresh layer's black fill. This opaque ground means that nothing below shows
    // during a dip, even where the clips leave room.
    context.fillRect(0, 0, frame.width, frame.height);
    context.globalCompositeOperation = 'lighter';
    context.globalAlpha = 1 - goes - comes;
    context.fillStyle = color;
    context.fillRect(0, 0, frame.width, frame.height);
    drawPart(context, frame, out, goes);
    drawPart(context, frame, into, comes);
  };

const TRANSITIONS: Readonly<Record<string, Transition>> = {
  crossfade: (context, left, frame, out, into) => mixed(context, frame, left, out, into),
  dip_black: through('#000'),
  dip_white: through('#fff'),
  wipe(context, left, { width, height }, out, into) {
    // The border runs from right to left: at `left` 0.75 in a frame 1920 wide, the old picture
    // keeps 0 to 1440.
    cut(context, 0, width * left, height, out);
    cut(context, width * left, width, height, into);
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
    // The lower bound avoids dividing by zero once `left` is 0.5 or less. At 0.75 the old picture
    // is twice its size.
    const by = 1 / Math.max(1 / frame.width, smoothly(0.5, 1, left));
    const near: Draw = (own) => {
      own.translate(frame.width / 2, frame.height / 2);
      own.scale(by, by);
      own.translate(-frame.width / 2, -frame.height / 2);
      out(own);
    };
    // The old picture stays at full strength for the first half, while it grows, and fades in the
    // second.
    mixed(context, frame, smoothly(0, 0.5, left), near, into);
  },
  whip(context, left, frame, out, into) {
    const behindEdge =
      (draw: Draw, operation: 'destination-in' | 'destination-out'): Draw =>
      (own) => {
        draw(own);
        // The ramp is one frame wide and runs from beyond the right side (`left` 1) to beyond the
        // left one (`left` 0). Both parts use the same ramp, one erased by it and one kept by it,
        // so together they stay dense.
        const edge = own.createLinearGradient(frame.width * (2 * left - 1), 0, frame.width * 2 * left, 0);
        for (const share of [0, 0.25, 0.5, 0.75, 1])
          edge.addColorStop(share, `rgb(0 0 0 / ${smoothly(0, 1, share)})`);
        own.globalCompositeOperation = operation;
        own.fillStyle = edge;
        own.fillRect(0, 0, frame.width, frame.height);
      };
    context.globalCompositeOperation = 'lighter';
    drawPart(context, frame, behindEdge(out, 'destination-out'));
    drawPart(context, frame, behindEdge(into, 'destination-in'));
  },
};

export function drawTransition(
  context: Context,
  frame: FrameSize,
  { type, progress, out, into }: Change,
): void {
  const transition = TRANSITIONS[type];
  // An unknown type shows the outgoing clip alone. Otherwise both are joined on an empty layer
  // first, so that adding them does not also add what `context` already holds.
  if (!transition) out(context);
  else drawJoint(context, frame, (own) => transition(own, 1 - progress, frame, out, into));
}
