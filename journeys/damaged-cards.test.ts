// Cards of every kind whose data somebody has damaged, and cards of kinds that this version doesn't know: all are there, and
// an edit of one changes nothing of the others.
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { requireDocument } from '../config/canvas-model/document/document-validator.ts';
import { defaultNodeSize, NODE_KINDS } from '../config/canvas-model/kinds/kinds.ts';
import type { CanvasNode } from '../config/contracts/canvas-document.ts';
import { NODE_DATA_NAMES } from '../config/contracts/node-data/node-data.ts';
import type { ProjectSnapshot } from '../config/contracts/project-answers.ts';
import { openBrowserSetup } from './browser-setup.ts';

/** Wrong wherever a text, a number, a list or a record should be. */
const DAMAGES: readonly unknown[] = [7, 'x', { a: 1 }];

/** Canvases of earlier versions held these; the store brings them up to date, and refuses what it can't. */
const MIGRATED = ['sticker', 'script'];

/** They become cards of their plug-ins when they are opened, and hold there what they held. */
const FORMER_EDITORS = ['clip_studio', 'director_stage', 'comfyui'];

const ACROSS = 6;

const fits = (node: CanvasNode): boolean => {
  try {
    requireDocument({ nodes: [node], edges: [] });
    return true;
  } catch {
    return false;
  }
};

/** As much damage as the store takes: what it checks stays sound. */
function damagedNode(type: string, damage: unknown, index: number): CanvasNode {
  const node = (data: object): CanvasNode => ({
    id: `${type}-${index}`,
    type,
    position: { x: 0, y: 0 },
    size: defaultNodeSize(type),
    data: data as CanvasNode['data'],
  });
  let data: object = NODE_KINDS.find(({ id }) => id === type)?.newData?.() ?? {};
  for (const name of NODE_DATA_NAMES) {
    if (Object.hasOwn(data, name)) continue;
    const worse = { ...data, [name]: damage };
    if (fits(node(worse))) data = worse;
  }
  return node(data);
}

test('damaged and unknown cards are shown, and survive an edit beside them', async (context) => {
  const setup = await openBrowserSetup();
  context.after(() => setup.close());
  await (await setup.open()).close();
  const types = [...NODE_KINDS.map(({ id }) => id).filter((id) => !MIGRATED.includes(id)), 'hologram'];
  const nodes = types
    .flatMap((type) => DAMAGES.map((damage, index) => damagedNode(type, damage, index)))
    .filter(fits)
    .map((node, index) => ({
      ...node,
      position: { x: (index % ACROSS) * 500, y: Math.floor(index / ACROSS) * 650 },
    }));
  await setup.edit('/api/canvas', () => ({
    document: { nodes, edges: [], viewport: { x: 20, y: 20, zoom: 0.5 } },
  }));
  const stored = async () => ((await setup.request('/api/projects/default')) as ProjectSnapshot).document;
  const before = await stored();

  const page = await setup.open({ viewport: { width: 1900, height: 3900 } });
  const faults: unknown[] = [];
  page.on('pageerror', (error) => faults.push(error));
  for (const { id } of nodes) {
    const card = await page.waitForSelector(`[data-node-id="${id}"]`);
    const { x, y } = (await card!.boundingBox())!;
    // Its panels read the most. The title of a group folds it.
    await page.mouse.click(x + 60, y + 6);
    await page.evaluate(() => new Promise(requestAnimationFrame));
  }
  assert.deepEqual(faults, []);
  const now = new Map((await stored()).nodes.map(({ id, data }) => [id, data]));
  for (const { id, type, data } of before.nodes) {
    const kept = now.get(id)!;
    assert.deepEqual(FORMER_EDITORS.includes(type) ? kept.legacyPluginState : kept, data, id);
  }
});

test('a card that can’t be drawn says so in its place, and all around it can be worked with', async (context) => {
  const setup = await openBrowserSetup();
  context.after(() => setup.close());
  const page = await setup.open();
  await page.evaluate(() => {
    const { createElement } = Document.prototype;
    Document.prototype.createElement = function (this: Document, name: string, options?: unknown) {
      if (name === 'table') throw new Error('no tables today');
      return createElement.call(this, name, options as ElementCreationOptions);
    } as typeof createElement;
  });
  const card = (id: string, type: string, x: number, data: object) => ({
    id,
    type,
    position: { x, y: 0 },
    size: { width: 320, height: 220 },
    data: data as CanvasNode['data'],
  });
  await setup.edit('/api/canvas', () => ({
    document: {
      nodes: [
        card('broken', 'table', 0, { title: 'Prices', columns: ['a'], rows: [['1']] }),
        card('sound', 'text', 360, { title: 'Words', text: 'Still here' }),
      ] as CanvasNode[],
      edges: [],
      viewport: { x: 40, y: 90, zoom: 1 },
    },
  }));
  await page.waitForSelector('[data-node-id="sound"] ::-p-text(Still here)');
  await page.waitForSelector('[data-node-id="broken"] .part-failure');
  await page.click('[data-node-id="broken"]', { offset: { x: 12, y: 12 } });
  await page.keyboard.press('Delete');
  await page.waitForSelector('[data-node-id="broken"]', { hidden: true });
  assert.ok(await page.$('[data-node-id="sound"]'));
});
