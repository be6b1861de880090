// Workflows of one's own run as they are: from a card, again from it, and by the agent, each with the sizes that it says, also
// by a ComfyUI that its user has started himself and starts anew meanwhile.
import assert from 'node:assert/strict';
import { type ChildProcess, spawn } from 'node:child_process';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { after, before, test } from 'node:test';
import type { ElementHandle, Page } from 'puppeteer-core';
import type { ComfyRunReceipt } from '../config/contracts/comfy/comfy-run.ts';
import type { ComfyPromptGraph } from '../config/contracts/comfy/prompt-graph.ts';
import { enterSmallInternet } from '../local-backend/network/test-public-network.ts';
import { textToImage } from '../server/test-comfy-canvas.ts';
import { startChatEndpoint } from '../stand-ins/chat-endpoint/chat-endpoint.ts';
import { comfyBehaviour, copyComfyFolder } from '../stand-ins/comfy/comfy-folder.ts';
import { type ApplicationSetup, openApplicationSetup } from './application-setup.ts';
import { openCatalogPage } from './catalog-pages.ts';
import { chooseStandIn, heardOf, openChat, sayInChat, seenInChat, toolCall } from './chat.ts';
import { card, takeShot } from './page-actions.ts';
import { nodesOf } from './stored-edit.ts';
import { until } from './until.ts';

/**
 * Each test takes these options, and `before` looks at them as well: where the small network
 * cannot be entered, all are skipped and no application is opened.
 */
const options = { skip: !enterSmallInternet({ addresses: [], hosts: [['comfy.test', '127.0.0.1']] }) };

/**
 * `image` is a link, the name of a node and the number of its output, so the same step can follow
 * a loaded picture as well as a generated one.
 */
const scaled = (image: [string, number], width: number, height: number) => ({
  class_type: 'ImageScale',
  inputs: { image, upscale_method: 'lanczos', width, height, crop: 'disabled' },
});
/** A picture from words, of 512 × 384. */
function words(): ComfyPromptGraph {
  // The workflows below rewire their graph in place, so each calls this for itself instead of
  // sharing one.
  const graph = textToImage({ steps: 2 });
  Object.assign(graph.size!.inputs, { width: 512, height: 384 });
  return graph;
}
const loaded = { class_type: 'LoadImage', inputs: { image: 'example.png' } };
/**
 * Only borrowed for the enlarger, which spreads it and its inputs into new objects and so leaves
 * this one as it is.
 */
const { save } = words();
const PORT = 8188;
const PROMPT = '[data-action-ui-id="canvas.image-node.prompt"]';

/** What each workflow is made of, and the size of its pictures. */
const WORKFLOWS: Readonly<Record<string, { graph: ComfyPromptGraph; makes: readonly [number, number] }>> = {
  'my words': { graph: words(), makes: [512, 384] },
  'my enlarger': {
    graph: {
      loaded,
      large: scaled(['loaded', 0], 768, 576),
      save: { ...save!, inputs: { ...save!.inputs, images: ['large', 0] } },
    },
    makes: [768, 576],
  },
  'my repainter': {
    graph: (() => {
      // Without the size node nothing in the graph states a width or height. The sampler starts
      // from the encoded picture, so the size of the result follows from that picture.
      const { size: _, ...graph } = words();
      graph.sampler!.inputs.latent_image = ['encoded', 0];
      const encoded = { class_type: 'VAEEncode', inputs: { pixels: ['loaded', 0], vae: ['model', 2] } };
      return { ...graph, loaded, encoded };
    })(),
    makes: [512, 384],
  },
  'my two sizes': {
    graph: (() => {
      // Draws at 512 × 384 and enlarges to 1024 × 768; as `save` takes the enlarged picture, that
      // size is expected. Two nodes with a width and a height make it unclear which one a wish for
      // a size means, which the test with the agent uses.
      const graph = words();
      graph.save!.inputs.images = ['large', 0];
      return { ...graph, large: scaled(['picture', 0], 1024, 768) };
    })(),
    makes: [1024, 768],
  },
};

