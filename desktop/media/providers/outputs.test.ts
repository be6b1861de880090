// What becomes of a task that is asked for: where its result lies, how it is fetched, and what is refused.
import assert from 'node:assert/strict';
import type { ServerResponse } from 'node:http';
import { type TestContext, test } from 'node:test';
import type { MediaProviderTaskQuery } from '../../../config/contracts/cloud-media/provider-requests.ts';
import type { JsonObject } from '../../../config/contracts/json-values.ts';
import { queryMediaProviderTask, submitMediaProviderRequest } from './media-requests.ts';
import { declareProtocol } from './plans/test-protocol.ts';
import { answerJson, openTestProvider, type SeenRequest } from './test-provider.ts';

type Media = { base64: string; contentType: string };
const GLB = 'glTF and more';

/** Answers by path; a file is a text. */
async function open(context: TestContext, answers: (origin: string) => Record<string, unknown>) {
  const reply = ({ url }: SeenRequest, response: ServerResponse) => {
    const answer = answers(provider.baseUrl)[url.split('?')[0]!];
    if (typeof answer === 'string' && answer.startsWith('to:')) {
      response.writeHead(302, { location: answer.slice(3) }).end();
    } else if (typeof answer === 'string') response.end(answer);
    else answerJson(response, answer ?? {}, answer ? 200 : 404);
  };
  const provider = await openTestProvider(context, reply);
  const ask = async (task: MediaProviderTaskQuery) => {
    const { response } = await queryMediaProviderTask(provider.settingsFor({}), task, provider.send);
    const media = response._media as Media | undefined;
    return {
      response,
      text: media && Buffer.from(media.base64, 'base64').toString(),
      type: media?.contentType,
    };
  };
  return { ...provider, ask };
}

function task(protocol: string, kind: '3d' | 'video' = '3d'): MediaProviderTaskQuery {
  const declared = declareProtocol(kind, protocol, {
    models: ['m'],
    submit: '/make',
    query: '/tasks/{id}/status',
    statusPath: 'state',
    outputPath: 'output',
    success: ['done', 'Done'],
  });
  const context = { providerId: declared.id, modelId: 'm', kind, endpoint: '/make', subscriptionKey: 's' };
  return { providerId: declared.id, taskId: '7', context };
}

test('a result is fetched from where its provider keeps it', async (context) => {
  const { ask, seen } = await open(context, (origin) => ({
    '/tasks/7/status': { state: 'done', jobs: [{ status: 'Done' }], file_id: 'f 1' },
    '/tasks/7': { model_glb: { url: `${origin}/boat.glb` } },
    '/api/v2/download': { list: [{ name: 'a.png', url: 'x' }, { url: `${origin}/boat.GLB?a=1` }] },
    '/v1/files/retrieve': { file: { download_url: `${origin}/film` } },
    '/boat.glb': GLB,
    '/boat.GLB': GLB,
    '/film': 'film',
  }));
  assert.deepEqual(await ask(task('fal')).then(({ text, type }) => [text, type]), [GLB, 'model/gltf-binary']);
  assert.equal((await ask(task('rodin'))).text, GLB);
  assert.equal(seen.find(({ url }) => url === '/api/v2/download')?.body, '{"task_uuid":"7"}');
  assert.deepEqual(await ask(task('orvex', 'video')).then(({ text, type }) => [text, type]), [
    'film',
    'video/mp4',
  ]);
  const { url, headers } = seen.at(-2)!;
  assert.deepEqual([url, headers.authorization], ['/v1/files/retrieve?file_id=f%201', 'Bearer the-key']);
  assert.equal(seen.at(-1)?.headers.authorization, undefined, 'the file itself needs no key');
});

