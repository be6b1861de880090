/*
 * Checks the arithmetic behind the drawn canvas, from tiles, dashes and text previews to the order
 * of painting and the placing of view and controls. Painters are plain objects that record their
 * calls. The paint queue gets its scheduler and clock as arguments, so time passes there only when
 * a job moves it.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { ReadableContent } from '../../../config/canvas-model/kinds/node-kind.ts';
import { toolbarPosition } from '../../canvas-view/tools/selection-toolbar-placement.ts';
import { viewportRevealing, zoomViewportAt } from '../../model/viewport/viewport-math.ts';
import { createEdgeTilePainter, curvePoints } from '../edges/edge-tile-painter.ts';
import { edgeGeometry } from '../scene/edge-geometry.ts';
import { layoutTextPreview } from '../text/text-preview-layout.ts';
import { minimapBounds, minimapNodePaths } from './minimap-paths.ts';
import { nextOverviewZoom } from './overview-ratio.ts';
import { createPaintQueue } from './paint-queue.ts';
import { assignTiles, tileGrid } from './tile-grid.ts';

test('Each tile gets the items that reach into it', () => {
  const frame = { x: 100, y: 0, zoom: 0.5, rasterZoom: 0.5, dpr: 2, width: 600, height: 400 };
  const grid = tileGrid(frame);
  // One canvas unit is 0.5 × 2 = 1 raster pixel and one screen pixel is 2, so x 100 puts the left
  // at -200. The picture is 600 × 2 + 1 = 1201 wide and ends at 1001, which takes the columns -1,
  // 0 and 1.
  assert.deepEqual([grid.left, grid.column, grid.columns, grid.rows], [-200, -1, 3, 2]);
  const item = (left: number, right: number) => ({ bounds: { left, top: 0, right, bottom: 10 } });
  // The first item crosses 0 and belongs to two tiles; the last begins in column 9, past the grid,
  // and gets none.
  const tiles = assignTiles([item(-10, 10), item(600, 700), item(5000, 5100)], grid);
  assert.deepEqual(
    tiles.map(({ key, items }) => `${key} ${items.length}`),
    ['-1:0 1', '0:0 1', '1:0 1'],
  );
});

test('Curves have as many pieces as their size asks, and dashes run on between them', () => {
  const edge = (length: number, purpose = 'input') =>
    edgeGeometry('e', 0, purpose, { sx: 0, sy: 0, tx: length, ty: 0 });
  assert.deepEqual([curvePoints(edge(1), 1).length, curvePoints(edge(90_000), 1).length], [6, 65]);
  const lines: number[][] = [];
  const painter = { line: (...line: unknown[]) => void lines.push(line.slice(0, 4) as number[]) };
  const style = { normal: '#000', hover: '#000', selected: '#000', width: 1 };
  const paint = createEdgeTilePainter();
  const dashed = (length: number) =>
    paint(painter as never, [{ edge: edge(length, 'association'), bucket: 3 }], style, 1);
  dashed(90);
  // Both ends stand at y 0, so differences in x are enough to sum the strokes.
  const drawn = lines.reduce((sum, [x1, , x2]) => sum + x2! - x1!, 0);
  assert.ok(Math.abs(drawn - 50) < 1e-3, 'five of nine units are drawn');
  assert.throws(() => dashed(40_000), /geometry budget/);
});

test('Previews break between words and stop before the foot of the card', () => {
  const laidOut = (content: ReadableContent, height: number) => {
    const texts: string[] = [];
    const rects: number[] = [];
    const painter = {
      rect: (...[, y]: number[]) => void rects.push(y!),
      text: (value: string) => void texts.push(value),
      // Each character is 10 wide, so ten of them fit a line of this card.
      measure: (text: string) => 10 * text.length,
    };
    layoutTextPreview(painter as never, content, 136, height, '11px x', {
      background: '',
      foreground: '',
      heading: '',
      border: '',
    });
    return { texts, rects };
  };
  const text = 'the abcdefghijklm\n\nx 海鸥，飞过了码头。';
  // A word longer than a line is cut after ten characters. 头 would still fit as the tenth, but the
  // full stop after it may not open a line, so both go down together.
  assert.deepEqual(laidOut({ text }, 200).texts, [
    'the',
    'abcdefghij',
    'klm',
    '',
    'x 海鸥，飞过了码',
    '头。',
  ]);
  assert.deepEqual(laidOut({ text: 'a\n'.repeat(50) }, 100).texts, ['a', 'a', 'a…']);
  const rows = Array.from({ length: 9 }, () => ['1', '2']);
  assert.deepEqual(laidOut({ columns: ['a', 'b'], rows }, 120).rects, [0, 18, 46, 74]);
});

test('The queue paints what the pointer is on first, and no more than a frame can take', () => {
  const frames: (() => void)[] = [];
  let now = 0;
  const queue = createPaintQueue(
    (work) => frames.push(work),
    () => now,
  );
  const painted: string[] = [];
  const element = (name: string) => name as unknown as Element;
  const paint = (name: string) => () => {
    painted.push(name);
    now += 4;
  };
  for (const name of ['a', 'b', 'c']) queue.request(element(name), paint(name));
  queue.reveal(element('far'), 9, paint('far'));
  queue.reveal(element('near'), 1, paint('near'));
  queue.prioritize(element('c'));
  queue.cancel(element('b'));
  frames.shift()!();
  // Each job moves the clock by 4, and the frame ends after three. c was prioritised, b cancelled,
  // and of the revealed ones the lower number, 1, comes before 9 although it was asked for later.
  assert.deepEqual(painted, ['c', 'a', 'near']);
  frames.shift()!();
  assert.deepEqual([painted.at(-1), frames.length], ['far', 0]);
});

test('Previews are renewed for a zoom that outgrows them, and exact once the view rests', () => {
  // A moving view keeps a picture drawn at 0.3 up to 0.336, 1.12 times its zoom. At 0.34 it asks
  // for 0.3944, which is 1.16 × 0.34 and leaves room to zoom on.
  assert.equal(nextOverviewZoom(0.336, true, 0.3), 0.3);
  assert.ok(Math.abs(nextOverviewZoom(0.34, true, 0.3)! - 0.3944) < 1e-9);
  assert.equal(nextOverviewZoom(0.5, false, 0.58), 0.5);
  assert.equal(nextOverviewZoom(0.26, true, 0.3), 0.3);
});

test('The view keeps its point under the pointer, and the controls stay within reach', () => {
  const view = { x: 30, y: -70, zoom: 0.5 };
  const zoomed = zoomViewportAt(view, 10, 200, 100);
  assert.equal(zoomed.zoom, 4);
  assert.deepEqual(
    [(200 - zoomed.x) / 4, (100 - zoomed.y) / 4],
    [(200 - view.x) / 0.5, (100 - view.y) / 0.5],
  );
  const insets = { left: 24, top: 48, right: 56, bottom: 72 };
  const box = { left: 0, top: 0, right: 100, bottom: 100 };
  const shown = viewportRevealing(box, { x: -50, y: 700, zoom: 1 }, { width: 800, height: 600 }, insets);
  // The left edge at -50 is brought to the inset of 24. The bottom edge at 800 is brought up to
  // 600 - 72 = 528, so y becomes 428.
  assert.deepEqual([shown.x, shown.y], [24, 428]);
  const toolbar = { width: 200, height: 40 };
  const screen = { width: 800, height: 600 };
  const cards = { left: 700, top: 20, right: 790, bottom: 90 };
  assert.deepEqual(toolbarPosition(cards, toolbar, screen), { left: 692, top: 102 });
  const map = minimapBounds(minimapNodePaths([]), { x: 0, y: 0, width: 100, height: 100 });
  assert.deepEqual(map, { x: -500, y: -300, width: 3200, height: 1900 });
});
