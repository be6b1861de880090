// 100 steps of progress on a canvas of 1000 pictures: which cards are drawn anew, and how long that takes. The floor is the
// same card alone.
import { openCanvasPages } from './canvas-page/open-canvas-page.ts';

/**
 * The same measurement runs on a page with one picture and on a page with 1000, and always moves
 * the progress of the first picture. Inside the page, an observer notes which nodes change in the
 * DOM while the steps are timed. The document and the list of edits are compared before and after,
 * to tell whether progress was written into them.
 */
const STEPS = 100;
const ROUNDS = 5;
const pages = await openCanvasPages();

async function measure(pictures: number) {
  const page = await pages.open(`pictures=${pictures}`);
  const card = '[data-node-id="picture-0"]';
  await page.waitForSelector(card);
  await page.evaluate(() => window.showView(20, 20, 0.4));
  await page.evaluate(() => window.showProgress('picture-0', 0));
  await page.waitForSelector(`${card} .media-operation`);
  // The pictures are measured once they are loaded.
  await new Promise((resolve) => setTimeout(resolve, 4000));
  const found = await page.evaluate(
    async (steps, rounds) => {
      // Holds ids of nodes, or 'outside' for a change that lies in none. A change of text is
      // reported on the text node, which has no closest, so its parent is asked.
      const changed = new Set<string>();
      const observer = new MutationObserver((records) => {
        for (const { target } of records) {
          const element = target instanceof Element ? target : target.parentElement;
          changed.add(element?.closest('[data-node-id]')?.getAttribute('data-node-id') ?? 'outside');
        }
      });
      const before = window.editing.getDocument();
      const edits = window.editing.intents.length;
      // Starts only now, so that the first drawing of the card and of its progress isn't counted.
      observer.observe(document.body, {
        subtree: true,
        childList: true,
        characterData: true,
        attributes: true,
      });
      const times: number[] = [];
      for (let round = 0; round < rounds; round += 1) {
        let time = 0;
        for (let step = 1; step <= steps; step += 1) {
          const start = performance.now();
          window.showProgress('picture-0', step);
          // React draws it in a task of its own.
          await new Promise((resolve) => {
            // A message is a task too and waits its turn behind the one React has queued, so the
            // clock stops after the drawing.
            const { port1, port2 } = new MessageChannel();
            port1.onmessage = resolve;
            port2.postMessage(null);
          });
          time += performance.now() - start;
          // Lets the browser paint between steps, outside the measured time.
          await new Promise((resolve) => requestAnimationFrame(resolve));
        }
        times.push(time);
      }
      const live = document.querySelectorAll('.native-canvas-active').length;
      // Compares the document by identity: a new object would tell of a write even if its content
      // were equal.
      const isUnwritten = before === window.editing.getDocument() && window.editing.intents.length === edits;
      return {
        changed: [...changed],
        time: times.toSorted((one, other) => one - other)[0]!,
        live,
        isUnwritten,
      };
    },
    STEPS,
    ROUNDS,
  );
  await page.close();
  return found;
}

const floor = await measure(1);
const ours = await measure(1000);
console.log(
  `${STEPS} steps beside ${ours.live} live cards of 1000: drawn anew: ${ours.changed}, ` +
    `${ours.isUnwritten ? 'nothing' : 'something'} written, ${ours.time.toFixed(1)} ms; ` +
    `${(ours.time / floor.time).toFixed(2)} × the card alone`,
);
await pages.close();
