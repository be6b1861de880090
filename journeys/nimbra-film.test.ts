// A film of the maker's video model: what a person writes gets the form that the model takes, before ComfyUI hears of it.
import assert from 'node:assert/strict';
import { after, test } from 'node:test';
import { enterSmallInternet } from '../local-backend/network/test-public-network.ts';
import { textToImage } from '../server/test-comfy-canvas.ts';
import type { Answer } from '../server/test-server.ts';
import { startChatEndpoint } from '../stand-ins/chat-endpoint/chat-endpoint.ts';
import { copyComfyFolder } from '../stand-ins/comfy/comfy-folder.ts';
import { browserCanvas } from './canvas-page.ts';
import { answerInChat, chooseStandIn, heardOf, openChat, sayInChat, seenInChat, toolCall } from './chat.ts';
import { takeShot } from './page-actions.ts';
import { until } from './until.ts';

// Others use the port of ComfyUI at the same time.
enterSmallInternet({ addresses: [], hosts: [] });

/**
 * The line stands both in the brief on the card and in the finished prompt, so a translated or
 * altered line would show in the comparison of the run.
 */
const LINE = '我们天亮就出发。';
/**
 * The form consists of these three named fields. The description is English, and only the spoken
 * line keeps its language.
 */
const WRITTEN = [
  `integrated_multimodal_description: A fisherman (S1) pushes a red boat off the shore and says calmly: <d>[Chinese]${LINE}</d>`,
  'overall_soundscape: Water against wood.',
  'non_diegetic_music: None.',
].join('\n');
/** The first words of what the model is told about its task. */
const TASK = 'Rewrite the brief into the official prompt form';

const comfy = copyComfyFolder();
after(comfy.remove);
// Set before the canvas is opened, so that what is started with it finds the copied folder.
process.env.QUILLION_COMFY_ROOT = comfy.root;
const endpoint = await startChatEndpoint();
after(() => endpoint.close());
const { setup, page } = await browserCanvas({ after });
await chooseStandIn(page, endpoint);

const ask = (path: string, body?: object) => setup.request(path, body) as Promise<Answer>;
/**
 * The tests compare the length of this list before and after, so each has to read it before the
 * press that could start a run.
 */
const runs = async () => (await ask('/api/comfyui/runs?projectId=default')).runs as Answer[];

/**
 * Turns the graph for a picture into one for a film. The node `words` gives the sampler both its
 * positive input and its latent; the sampler's result then goes to the picture and to the sound,
 * and `film` joins the two. It ends in SaveVideo alone and saves no picture, which the test of the
 * clips depends on.
 */
function filmWorkflow() {
  const { model, without, sampler, picture } = textToImage({ steps: 1 });
  const words = { prompt: '', clip: ['model', 1], width: 640, height: 360, length: 16 };
  const place = { positive: ['words', 0], latent_image: ['words', 1] };
  return {
    model,
    without,
    picture,
    words: { class_type: 'OrvexNimbraImageToVideo', inputs: words },
    sampler: { ...sampler, inputs: { ...sampler!.inputs, ...place } },
    sound: { class_type: 'VAEDecodeAudio', inputs: { samples: ['sampler', 0], vae: ['model', 2] } },
    film: { class_type: 'CreateVideo', inputs: { images: ['picture', 0], audio: ['sound', 0], fps: 24 } },
    save: {
      class_type: 'SaveVideo',
      inputs: { video: ['film', 0], filename_prefix: 'film', format: 'auto', codec: 'auto' },
    },
  };
}

/**
 * The card is bound to the workflow 'user:lake.json', which the first test imports; the later
 * tests need that test to have run. `data` is spread last and can replace any of the defaults.
 */
async function addCard(id: string, type: string, data: object): Promise<void> {
  const mediaRoute = {
    source: 'local',
    providerId: 'comfyui',
    modelId: 'lake',
    workflowId: 'user:lake.json',
  };
  const node = {
    id,
    type,
    position: { x: type === 'clip' ? 900 : 0, y: 0 },
    size: { width: 420, height: 300 },
    data: { status: 'idle', slots: [], currentSlotIndex: 0, mediaRoute, ...data },
  };
  await setup.edit('/api/canvas/add-node', { node });
}

