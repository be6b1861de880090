import assert from 'node:assert/strict';
import { createHmac } from 'node:crypto';
import { test } from 'node:test';
import type {
  CloudMediaKind,
  MediaProviderDeclaration,
} from '../../../config/contracts/cloud-media/provider-protocol.ts';
import type {
  CloudMediaInput,
  CloudReference,
  CloudTaskContext,
} from '../../../config/contracts/cloud-media/provider-requests.ts';
import type { JsonObject } from '../../../config/contracts/json-values.ts';
import { planMediaProviderStatusRequest } from './plans/plan.ts';
import { BEARER, declareProtocol, JSON_TYPE, PNG } from './plans/test-protocol.ts';
import {
  assertBusinessResult,
  authorizeAsyncProfile,
  prepareAsyncInputs,
  projectAsyncResult,
} from './protocol-tasks.ts';
import type { ProviderCalls } from './provider-calls.ts';
import type { MediaProviderRequestPlan } from './request-plan.ts';

const MISMATCH = 'MEDIA_PROVIDER_TASK_CONTEXT_MISMATCH';
const profileOf = (providerId: string) => ({ providerId, baseUrl: 'https://api.test', apiKey: 'KEY' });

function declared(kind: CloudMediaKind, protocol: string, more: Partial<MediaProviderDeclaration> = {}) {
  const declaration = declareProtocol(kind, protocol, {
    query: '/tasks/{id}',
    statusPath: 'data.state',
    outputPath: 'data.files.0',
    success: ['done'],
    taskPath: 'data.id',
    ...more,
  });
  const endpoint = declaration.submit.replace('{model}', 'a/b%20c');
  const context: CloudTaskContext = { providerId: declaration.id, modelId: 'a/b c', kind, endpoint };
  return { id: declaration.id, context };
}

test('each provider is asked for a task in its own way', () => {
  const cases: [string, Partial<MediaProviderRequestPlan>, Partial<MediaProviderDeclaration>?][] = [
    ['hunyuan', { method: 'POST', body: { model: 'a/b c', id: 'one/2' } }],
    ['rodin', { method: 'POST', body: { subscription_key: 'sub' } }],
    ['runway', { headers: { ...BEARER, 'X-Runway-Version': '2024-11-06' } }],
    ['vidu', { headers: { Authorization: 'Token KEY', ...JSON_TYPE } }],
    ['pika', { headers: { 'X-API-Key': 'KEY', ...JSON_TYPE } }],
    ['fal', { headers: { Authorization: 'Key KEY', ...JSON_TYPE } }],
    ['bfl', { headers: { 'x-key': 'KEY', ...JSON_TYPE } }],
    ['veo', { url: 'https://api.test/v1beta/one/2', headers: { 'x-goog-api-key': 'KEY', ...JSON_TYPE } }],
    ['kling', { url: 'https://api.test/make/a/b%20c/one%2F2' }, { query: '{endpoint}/{id}' }],
    ...['luma', 'xai', 'orvex', 'orvex-nimbra', 'ark', 'wan', 'wan3', 'meshy', 'tripo', 'hi3d'].map(
      (protocol): [string, object] => [protocol, {}],
    ),
  ];
  for (const [protocol, expected, more] of cases) {
    const { id, context } = declared('video', protocol, more);
    const task = { providerId: id, taskId: 'one/2', context: { ...context, subscriptionKey: 'sub' } };
    assert.deepEqual(
      planMediaProviderStatusRequest(profileOf(id), task),
      {
        url: 'https://api.test/tasks/one%2F2',
        method: 'GET',
        headers: BEARER,
        asyncProtocol: protocol,
        context: task.context,
        ...expected,
      },
      protocol,
    );
  }
  const { id, context } = declared('video', 'wan', { query: '/api/v1/tasks/{id}' });
  const profile = { ...profileOf(id), baseUrl: 'https://api.test/api/v1/' };
  const { url } = planMediaProviderStatusRequest(profile, { providerId: id, taskId: '7', context });
  assert.equal(url, 'https://api.test/api/v1/tasks/7');
});

