// A frame of 200 strokes of 500 points each against the same calls on a bare canvas, and what playing for a minute leaves in
// memory.
import { join } from 'node:path';
import type { Page } from 'puppeteer-core';
import type { DrawingPathLayer, DrawingScene } from '../config/contracts/drawingAnimation.ts';
import { openCanvasPages } from './canvas-page/open-canvas-page.ts';
import type {} from './drawing-page/main.ts';

const ROUNDS = 15;
const FRAMES_OF_A_MINUTE = 60 * 24;

const pages = await openCanvasPages(join(import.meta.dirname, 'drawing-page'));
try {
  const page = await pages.open('');
  // The function is sent to the page as text, like the others given to `evaluate` here. It can use
  // only its arguments and what the page itself has, not this module's constants, which is why
  // `ROUNDS` is passed along.
  const scene = await page.evaluate(drawnScene, 200, 500);
  const { ours, floor, isSame } = await page.evaluate(compareFrames, scene, ROUNDS);
  // Times are comparable only if both sides drew the same picture.
  if (!isSame) throw new Error('the two pictures differ');
  console.log(
    `a frame of 200 layers with 500 points: bare canvas ${floor.toFixed(1)} ms, ours ${ours.toFixed(1)} ms; ` +
      `${(ours / floor).toFixed(2)} × (at most 1.3)`,
  );
  // What is made only once, such as the canvas, should exist before the first reading, or it would
  // count as growth.
  await page.evaluate(playFrames, scene, 200);
  const before = await heldBytes(page);
  await page.evaluate(playFrames, scene, FRAMES_OF_A_MINUTE);
  const grown = (await heldBytes(page)) - before;
  console.log(`after ${FRAMES_OF_A_MINUTE} frames: ${(grown / 1024).toFixed(0)} KB more in memory`);
} finally {
  await pages.close();
}

/**
 * Collecting garbage first leaves only what is still referenced in the count, in bytes of the
 * JavaScript heap.
 */
async function heldBytes(page: Page): Promise<number> {
  const client = await page.createCDPSession();
  await client.send('HeapProfiler.collectGarbage');
  const { usedSize } = await client.send('Runtime.getHeapUsage');
  await client.detach();
  return usedSize;
}

/**
 * The points lie on curves around (200, 150), the middle of a layer of 400 × 300: x stays within
 * 10 to 390, y within 10 to 290. The layer's number shifts the curve, so the strokes differ.
 */
function drawnScene(layers: number, points: number): DrawingScene {
  return window.drawing.normalizeDrawingScene({
    ...window.drawing.defaultDrawingScene(),
    layers: Array.from({ length: layers }, (_, layer) => ({
      id: `stroke_${layer}`,
      name: '',
      type: 'path',
      width: 400,
      height: 300,
      points: Array.from({ length: points }, (_, point) => [
        200 + 190 * Math.sin(point / 9 + layer),
        150 + 140 * Math.cos(point / 7),
      ]),
      keyframes: [
        { time: 0, x: 200, y: 150, easing: 'smooth' },
        { time: 3, x: 760, y: 390, rotation: 90 },
      ],
    })),
  });
}

/** Reading a pixel makes the canvas finish what it was told. */
function compareFrames(scene: DrawingScene, rounds: number) {
  const { drawDrawingSceneFrame, drawingFrame } = window.drawing;
  const surfaces = [0, 1].map(() => {
    const surface = document.createElement('canvas');
    surface.width = scene.width;
    surface.height = scene.height;
    return surface;
  }) as [HTMLCanvasElement, HTMLCanvasElement];
  const [shown, bare] = surfaces;
  const pen = bare.getContext('2d')!;
  // Worked out once, outside the timing, so the floor is canvas calls alone, while ours gets just
  // the scene and a time. 1.5 s lies halfway between the keyframes, where each stroke is both
  // moved and turned.
  const strokes = drawingFrame(scene, 1.5) as (DrawingPathLayer & {
    x: number;
    y: number;
    rotation: number;
  })[];
  const drawBare = () => {
    pen.fillStyle = scene.background;
    pen.fillRect(0, 0, scene.width, scene.height);
    for (const { x, y, rotation, points, color } of strokes) {
      // Without saving and restoring, each stroke's shift and turn would add to those before it.
      pen.save();
      pen.translate(x, y);
      pen.rotate((rotation * Math.PI) / 180);
      pen.strokeStyle = color;
      pen.lineWidth = 4;
      pen.lineJoin = 'round';
      pen.beginPath();
      for (let index = 0; index < points.length; index += 1) {
        // The layer's middle becomes the origin, so that it turns around its centre: (200, 150) is
        // drawn at (0, 0). On an empty path the first `lineTo` only sets the starting point.
        pen.lineTo(points[index]![0] - 200, points[index]![1] - 150);
      }
      pen.stroke();
      pen.restore();
    }
  };
  const timed = (surface: HTMLCanvasElement, draw: () => void) => {
    const begun = performance.now();
    draw();
    surface.getContext('2d')!.getImageData(0, 0, 1, 1);
    return performance.now() - begun;
  };
  const times = { ours: [] as number[], floor: [] as number[] };
  for (let round = 0; round < rounds; round += 1) {
    times.ours.push(timed(shown, () => drawDrawingSceneFrame(shown, scene, 1.5, new Map())));
    times.floor.push(timed(bare, drawBare));
  }
  // Defined in here because the function runs in the page. Of 15 times it takes the eighth
  // smallest.
  const median = (list: number[]) => list.sort((one, other) => one - other)[list.length >> 1]!;
  return {
    ours: median(times.ours),
    floor: median(times.floor),
    isSame: shown.toDataURL() === bare.toDataURL(),
  };
}

async function playFrames(scene: DrawingScene, frames: number): Promise<void> {
  // The second call finds the canvas of the first, so the measured minute adds none.
  const surface =
    document.querySelector('canvas') ?? document.body.appendChild(document.createElement('canvas'));
  const few = { ...scene, layers: scene.layers.slice(0, 4) };
  for (let frame = 0; frame < frames; frame += 1) {
    // The time starts again after 3 s, where the last keyframe lies: frame 73 shows 1/24 s.
    window.drawing.drawDrawingSceneFrame(surface, few, (frame / 24) % 3, new Map());
    // Gives the page a turn at every 20th frame, 72 times in 1440, without playing at real speed.
    if (frame % 20 === 0) await new Promise(requestAnimationFrame);
  }
}
