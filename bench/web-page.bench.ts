// How long it takes until a saved page of 2 MB is seen in its card, against the same text in a bare frame.
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { ProjectSnapshot } from '../config/contracts/project-answers.ts';
import { openBrowserSetup } from '../journeys/browser-setup.ts';

/**
 * The sentence has 45 characters, so a paragraph has 8 * 45 + 8 = 368 with its tags and line
 * break. `repeat` drops the fraction of 2,090,000 / 368 and makes 5,679 paragraphs, 2,089,872
 * characters.
 */
const PARAGRAPH = `<p>${'Fog lies over the quay, and nobody is there. '.repeat(8)}</p>\n`;
const SIZE = 2_090_000;
/**
 * An animation frame callback runs before the browser paints, and the timeout set in it comes
 * after that, so the message marks a drawn page. It stands last in the HTML, when the parser has
 * the whole text behind it.
 */
const DRAWN = `<script>requestAnimationFrame(() => setTimeout(() => parent.postMessage('drawn', '*')))</script>`;
const HTML = `<!doctype html><title>Harbour</title>${PARAGRAPH.repeat(SIZE / PARAGRAPH.length)}${DRAWN}`;
const ROUNDS = 7;

// Frames without an origin run in a process of their own, as they do for people; the test driver turns that off.
process.env.PUPPETEER_TEST_EXPERIMENTAL_CHROME_FEATURES = 'true';
const folder = mkdtempSync(join(tmpdir(), 'fabrio-web-page-bench-'));
const setup = await openBrowserSetup();
try {
  const sourcePath = join(folder, 'harbour.html');
  writeFileSync(sourcePath, HTML);
  await (await setup.open()).close();
  // The revision is read after the first page has come and gone, right before the import that has
  // to name it as the expected one.
  const { revision: expectedRevision } = (await setup.request('/api/projects/default')) as ProjectSnapshot;
  const item = {
    kind: 'file',
    nodeId: 'page',
    assetId: 'asset:page',
    sourcePath,
    position: { x: 40, y: 60 },
  };
  const size = { width: 640, height: 480 };
  await setup.request('/api/assets/import', {
    projectId: 'default',
    expectedRevision,
    ...item,
    size,
  });
  const page = await setup.open();
  // The card shows a cover until it is clicked. The reload button has to be there before any
  // round, since that is what starts the measurement in the card.
  await page.locator('.web-page-cover').click();
  await page.waitForSelector('[data-action-ui-id="canvas.web-page.reload"]');

  // Takes either '#card', which reloads the page in its card, or the address of a page for a bare
  // frame. The function runs in the browser, so `begin` has to be passed in as an argument.
  const untilDrawn = (begin: string) =>
    page.evaluate(async (start) => {
      const begun = performance.now();
      // The listener is in place before anything loads, or a fast page could report unheard. It
      // takes itself away after the first 'drawn', so nothing is left over for the next round.
      const drawn = new Promise<void>((resolve) => {
        addEventListener('message', function hear({ data }: MessageEvent) {
          if (data !== 'drawn') return;
          removeEventListener('message', hear as EventListener);
          resolve();
        } as EventListener);
      });
      if (start.startsWith('#'))
        (document.querySelector('[data-action-ui-id="canvas.web-page.reload"]') as HTMLElement).click();
      else {
        const frame = document.createElement('iframe');
        // Scripts may run, but without allow-same-origin the frame has an opaque origin. Its
        // message therefore names '*' as the target.
        frame.setAttribute('sandbox', 'allow-scripts');
        frame.style.cssText = 'position: fixed; left: 600px; top: 100px; width: 640px; height: 480px';
        frame.src = start;
        document.body.append(frame);
      }
      await drawn;
      // The time is taken before the bare frame is removed, so clearing up doesn't count. After a
      // round in the card there may be nothing to remove, hence the `?.`.
      const time = performance.now() - begun;
      document.querySelector('body > iframe')?.remove();
      return time;
    }, begin);

  const inCard: number[] = [];
  const bare: number[] = [];
  for (let round = 0; round < ROUNDS; round += 1) {
    // Each round asks for a new frame path and releases it once the bare frame has been measured.
    // Bare frame and card take turns, so both lists have 7 times and their medians are at index 3.
    const { framePath } = (await setup.request('/api/web-pages/frame', { html: HTML })) as {
      framePath: string;
    };
    bare.push(await untilDrawn(setup.origin + framePath));
    await setup.request('/api/web-pages/frame-release', { framePath });
    inCard.push(await untilDrawn('#card'));
  }
  const [card, floor] = [median(inCard), median(bare)];
  console.log(
    `a page of 2 MB is seen in its card after ${card.toFixed(0)} ms, ${(card / floor).toFixed(2)} times as long as in a` +
      ` bare frame (${floor.toFixed(0)} ms; at most 3)`,
  );
} finally {
  await setup.close();
  rmSync(folder, { recursive: true });
}

function median(numbers: number[]): number {
  return numbers.toSorted((a, b) => a - b)[numbers.length >> 1]!;
}
