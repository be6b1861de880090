// One press takes back one thing that one sees, also after films were made.
import assert from 'node:assert/strict';
import { join } from 'node:path';
import { after, test } from 'node:test';
import type { CanvasNode } from '../config/contracts/canvas-document.ts';
import type { ProjectSnapshot } from '../config/contracts/project-answers.ts';
import { enterSmallInternet } from '../local-backend/network/test-public-network.ts';
import { addClipProduct, CLIP_WEIGHT } from '../server/test-clip-product.ts';
import { installProduct, placeWeight } from '../server/test-product-installation.ts';
import { copyComfyFolder } from '../stand-ins/comfy/comfy-folder.ts';
import { browserCanvas } from './canvas-page.ts';
import { action, card, takeShot } from './page-actions.ts';
import { until } from './until.ts';

// The tests exist only where this call answers with true; otherwise nothing in this block runs,
// not even the copying of folders.
if (enterSmallInternet({ addresses: [], hosts: [['comfy.test', '127.0.0.1']] })) {
  const comfy = copyComfyFolder();
  const product = installProduct({ change: addClipProduct });
  const models = join(comfy.root, 'ComfyUI', 'models');
  product.placeWeights(join(models, 'checkpoints'));
  placeWeight(join(models, 'checkpoints', `${CLIP_WEIGHT}.safetensors`));
  after(comfy.remove);
  after(product.remove);
  // Both folders are named in the environment before the canvas is opened, so that what starts
  // with it can already find them.
  Object.assign(process.env, { QUILLION_COMFY_ROOT: comfy.root, QUILLION_RESOURCE_ROOT: product.root });
  const { setup, page } = await browserCanvas({ after });
  await setup.request('/api/models/config', { roots: [models] }, 'PUT');

  const stored = async () => (await setup.request('/api/projects/default')) as ProjectSnapshot;
  const nodeOf = async (id: string) => (await stored()).document.nodes.find((node) => node.id === id)!;
  const press = (id: string) => page.locator(`[data-action-ui-id="${id}"]:enabled`).click();
  const mediaRoute = { source: 'local', providerId: 'comfyui', modelId: 'filmer', productId: 'filmer' };
  const shot = {
    id: 'shot',
    type: 'clip',
    position: { x: 0, y: 0 },
    size: { width: 440, height: 300 },
    data: {
      clipTitle: 'shot',
      startTime: 0,
      endTime: 5,
      duration: 5,
      status: 'idle',
      prompt: 'a fox',
      mediaRoute,
    },
  };
  // The film card ends at x = 440 and the note begins at 520, so neither covers the header by
  // which the other is clicked or dragged.
  const note = {
    id: 'note',
    type: 'text',
    position: { x: 520, y: 0 },
    size: { width: 350, height: 260 },
    data: { title: 'note', text: 'Snow' },
  };

  // Takes the asset id of the film that is to be replaced, or undefined for the first one. A card
  // that has a film needs one more press before it can generate. The old id also keeps the wait
  // from ending at once, since the card may still say completed from the last time.
  async function makeFilm(before: unknown): Promise<void> {
    await page.locator('.native-canvas-active[data-node-id="shot"] .node-card-header').click();
    if (before) await press('canvas.node.describe');
    await press('canvas.video-node.generate');
    await until(async () => {
      const { data } = await nodeOf('shot');
      // Its last frame comes in after it.
      return data.status === 'completed' && data.assetId !== before && !data.pendingClipRun;
    }, 'the film');
  }
  // Drags the header with the real mouse, 100 to the right and 20 down on the screen, in several
  // steps as a hand would. How far that is on the canvas depends on the zoom, so only a change of
  // x is asked for.
  async function moveNote(): Promise<void> {
    const before = (await nodeOf('note')).position;
    const header = await page.waitForSelector('.native-canvas-active[data-node-id="note"] .node-card-header');
    const { x, y } = (await header!.boundingBox())!;
    await page.mouse.move(x + 40, y + 8);
    await page.mouse.down();
    await page.mouse.move(x + 140, y + 28, { steps: 6 });
    await page.mouse.up();
    await until(async () => (await nodeOf('note')).position.x !== before.x, 'the moved note');
  }
  /** What a person sees of it. */
  const seen = async () => {
    const { nodes } = (await stored()).document;
    // The position counts for the note alone; other cards give false there. Status, title and
    // revision are left out, so a change of those alone doesn't count as something seen.
    const view = ({ id, position, data }: CanvasNode) => [
      id,
      id === 'note' && position,
      data.assetId,
      data.prompt,
    ];
    return JSON.stringify(nodes.map(view).sort());
  };

  test('a film that was made anew is taken back by one press; each press changes something', async () => {
    // Two edits, one for each card, so that each is a step of its own: the note is taken back
    // before the shot.
    for (const node of [shot, note]) await setup.edit('/api/canvas/add-node', { node });
    await page.waitForSelector('[data-node-id="shot"]');
    await page.keyboard.press('f');
    await makeFilm(undefined);
    const first = (await nodeOf('shot')).data.assetId;
    await moveNote();
    const { data } = await nodeOf('shot');
    // Prompt and title change in one edit and are taken back together, as the step called "the
    // words".
    await setup.edit('/api/canvas/update-node', {
      nodeId: 'shot',
      patch: { data: { ...data, prompt: 'an owl', title: 'owl' } },
    });
    // The page has to know the new words before it makes the next film, or it would work from the
    // old ones.
    await page.waitForSelector('[data-node-id="shot"] .node-card-header ::-p-text(owl)');
    await makeFilm(first);
    const last = await seen();
    // A pile of what was seen, the newest state on top. Each undo adds one, so six steps back make
    // seven entries.
    const states = [last];
    await takeShot(page, 'undo-before');

    const step = async (name: 'undo' | 'redo', what: string) => {
      const before = await seen();
      await press(`canvas.${name}`);
      // Cards may write as well meanwhile, so another revision alone says nothing.
      await until(async () => (await seen()) !== before, `${name}: ${what}`);
      // Whatever the cards write by themselves now must not end the way forward.
      await new Promise((resolve) => setTimeout(resolve, 700));
    };
    // The six things in reverse order of their making. A step that changed nothing to be seen
    // would let the wait run out, and this is how an idle press is found.
    for (const taken of ['the new film', 'the words', 'the move', 'the first film', 'the note', 'the shot']) {
      await step('undo', taken);
      states.push(await seen());
      // The card returns to its first film, not to having none.
      if (taken === 'the new film') assert.equal((await nodeOf('shot')).data.assetId, first);
    }
    // The top is the present state. It is removed, and the redo has to lead exactly to the one
    // below it, down to the state from before the first undo.
    while (states.length > 1) {
      states.pop();
      await step('redo', `step ${states.length}`);
      assert.equal(await seen(), states.at(-1));
    }
  });

  test('a further picture of a card is taken back before the words that it was made from', async () => {
    const workflowId = 'bundled:text-to-image.json';
    const mediaRoute = { source: 'local', providerId: 'comfyui', modelId: workflowId, workflowId };
    const title = 'picture';
    const picture = {
      id: title,
      type: 'image',
      position: { x: 0, y: 600 },
      size: { width: 350, height: 300 },
      data: { title, status: 'idle', slots: [], currentSlotIndex: 0, prompt: 'a fox', mediaRoute },
    };
    // The films of the test before are still in the project. Their ids are noted so that only
    // pictures made from here on are counted.
    const others = new Set((await stored()).document.nodes.map(({ id }) => id));
    await setup.edit('/api/canvas/add-node', { node: picture });
    // The prompt of the card and the number of new nodes that hold an asset, in one text: "an owl,
    // 2" means the new words and two pictures.
    const shown = async () => {
      const { nodes } = (await stored()).document;
      const made = nodes.filter(({ id, data }) => data.assetId && !others.has(id));
      return `${(await nodeOf(title)).data.prompt}, ${made.length}`;
    };
    const shows = (expected: string) => until(async () => (await shown()) === expected, expected, shown);
    await page.keyboard.press('f');
    await page.locator(`${card(title)} .node-card-header`).click();
    await press('canvas.image-node.generate');
    await page.waitForSelector(`${card(title)} img`);
    // The first picture has to be stored before the words change, so that the history has the two
    // as separate steps.
    await shows('a fox, 1');
    await page.locator(action('canvas.image-node.prompt')).fill('an owl');
    await press('canvas.image-node.generate');
    await shows('an owl, 2');
    // The button can be pressed again only when the card is done, and only then does the undoing
    // begin.
    await page.waitForSelector(`${action('canvas.image-node.generate')}:enabled`);
    // The second picture goes first, then the words it was made from, then the first picture. The
    // card itself stays, with its first prompt and no picture.
    for (const expected of ['an owl, 1', 'a fox, 1', 'a fox, 0']) {
      await press('canvas.undo');
      await shows(expected);
    }
    // The same way forward: the picture, the words, the further picture, one press for each.
    for (const expected of ['a fox, 1', 'an owl, 1', 'an owl, 2']) {
      await press('canvas.redo');
      await shows(expected);
    }
  });
}
