/*
 * Checks the geometry behind the handles with plain numbers, so no page or rendered component is
 * needed. Most drags begin at a point in client coordinates, move to another, and compare the
 * settings or corners that come back. The remaining tests call the stroke, drawing and zoom
 * functions directly.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { JsonObject } from '../../../../config/contracts/json-values.ts';
import { imageCropRectangle } from '../../../../config/contracts/media/image-crop.ts';
import type { TrackingQuad } from '../../../../config/contracts/media/video-tracking-recipe.ts';
import { beginHandleDrag, dragHandle, type HandleTarget, type ToolHandle } from './handle-drag.ts';
import { maskStrokeOutlinePath } from './mask-stroke-outline.ts';
import { fittedPlacement, INITIAL_VIEW, movedView, zoomedView } from './preview-view.ts';
import { drawnRectangle, pointOnPicture, withNewStroke, withNextPoint } from './surface-gestures.ts';

/**
 * One percent of this box is 10 pixels across and 5 down, hence the factors in dragged; its middle
 * is 100 + 500 = 600 and 50 + 250 = 300.
 */
const BOX = { left: 100, top: 50, width: 1000, height: 500 };
/**
 * Its middle is 600, 300 as well, so the mark sits at 50 percent of the box both ways.
 */
const MARK = { left: 500, top: 250, width: 200, height: 100 };

/** Dragged from the middle of the box by so many percent of it. */
function dragged(
  target: HandleTarget,
  handle: ToolHandle,
  dx: number,
  dy: number,
  settings: JsonObject = {},
) {
  const start = { x: 600, y: 300 };
  const drag = beginHandleDrag(target, handle, start, BOX, settings);
  const change = dragHandle(drag!, { x: start.x + dx * 10, y: start.y + dy * 5 }, settings);
  // A drag yields changed settings, a changed quadrilateral or nothing; the three are flattened so
  // that a test can compare the bare value.
  return change && 'settings' in change ? change.settings : change?.quad;
}

test('a crop to 16:9 by its corner has whole pixels of exactly that shape', () => {
  const image = { width: 4000, height: 3000 };
  const settings = { cropAspect: '16:9', cropX: 0, cropY: 0, cropWidth: 100, cropHeight: 100 };
  const cropped = dragged({ tool: 'crop', image }, 'se', -50, -50, settings) as JsonObject;
  const { width, height } = imageCropRectangle(4000, 3000, cropped);
  // A ratio within 1 / height of 16:9 means that the width is less than one pixel away from the
  // ideal one for this height.
  assert.ok(Math.abs(width / height - 16 / 9) < 1 / height, `${width} × ${height}`);
});

test('a setting that changed while a crop was dragged keeps its new value', () => {
  const start = { x: 600, y: 300 };
  const image = { width: 2000, height: 1000 };
  const drag = beginHandleDrag({ tool: 'crop', image }, 'move', start, BOX, { quality: 80 });
  // The drag began with quality 80 and is continued with 95, which must survive. Fifty pixels are
  // 5 percent, so cropX goes from the usual 10 to 15.
  const change = dragHandle(drag!, { x: 650, y: 300 }, { quality: 95 });
  assert.deepEqual(change, {
    settings: { quality: 95, cropX: 15, cropY: 10, cropWidth: 80, cropHeight: 80 },
  });
});

test('an edge stops before the opposite one, which stays', () => {
  const across = (target: HandleTarget, handle: ToolHandle, dx: number, settings?: JsonObject) => {
    const { cropX, cropWidth = 80 } = dragged(target, handle, dx, 0, settings) as Record<string, number>;
    // Rounding removes floating-point noise before the exact comparison.
    return [cropX, cropWidth].map((value) => Number(value!.toFixed(6)));
  };
  // The left edge would land at 10 + 95 = 105, but the right one stays at 90 and a crop keeps 8
  // percent, so it stops at 82.
  assert.deepEqual(across({ tool: 'crop' }, 'w', 95), [82, 8]);
  const image = { width: 2000, height: 1000 };
  // With a known width of 2000 pixels the limit is a single pixel, 0.05 percent; without a
  // picture, as in the next case, it is 0.1.
  assert.deepEqual(across({ tool: 'annotate', image }, 'w', 95), [89.95, 0.05]);
  assert.deepEqual(across({ tool: 'annotate' }, 'e', -95), [10, 0.1]);
  // Moving keeps the size, so 80 percent of width can start at 20 at the furthest.
  assert.deepEqual(across({ tool: 'annotate' }, 'move', 95), [20, 80]);
  // Drawn thinner than a pixel of a small picture.
  const small = { tool: 'annotate', image: { width: 64, height: 64 } };
  // One percent of 64 pixels is 0.64 of a pixel, less than the usual limit. Pulling outwards at
  // the border must leave such a rectangle as it is.
  assert.deepEqual(across(small, 'w', -5, { cropX: 0, cropWidth: 1 }), [0, 1]);
});

test('borders of an extension follow the picture, not the larger canvas around it', () => {
  const image = { width: 1000, height: 1000 };
  const settings = { outpaintLeft: 0, outpaintTop: 0, outpaintBottom: 0, outpaintRight: 25 };
  // The box shows a canvas 1250 pixels wide, so 8 percent of it are 100 pixels, or 10 percent of
  // the picture: 25 + 10 = 35.
  const wider = dragged({ tool: 'outpaint', image }, 'e', 8, 0, settings) as JsonObject;
  assert.equal(Math.round(wider.outpaintRight as number), 35);
  const edge = (dx: number) => (dragged({ tool: 'outpaint' }, 'e', dx, 0) as JsonObject).outpaintRight;
  // An extension can neither cut into the picture nor exceed 50 percent on this side.
  assert.deepEqual([edge(-30), edge(90)], [0, 50]);
});

