// Keys of cloud providers in the whole application: kept by the desktop's keyring, used by the host, seen by nobody else.
import assert from 'node:assert/strict';
import { existsSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { after, before, test } from 'node:test';
import type { ElementHandle, Page } from 'puppeteer-core';
import type { CanvasEdge } from '../config/contracts/canvas-document.ts';
import type {
  CloudMediaTask,
  MediaProviderQueryResult,
} from '../config/contracts/cloud-media/provider-requests.ts';
import { answerJson, openTestProvider } from '../desktop/media/providers/test-provider.ts';
import { createTestMedia } from '../local-backend/media/test-media.ts';
import { LOOPBACK_CERTIFICATE } from '../stand-ins/https/loopback.ts';
import { type ApplicationSetup, openApplicationSetup } from './application-setup.ts';
import { openKeyring } from './keyring.ts';
import { action, card, fileDialog, takeShot } from './page-actions.ts';
import { changeCanvas } from './stored-edit.ts';
import { until } from './until.ts';

const KEY = 'sk-fabrio-0123456789abcdef';
/**
 * 20 MiB, or 20971520 bytes: served as the film, and compared with the length that arrives in the
 * page.
 */
const FILM_BYTES = 20 * 1024 * 1024;
const media = createTestMedia({ after });

let setup: ApplicationSetup;
let keyring: Awaited<ReturnType<typeof openKeyring>>;
let page: Page;

before(async () => {
  setup = await openApplicationSetup();
  keyring = await openKeyring(setup.folder);
  // With a session bus that leads nowhere, the first start finds no keyring. The first test needs
  // that for its refusal, and puts the real environment in afterwards.
  Object.assign(setup.environment, {
    NODE_EXTRA_CA_CERTS: LOOPBACK_CERTIFICATE,
    DBUS_SESSION_BUS_ADDRESS: 'unix:path=/nowhere',
  });
  page = await setup.start();
});
after(async () => {
  await setup.close();
  keyring.close();
});

type Call = 'saveMediaProviderCredential' | 'submitMediaGeneration' | 'queryMediaGeneration';

/** What the page gets, or the message of its error. */
const call = (name: Call, payload: object): Promise<never> =>
  page.evaluate(
    async (name, payload) =>
      window.localBackend![name]!(payload as never).catch(({ message }: Error) => message) as Promise<never>,
    name,
    payload,
  );

/**
 * Quits as a user does, and waits for the end before starting again. Changes to
 * `setup.environment` reach the application only through a new start. `page` is assigned anew
 * because the old one went with the old process; the helpers read the variable at each call and so
 * follow it.
 */
async function restart(): Promise<void> {
  await setup.press('alt+F4');
  await setup.answer('退出 Fabrio', 'Return');
  await setup.ended();
  page = await setup.start();
}

/** The running application makes and removes some all the time: a folder may be gone before it is looked into. */
const files = () =>
  until(
    () =>
      readdirSync(setup.folder, { recursive: true, withFileTypes: true })
        .filter((entry) => entry.isFile())
        .map(({ parentPath, name }) => join(parentPath, name)),
    'the files of the user',
  );
/**
 * Gives undefined as long as no key has been stored, which the tests use to show that a refused
 * save leaves no file.
 */
const credentials = async () =>
  (await files()).find((path) => path.endsWith('media-providers/credentials.json'));

/**
 * Searches the bytes of each file, so binary files count too. A file that vanished between listing
 * and reading holds nothing; any other error is thrown, since a file that can't be read would
 * otherwise pass for one without the text.
 */
async function filesWith(text: string): Promise<string[]> {
  const holds = (path: string) => {
    try {
      return readFileSync(path).includes(text);
    } catch (error) {
      if (existsSync(path)) throw error;
      return false;
    }
  };
  return (await files()).filter(holds);
}

test('a key works after a restart, and stands nowhere', async (context) => {
  // The target of the redirect below. It answers everything, so that only its empty list of
  // requests can show that nobody followed.
  const other = await openTestProvider(context, (_, response) => answerJson(response, {}));
  // One state is taken off for each look at task-1: two by `ask()` in the loop, the last by the
  // query that fetches the film. A further look in between would shift them all.
  const states = ['PENDING', 'RUNNING', 'SUCCEEDED'];
  const provider = await openTestProvider(context, ({ url, headers }, response) => {
    if (url === '/film.mp4') {
      response.writeHead(200, { 'content-type': 'video/mp4', 'content-length': FILM_BYTES });
      response.end(Buffer.alloc(FILM_BYTES, 'film'));
    } else if (url === '/long.mp4') {
      // Announces 629145600 bytes and sends none of them. Flushing sends the headers at once, so
      // the refusal has to rest on the announced length alone.
      response.writeHead(200, { 'content-length': 600 * 1024 * 1024 }).flushHeaders();
    } else if (url === '/v1/tasks/long') {
      answerJson(response, { status: 'SUCCEEDED', output: [`${provider.baseUrl}/long.mp4`] });
    } else if (url === '/v1/text_to_video') answerJson(response, { id: 'task-1' });
    else if (url === '/v1/tasks/task-1') {
      const status = states.shift();
      answerJson(response, { status, output: [`${provider.baseUrl}/film.mp4`] });
    } else if (url.startsWith('/away/')) response.writeHead(307, { location: other.baseUrl }).end();
    else if (url.startsWith('/wrong/')) answerJson(response, { error: headers.authorization }, 401);
    else answerJson(response, { data: [{ b64_json: 'cG5n' }], echo: headers.authorization });
  });
  const { baseUrl, seen } = provider;
  const save = (providerId: string, more: object = {}) =>
    call('saveMediaProviderCredential', { providerId, apiKey: KEY, baseUrl, ...more });
  const submit = (more: object = {}) =>
    call('submitMediaGeneration', {
      source: 'canvas',
      providerId: 'custom',
      kind: 'image',
      route: { modelId: 'gpt-image-2' },
      input: { prompt: 'rain' },
      ...more,
    });

  // Without a keyring the key is refused rather than written down some other way: there is no
  // credentials file afterwards.
  assert.equal(await save('custom'), 'MEDIA_PROVIDER_SECURE_STORAGE_UNAVAILABLE');
  assert.equal(await credentials(), undefined);

  Object.assign(setup.environment, keyring.environment);
  await restart();
  // The address is checked before anything is stored, so the file is still missing after this
  // refusal.
  assert.equal(await save('custom', { baseUrl: 'http://a.test' }), 'MEDIA_PROVIDER_BASE_URL_INVALID');
  assert.equal(await credentials(), undefined);
  const { configuredProviderIds } = (await save('custom')) as { configuredProviderIds: string[] };
  assert.deepEqual(configuredProviderIds, ['custom']);
  for (const providerId of ['runway', 'runninghub', 'openai-image', 'openai-compatible']) {
    // Two providers get addresses that misbehave: one redirects, the other answers 401 and repeats
    // the authorization header. The others get the plain base URL.
    const path = { 'openai-image': '/away', 'openai-compatible': '/wrong' }[providerId] ?? '';
    await save(providerId, { baseUrl: baseUrl + path });
  }

  // The keys were saved before this restart, so what follows can work only with what was kept on
  // disk and in the keyring.
  await restart();
  const { response } = (await submit()) as MediaProviderQueryResult;
  assert.deepEqual(response._media, { base64: 'cG5n', contentType: 'image/png' });
  // The provider repeats the header it was sent. The page sees it redacted, while the next check
  // shows that the provider itself got the real key.
  assert.equal(response.echo, 'Bearer [REDACTED]');
  assert.equal(seen.at(-1)?.headers.authorization, `Bearer ${KEY}`);
  // The redirect comes back as an error. That the other provider saw no request proves that
  // neither the order nor the key went there.
  assert.match(await submit({ providerId: 'openai-image' }), /^media_provider_http_307/);
  assert.deepEqual(other.seen, []);
  assert.equal(
    await submit({ providerId: 'openai-compatible' }),
    'media_provider_http_401:{"error":"Bearer [REDACTED]"}',
  );

  const film = { providerId: 'runway', kind: 'video', route: { modelId: 'gen4_turbo' } };
  const ordered = (await submit(film)) as MediaProviderQueryResult;
  // The context comes with the task and has to be handed back with each query.
  const { taskId, context: place, state } = ordered.response._cloudTask as CloudMediaTask;
  assert.equal(state, 'queued');
  // A change goes into the context only, while the provider beside it stays runway. `ask({
  // providerId: 'luma' })` therefore contradicts itself, and is refused as a mismatch.
  const ask = (change: object = {}) =>
    call('queryMediaGeneration', { providerId: 'runway', taskId, context: { ...place, ...change } });
  for (const expected of ['PENDING', 'RUNNING']) {
    const asked = (await ask()) as MediaProviderQueryResult;
    assert.equal((asked.response._cloudTask as CloudMediaTask).state, expected);
  }
  // From here to the comparison of the counts each call must be refused before any request goes
  // out.
  const before = seen.length;
  assert.equal(await ask({ providerId: 'luma' }), 'MEDIA_PROVIDER_TASK_CONTEXT_MISMATCH');
  assert.equal(await submit({ input: { prompt: 'rain', size: '1000x1000' } }), 'GPT_IMAGE_SIZE_INVALID');
  const field = { nodeId: '1', fieldName: 'text', fieldValue: '', source: 'prompt' };
  const places = ['2', '3'].map((nodeId) => ({
    nodeId,
    fieldName: 'image',
    fieldValue: 'x',
    source: 'reference',
    referenceKind: 'image',
  }));
  // One field for the prompt and two for pictures, nodes 2 and 3. The order below brings three
  // pictures, so one of them has no place.
  const fields = [field, ...places];
  const workflowApi = { version: 1, providerId: 'runninghub', kind: 'image', fields };
  const images = Array(3).fill({ kind: 'image', base64: 'cG5n', mimeType: 'image/png' });
  const route = { modelId: 'm', workflowId: '42', workflowApi };
  assert.equal(
    await submit({ providerId: 'runninghub', route, input: { prompt: 'rain', images } }),
    'MEDIA_PROVIDER_REFERENCE_UNSUPPORTED',
  );
  assert.equal(seen.length, before);
  // Comes after the comparison of the counts because this query does reach the provider, and fails
  // only at the size of the output.
  const long = { providerId: 'runway', taskId: 'long', context: place };
  assert.equal(await call('queryMediaGeneration', long), 'media_provider_output_size_invalid');
  // Decodes within the page and returns only length and type. As base64 the film has 27962028
  // characters, which would otherwise have to cross to the test as well.
  const received = await page.evaluate(
    async (query) => {
      const { response } = await window.localBackend!.queryMediaGeneration!(query as never);
      const { base64, contentType } = response._media as { base64: string; contentType: string };
      return [Uint8Array.fromBase64(base64).length, contentType];
    },
    { providerId: 'runway', taskId, context: place },
  );
  assert.deepEqual(received, [FILM_BYTES, 'video/mp4']);
  // Several looks at the task, and still a single order.
  assert.equal(seen.filter(({ url }) => url === '/v1/text_to_video').length, 1);
  // The file has to exist for the next check to mean something: if nothing had been stored, the
  // key would be found nowhere either.
  assert.ok(await credentials());
  assert.deepEqual(await filesWith(KEY), []);
});

/**
 * Waits until the control is there and enabled, so a step can follow directly on one that is still
 * loading.
 */
const press = (id: string) => page.locator(`${action(id)}:enabled`).click();
const told = (text: string) => page.waitForSelector(`.settings-feedback::-p-text(${text})`);
const shoot = (name: string) => takeShot(page, name);

/**
 * The triple click selects what the field holds, so that typing replaces it instead of adding to
 * it.
 */
async function enter(id: string, text: string): Promise<void> {
  await page.locator(action(id)).click({ count: 3 });
  await page.keyboard.type(text);
}

async function openModelSettings(): Promise<void> {
  await page.keyboard.down('Control');
  await page.keyboard.press(',');
  await page.keyboard.up('Control');
  await press('settings-generationModels');
  await press('settings.generation-model.edit');
}

/**
 * Writes over the same file each time. It stays in the folder of the setup, where the last check
 * of the test expects to find it.
 */
async function importWorkflow(graph: object): Promise<void> {
  const file = join(setup.folder, 'workflow.json');
  writeFileSync(file, JSON.stringify(graph));
  const picker = await page.waitForSelector(action('settings.cloud-workflow.file'));
  await (picker as ElementHandle<HTMLInputElement>).uploadFile(file);
}

/**
 * The edit button comes back only when the settings were accepted, so a refusal stops the test
 * here. Waiting for the dialog to be gone keeps it from covering the cards that are clicked next.
 */
async function useModel(): Promise<void> {
  await press('settings.route.confirm');
  await page.waitForSelector(action('settings.generation-model.edit'));
  await page.keyboard.press('Escape');
  await page.waitForSelector('.settings-dialog', { hidden: true });
}

/**
 * The prompt and the button belong to the selected node, so its card is clicked first.
 */
async function generate(nodeId: string, prompt: string): Promise<void> {
  await page.locator(`${card(nodeId)} .node-card-header`).click();
  await enter('canvas.image-node.prompt', prompt);
  await press('canvas.image-node.generate');
}

/** Two of them are linked to the third. */
async function layOutPictures(): Promise<void> {
  const node = (id: string, x: number, y: number) => ({
    id,
    type: 'image',
    position: { x, y },
    size: { width: 350, height: 300 },
    data: { title: id, status: 'idle', slots: [], currentSlotIndex: 0 },
  });
  const link = (from: string): CanvasEdge => ({
    id: `${from}-both`,
    sourceNodeId: from,
    targetNodeId: 'both',
    sourcePortId: 'canvas-source',
    targetPortId: 'canvas-target',
    purpose: 'input',
    dataType: 'asset',
    semanticType: 'derivation',
  });
  // The fox stands alone, for the order without references. The other two feed `both`, for the one
  // that is refused.
  const nodes = [node('fox', 0, 0), node('one', 500, 0), node('two', 500, 400), node('both', 1000, 0)];
  await changeCanvas(page, () => ({ nodes, edges: [link('one'), link('two')] }));
  for (const [id, colour] of Object.entries({ one: 'red', two: 'green' })) {
    await page.locator('button[aria-label="适应全部节点"]').click();
    await page.locator(`${card(id)} .node-card-header`).click();
    const chooser = await fileDialog(page, () =>
      page.locator(`${card(id)} ${action('canvas.placeholder-upload')}`).click(),
    );
    await chooser.accept([media.picture(`${id}.png`, `color=${colour}:s=64x64`)]);
    await page.waitForSelector(`${card(id)} img`);
    // What can be written about it covers the card below.
    await page.keyboard.press('Escape');
  }
}

test('a workflow of one’s own makes a picture; what it can’t take is refused before anything is sent', async (context) => {
  const picture = readFileSync(media.picture('fox.png', 'testsrc=s=64x64'));
  // Any request that is neither the picture nor an order is a look at the task: the first is told
  // 804, and from the second on the result is there.
  let looks = 0;
  const { baseUrl, seen } = await openTestProvider(context, ({ url }, response) => {
    if (url === '/fox.png') response.writeHead(200, { 'content-type': 'image/png' }).end(picture);
    else if (url.endsWith('/create')) answerJson(response, { code: 0, data: { taskId: '77' } });
    else if (++looks < 2) answerJson(response, { code: 804 });
    else answerJson(response, { code: 0, data: [{ fileUrl: `${baseUrl}/fox.png`, fileType: 'png' }] });
  });
  const encode = (text: string) => ({ class_type: 'CLIPTextEncode', inputs: { text, clip: ['1', 0] } });
  // Both nodes are of the same class. Only the links of the sampler tell them apart: `positive`
  // leads to 6 and `negative` to 5.
  const texts = { 5: encode('blurry'), 6: encode('a lake') };
  // This seed is far above 2147483646, the highest the test accepts in the order, so it can't be
  // passed on as it stands.
  const sampler = { seed: 156680208700286, steps: 20, positive: ['6', 0], negative: ['5', 0] };
  const graph = {
    ...texts,
    3: { class_type: 'KSampler', inputs: sampler },
    9: { class_type: 'Upload', inputs: { api_key: 'secret-of-mine' } },
  };

  await openModelSettings();
  await press('settings.route.source.cloud');
  await press('settings.route.provider');
  await page.locator('[role="option"]::-p-text(RunningHub)').click();
  await enter('settings.route.workflow', '1907');
  await press('settings.route.confirm');
  await told('并导入工作流 API 配置');
  // Without the sampler nothing says which of the two texts is the prompt, so the user is asked to
  // choose.
  await importWorkflow(texts);
  await told('请选择工作流的正向提示词输入');
  await press('settings.route.confirm');
  // The import has already shown these words once. Only a second message proves that confirming
  // was refused as well.
  await until(
    async () => (await page.$$('.settings-feedback::-p-text(请选择工作流的正向提示词输入)')).length === 2,
    'the refusal',
  );
  await importWorkflow(graph);
  await told('已读取');
  await enter('settings.media-provider.apiKey', KEY);
  await enter('settings.media-provider.baseUrl', baseUrl);
  await shoot('workflow');
  await useModel();

  await layOutPictures();
  await generate('fox', 'a fox in the snow');
  await until(() => page.$(`${card('fox')} img`), 'the picture');
  await shoot('picture');
  const [order] = seen;
  assert.doesNotMatch(JSON.stringify(seen), /api_key|secret-of-mine/);
  const { workflowId, nodeInfoList } = JSON.parse(order!.body);
  assert.equal(workflowId, '1907');
  // Keyed by node and field, as in `6.text`, so the checks don't depend on the order of the list.
  const sent = new Map<string, unknown>(
    nodeInfoList.map((input: Record<string, unknown>) => [
      `${input.nodeId}.${input.fieldName}`,
      input.fieldValue,
    ]),
  );
  // The prompt of the card takes the place of `a lake` in node 6, while the negative text in node
  // 5 stays as imported.
  assert.deepEqual([sent.get('6.text'), sent.get('5.text')], ['a fox in the snow', 'blurry']);
  // A seed that was not sent becomes NaN here, and fails the check for an integer.
  const seed = Number(sent.get('3.seed'));
  assert.ok(Number.isInteger(seed) && seed >= 0 && seed <= 2147483646, `${seed}`);

  // The settings know the workflow still, and take another file for it.
  await openModelSettings();
  // The added node takes one picture, but two are linked to `both`. The order is refused for that,
  // and the count of requests stays the same.
  await importWorkflow({ ...graph, 10: { class_type: 'LoadImage', inputs: { image: 'example.png' } } });
  await told('已读取');
  await useModel();
  const before = seen.length;
  await generate('both', 'both of them');
  // Runs inside the page, so it can use nothing from this file. It reads the stored project, which
  // shows that the refusal was saved and not merely displayed.
  const kept = async () => {
    const { document } = await window.localBackend!.projectOpen!({ projectId: 'default' });
    return JSON.stringify(document.nodes.find(({ id }) => id === 'both')!.data);
  };
  await until(
    async () => (await page.evaluate(kept)).includes('MEDIA_PROVIDER_REFERENCE_UNSUPPORTED'),
    'the refusal in the node',
  );
  await shoot('refused');
  assert.equal(seen.length, before);
  // The file itself is the user's.
  assert.deepEqual(await filesWith('secret-of-mine'), [join(setup.folder, 'workflow.json')]);
});
