// Takes the picture of the README from the running application: a film in the making, on a canvas.
// `node scripts/make-readme-picture.ts`
import { join } from 'node:path';
import { setTimeout } from 'node:timers/promises';
import type { CanvasDocument, CanvasNode } from '../config/contracts/canvas-document.ts';
import type { ProjectSnapshot } from '../config/contracts/project-answers.ts';
import { openBrowserSetup } from '../journeys/browser-setup.ts';
import { action, card, fileDialog } from '../journeys/page-actions.ts';
import { until } from '../journeys/until.ts';

const MEDIA = join(import.meta.dirname, '../renderer/public/nimbra-playground-2');
const FILE = join(import.meta.dirname, 'readme-picture.webp');
const PROJECT = 'harbour';

type Place = Pick<CanvasNode, 'position' | 'size'> & { title: string };
/**
 * Without a size a card is 350 by 197, close to 16:9. The media stand in steps of 390 and 237,
 * which leaves 40 between them both ways.
 */
const place = (title: string, x: number, y: number, width = 350, height = 197): Place => ({
  title,
  position: { x, y },
  size: { width, height },
});
/** By the name of the file. */
const CARDS: Readonly<Record<string, Place>> = {
  '05.jpg': place('Before dawn', 0, 300),
  '07.jpg': place('First light', 390, 300),
  '09.jpg': place('The sun rises', 780, 300),
  '18.jpg': place('Night', 0, 537),
  '19.jpg': place('Blue hour', 390, 537),
  '21.jpg': place('Late evening', 780, 537),
  '01.mp4': place('Opening shot', 1220, 300),
  '36.mp3': place('Waves and bells', 1220, 537),
};
const text = (id: string, at: Place, words: string): CanvasNode => ({
  id,
  type: 'text',
  position: at.position,
  size: at.size,
  sizeMode: 'manual',
  data: { title: at.title, text: words, status: 'ready' },
});
const NODES: CanvasNode[] = [
  text(
    'idea',
    place('The idea', 0, 0, 700, 210),
    'A film of one minute, without words.\nThe light changes and nothing else: night, blue hour, sunrise.\nEach shot is a picture first, and becomes a film once it is right.',
  ),
  {
    id: 'shots',
    type: 'table',
    position: { x: 1220, y: 0 },
    size: { width: 350, height: 210 },
    sizeMode: 'manual',
    data: {
      title: 'Shots',
      columns: ['Shot', 'Light', 'Seconds'],
      rows: [
        ['Opening', 'Night', '12'],
        ['Boats', 'Blue hour', '20'],
        ['Sunrise', 'First sun', '28'],
      ],
    },
  },
  text(
    'note',
    place('For the sound', 740, 0, 390, 210),
    'Waves, close.\nOne bell, far away, when the sun comes.\nNo music before that.',
  ),
];

const setup = await openBrowserSetup({ hearsRequests: true });
try {
  const initialDocument: CanvasDocument = { version: 1, title: 'Harbour at dawn', nodes: NODES, edges: [] };
  // The text cards and the table come with the new project. The media are added later through the
  // page, so that they are imported as a user would do it.
  await setup.request('/api/projects', { projectId: PROJECT, initialDocument });
  // The page is laid out at 1280 by 800 and drawn at one and a half times that, so the picture has
  // 1920 by 1200 pixels.
  const page = await setup.open({
    search: `?project=${PROJECT}`,
    look: { theme: 'light', language: 'en' },
    viewport: { width: 1280, height: 800, deviceScaleFactor: 1.5 },
  });
  // The browser asks before it leaves a page that still writes how large its cards are.
  page.on('dialog', (dialog) => void dialog.accept());
  // Asks the service for the project anew each time, so the steps below see what has arrived there
  // and not only what the page shows.
  const nodes = async () =>
    ((await setup.request(`/api/projects/${PROJECT}`)) as ProjectSnapshot).document.nodes;
  await page.locator(action('canvas.add-node-menu')).click();
  const files = await fileDialog(page, () =>
    page.locator('[role="menuitem"] ::-p-text(Import files)').click(),
  );
  await files.accept(Object.keys(CARDS).map((name) => join(MEDIA, name)));
  // An imported card carries its file's name as title, which is how it is recognised. As long as
  // one of the eight is absent this yields false and the waiting goes on; then it yields the cards
  // themselves.
  const media = await until(async () => {
    const found = (await nodes()).filter(({ data }) => Object.hasOwn(CARDS, String(data.title)));
    return found.length === Object.keys(CARDS).length && found;
  }, 'the pictures, the film and the sound');
  for (const { id, data } of media as CanvasNode[]) {
    // The title belongs into the card's data, position and size beside it, so the place is taken
    // apart. The rest of the data is sent along unchanged.
    const { title, ...where } = CARDS[String(data.title)]!;
    const patch = { ...where, data: { ...data, title } };
    await setup.edit('/api/canvas/update-node', { nodeId: id, patch }, PROJECT);
  }
  // Read again after the renaming: from here on the cards are found by their new titles, no longer
  // by the names of the files.
  const byTitle = new Map((await nodes()).map(({ id, data }) => [data.title, id]));
  const ports = { sourcePortId: 'canvas-source', targetPortId: 'canvas-target' };
  // The line runs from the sunrise picture to the film, in keeping with the card that says each
  // shot is a picture first.
  const ends = { sourceNodeId: byTitle.get('The sun rises'), targetNodeId: byTitle.get('Opening shot') };
  const answer = await setup.edit(
    '/api/canvas/add-edge',
    { edge: { id: 'film', ...ends, ...ports } },
    PROJECT,
  );
  // Better to stop here than to take a picture in which the line is absent.
  if (!answer.ok) throw new Error(JSON.stringify(answer));
  // As somebody finds it who opens the project.
  await page.reload();
  // After the reload the canvas is built again; the film's element shows that its cards are there
  // to be clicked.
  await page.waitForSelector(`${card(byTitle.get('Opening shot')!)} video`);
  await page.locator('button[aria-label="Show everything"]').click();
  // Clicking the picture picks its card. The next line waits until its erase tool can be used, so
  // the tools are in the image too.
  await page.locator(`${card(byTitle.get('First light')!)} img`).click();
  await page.waitForSelector(`${action('canvas.image-node.tool-erase')}:enabled`);
  await page.evaluate(() => document.fonts.ready);
  // The pointer still rests on the clicked card; in the corner it leaves no hover effect there.
  await page.mouse.move(0, 0);
  // Not until the network is idle: it never is while a film could be played on.
  await page.waitForFunction(() => {
    // An empty list would pass as well, which is why the film was waited for first. For a film, a
    // state above 1 means that the current frame can be shown.
    const pictures = [...document.querySelectorAll('img')].every(({ complete }) => complete);
    return pictures && [...document.querySelectorAll('video')].every(({ readyState }) => readyState > 1);
  });
  await setTimeout(1000);
  // Puppeteer's type wants a path with a known ending, while `join` gives a plain string.
  await page.screenshot({ path: FILE as `${string}.webp`, type: 'webp', quality: 80 });
} finally {
  // Also reached when a step fails, so the setup does not stay open.
  await setup.close();
}
