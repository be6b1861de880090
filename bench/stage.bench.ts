// A step in time on a stage with 20 walking figures, beside drawing that same scene once more; and what opening and closing the
// stage 20 times leaves in memory.
import { join } from 'node:path';
import type { Page } from 'puppeteer-core';
import type { DirectorScene } from '../config/contracts/plugins/director/scene.ts';
import { openCanvasPages } from './canvas-page/open-canvas-page.ts';
import type {} from './stage-page/main.ts';

/**
 * Opens the stage page in a browser and measures time first, then memory. For time, it compares a
 * step followed by a capture with a capture alone, on one stage. For memory, it compares the used
 * heap before and after a series of openings, with some unmeasured ones ahead. Either result over
 * its limit makes the process end with exit code 1.
 */
const FIGURES = 20;
const ROUNDS = 30;
const WARM_UP = 10;
const OPENINGS = 20;

const ids = Array.from({ length: FIGURES }, (_, index) => `figure_${index}`);
/**
 * The figures stand in four rows of five: number 7 gets the position [0, 0, -1]. Each has a
 * walking clip of its own, long enough for all the times set below.
 */
const scene: DirectorScene = {
  actors: ids.map((id, index) => ({
    id,
    name: id,
    pose: 'stand',
    position: [(index % 5) - 2, 0, -Math.floor(index / 5)],
    rotationY: 0,
  })),
  props: [],
  cameraPos: [0, 1.6, 6],
  cameraTarget: [0, 1, 0],
  fov: 50,
  camTimeline: {
    tracks: ids.map((targetId) => ({
      id: `steps_${targetId}`,
      kind: 'anim',
      targetId,
      clips: [{ id: `clip_${targetId}`, pathId: 'motion-walk', start: 0, duration: 60_000, enabled: true }],
    })),
  },
};

const pages = await openCanvasPages(join(import.meta.dirname, 'stage-page'), ['--enable-unsafe-swiftshader']);
try {
  const page = await pages.open('');
  const [step, draw] = await page.evaluate(
    async (data, rounds) => {
      // This function runs in the page, so its helpers are defined inside it, and the scene and
      // the number of rounds come in as arguments.
      const stage = await window.openStage(data);
      const middle = (times: number[]) => times.sort((one, other) => one - other)[times.length >> 1]!;
      const finished = () => {
        // Reading one pixel waits until everything is drawn.
        const gl = stage.canvas.getContext('webgl2')!;
        gl.readPixels(0, 0, 1, 1, gl.RGBA, gl.UNSIGNED_BYTE, new Uint8Array(4));
      };
      const times: [number[], number[]] = [[], []];
      // The rounds from -5 to -1 run without being kept. Time moves on by 40 a round, from 200 in
      // the first to 1560 in the last.
      for (let round = -5; round < rounds; round += 1) {
        // Index 0 is the step, index 1 the same scene drawn again without a change. The order
        // matters: the second draws what the first has just set.
        for (const [index, prepare] of [() => stage.setTime(round * 40 + 400), () => {}].entries()) {
          const start = performance.now();
          prepare();
          stage.capture(1);
          finished();
          if (round >= 0) times[index]!.push(performance.now() - start);
        }
      }
      stage.dispose();
      return times.map(middle) as [number, number];
    },
    scene,
    ROUNDS,
  );
  const ratio = step / draw;
  console.log(
    `a step in time with ${FIGURES} figures: ${step.toFixed(1)} ms, ${ratio.toFixed(2)} times drawing it once (at most 1.3)`,
  );
  // The first ones are translated by the browser as they run.
  await openAndClose(page, WARM_UP);
  const before = await heldBytes(page);
  await openAndClose(page, OPENINGS);
  // A heap that grows from 50 MB to 54 MB gives 0.08, printed as 8.0 %.
  const grown = (await heldBytes(page)) / before - 1;
  console.log(`after ${OPENINGS} openings: ${(grown * 100).toFixed(1)} % more in memory (at most 10 %)`);
  // Setting the exit code instead of exiting lets the finally block close the pages.
  if (ratio > 1.3 || grown > 0.1) process.exitCode = 1;
} finally {
  await pages.close();
}

async function openAndClose(page: Page, times: number): Promise<void> {
  await page.evaluate(
    async (data, count) => {
      for (let index = 0; index < count; index += 1) {
        const stage = await window.openStage(data);
        stage.capture(1);
        stage.dispose();
      }
      // Opening a stage replaces the canvas before it, but the last one would stay in the document
      // and count as memory held.
      document.body.replaceChildren();
    },
    scene,
    times,
  );
}

async function heldBytes(page: Page): Promise<number> {
  const client = await page.createCDPSession();
  // Without collecting first, garbage that merely waits to be freed would count as growth.
  await client.send('HeapProfiler.collectGarbage');
  const { usedSize } = await client.send('Runtime.getHeapUsage');
  await client.detach();
  return usedSize;
}