const endpoint = await startChatEndpoint();
const comfy = copyComfyFolder();
/**
 * Stays undefined when the tests are skipped, hence the question mark at its closing.
 */
let setup: ApplicationSetup;
let page: Page;

before(async () => {
  if (options.skip) return;
  setup = await openApplicationSetup();
  // The folder has to be in the environment before the start, since a running application does not
  // take it over from here.
  setup.environment.QUILLION_COMFY_ROOT = comfy.root;
  page = await setup.start();
  await page.waitForSelector('.canvas-view');
});
// The endpoint and the copied folder are made while the module loads, also when all tests are
// skipped, so they are cleared away in any case.
after(async () => {
  await setup?.close();
  await endpoint.close();
  comfy.remove();
});

const press = (id: string) => page.locator(`[data-action-ui-id="canvas.${id}"]:enabled`).click();
/**
 * The newest run comes first: the tests read `[0]` as the one just begun and `at(-1)` as the
 * oldest.
 */
const runs = async (): Promise<ComfyRunReceipt[]> => {
  const listed = await page.evaluate(() => window.localBackend!.comfyRunList!({ projectId: 'default' }));
  return (listed as { runs: ComfyRunReceipt[] }).runs;
};
/** The pictures that lie on the canvas. */
const pictures = async () =>
  (await nodesOf(page)).filter(({ type, data }) => type === 'image' && data.assetId);
/** Has the chosen card generate; answers the picture that comes of it. */
async function nextPicture(what: string) {
  // The ids from before tell the new picture from the old ones, since pictures of the same
  // workflow can have the same prompt and size. The last argument of `until` supplies the state of
  // the newest run.
  const before = (await pictures()).map(({ id }) => id);
  await press('image-node.generate');
  const made = await until(
    async () => (await pictures()).find(({ id }) => !before.includes(id)),
    `the picture of ${what}`,
    async () => (await runs()).slice(0, 1).map(({ status, error, failure }) => ({ status, error, failure })),
  );
  return made!.data;
}

/**
 * Leaves whatever is open, then chooses the card by its header. It can be called in either state
 * of the card: the prompt is opened only if it is not there yet.
 */
async function openWords(nodeId: string): Promise<void> {
  await page.keyboard.press('Escape');
  await page.keyboard.press('f');
  await page.locator(`${card(nodeId)} .node-card-header`).click();
  // A card that shows a picture opens its words when one asks for them.
  await page.waitForSelector(
    '[data-action-ui-id="canvas.node.describe"], [data-action-ui-id="canvas.image-node.model"]',
  );
  if (!(await page.$(PROMPT))) await press('node.describe');
}
const toCanvas = () => page.locator('[data-action-ui-id^="shell.sidebar.canvas."]').click();