test('a result that is none, or lies where nothing may be fetched, fails the task', async (context) => {
  let output: string | undefined;
  const { ask, baseUrl } = await open(context, (origin) => ({
    '/tasks/7/status': { state: 'done', output },
    '/zip': 'PK',
    '/empty': '',
    '/away': 'to:https://127.0.0.1:9/',
    '/plain': 'to:http://example.com/',
    '/on': `to:${origin}/film`,
    '/film': 'film',
  }));
  const invalid = 'MEDIA_PROVIDER_OUTPUT_URL_INVALID';
  const cases: [string | undefined, '3d' | 'video', string][] = [
    [undefined, 'video', 'MEDIA_PROVIDER_COMPLETED_OUTPUT_MISSING'],
    ['http://example.com/film', 'video', invalid],
    ['https://me:pass@example.com/film', 'video', invalid],
    ['https://127.0.0.1:9/film', 'video', invalid],
    ['https://localhost/film', 'video', invalid],
    [`${baseUrl}/away`, 'video', invalid],
    [`${baseUrl}/plain`, 'video', invalid],
    [`${baseUrl}/none`, 'video', 'media_provider_output_http_404'],
    [`${baseUrl}/empty`, 'video', 'media_provider_output_size_invalid'],
    [`${baseUrl}/zip`, '3d', 'MEDIA_PROVIDER_GLB_INVALID'],
  ];
  for (const [place, kind, message] of cases) {
    output = place;
    await assert.rejects(ask(task('luma', kind)), { message }, place);
  }
  output = `${baseUrl}/on`;
  assert.equal((await ask(task('luma', 'video'))).text, 'film');
});

test('a task of RunningHub without a context is judged by its code', async (context) => {
  let body: JsonObject = {};
  const { ask, baseUrl } = await open(context, () => ({ '/task/openapi/outputs': body, '/a.png': 'png' }));
  const plain = { providerId: 'runninghub', taskId: '7' };
  for (const code of [804, 813]) {
    body = { code, msg: 'wait' };
    const { response } = await ask(plain);
    assert.deepEqual(response, body);
  }
  const cases: [JsonObject, string][] = [
    [{ code: 805 }, 'MEDIA_PROVIDER_TASK_FAILED'],
    [{ code: 301 }, 'MEDIA_PROVIDER_REJECTED:301'],
    [{}, 'MEDIA_PROVIDER_REJECTED:INVALID_RESPONSE'],
    [{ code: 0, data: [{}] }, 'MEDIA_PROVIDER_COMPLETED_OUTPUT_MISSING'],
  ];
  for (const [answer, message] of cases) {
    body = answer;
    await assert.rejects(ask(plain), { message });
  }
  body = { code: 0, data: [{ fileUrl: `${baseUrl}/a.png` }] };
  assert.equal((await ask(plain)).text, 'png');
});

test('no answer carries a key, wherever the provider wrote it', async (context) => {
  const long = (length: number) => `${'x'.repeat(length)}the-key`;
  const answers: [number, string][] = [
    [200, JSON.stringify({ data: [{ b64_json: 'cG5n' }], note: 'for the-key', tokens: 1 })],
    [502, `<html>${long(1981)}</html>`],
    [400, JSON.stringify({ message: long(1984) })],
  ];
  const provider = await openTestProvider(context, (_, response) => {
    const [status, text] = answers.shift()!;
    response.writeHead(status).end(text);
  });
  const submit = () =>
    submitMediaProviderRequest(
      provider.settingsFor({}),
      {
        source: 'agent',
        providerId: 'custom',
        kind: 'image',
        route: { modelId: 'm' },
        input: { prompt: 'rain' },
      },
      provider.send,
    );
  const { response } = await submit();
  assert.deepEqual([response.note, response.tokens], ['for [REDACTED]', '[REDACTED]']);
  for (const status of [502, 400]) {
    await assert.rejects(submit(), ({ message }: Error) => {
      assert.ok(message.startsWith(`media_provider_http_${status}:{"`), message.slice(0, 40));
      assert.doesNotMatch(message, /the-/);
      return true;
    });
  }
});
