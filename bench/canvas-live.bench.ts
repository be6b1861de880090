// 150 live cards, moved by real events without a GPU: how long the frames take. The floor is an empty canvas.
import {
  dragAround,
  type FrameTimes,
  measureFrames,
  panByWheel,
  zoomByWheel,
} from './canvas-page/frame-times.ts';
import { openCanvasPages } from './canvas-page/open-canvas-page.ts';

const CARDS = 150;
const pages = await openCanvasPages();

/**
 * Opens a page for the query and makes the same three gestures on it, so the empty canvas and the
 * full one differ in their cards alone. The keys of the result are the names by which the two are
 * compared.
 */
async function measure(query: string): Promise<Record<string, FrameTimes>> {
  const page = await pages.open(query);
  await page.waitForSelector('.native-canvas');
  await page.keyboard.press('f');
  // What the key sets off should be over before frames are counted, and the wait keeps it out of
  // the pan.
  await new Promise((resolve) => setTimeout(resolve, 800));
  // The wheel acts on what is under the pointer, so it is placed over the page before panning and
  // zooming.
  await page.mouse.move(640, 330);
  const pan = await measureFrames(page, () => panByWheel(page));
  const zoom = await measureFrames(page, () => zoomByWheel(page));
  await page.keyboard.press('f');
  await new Promise((resolve) => setTimeout(resolve, 400));
  // Read after the second key press and its pause, since the card's place on the screen has
  // changed by then. The grip is 4 pixels below the middle of its top edge. Without such a card,
  // as on the empty canvas, it falls back to x = 600 + 20 and y = 304.
  const grip = await page.evaluate(() => {
    const card = document.querySelector('.native-canvas-active:nth-child(70)');
    const { left, top, width } = card?.getBoundingClientRect() ?? { left: 600, top: 300, width: 40 };
    return { x: left + width / 2, y: top + 4 };
  });
  const drag = await measureFrames(page, () => dragAround(page, grip));
  // Counts the cards that are live after the gestures and prints the number, because the timings
  // mean little if far fewer than `CARDS` were.
  const live = await page.$$eval('.native-canvas-active', (cards) => cards.length);
  console.log(`${query || 'empty canvas'}: ${live} live cards`);
  await page.close();
  return { pan, zoom, drag };
}

const floor = await measure('');
const ours = await measure(`nodes=${CARDS}`);
for (const [gesture, times] of Object.entries(ours)) {
  // Compares the 95 % values of the same gesture; a ratio of 1 means the cards add nothing that
  // can be seen in the frames.
  const ratio = times.p95 / floor[gesture]!.p95;
  console.log(
    `${gesture.padEnd(5)} median ${times.median.toFixed(1)} ms, 95 % under ${times.p95.toFixed(1)} ms, ` +
      `worst ${times.worst.toFixed(1)} ms; ${ratio.toFixed(2)} × the empty canvas`,
  );
}
await pages.close();