test('a task is asked for only where it was submitted', () => {
  const { id, context } = declared('video', 'luma');
  const foreign: Partial<CloudTaskContext>[] = [
    { providerId: 'runway' },
    { providerId: 'nobody' },
    { kind: 'image' as const },
    { modelId: 'other' },
    { endpoint: '/elsewhere' },
  ];
  const ask = (taskId: string, change: Partial<CloudTaskContext> = {}) =>
    planMediaProviderStatusRequest(profileOf(id), {
      providerId: id,
      taskId,
      context: { ...context, ...change },
    });
  for (const change of foreign) assert.throws(() => ask('7', change), { message: MISMATCH });
  for (const climbing of ['..', 'a/../../keys', '%2e%2E'])
    assert.throws(() => ask(climbing), { message: MISMATCH });
  assert.throws(() => ask(' '), { message: 'task_required' });
});

test('an answer tells how far the task is, or why it ended', () => {
  const output = 'https://cdn.test/film.mp4';
  const state = (value: unknown, more: object = {}) => ({
    data: { state: value, id: 5, files: [output], ...more },
  });
  const jobs = (...states: string[]) => ({ jobs: states.map((status) => ({ status })) });
  const done = { success: ['done', true, 1] };
  type Case = [protocol: string, submitted: boolean, body: JsonObject, expected: object | string];
  const cases: Case[] = [
    ['luma', true, state('new'), { taskId: '5', state: 'new', complete: false }],
    ['luma', true, { data: { id: 'x' } }, { taskId: 'x', state: 'queued', complete: false }],
    ['luma', true, { data: { id: '' } }, 'MEDIA_PROVIDER_TASK_ID_MISSING'],
    ['luma', false, state('done'), { state: 'done', complete: true, outputUrl: output }],
    ['luma', false, state('DONE'), { state: 'DONE', complete: false }],
    ['luma', false, state('done', { files: [{}] }), { state: 'done', complete: true }],
    ['luma', false, { ...state('FAILED'), error: 'no' }, 'MEDIA_PROVIDER_TASK_FAILED'],
    ['luma', true, { ...state('FAILED'), error: 'no' }, 'MEDIA_PROVIDER_REJECTED:no'],
    ['luma', true, state('Canceled'), 'MEDIA_PROVIDER_TASK_CANCELED'],
    ['luma', false, state(8), 'MEDIA_PROVIDER_TASK_8'],
    ['luma', false, { ...state('new'), code: 7, msg: 'slow' }, 'MEDIA_PROVIDER_REJECTED:slow'],
    ['veo', false, { done: true, error: { message: 'no' } }, 'MEDIA_PROVIDER_TASK_FAILED'],
    ['rodin', false, jobs('Done', 'Generating'), { state: 'running', complete: false }],
    ['rodin', false, jobs('Done', 'Failed'), 'MEDIA_PROVIDER_TASK_FAILED'],
    ['rodin', false, jobs(), { state: 'queued', complete: false }],
    [
      'hunyuan',
      false,
      {
        data: {
          state: 'done',
          files: [
            [
              { type: 'obj', url: 'o' },
              { type: 'GLB', url: 'g' },
            ],
          ],
        },
      },
      { state: 'done', complete: true, outputUrl: 'g' },
    ],
  ];
  for (const [protocol, submitted, body, expected] of cases) {
    const { id, context } = declared('video', protocol, done);
    const project = () => projectAsyncResult(id, body, context, submitted);
    const label = `${protocol} ${JSON.stringify(body)}`;
    if (typeof expected === 'string') assert.throws(project, { message: expected }, label);
    else assert.deepEqual(project(), { context, ...expected }, label);
  }
  const { id, context } = declared('3d', 'rodin');
  const submitted = { data: { id: 'u' }, jobs: { subscription_key: 'sub' } };
  assert.equal(projectAsyncResult(id, submitted, context, true)?.context.subscriptionKey, 'sub');
  const atOnce = declared('image', 'qwen-image', { asyncResult: false });
  assert.equal(projectAsyncResult(atOnce.id, {}, atOnce.context, true), undefined);
});

