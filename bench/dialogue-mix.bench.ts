// What it takes to make one sound of 80 spoken lines, 4 minutes in all, against one pass over their samples; and for how long the
// page can't do anything else meanwhile.
import { join } from 'node:path';
import { openCanvasPages } from './canvas-page/open-canvas-page.ts';
import type {} from './dialogue-page/main.ts';

const LINES = 80;
const LINE_MS = 3000;
const ROUNDS = 15;

const pages = await openCanvasPages(join(import.meta.dirname, 'dialogue-page'));
try {
  const page = await pages.open('');
  const { mix, pass, stop } = await page.evaluate(
    (...of) => window.measureMix(...of),
    ...([LINES, LINE_MS, ROUNDS] as const),
  );
  console.log(
    `mixing ${LINES} lines takes ${(mix / pass).toFixed(2)} times as long as one pass over their samples` +
      ` (${mix.toFixed(0)} ms to ${pass.toFixed(0)} ms; at most 2); the page stands still for ${stop.toFixed(0)} ms` +
      ' at a time (at most 100)',
  );
} finally {
  await pages.close();
}
