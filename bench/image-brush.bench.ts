// Brushing 2000 points over a photo on a canvas of 1000 nodes, against the same gesture on a bare canvas: how long the frames
// take, and how often the document is written.
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Page } from 'puppeteer-core';
import type { ProjectSnapshot } from '../config/contracts/project-answers.ts';
import { openBrowserSetup } from '../journeys/browser-setup.ts';
import { createTestMedia } from '../local-backend/media/test-media.ts';
import { installSubtitleRemoval } from '../stand-ins/subtitle-removal/removal-installation.ts';
import { type FrameTimes, measureFrames, paced } from './canvas-page/frame-times.ts';

/**
 * A canvas with one photo and many notes is set up through the server, the erase tool is opened on
 * the photo in a real browser, and a spiral is drawn over it. The stored document then tells how
 * many points arrived and by how many revisions it moved on. The same spiral is drawn on an empty
 * page with a canvas of the same pixel size, which gives the floor. Revisions are counted from a
 * quiet state, so that writes from the setup don't mix with those of the brush.
 */
const NODES = 1000;
const POINTS = 2000;
const PHOTO = 'photo';

const cleanups: (() => void)[] = [];
const media = createTestMedia({ after: (work) => void cleanups.push(work) });
const removal = installSubtitleRemoval();
const models = mkdtempSync(join(tmpdir(), 'fabrio-brush-'));
// Has to come before the setup is opened, so that what it starts can find these variables.
Object.assign(process.env, removal.env, {
  FABRIO_IMAGE_PYTHON: '/usr/bin/python3',
  QUILLION_COMFY_ROOT: models,
});
const setup = await openBrowserSetup();
const stored = () => setup.request('/api/projects/default') as Promise<ProjectSnapshot>;
try {
  const page = await setup.open();
  await placeNodes();
  await page.waitForSelector(`[data-node-id="${PHOTO}"] img`);
  // The photo is selected first; the tool is then clicked, and its canvas for strokes shows that
  // it is open.
  await page.locator(`[data-node-id="${PHOTO}"] img`).click();
  await page.locator('[data-action-ui-id="canvas.image-node.tool-erase"]').click();
  await page.waitForSelector('.image-tool-strokes');
  const revision = await quietRevision();
  const ours = await brush(page, '.image-tool-strokes');
  const { points, writes } = await written(revision);

  const bare = await setup.browser.newPage();
  await bare.setViewport({ width: 1280, height: 720 });
  // These are the pixels of the canvas itself, not its size on the screen, so both canvases have
  // as much to draw into.
  const size = await page.$eval('.image-tool-strokes', (canvas) => {
    const { width, height } = canvas as HTMLCanvasElement;
    return { width, height };
  });
  await bare.evaluate(bareCanvas, size);
  const floor = await brush(bare, 'canvas');
  const told = ({ median, p95 }: FrameTimes) => `${median.toFixed(1)} ms (95 % under ${p95.toFixed(1)} ms)`;
  console.log(
    `a frame while brushing ${points} points: bare canvas ${told(floor)}, ours ${told(ours)}; ` +
      `${(ours.median / floor.median).toFixed(2)} × (at most 1.5); ${writes} document write (at most 1)`,
  );
} finally {
  // Closed first, because the setup may still use the folders that are removed after it.
  await setup.close();
  removal.remove();
  rmSync(models, { recursive: true });
  for (const work of cleanups) work();
}