test('a refusal behind a friendly status is found, with its reason', () => {
  for (const code of [0, 200, '0', '200', 'SUCCESS', null]) assertBusinessResult({ code });
  assertBusinessResult({ error: '', Error: 0, ErrCode: 0, base_resp: { status_code: 0 } });
  const cases: [JsonObject, string][] = [
    [{ code: 1 }, '1'],
    [{ code: 401, message: 'no right' }, 'no right'],
    [{ error: { message: 'full' } }, 'full'],
    [{ ErrCode: 5, ErrMsg: 'busy' }, 'busy'],
    [{ base_resp: { status_code: 1004, status_msg: 'poor' } }, 'poor'],
    [{ error: 'x'.repeat(600) }, 'x'.repeat(500)],
  ];
  for (const [body, reason] of cases) {
    assert.throws(() => assertBusinessResult(body), { message: `MEDIA_PROVIDER_REJECTED:${reason}` });
  }
});

test('a secret becomes a token before anything is sent', async () => {
  const never = () => Promise.reject(new Error('asked'));
  const kling = { ...profileOf('kling'), credentialFields: { accessKey: 'ada', secretKey: 'secret' } };
  const [header, claims, signature] = (await authorizeAsyncProfile(kling, never)).apiKey.split('.');
  const read = (part = '') => JSON.parse(Buffer.from(part, 'base64url').toString());
  const { iss, nbf, exp } = read(claims);
  assert.deepEqual([read(header), iss, exp - nbf], [{ alg: 'HS256', typ: 'JWT' }, 'ada', 305]);
  assert.equal(signature, createHmac('sha256', 'secret').update(`${header}.${claims}`).digest('base64url'));
  assert.equal((await authorizeAsyncProfile(profileOf('kling'), never)).apiKey, 'KEY');

  const hi3d = { ...profileOf('hi3d'), credentialFields: { clientId: 'ada', clientSecret: 'secret' } };
  const { apiKey } = await authorizeAsyncProfile(hi3d, async (url, init) => {
    assert.equal(url, 'https://api.test/open-api/v1/auth/token');
    const Authorization = `Basic ${Buffer.from('ada:secret').toString('base64')}`;
    assert.deepEqual(init, { method: 'POST', headers: { Authorization, ...JSON_TYPE }, body: '{}' });
    return { code: 200, data: { accessToken: 'token' } };
  });
  assert.equal(apiKey, 'token');
  const refused = authorizeAsyncProfile(hi3d, async () => ({ code: 401, msg: 'who?' }));
  await assert.rejects(refused, { message: 'MEDIA_PROVIDER_REJECTED:who?' });
});

const song: CloudReference = { kind: 'audio', role: 'reference', base64: 'bXAz', mimeType: 'audio/wav' };
const noCalls: ProviderCalls = {
  requestJson: () => Promise.reject(new Error('asked')),
  upload: () => Promise.reject(new Error('uploaded')),
  uploadForm: () => Promise.reject(new Error('uploaded')),
};

test('a picture goes up before a request that names it', async () => {
  const cases: [string, JsonObject, string, object][] = [
    ['tripo', { data: { file_token: 't1' } }, '/v3/files', { Authorization: 'Bearer KEY' }],
    ['pixverse', { Resp: { img_id: 42 } }, '/openapi/v2/image/upload', { 'API-KEY': 'KEY' }],
  ];
  for (const [protocol, answer, path, expectedHeaders] of cases) {
    const { id, context } = declared('3d', protocol);
    const upload: ProviderCalls['upload'] = async (url, { field }, { 'Ai-trace-id': _, ...headers }) => {
      assert.deepEqual([url, headers], [`https://api.test${path}`, expectedHeaders]);
      assert.equal(field, protocol === 'tripo' ? 'file' : 'image');
      return answer;
    };
    const prepare = (input: CloudMediaInput, calls: ProviderCalls) =>
      prepareAsyncInputs(profileOf(id), context, input, calls);
    const { uploadedImage } = await prepare({ images: [PNG] }, { ...noCalls, upload });
    assert.equal(uploadedImage, protocol === 'tripo' ? 't1' : '42');
    const wrong = { images: [PNG, { ...PNG, mimeType: 'image/gif' }] };
    await assert.rejects(prepare(wrong, noCalls), { message: 'MEDIA_PROVIDER_IMAGE_INVALID' });
  }
});