test('a workflow is imported, and runs from a card as often as one likes', options, async () => {
  await press('add-node-menu');
  await press('add.image');
  // The canvas holds just this one card, so the first node is it. Its id is kept because the
  // pictures made later are nodes as well.
  const source = await until(async () => (await nodesOf(page))[0]?.id, 'the card');
  await page.waitForSelector('[data-action-ui-id="canvas.image-node.model"]');
  await openCatalogPage(page, 'workflows');
  // One file field serves all uploads, so its handle is fetched once and used again.
  const input = (await page.$('[data-testid="workflow-file"] input')) as ElementHandle<HTMLInputElement>;
  for (const [name, { graph }] of Object.entries(WORKFLOWS)) {
    const file = join(setup.folder, `${name}.json`);
    writeFileSync(file, JSON.stringify(graph));
    // The button is enabled again only when the import before is done; a file given earlier would
    // fall into that one.
    await page.waitForSelector('[data-action-ui-id="catalog.workflow.import"]:enabled');
    await input.uploadFile(file);
    await page.waitForSelector(`[data-workflow-id="user:${name}.json"]`);
  }
  // What ComfyUI saves for its own page alone is offered at no card, and says why.
  const saved = join(setup.folder, 'my layout.json');
  // A layout has `nodes` and `links`, whereas a graph that can run has its nodes by name, each
  // with a `class_type`. The entry therefore asks for the API export.
  writeFileSync(saved, JSON.stringify({ nodes: [{ id: 1, type: 'KSampler' }], links: [] }));
  await page.waitForSelector('[data-action-ui-id="catalog.workflow.import"]:enabled');
  await input.uploadFile(saved);
  await page.waitForSelector('[data-workflow-id="user:my layout.json"] ::-p-text(导出（API）)');
  await toCanvas();
  const titles = new Set<unknown>();
  for (const [name, { makes }] of Object.entries(WORKFLOWS)) {
    for (const time of ['once', 'again']) {
      // Goes back to the first card before each picture. The second round chooses no workflow and
      // so shows that the card has kept its own.
      await openWords(source!);
      if (time === 'once') {
        await press('image-node.model');
        await page.locator(`[role="menu"] ::-p-text(${name})`).click();
        // The words are typed once, for the first workflow, and stay on the card for the others.
        if (name === 'my words') await page.type(PROMPT, 'a yellow hill');
      }
      await takeShot(page, `own-${name.replaceAll(' ', '-')}-${time}`);
      const { width, height, title } = await nextPicture(`${name} ${time}`);
      titles.add(title);
      assert.deepEqual([width, height], makes, `${name} ${time}`);
    }
  }
  // Four workflows, twice each, give eight pictures; a set of eight titles means that no two share
  // one.
  assert.equal(titles.size, 8, 'each has a name of its own');
  // Keeps the two runs of 'my words'. The empty default covers a receipt without a snapshot, which
  // would otherwise fail while being unpacked. As the newest comes first, the last seed is that of
  // the first picture.
  const seeds = (await runs()).flatMap(({ workflowId, executionSnapshot: { sampler } = {} }) =>
    workflowId === 'user:my words.json' ? [sampler?.inputs.seed] : [],
  );
  assert.equal(seeds.at(-1), 7, 'the first picture is the one that the workflow makes');
  // Two runs with two different seeds: the second press did not simply repeat the first picture.
  assert.equal(new Set(seeds).size, 2, 'the next one is another');
});

test('at the cards a workflow has its new name at once, and a deleted one is gone', options, async () => {
  await openCatalogPage(page, 'workflows');
  await page.locator('[data-action-ui-id="catalog.workflow.mine"]').click();
  const open = (name: string) =>
    page
      .locator(`[data-workflow-id="user:${name}.json"] [data-action-ui-id="catalog.workflow.open"]`)
      .click();
  await open('my enlarger');
  // As a person does it: a field that is emptied by a program has its old name again when the page is drawn anew.
  await page.locator('[data-action-ui-id="catalog.workflow.title"]').click({ count: 3 });
  await page.keyboard.type('my magnifier');
  await page.locator('.ui-dialog button ::-p-text(保存信息)').click();
  // The message shows that the name is stored; only then is the dialog closed, and its
  // disappearance awaited, so that the next one opens on a clear page.
  await page.waitForSelector('.ui-dialog ::-p-text(工作流信息已保存。)');
  await page.keyboard.press('Escape');
  await page.waitForSelector('.ui-dialog', { hidden: true });
  await open('my repainter');
  await page.locator('.ui-dialog [data-look="danger"]').click();
  // The first red button only asks; the deletion happens with the one in the alert that follows.
  await page.locator('[role="alertdialog"] [data-look="danger"]').click();
  await page.waitForSelector('[data-workflow-id="user:my repainter.json"]', { hidden: true });
  await toCanvas();
  await openWords((await nodesOf(page))[0]!.id);
  await press('image-node.model');
  // What goes while the menu is open stays in its place, out of use.
  const menu = () =>
    page.$$eval('[role="menuitemradio"]:enabled', (rows) =>
      rows.map(({ textContent }) => textContent).join('\n'),
    );
  // The new name must be there and both old ones gone. A menu that still shows 'my enlarger'
  // beside 'my magnifier' does not count.
  const isRenewed = (names: string) => /my magnifier/.test(names) && !/my enlarger|my repainter/.test(names);
  // The menu is opened once and read again and again, so the change has to reach a menu that is
  // already open.
  await until(async () => isRenewed(await menu()), 'the new name alone', menu);
  await page.keyboard.press('Escape');
});