async function placeNodes(): Promise<void> {
  const sourcePath = media.picture('photo.png', 'testsrc2=s=4000x3000');
  // Asks for the revision before each write, since the import moves it on before the patch is
  // sent. A refusal throws with the start of the answer, cut at 500 characters.
  const ask = async (path: string, body: object) => {
    const { revision: expectedRevision } = await stored();
    const answer = await setup.request(path, { projectId: 'default', expectedRevision, ...body });
    if (!(answer as { ok: boolean }).ok) throw new Error(JSON.stringify(answer).slice(0, 500));
  };
  await ask('/api/assets/import', { kind: 'image', nodeId: PHOTO, sourcePath });
  // Forty in a row, from x 1200 on: note 41 is the second of the second row, at x 1600 and y 320.
  // With 1000 notes that makes 25 rows.
  const notes = Array.from({ length: NODES }, (_, index) => ({
    id: `text${index}`,
    type: 'text',
    data: { title: `${index}`, text: 'a note' },
    position: { x: 1200 + (index % 40) * 400, y: Math.floor(index / 40) * 320 },
    size: { width: 320, height: 240 },
  }));
  // The patch replaces the whole list, so the photo just imported has to be read back and put in
  // front, or it would be lost.
  const value = [...(await stored()).document.nodes, ...notes];
  await ask('/api/canvas/patch', {
    action: 'bench',
    summary: 'nodes',
    patch: [{ op: 'replace', path: '/nodes', value }],
  });
}

/** Once the page has measured the photo. */
async function quietRevision(): Promise<number> {
  // Two readings 1.5 s apart must agree. Starting at -1 means that the first reading is not enough
  // on its own.
  for (let before = -1; ; ) {
    const { revision } = await stored();
    if (revision === before) return revision;
    before = revision;
    await new Promise((resolve) => setTimeout(resolve, 1500));
  }
}

/** Round in a spiral, from the middle of the element. */
async function brush(page: Page, selector: string): Promise<FrameTimes> {
  const { x, y, width, height } = (await (await page.waitForSelector(selector))!.boundingBox())!;
  // Half the shorter side less 10 pixels, so that the widest turn stays on the element.
  const reach = Math.min(width, height) / 2 - 10;
  const [middle, centre] = [x + width / 2, y + height / 2];
  await page.mouse.move(middle, centre);
  await page.mouse.down();
  const times = await measureFrames(page, () =>
    paced(POINTS, (index) => {
      // The distance grows evenly with the index: point 1000 of 2000 lies at half the reach. The
      // angle grows by 1/12 radian a point, which makes about 26 turns in all.
      const far = (reach * index) / POINTS;
      return page.mouse.move(middle + far * Math.cos(index / 12), centre + far * Math.sin(index / 12));
    }),
  );
  await page.mouse.up();
  return times;
}

/**
 * Asks every 100 ms until the first stroke is in the stored document with at least one point,
 * since it may be saved some time after the button is released. The points and the revision come
 * from the same answer, so they belong together.
 */
async function written(before: number): Promise<{ points: number; writes: number }> {
  for (;;) {
    const { document, revision } = await stored();
    const { editorSettings } = document.nodes.find(({ id }) => id === PHOTO)!.data as {
      editorSettings?: { maskStrokes?: { points: object[] }[] };
    };
    const points = editorSettings?.maskStrokes?.[0]?.points.length;
    if (points) return { points, writes: revision - before };
    await new Promise((resolve) => setTimeout(resolve, 100));
  }
}

/** As large as the one on the picture, and nothing else. */
function bareCanvas(size: { width: number; height: number }): void {
  const canvas = document.createElement('canvas');
  Object.assign(canvas, size);
  canvas.style.cssText = 'width: 666px; height: 500px; position: fixed; left: 100px; top: 80px';
  document.body.append(canvas);
  const pen = canvas.getContext('2d')!;
  Object.assign(pen, { strokeStyle: 'rgb(255 80 80 / 60%)', lineWidth: 16, lineCap: 'round' });
  let last: readonly [number, number] = [0, 0];
  canvas.addEventListener('pointermove', ({ offsetX, offsetY }) => {
    // The event gives CSS pixels, while the pen draws in those of the canvas. A canvas 1332 wide
    // and shown at 666 has a scale of 2, so an offset of 100 is drawn at 200.
    const scale = canvas.width / canvas.clientWidth;
    const next = [offsetX * scale, offsetY * scale] as const;
    pen.beginPath();
    pen.moveTo(...last);
    pen.lineTo(...next);
    pen.stroke();
    last = next;
  });
}