test('sounds and films go to the storage that the provider names, and to no other', async () => {
  const { id, context } = declared('video', 'wan3', {
    referenceInputs: [
      { kind: 'image', roles: ['reference'], maximum: 2 },
      { kind: 'audio', roles: ['reference'], maximum: 2, maximumBytes: 99 },
    ],
  });
  const policy = {
    upload_host: 'https://files.oss.aliyuncs.com',
    upload_dir: 'up/',
    max_file_size_mb: 10,
    oss_access_key_id: 'id',
    signature: 'sig',
    policy: 'pol',
    x_oss_object_acl: 'private',
    x_oss_forbid_overwrite: 'true',
  };
  const sent: unknown[] = [];
  const prepare = (change: object, images: CloudReference[] = [PNG, song], host = 'dashscope.aliyuncs.com') =>
    prepareAsyncInputs(
      { ...profileOf(id), baseUrl: `https://${host}` },
      context,
      { images },
      {
        ...noCalls,
        async requestJson(url, init) {
          sent.push([url, init]);
          return { data: { ...policy, ...change } };
        },
        async uploadForm(url, fields) {
          sent.push([url, Object.entries(fields)]);
          return undefined;
        },
      },
    );
  const { images = [] } = await prepare({});
  const key = images[1]?.temporaryUrl?.slice('oss://'.length) ?? '';
  assert.match(key, /^up\/[0-9a-f-]{36}\.wav$/);
  assert.deepEqual(images[0], PNG);
  assert.deepEqual(sent, [
    [
      'https://dashscope.aliyuncs.com/api/v1/uploads?action=getPolicy&model=a%2Fb%20c',
      { headers: { Authorization: 'Bearer KEY' } },
    ],
    [
      'https://files.oss.aliyuncs.com/',
      [
        ['OSSAccessKeyId', 'id'],
        ['Signature', 'sig'],
        ['policy', 'pol'],
        ['x-oss-object-acl', 'private'],
        ['x-oss-forbid-overwrite', 'true'],
        ['key', key],
        ['success_action_status', '200'],
      ],
    ],
  ]);
  const host = 'MEDIA_PROVIDER_UPLOAD_HOST_INVALID';
  const cases: [object, string][] = [
    [{ upload_host: 'http://files.oss.aliyuncs.com' }, host],
    [{ upload_host: 'https://evilaliyuncs.com' }, host],
    [{ upload_host: 'https://me:pass@files.aliyuncs.com' }, host],
    [{ upload_host: '' }, 'upload_host_required'],
    [{ max_file_size_mb: 0.000001 }, 'MEDIA_PROVIDER_REFERENCE_UNSUPPORTED'],
    [{ max_file_size_mb: undefined }, 'MEDIA_PROVIDER_REFERENCE_UNSUPPORTED'],
    [{ policy: ' ' }, 'oss_policy_required'],
  ];
  for (const [change, message] of cases) await assert.rejects(prepare(change), { message });
  const elsewhere = prepare({}, [song], 'dashscope.example.com');
  await assert.rejects(elsewhere, { message: 'MEDIA_PROVIDER_UPLOAD_REGION_UNSUPPORTED' });
  sent.length = 0;
  assert.deepEqual((await prepare({}, [PNG])).images, [PNG]);
  assert.equal(sent.length, 0);
});
