// Keys of cloud providers in the whole application: kept by the desktop's keyring, used by the host, seen by nobody else.
import assert from 'node:assert/strict';
import { existsSync, readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { after, before, test } from 'node:test';
import type { Page } from 'puppeteer-core';
import type {
  CloudMediaTask,
  MediaProviderQueryResult,
} from '../config/contracts/cloud-media/provider-requests.ts';
import type { LocalBackend } from '../config/contracts/local-backend-api.ts';
import { answerJson, openTestProvider } from '../desktop/media/providers/test-provider.ts';
import { LOOPBACK_CERTIFICATE } from '../stand-ins/https/loopback.ts';
import { type ApplicationSetup, openApplicationSetup } from './application-setup.ts';
import { openKeyring } from './keyring.ts';

const KEY = 'sk-fabrio-0123456789abcdef';
const FILM_BYTES = 20 * 1024 * 1024;

let setup: ApplicationSetup;
let keyring: Awaited<ReturnType<typeof openKeyring>>;
let page: Page;

before(async () => {
  setup = await openApplicationSetup();
  keyring = await openKeyring(setup.folder);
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
    async (name, payload) => {
      const { localBackend } = window as unknown as { localBackend: LocalBackend };
      return localBackend[name]!(payload as never).catch(({ message }: Error) => message) as Promise<never>;
    },
    name,
    payload,
  );

async function restart(): Promise<void> {
  await setup.press('alt+F4');
  await setup.answer('退出 Fabrio', 'Return');
  await setup.ended();
  page = await setup.start();
}

const credentials = () =>
  readdirSync(setup.folder, { recursive: true, encoding: 'utf8' }).find((path) =>
    path.endsWith('media-providers/credentials.json'),
  );

function filesWith(text: string): string[] {
  return readdirSync(setup.folder, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile())
    .map(({ parentPath, name }) => join(parentPath, name))
    .filter((path) => existsSync(path) && readFileSync(path).includes(text));
}

test('a key works after a restart, and stands nowhere', async (context) => {
  const other = await openTestProvider(context, (_, response) => answerJson(response, {}));
  const states = ['PENDING', 'RUNNING', 'SUCCEEDED'];
  const provider = await openTestProvider(context, ({ url, headers }, response) => {
    if (url === '/film.mp4') {
      response.writeHead(200, { 'content-type': 'video/mp4', 'content-length': FILM_BYTES });
      response.end(Buffer.alloc(FILM_BYTES, 'film'));
    } else if (url === '/long.mp4') {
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
      ...{ source: 'canvas', providerId: 'custom', kind: 'image' },
      ...{ route: { modelId: 'gpt-image-2' }, input: { prompt: 'rain' }, ...more },
    });

  assert.equal(await save('custom'), 'MEDIA_PROVIDER_SECURE_STORAGE_UNAVAILABLE');
  assert.equal(credentials(), undefined);

  Object.assign(setup.environment, keyring.environment);
  await restart();
  assert.equal(await save('custom', { baseUrl: 'http://a.test' }), 'MEDIA_PROVIDER_BASE_URL_INVALID');
  assert.equal(credentials(), undefined);
  const { configuredProviderIds } = (await save('custom')) as { configuredProviderIds: string[] };
  assert.deepEqual(configuredProviderIds, ['custom']);
  for (const providerId of ['runway', 'runninghub', 'openai-image', 'openai-compatible']) {
    const path = { 'openai-image': '/away', 'openai-compatible': '/wrong' }[providerId] ?? '';
    await save(providerId, { baseUrl: baseUrl + path });
  }

  await restart();
  const { response } = (await submit()) as MediaProviderQueryResult;
  assert.deepEqual(response._media, { base64: 'cG5n', contentType: 'image/png' });
  assert.equal(response.echo, 'Bearer [REDACTED]');
  assert.equal(seen.at(-1)?.headers.authorization, `Bearer ${KEY}`);
  assert.match(await submit({ providerId: 'openai-image' }), /^media_provider_http_307/);
  assert.deepEqual(other.seen, []);
  assert.equal(
    await submit({ providerId: 'openai-compatible' }),
    'media_provider_http_401:{"error":"Bearer [REDACTED]"}',
  );

  const film = { providerId: 'runway', kind: 'video', route: { modelId: 'gen4_turbo' } };
  const ordered = (await submit(film)) as MediaProviderQueryResult;
  const { taskId, context: place, state } = ordered.response._cloudTask as CloudMediaTask;
  assert.equal(state, 'queued');
  const ask = (change: object = {}) =>
    call('queryMediaGeneration', { providerId: 'runway', taskId, context: { ...place, ...change } });
  for (const expected of ['PENDING', 'RUNNING']) {
    const asked = (await ask()) as MediaProviderQueryResult;
    assert.equal((asked.response._cloudTask as CloudMediaTask).state, expected);
  }
  const before = seen.length;
  assert.equal(await ask({ providerId: 'luma' }), 'MEDIA_PROVIDER_TASK_CONTEXT_MISMATCH');
  assert.equal(await submit({ input: { prompt: 'rain', size: '1000x1000' } }), 'GPT_IMAGE_SIZE_INVALID');
  const field = { nodeId: '1', fieldName: 'text', fieldValue: '', source: 'prompt' };
  const places = ['2', '3'].map((nodeId) => ({
    ...{ nodeId, fieldName: 'image', fieldValue: 'x', source: 'reference', referenceKind: 'image' },
  }));
  const fields = [field, ...places];
  const workflowApi = { version: 1, providerId: 'runninghub', kind: 'image', fields };
  const images = Array(3).fill({ kind: 'image', base64: 'cG5n', mimeType: 'image/png' });
  const route = { modelId: 'm', workflowId: '42', workflowApi };
  assert.equal(
    await submit({ providerId: 'runninghub', route, input: { prompt: 'rain', images } }),
    'MEDIA_PROVIDER_REFERENCE_UNSUPPORTED',
  );
  assert.equal(seen.length, before);
  const long = { providerId: 'runway', taskId: 'long', context: place };
  assert.equal(await call('queryMediaGeneration', long), 'media_provider_output_size_invalid');
  const received = await page.evaluate(
    async (query) => {
      const { localBackend } = window as unknown as { localBackend: LocalBackend };
      const { response } = await localBackend.queryMediaGeneration!(query as never);
      const { base64, contentType } = response._media as { base64: string; contentType: string };
      return [Uint8Array.fromBase64(base64).length, contentType];
    },
    { providerId: 'runway', taskId, context: place },
  );
  assert.deepEqual(received, [FILM_BYTES, 'video/mp4']);
  assert.equal(seen.filter(({ url }) => url === '/v1/text_to_video').length, 1);
  assert.ok(credentials());
  assert.deepEqual(filesWith(KEY), []);
});