test('a watermark turns and grows around its middle', () => {
  const settings = { watermarkSize: 40 };
  const pull = (handle: ToolHandle, to: [number, number], given: JsonObject = settings) => {
    const drag = beginHandleDrag({ tool: 'watermark' }, handle, { x: 700, y: 300 }, BOX, given, MARK);
    const change = dragHandle(drag!, { x: to[0], y: to[1] }, given) as { settings: JsonObject };
    return change.settings;
  };
  // The pointer goes from right of the middle to below it, a quarter turn clockwise on the screen,
  // which counts as negative here.
  assert.equal(pull('rotate', [600, 400]).watermarkRotation, -90);
  assert.equal(pull('rotate', [500, 300], { watermarkRotation: -90 }).watermarkRotation, 90);
  // The distance from the middle grows from 100 to 1000 pixels; ten times 40 would be 400, which
  // is capped at 240.
  assert.equal(pull('se', [1600, 300]).watermarkSize, 240);
  // Here the distance shrinks to one pixel, and the size stops at 8 instead of 0.4.
  assert.equal(pull('se', [601, 300]).watermarkSize, 8);
  // Twice the distance gives 64, so a missing size counts as 32.
  assert.equal(pull('se', [800, 300], {}).watermarkSize, 64);
  assert.equal(pull('move', [800, 300]).watermarkX, 60);
  // Without the box of the mark there is no middle to measure from, and no drag begins.
  assert.equal(beginHandleDrag({ tool: 'watermark' }, 'move', { x: 0, y: 0 }, BOX, {}), undefined);
});

test('corners of a quadrilateral may not cross', () => {
  const quad: TrackingQuad = [
    [0, 0],
    [1, 0],
    [1, 1],
    [0, 1],
  ];
  assert.deepEqual(dragged({ tool: 'crop', quad }, 'nw', 25, 25), quad.with(0, [0.25, 0.25]));
  // At 0.9, 0.9 the corner would lie beyond the diagonal between its two neighbours, so the change
  // is refused; 0.25, 0.25 is still on its own side.
  assert.equal(dragged({ tool: 'crop', quad }, 'nw', 90, 90), undefined);
  const stroke = { mode: 'erase' as const, size: 24, points: [{ x: 50, y: 50 }] };
  // Size 24 gives a radius of 1 in these units, and the first vertex lies to the right of the
  // centre: 50 + 1 = 51.
  assert.match(maskStrokeOutlinePath(quad, stroke), /^M51,50L.*Z$/);
  const narrow: TrackingQuad = [
    [0.25, 0],
    [0.75, 0],
    [1, 1],
    [0, 1],
  ];
  // With size 0 the circle shrinks to its centre, so the first vertex shows where the point itself
  // is mapped: the lower right corner must meet its counterpart.
  const [, x, y] = /^M([\d.]+),([\d.]+)/.exec(
    maskStrokeOutlinePath(narrow, { ...stroke, size: 0, points: [{ x: 100, y: 100 }] }),
  )!;
  assert.deepEqual([Number(x).toFixed(3), Number(y).toFixed(3)], ['100.000', '100.000']);
});

test('what is drawn on the picture stays on it', () => {
  // The pointer is left of the box and below it, so both coordinates are held at the nearest
  // border.
  const point = pointOnPicture({ x: 40, y: 900 }, BOX);
  assert.deepEqual(point, { x: 0, y: 100 });
  const strokes = withNextPoint(withNewStroke([], { brushSize: 40 }, point), { x: 5, y: 5 });
  assert.deepEqual(strokes, [{ mode: 'erase', size: 40, points: [point, { x: 5, y: 5 }] }]);
  // Both points share the same x, which leaves no width to select.
  assert.equal(drawnRectangle({ x: 5, y: 5 }, { x: 5, y: 9 }), undefined);
  assert.deepEqual(drawnRectangle({ x: 9, y: 9 }, { x: 5, y: 1 }), {
    cropX: 5,
    cropY: 1,
    cropWidth: 4,
    cropHeight: 8,
  });
});

test('one looks into a picture only as far as it reaches', () => {
  const room = { image: { width: 400, height: 300 }, viewport: { width: 400, height: 400 } };
  const near = zoomedView(INITIAL_VIEW, 2, room);
  // At scale 2 the picture measures 800 × 600 in a 400 × 400 viewport, so it may shift by (800 -
  // 400) / 2 = 200 and (600 - 400) / 2 = 100.
  assert.deepEqual(movedView(near, 900, -900, room), { scale: 2, x: 200, y: -100 });
  // The scale stops at 0.5, where the picture is smaller than the viewport and therefore returns
  // to the middle.
  assert.deepEqual(zoomedView({ scale: 2, x: 200, y: -100 }, 0.1, room), { scale: 0.5, x: 0, y: 0 });
  assert.equal(zoomedView(near, 99, room).scale, 8);
  const { left, top, width } = fittedPlacement({ width: 200, height: 100 }, { width: 400, height: 400 });
  assert.deepEqual([left, top, width], [0, 100, 400]);
});
