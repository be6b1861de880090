// A person chooses a model, writes a prompt and presses generate.
import assert from 'node:assert/strict';
import { existsSync, mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { after, before, test } from 'node:test';
import type { Page } from 'puppeteer-core';
import type { JsonObject } from '../config/contracts/json-values.ts';
import type { LocalInferenceSnapshot } from '../config/contracts/models/inference-activity.ts';
import type { ProjectSnapshot } from '../config/contracts/project-answers.ts';
import { enterSmallInternet } from '../local-backend/network/test-public-network.ts';
import { MODEL_CATALOG_CHANGED_EVENT } from '../renderer/settings/model-catalog-event.ts';
import { textToImage } from '../server/test-comfy-canvas.ts';
import { type ComfyFolder, comfyBehaviour, copyComfyFolder } from '../stand-ins/comfy/comfy-folder.ts';
import { installCosyVoice } from '../stand-ins/voice-runtimes/voice-runtimes.ts';
import { paintingAdapter } from '../stand-ins/workers/worker-resources.ts';
import { type BrowserSetup, openBrowserSetup } from './browser-setup.ts';
import { action, card, takeShot } from './page-actions.ts';
import { until } from './until.ts';

/** Where the managed ComfyUI answers. */
const COMFY_PORT = 18188;
/**
 * The tests up to the one with the late workflow share this project, so each finds the cards as
 * the one before left them.
 */
const PROJECT = 'snow';
// In a network of its own, so that nobody else's ComfyUI has that port.
enterSmallInternet({ addresses: [], hosts: [['comfy.test', '127.0.0.1']] });

let comfy: ComfyFolder;
let setup: BrowserSetup;
before(async () => {
  // Slow steps leave time to see a percentage and to cancel. Later tests change the pace through
  // comfyBehaviour while ComfyUI runs.
  comfy = copyComfyFolder({ stepMs: 1000 });
  setup = await openBrowserSetup({ hearsRequests: true });
});
after(async () => {
  // If the preparation failed, one or both of these were never set.
  await setup?.close();
  comfy?.remove();
});

/**
 * A bare image card without prompt or model. It is 350 wide, so cards placed at index * 400 have a
 * gap of 50 between them.
 */
const node = (id: string, x = 0) => ({
  id,
  type: 'image',
  position: { x, y: 0 },
  size: { width: 350, height: 300 },
  data: { title: id, status: 'idle', slots: [], currentSlotIndex: 0 },
});
/**
 * Reads what the server has stored. The page may show a change earlier, so tests that need the
 * stored state wait with until around this.
 */
const stored = async (projectId = PROJECT) =>
  ((await setup.request(`/api/projects/${projectId}`)) as ProjectSnapshot).document.nodes;
/**
 * Throws for an id that is not in the project, since there is no data to read then.
 */
const dataOf = async (nodeId: string, projectId = PROJECT) =>
  (await stored(projectId)).find(({ id }) => id === nodeId)!.data;

/** With the fox selected, and its words open. */
async function showBoard(projectId = PROJECT, watch?: () => void): Promise<Page> {
  const page = await setup.open({
    search: `?project=${projectId}`,
    look: { language: 'en' },
    inPrivate: true,
    watch,
  });
  // An open dialog blocks the page until somebody answers it, which would leave the test hanging.
  page.on('dialog', (dialog) => void dialog.accept());
  await page.locator(`${card('fox')} .node-card-header`).click();
  // Depending on the card, selecting it opens the composer at once or shows a button for it. The
  // selector takes whichever comes first.
  const words = await page.waitForSelector(`.node-composer, ${action('canvas.node.describe')}`);
  // Only the button has to be clicked. Either way the composer is there when the page is handed
  // back.
  if (await words!.evaluate((each) => each.matches('button'))) await words!.click();
  await page.waitForSelector('.node-composer');
  return page;
}
async function chooseModel(page: Page): Promise<void> {
  // As long as a finger presses: what was written before is stored meanwhile, and its card may get another size.
  await page.locator(`${action('canvas.image-node.model')}:enabled`).click({ delay: 300 });
  await page.locator(action('canvas.composer.model')).click();
}
/** The page hears of ComfyUI's workflows last of all models. */
function delayWorkflows(): void {
  // This uses window, so it has to run inside the page, where the constants of this file do not
  // exist. The real fetch is kept, because the replacement ends by calling it.
  const { fetch } = window;
  window.fetch = async (...request) => {
    // The $ limits the delay to the list itself: /api/comfyui/workflows waits four seconds,
    // /api/comfyui/workflows/import does not.
    const isLate = /\/api\/comfyui\/workflows$/.test(String(request[0]));
    if (isLate) await new Promise((resolve) => setTimeout(resolve, 4000));
    return fetch(...request);
  };
}
async function openComfySettings(page: Page): Promise<void> {
  await page.keyboard.down('Control');
  await page.keyboard.press(',');
  // Without letting go of Control, the next keys and clicks would count as shortcuts.
  await page.keyboard.up('Control');
  await page.locator(action('settings-comfyui')).click();
}
/** The page shows how far ComfyUI is, which has to work slowly by then. */
const seePercent = (page: Page) => until(() => page.$('.media-operation-percent'), 'the percentage');

test('without ComfyUI the menu of models leads to where its folder is chosen, and offers its models from then on', async () => {
  // These two cards are used by the following tests too: fox is generated by hand, owl is filled
  // while no page is open.
  const initialDocument = { version: 1, title: 'Snow', nodes: [node('fox'), node('owl', 800)], edges: [] };
  await setup.request('/api/projects', { projectId: PROJECT, initialDocument });
  // With the workflows arriving late, the page has to cope with the time in which it knows of
  // none.
  const page = await showBoard(PROJECT, delayWorkflows);
  // From the card the keyboard goes on to the prompt.
  await page.keyboard.press('Enter');
  await page.keyboard.type('a fox in the snow');
  await page.locator(`${action('canvas.image-node.first-model')}:enabled`).click();
  const ways = await page.waitForSelector('.composer-models');
  await takeShot(page, 'missing');
  const text = await ways!.evaluate((menu) => menu.textContent!);
  assert.match(text, /ComfyUI/);
  // The name of the bundled workflow may not appear while there is no ComfyUI to run it, and an
  // ideograph would mean that a text was left untranslated.
  assert.doesNotMatch(text, /picture from words|[\u4e00-\u9fff]/);
  await page.locator(action('canvas.composer.set-up-comfyui')).click();
  await (await page.waitForSelector(action('settings-comfyui-root')))!.type(comfy.root);
  await takeShot(page, 'settings');
  await page.keyboard.press('Enter');
  const saved = () => setup.request('/api/comfyui/managed-root') as Promise<{ root: string }>;
  // The settings are stored after the key press, so the server is asked until it names the new
  // folder.
  await until(async () => (await saved()).root === comfy.root, 'the folder of ComfyUI');
  await page.locator(action('settings.close')).click();
  await chooseModel(page);
  // The choice has to reach the project before the page closes, because the next tests open the
  // card again and generate with it.
  await until(async () => (await dataOf('fox')).mediaRoute, 'the model of the card');
  await page.close();
});

test('a folder that is being typed stays when the stored settings come late', async () => {
  const page = await showBoard();
  // A promise that is settled from outside: the answer with the stored settings is held back until
  // the test calls answer().
  const { promise: isTyped, resolve: answer } = Promise.withResolvers<void>();
  const late = { contentType: 'application/json', body: '{"localComfyUrl":"http://late.test"}' };
  await page.setRequestInterception(true);
  page.on('request', (request) => {
    // Once interception is on, a request goes nowhere until it is continued or answered. Therefore
    // all others are passed on at once, and only the one for the connection waits.
    const isHeld = request.url().endsWith('/api/comfyui/connection');
    void (isHeld ? isTyped.then(() => request.respond(late)) : request.continue());
  });
  await openComfySettings(page);
  const folder = await page.waitForSelector(action('settings-comfyui-root'));
  await folder!.type('/elsewhere');
  // Only now, with the path already typed, do the stored settings arrive.
  answer();
  const address = (await page.$(action('settings-comfyui-address')))!;
  const written = (field: typeof address) => field.evaluate((input) => (input as HTMLInputElement).value);
  // The address in the other field proves that the late answer was taken in. Without waiting for
  // it, the check of the folder could pass simply because nothing had arrived yet.
  await until(async () => (await written(address)) === 'http://late.test', 'the stored address');
  assert.equal(await written(folder!), '/elsewhere');
  // A field that is left is stored, also when its page closes.
  await folder!.click({ count: 3 });
  // Puts the real folder back, as the tests below need ComfyUI again.
  await folder!.type(comfy.root);
  await page.close();
});

test('step by step a picture is made, also after one was cancelled', async () => {
  const page = await showBoard();
  // Has to watch before anything is started, or the first step could be missed.
  const seen = await watchSteps(page);
  await page.focus(action('canvas.image-node.prompt'));
  await page.keyboard.down('Control');
  await page.keyboard.press('Enter');
  await page.keyboard.up('Control');
  // Cancels only after a percentage was seen, so that it is a run at work that gets cancelled and
  // not one still being prepared.
  await seePercent(page);
  await page.locator(action('canvas.media-operation.cancel')).click();
  await page.waitForSelector(`${card('fox')} ::-p-text(Cancelled)`);
  await takeShot(page, 'cancelled');
  // The page shows it before it is stored.
  const { prompt, status } = (await until(async () => {
    const data = await dataOf('fox');
    return (data.generationFailure as JsonObject).status === 'cancelled' && data;
  }, 'the end of it in the project')) as JsonObject;
  // Cancelling keeps the prompt and leaves the card idle, ready for another try; the end is told
  // only in generationFailure.
  assert.deepEqual([prompt, status], ['a fox in the snow', 'idle']);
  // From here on the steps take no time, as nothing has to be caught in the middle any more.
  await comfyBehaviour(COMFY_PORT, { stepMs: 0 });
  // Another window is at it. The card still tells of the last time.
  const claim = { projectId: PROJECT, canvasId: PROJECT, nodeId: 'fox', holder: 'another window' };
  // While another holder has the claim on this card, pressing generate must be refused with a
  // message. Releasing with the same claim makes way for the try that succeeds.
  await setup.request('/api/media/generation-claim', claim);
  await page.locator(`${action('canvas.image-node.generate')}:enabled`).click();
  await page.waitForSelector('.composer-failure ::-p-text(This card is being generated.)');
  await setup.request('/api/media/generation-release', claim);
  await page.locator(`${action('canvas.image-node.generate')}:enabled`).click();
  await until(() => page.$(`${card('fox')} img`), 'the picture');
  await takeShot(page, 'picture');
  // How long it waits in between, and whether ComfyUI always answers in time, depends on the machine.
  const steps = [...seen].filter((step) => !/waiting|lost sight/i.test(step));
  assert.deepEqual(steps, ['Getting ready', 'Generating', 'percent', 'Writing to the canvas']);
  // What was filtered out must have been there at least once: with four steps left, seen needs
  // five or more.
  assert.ok(seen.size > steps.length, 'it never waited');
  await page.close();
});

test('after a restart the picture is there, what was made meanwhile too, and so is the model', async () => {
  // The files of the project stay while the server is replaced, so what is found afterwards was
  // really stored.
  await setup.stopServer();
  await setup.startServer();
  // No page is open at this time, so only the server knows of the picture; the page opened next
  // has to bring it to the card.
  await makePicture('owl');
  const page = await showBoard();
  await page.waitForSelector(`${card('fox')} img`);
  // Its name is known once the models are read.
  await page.waitForSelector(`${action('canvas.image-node.model')} ::-p-text(ComfyUI: picture from words)`);
  await until(async () => (await dataOf('owl')).status === 'ready', 'what was made meanwhile');
  // Still just fox and owl: the result went into its own card and did not add another.
  assert.equal((await stored()).length, 2);
  await page.close();
});

test('a workflow that comes while the models are open moves none of them from under the pointer', async () => {
  const page = await showBoard();
  await page.locator(`${action('canvas.image-node.model')}:enabled`).click();
  // While the menu is still opening its rows move anyway, and places measured then would be worth
  // nothing.
  const menu = await page.waitForSelector('.composer-models[data-motion-state="open"]');
  // Gives the top edge of each row under its text, such as { "Model A": 120, "Model B": 160 }.
  const places = () =>
    menu!.$$eval('[role^="menuitem"]', (rows) =>
      Object.fromEntries(rows.map((row) => [row.textContent, row.getBoundingClientRect().top])),
    );
  const before = await places();
  const dataBase64 = Buffer.from(JSON.stringify(textToImage())).toString('base64');
  await setup.request('/api/comfyui/workflows/import', { filename: 'a-first.json', dataBase64 });
  // The import went to the server directly, past the page, so the page is told by the event that
  // its own settings would send. The name is handed over as an argument because the function runs
  // in the browser.
  await page.evaluate((name) => dispatchEvent(new Event(name)), MODEL_CATALOG_CHANGED_EVENT);
  await menu!.waitForSelector('::-p-text(a-first)');
  await takeShot(page, 'late-model');
  const after = await places();
  // Writing the old places over the new ones must change nothing. A new row is allowed: { a: 10 }
  // over { a: 10, b: 40 } stays the same. Had a moved to 40, the left side would say 10 and
  // differ; a vanished row would differ too.
  assert.deepEqual({ ...after, ...before }, after);
  await page.close();
});

test('a text is spoken by the program that the user has for it, and plays in its card', async () => {
  const models = join(comfy.root, 'speech');
  const program = await installCosyVoice(join(models, 'program'));
  // The program lies below this folder, so it can be found there once the folder is among the
  // model roots.
  await setup.request('/api/models/config', { roots: [models] }, 'PUT');
  const data = { title: 'fox', status: 'idle', text: '', duration: 0 };
  const initialDocument = {
    version: 1,
    title: 'Speech',
    nodes: [{ ...node('fox'), type: 'audio', data }],
    edges: [],
  };
  await setup.request('/api/projects', { projectId: 'speech', initialDocument });
  const page = await showBoard('speech');
  await page.locator(`${action('canvas.audio-node.model')}:enabled`).click();
  await page.locator('::-p-text(CosyVoice)').click();
  await page.locator('::-p-text(Choose a recording)').click();
  await page.locator('::-p-text(Anna)').click();
  await page.type(action('canvas.audio-node.prompt'), 'Good evening.');
  await page.locator(`${action('canvas.audio-node.generate')}:enabled`).click();
  const question = await page.waitForSelector('[role="alertdialog"]');
  // Before a program of the user is run there is a question, and it has to say which one: the path
  // down to its .venv must be in the text.
  assert.match(await question!.evaluate(({ textContent }) => textContent), /speech\/program\/\.venv/);
  await takeShot(page, 'program-to-read');
  await (await question!.waitForSelector('button:enabled::-p-text(Run)'))!.click();
  const sound = await until(() => page.$(`${card('fox')} audio`), 'the recording');
  // Before its metadata is read the duration is NaN, and NaN > 0 is false, so this waits for a
  // real length.
  await until(() => sound!.evaluate((audio) => (audio as HTMLAudioElement).duration > 0), 'the sound');
  await sound!.evaluate((audio) => (audio as HTMLAudioElement).play());
  // A player can be started and still stand still. Only a time that moves on shows that the sound
  // plays.
  await until(() => sound!.evaluate((audio) => (audio as HTMLAudioElement).currentTime > 0), 'hearing it');
  // prompt_text carries the words of the chosen recording, not the "Good evening." that is to be
  // spoken. So this shows that the choice of Anna reached the program.
  assert.equal(program.requests()[0]!.prompt_text, 'Good morning.', 'in the chosen voice');
  await takeShot(page, 'speech');
  await page.close();
});

test('a queue of films that is stopped finishes the one at work and orders no other', async () => {
  // Takes the node called without out of the graph. The sampler's negative input is then joined to
  // the first output of prompt instead, so that no link leads to a missing node.
  const { without: _, ...graph } = textToImage();
  graph.sampler!.inputs.negative = ['prompt', 0];
  // Puts the pictures together as a film and saves it. A link names a node and the number of its
  // output: ['picture', 0] is the first output of picture.
  const film = {
    ...graph,
    film: { class_type: 'CreateVideo', inputs: { images: ['picture', 0], fps: 24 } },
    save: {
      class_type: 'SaveVideo',
      inputs: { video: ['film', 0], filename_prefix: 'film', format: 'mp4', codec: 'h264' },
    },
  };
  const dataBase64 = Buffer.from(JSON.stringify(film)).toString('base64');
  await setup.request('/api/comfyui/workflows/import', { filename: 'film.json', dataBase64 });
  // An imported workflow is known by its file name behind "user:", a bundled one behind "bundled:"
  // as further down.
  const workflowId = 'user:film.json';
  const mediaRoute = { source: 'local', providerId: 'comfyui', modelId: workflowId, workflowId };
  const nodes = ['fox', 'owl', 'hare'].map((id, index) => {
    // Separates the data from the rest, so that type and data can be replaced while place and size
    // stay; the cards stand at 0, 400 and 800.
    const { data, ...place } = node(id, index * 400);
    return { ...place, type: 'video', data: { ...data, prompt: `${id} in the snow`, mediaRoute } };
  });
  const initialDocument = { version: 1, title: 'Films', nodes, edges: [] };
  await setup.request('/api/projects', { projectId: 'films', initialDocument });
  const page = await showBoard('films');
  // showBoard leaves the words of the card open. Escape leaves them first, so that Control+A
  // selects the cards and not text.
  await page.keyboard.press('Escape');
  await page.keyboard.down('Control');
  await page.keyboard.press('a');
  await page.keyboard.up('Control');
  await page.locator(`${action('canvas.selection.video-queue')}:enabled`).click();
  await page.locator(`${action('canvas.video-queue.confirm')}:enabled`).click();
  const queue = action('shell.video-queue');
  // ComfyUI may not answer at once, hence until; then() turns its answer into a plain true. Slow
  // steps give time to stop the queue during the second film.
  await until(() => comfyBehaviour(COMFY_PORT, { stepMs: 1500 }).then(() => true), 'ComfyUI');
  await page.waitForSelector(`${queue} ::-p-text(1/3)`);
  // With one of three done and owl at work, the queue is stopped exactly between a film that runs
  // and one that is not ordered yet.
  await page.waitForSelector(`${card('owl')} .media-operation`);
  await takeShot(page, 'queue');
  await page.locator(`${queue} button`).click();
  // Lets the film at work finish quickly; the queue is expected to go away only after it.
  await comfyBehaviour(COMFY_PORT, { stepMs: 0 });
  await page.waitForSelector(queue, { hidden: true });
  const { runs } = (await setup.request('/api/comfyui/runs?projectId=films')) as { runs: object[] };
  // One run for fox and one for owl. A third would mean that hare was ordered in spite of the
  // stop.
  assert.equal(runs.length, 2);
  await until(async () => (await page.$$('.native-canvas-active video')).length === 2, 'both films');

  // The third film goes on where the second one ends.
  const ports = { sourcePortId: 'out_last_frame', targetPortId: 'in_first_frame' };
  // Joins the last frame of owl to the first frame of hare, which has no film yet because the
  // queue was stopped before it.
  const edge = { id: 'goes-on', sourceNodeId: 'owl', targetNodeId: 'hare', ...ports };
  await setup.edit('/api/canvas/add-edge', { edge }, 'films');
  await page.locator(`${card('hare')} .node-card-header`).click();
  await page.locator(`${action('canvas.video-node.generate')}:enabled`).click();
  // The frame comes as a card of its own, with an id that begins with frame_, and it has to show a
  // picture.
  await page.waitForSelector('.native-canvas-active[data-node-id^="frame_"] img');
  await takeShot(page, 'last-frame');
  await page.close();
});

test('a server that is killed goes on with the run that it had begun, and orders no second one', async () => {
  const projectId = 'killed';
  const workflowId = 'bundled:text-to-image.json';
  const mediaRoute = { source: 'local', providerId: 'comfyui', modelId: workflowId, workflowId };
  const { data, ...place } = node('fox');
  const nodes = [{ ...place, data: { ...data, mediaRoute, prompt: 'a fox that stays' } }];
  const initialDocument = { version: 1, title: 'Killed', nodes, edges: [] };
  await setup.request('/api/projects', { projectId, initialDocument });
  const page = await showBoard(projectId);
  // Remembers how many prompts ComfyUI has had so far, since earlier tests ordered some too, and
  // has it hold the coming run.
  const { prompts } = await comfyBehaviour(COMFY_PORT, { heldAfter: 1 });
  await page.locator(`${action('canvas.image-node.generate')}:enabled`).click();
  await seePercent(page);
  // SIGKILL cannot be caught, so the server gets no chance to store or tidy up anything on its way
  // out.
  await setup.stopServer('SIGKILL');
  await setup.startServer();
  // The page was signed in to the server that is gone.
  await page.waitForSelector(`${card('fox')} ::-p-text(Result to be confirmed)`);
  await page.close();
  // A newly opened page is signed in to the new server and can follow the run to its end.
  const later = await showBoard(projectId);
  // Lifts the hold, so that the run can finish, and reads the count again after the restart.
  const { prompts: all } = await comfyBehaviour(COMFY_PORT, { heldAfter: null });
  await until(() => later.$(`${card('fox')} img`), 'the picture');
  // With 5 prompts before, there must be 6 now; a server that ordered again would make it 7.
  assert.equal(all, prompts + 1);
  const { runs } = (await setup.request(`/api/comfyui/runs?projectId=${projectId}`)) as { runs: object[] };
  // Asked after the picture is there, this also covers the time since the prompts were counted.
  assert.equal(runs.length, 1);
  await later.close();
});

test('what a local model makes lands only on the canvas that it was asked on', async () => {
  const projectId = 'late';
  const models = join(comfy.root, 'painters');
  mkdirSync(models);
  writeFileSync(join(models, 'painter-1.safetensors'), Buffer.alloc(1024));
  await setup.request('/api/models/config', { roots: [models] }, 'PUT');
  await setup.request('/api/model-adapters/register', { manifest: paintingAdapter() });
  const listed = (await setup.request('/api/models')) as { models: { id: string; name: string }[] };
  // The id is given by the server, so the model is looked up by the beginning of its file name.
  const { id: modelId } = listed.models.find(({ name }) => name.startsWith('painter'))!;
  const mediaRoute = { source: 'local', providerId: 'local-adapter', modelId };
  const nodes = ['fox', 'owl'].map((id, index) => {
    const { data, ...place } = node(id, index * 400);
    // The model is done once there is such a file.
    return { ...place, data: { ...data, mediaRoute, prompt: `await:${join(models, id)}` } };
  });
  const initialDocument = { version: 1, title: 'Late', nodes, edges: [] };
  await setup.request('/api/projects', { projectId, initialDocument });
  // Beside the first canvas, which has the same id as the project, there is now a second one.
  await setup.request(`/api/projects/${projectId}/canvases`, { canvasId: 'other' });

  // Changes go to the first canvas unless another is named. They pass the page by, as if they came
  // from another window.
  const edit = (path: string, change: JsonObject, canvasId = projectId) =>
    setup.edit(`/api/canvas/${path}`, { canvasId, ...change }, projectId);
  // Counts only independent assets, so a result that was stored twice would show here even if the
  // cards look right.
  const assets = async () => {
    const answer = await setup.request(`/api/assets?projectId=${projectId}`);
    return (answer as { assets: { lifecycle: string }[] }).assets.filter(
      ({ lifecycle }) => lifecycle === 'independent',
    ).length;
  };
  const begin = async (page: Page, id: string) => {
    await page.locator(`${card(id)} .node-card-header`).click();
    await page.locator(`${action('canvas.image-node.generate')}:enabled`).click();
    // The click alone does not say that the work has begun. This returns once the server lists a
    // running task for this very card, so that later changes surely fall into its time.
    await until(async () => {
      const path = `/api/media/local-inference/activity?projectId=${projectId}`;
      const { tasks } = (await setup.request(path)) as LocalInferenceSnapshot;
      return tasks.some(({ status, sourceNodeId }) => status === 'running' && sourceNodeId === id);
    }, 'the model at work');
  };

  const page = await showBoard(projectId);
  await begin(page, 'fox');
  // Stores 20 changes, from 5 to 100, while the model works. They concern only the progress of
  // fox, which is node 0, and must not keep its picture from landing.
  for (let progress = 5; progress <= 100; progress += 5) {
    const patch = [{ op: 'add', path: '/nodes/0/data/progress', value: progress }];
    await edit('patch', { patch, action: 'canvas.node.update', payload: { nodeId: 'fox', patch } });
  }
  // Five more changes, on the other canvas, must not matter to the first one either.
  for (const id of ['a', 'b', 'c', 'd', 'e']) {
    await edit('add-node', { node: { id, type: 'text', data: { title: id, text: id } } }, 'other');
  }
  // Whoever only looks around changes nothing.
  await page.locator(`${card('owl')} .node-card-header`).click();
  await page.mouse.wheel({ deltaY: 40 });
  // The prompt of fox names this file, so creating it lets the model finish, after all the changes
  // above.
  writeFileSync(join(models, 'fox'), '');
  await page.waitForSelector(`${card('fox')} img`);
  // One picture was stored, and the canvas still has its two cards.
  assert.deepEqual([await assets(), (await stored(projectId)).length], [1, 2]);

  // Of two at work, each comes to its card by itself: the page has to be done with the first one.
  const claim = { projectId, canvasId: projectId, nodeId: 'fox', holder: 'test' };
  // The claim is granted only when nobody else holds it, so an ok shows that the page is done with
  // fox. Only then may owl begin.
  await until(async () => {
    const answer = await setup.request('/api/media/generation-claim', claim);
    return (answer as { ok?: boolean }).ok;
  }, 'the end of the first one');
  await begin(page, 'owl');
  const { position } = (await stored(projectId)).find(({ id }) => id === 'fox')!;
  // Moves fox 100 to the left and back again. The canvas ends up looking as before, yet it was
  // edited while owl was being made.
  for (const place of [{ x: position.x - 100, y: 50 }, position]) {
    await edit('update-node', { nodeId: 'fox', patch: { position: place } });
  }
  writeFileSync(join(models, 'owl'), '');
  // This time the result is not put into the card. It is kept, and the card offers to bring it
  // back.
  await page.waitForSelector(`${card('owl')} ::-p-text(Check and bring back)`);
  await takeShot(page, 'kept');
  const failure = await until(
    async () => (await dataOf('owl', projectId)).generationFailure as JsonObject,
    'the failure in the project',
  );
  // The picture exists as a file at the path stored with the failure, but the counts below show
  // that it is neither an asset nor a new card.
  assert.ok(existsSync(String(failure.recoverableOutputPath)));
  assert.deepEqual([await assets(), (await stored(projectId)).length], [1, 2]);
  await page.close();

  const later = await showBoard(projectId);
  // Clicked twice on purpose: bringing it back must work once and not store the picture a second
  // time.
  await later.locator(`${card('owl')} ::-p-text(Check and bring back)`).click({ count: 2 });
  await later.waitForSelector(`${card('owl')} img`);
  await until(async () => (await dataOf('owl', projectId)).status === 'ready', 'the node as it should be');
  await takeShot(later, 'brought-back');
  // One asset more than before, for owl, and no additional card.
  assert.deepEqual([await assets(), (await stored(projectId)).length], [2, 2]);
  await later.close();
});

/** What the card says of the generation, in the order in which it was first said. */
async function watchSteps(page: Page): Promise<Set<string>> {
  const seen = new Set<string>();
  // Gives the page a function that calls back into this process, where the set lives.
  await page.exposeFunction('tell', (text: string) => seen.add(text));
  await page.evaluate(() => {
    const { tell } = window as unknown as { tell(text: string): void };
    // Any percentage is told as the same word, because the numbers depend on the pace of the
    // machine.
    const look = () => {
      const stage = document.querySelector('.media-operation-stage')?.textContent;
      if (stage) tell(stage);
      if (document.querySelector('.media-operation-percent')) tell('percent');
    };
    // Asking from time to time could miss a step that is shown only briefly. characterData is
    // needed for texts that change in place, without an element being added or removed.
    new MutationObserver(look).observe(document.body, {
      subtree: true,
      childList: true,
      characterData: true,
    });
  });
  return seen;
}

/** As a page that was closed meanwhile leaves it: made, and not written anywhere. */
async function makePicture(sourceNodeId: string): Promise<void> {
  const projectId = PROJECT;
  // Names owl or another card as the source, so that the server knows where the result belongs
  // although no page asked for it.
  const asked = { projectId, canvasId: projectId, workflowId: 'bundled:text-to-image.json', sourceNodeId };
  const { runId } = (await setup.request('/api/comfyui/runs', asked)) as { runId: string };
  const wait = () =>
    setup.request(`/api/comfyui/runs/${runId}/wait`, { projectId }) as Promise<{ status: string }>;
  // Returns only when the run is over, and fails here if it did not succeed, before a test looks
  // for its picture.
  assert.equal((await wait()).status, 'succeeded');
}