test('the agent takes the workflow that it is told to, with the sizes that it says', options, async () => {
  await chooseStandIn(page, endpoint);
  await openChat(page);
  const parameters = { width: 640, height: 320 };
  // Two calls with the same wish for a size: the first workflow has one node with a width, the
  // second has two. The ids 'own' and 'unclear' tell their results apart.
  endpoint.play(
    toolCall('image.generate', { prompt: 'an owl', model: 'my words', parameters }, 'own'),
    toolCall('image.generate', { prompt: 'an owl', model: 'my two sizes', parameters }, 'unclear'),
    { pieces: ['Both are there.'] },
  );
  await sayInChat(page, 'With my words, make a picture of an owl of 640 by 320');
  await seenInChat(page, 'Both are there.');
  const own = heardOf(endpoint, 'own');
  assert.ok(own.ok, JSON.stringify(own));
  const owl = (await pictures()).find(({ data }) => data.prompt === 'an owl');
  // The wish of the agent stands above the size in the workflow, so 640 × 320 comes out and not
  // 512 × 384.
  assert.deepEqual([owl?.data.width, owl?.data.height], [640, 320]);
  // Where there are two, it hears what each is called.
  const { errorMessage } = heardOf(endpoint, 'unclear');
  // The message has to offer a name for each of the two widths, such as "ImageScale · width", so
  // that the agent can ask again with the one it means.
  for (const name of ['EmptyLatentImage', 'ImageScale'])
    assert.ok(errorMessage.includes(`is "${name} · width"`), errorMessage);
});

test(
  'a ComfyUI that its user starts anew in the middle of a picture makes the next one',
  options,
  async (t) => {
    // Holds whichever process was started last. The clearing up below reads it when the test ends
    // and so stops the second one, the first being dead by then.
    let byHand: ChildProcess;
    const startByHand = async () => {
      byHand = spawn(join(comfy.root, 'python_embeded', 'python.exe'), [
        join(comfy.root, 'ComfyUI', 'main.py'),
        '--cpu',
      ]);
      // A started process is not yet listening; only an answer from its queue shows that it can be
      // used.
      await until(
        async () => (await fetch(`http://127.0.0.1:${PORT}/queue`)).ok,
        'the ComfyUI started by hand',
      );
    };
    t.after(() => byHand.kill('SIGKILL'));
    await startByHand();
    // Points the application to the ComfyUI that is now running, so the picture goes there.
    await page.evaluate(
      (localComfyUrl) => window.localBackend!.comfyConnectionWrite!({ localComfyUrl }),
      `http://127.0.0.1:${PORT}`,
    );
    // A step of 600,000 milliseconds lasts ten minutes, so the picture is certainly unfinished
    // when the process is killed.
    await comfyBehaviour(PORT, { stepMs: 600_000 });
    await press('image-node.generate');
    // Without this wait the kill could come before the run has begun, and the test would show
    // something else.
    await until(async () => (await runs())[0]!.status === 'running', 'the picture that is begun', runs);
    // SIGKILL ends the process at once, so it cannot report the lost picture; the application has
    // to find that out by itself.
    byHand!.kill('SIGKILL');
    await startByHand();
    await page.waitForSelector('::-p-text(ComfyUI 在生成过程中退出了，请重新生成。)');
    await takeShot(page, 'own-restarted');
    // The same card generates again without a new connection being written: the address is the
    // same, and the new process has to be found under it.
    await nextPicture('the ComfyUI that was started anew');
  },
);