test('ComfyUI gets the fields in English, and the spoken line word for word', async () => {
  const dataBase64 = Buffer.from(JSON.stringify(filmWorkflow())).toString('base64');
  await ask('/api/comfyui/workflows/import', { filename: 'lake.json', dataBase64 });
  await addCard('lake', 'video', { prompt: `湖边的渔夫推船下水，说：“${LINE}”` });
  await page.waitForSelector('[data-node-id="lake"]');
  // Two answers to the rewriting task: the first has none of the fields, so a second request has
  // to be made, and that one gets the full form.
  endpoint.playTo(TASK, { pieces: ['一只红船'] }, { pieces: [WRITTEN] });
  await page.click('body');
  await page.keyboard.press('f');
  await page.locator('[data-node-id="lake"] .node-card-header').click();
  await page.locator('[data-action-ui-id="canvas.video-node.generate"]').click();
  const run = await until(async () => (await runs())[0], 'the run');
  // The run holds the prompt exactly as the model wrote it, with the Chinese line inside.
  assert.equal(run.executionSnapshot.words.inputs.prompt, WRITTEN);
  // The last request is the repeated one: it says what was wrong with the form. It also carries
  // the instructions for a film from words alone, as the card has no picture.
  const sent = endpoint.requests.map(({ body }) => JSON.stringify(body));
  assert.match(sent.at(-1)!, /formatIssue/);
  assert.match(sent.at(-1)!, /short form: for films from words alone/);
  await page.waitForSelector('[data-node-id="lake"] video');
});

test('a prompt that nobody could write costs no run, and the card says why', async () => {
  const before = (await runs()).length;
  // Neither answer has the fields, so the repetition fails as well and no prompt comes of it. The
  // card from the test before is still chosen, which is why the press needs no click on it.
  endpoint.playTo(TASK, { pieces: ['不会'] }, { pieces: ['不会'] });
  await page.locator('[data-action-ui-id="canvas.video-node.generate"]').click();
  await page.waitForSelector('::-p-text(Nimbra 提示词增强未完成)');
  await takeShot(page, 'nimbra-failed');
  assert.equal((await runs()).length, before);
});

test('clips can only go on from each other with a workflow that saves the last frame', async () => {
  const times = { startTime: 0, endTime: 5, duration: 5 };
  await addCard('first', 'clip', { clipTitle: 'first', prompt: 'a lake', ...times });
  // Spread after `times`, these values win: the second clip runs from 5 to 10 and keeps the
  // duration of 5. As a continuation it has to begin with the last frame of the first.
  const later = { startTime: 5, endTime: 10, extensionMode: 'continuation' };
  await addCard('second', 'clip', { clipTitle: 'second', prompt: 'a shore', ...times, ...later });
  const before = (await runs()).length;
  await page.locator('[data-action-ui-id="shell.context.toggle"]').click();
  await page.locator('[role="tab"]::-p-text(镜头)').click();
  await page.locator('[data-action-ui-id="shell.shots.generate-all"]').click();
  const told = await page.waitForSelector('.shot-list [role="alert"]');
  // The message names the node that the workflow lacks, SaveImage, and the count below shows that
  // the first clip was not run either.
  assert.match(await told!.evaluate(({ textContent }) => textContent), /缺少节点：.*SaveImage/);
  assert.equal((await runs()).length, before);
});

test('the agent has read how such prompts are written before it has a film made', async () => {
  // Has the form already but speaks of a green boat, so its run cannot be taken for that of the
  // first test.
  const own = WRITTEN.replace('a red boat', 'a green boat');
  const before = (await runs()).length;
  // The model first calls the tool and, after its result, says the closing words. 'green' is the
  // id under which `heardOf` finds that result.
  endpoint.play(toolCall('video.generate', { prompt: own, title: 'Green' }, 'green'), {
    pieces: ['The boat leaves.'],
  });
  // The length before the message is the index of the first request that the message causes: with
  // 4 requests so far it is `requests[4]`.
  const asked = endpoint.requests.length;
  await openChat(page);
  await sayInChat(page, '生成一段渔夫推绿船下水的视频');
  // The film is made only after the person has confirmed it (确认生成), so the closing words can be
  // awaited only after this answer.
  await answerInChat(page, '确认生成');
  await seenInChat(page, 'The boat leaves.');
  assert.match(
    JSON.stringify(endpoint.requests[asked]!.body.messages),
    /official-nimbra-prompt-writing.*base-en/,
  );
  assert.ok(heardOf(endpoint, 'green').ok, JSON.stringify(heardOf(endpoint, 'green')));
  const made = await runs();
  assert.equal(made.length, before + 1);
  // What has the form goes to the model as it was written.
  assert.ok(made.some(({ executionSnapshot }) => executionSnapshot?.words?.inputs.prompt === own));
});
