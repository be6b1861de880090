/*
 * Checks how a workflow travels to either of two services: references are uploaded, the run is
 * planned, its state is asked for, and the answer is read. No network is used, because plans are
 * plain data and the uploads go through calls that the test supplies. The small builders at the
 * top make a fresh binding and route for each case, so that one case can differ in a single
 * member. Errors are compared by their exact message, which makes those messages part of what the
 * code promises.
 */
import assert from 'node:assert/strict';
import { createHmac } from 'node:crypto';
import { test } from 'node:test';
import type { CloudTaskContext } from '../../../config/contracts/cloud-media/provider-requests.ts';
import type { CloudWorkflowConfig } from '../../../config/contracts/cloud-workflow/binding.ts';
import type { JsonObject } from '../../../config/contracts/json-values.ts';
import { planMediaProviderRequest, planMediaProviderStatusRequest } from './plans/plan.ts';
import { PNG } from './plans/test-protocol.ts';
import type { ProviderCalls } from './provider-calls.ts';
import {
  prepareCloudWorkflowInputs,
  projectCloudWorkflowResult,
  signedLiblibUrl,
} from './workflow-requests.ts';

const runninghub = { providerId: 'runninghub', baseUrl: 'https://api.test', apiKey: 'KEY' };
/**
 * The address has a path and a closing slash on purpose: signing has to drop both, as the test of
 * signed addresses expects.
 */
const liblib = {
  providerId: 'liblib',
  baseUrl: 'https://api.test/some/path/',
  apiKey: 'ada',
  credentialFields: { accessKey: 'ada', secretKey: 'secret' },
};
/**
 * One field of each source: the prompt replaces x, the fixed y stays, and the reference replaces
 * z. Two fields share node 6, which shows the grouping for Liblib, and only one of them carries a
 * classType. Members in more win because they are spread last.
 */
const binding = (providerId: 'runninghub' | 'liblib', more: Partial<CloudWorkflowConfig> = {}) =>
  ({
    ...({ version: 1, providerId, kind: 'image' } as const),
    ...(providerId === 'liblib' && { templateUuid: 'a'.repeat(32) }),
    fields: [
      { nodeId: '6', fieldName: 'text', fieldValue: 'x', source: 'prompt', classType: 'Encode' },
      { nodeId: '6', fieldName: 'clip', fieldValue: 'y', source: 'fixed' },
      { nodeId: '9', fieldName: 'image', fieldValue: 'z', source: 'reference', referenceKind: 'image' },
    ],
    ...more,
  }) as CloudWorkflowConfig;
const routeOf = (workflowApi: CloudWorkflowConfig) => ({
  ...({ modelId: 'm', kind: 'image', workflowId: '42', workflowApi } as const),
});
/**
 * The picture already has its uploaded name, as if the preparation had run, since planning itself
 * uploads nothing.
 */
const input = { prompt: 'rain', images: [{ ...PNG, uploaded: 'up/1.png' }] };

test('a workflow is run with its inputs filled, and asked for where it was run', () => {
  // Both modes carry the same id, 42; what differs is the endpoint and the member that holds the
  // id.
  const cases: [Partial<CloudWorkflowConfig>, string, object][] = [
    [{}, '/task/openapi/create', { workflowId: '42' }],
    [{ mode: 'app' }, '/task/openapi/ai-app/run', { webappId: '42' }],
  ];
  for (const [more, endpoint, named] of cases) {
    // The context is taken out of the plan so that it can be compared by itself and then handed to
    // the status request, as a later question about the task would do.
    const { context, ...plan } = planMediaProviderRequest(
      runninghub,
      routeOf(binding('runninghub', more)),
      input,
    );
    const nodeInfoList = [
      { nodeId: '6', fieldName: 'text', fieldValue: 'rain' },
      { nodeId: '6', fieldName: 'clip', fieldValue: 'y' },
      { nodeId: '9', fieldName: 'image', fieldValue: 'up/1.png' },
    ];
    assert.deepEqual(plan, {
      url: `https://api.test${endpoint}`,
      method: 'POST',
      headers: { 'Content-Type': 'application/json' },
      taskField: 'data.taskId',
      asyncProtocol: 'cloud-workflow',
      body: { apiKey: 'KEY', ...named, nodeInfoList },
    });
    const { baseUrl } = runninghub;
    assert.deepEqual(context, { providerId: 'runninghub', modelId: 'm', kind: 'image', endpoint, baseUrl });
    // Each change is laid over the context of the real run, so a refusal can only come from the
    // changed member.
    const ask = (change: object) =>
      planMediaProviderStatusRequest(runninghub, {
        providerId: 'runninghub',
        taskId: '7',
        context: { ...context!, ...change },
      });
    assert.deepEqual(ask({}).body, { apiKey: 'KEY', taskId: '7' });
    // Another host, an endpoint that starts no run and a kind without known outputs are refused
    // one by one. The first matters most, since the request for the state carries the key.
    for (const change of [{ baseUrl: 'https://other.test' }, { endpoint: '/x' }, { kind: 'text' }]) {
      assert.throws(() => ask(change), { message: 'MEDIA_PROVIDER_TASK_CONTEXT_MISMATCH' });
    }
  }
});

test('addresses of Liblib are signed, and its nodes grouped', () => {
  // A fixed time and nonce make the signature repeatable; left out, they would come from the clock
  // and from chance.
  const url = new URL(signedLiblibUrl(liblib, '/api/generate/comfyui/app', 1000, 'once'));
  // Worked out here independently of the code under test: the path alone is signed, without host
  // or query, followed by the time and the nonce.
  const Signature = createHmac('sha1', 'secret')
    .update('/api/generate/comfyui/app&1000&once')
    .digest('base64url');
  assert.equal(url.origin + url.pathname, 'https://api.test/api/generate/comfyui/app');
  // Spreading the parameters into pairs also checks their order and that there are no others.
  assert.deepEqual(
    [...url.searchParams],
    [
      ['AccessKey', 'ada'],
      ['Signature', Signature],
      ['Timestamp', '1000'],
      ['SignatureNonce', 'once'],
    ],
  );
  const { body, taskField } = planMediaProviderRequest(liblib, routeOf(binding('liblib')), input);
  assert.equal(taskField, 'data.generateUuid');
  // The flat list of three values becomes two nodes. Node 9 has no class_type at all, because its
  // field names no classType.
  assert.deepEqual(body, {
    templateUuid: 'a'.repeat(32),
    generateParams: {
      workflowUuid: '42',
      6: { class_type: 'Encode', inputs: { text: 'rain', clip: 'y' } },
      9: { inputs: { image: 'up/1.png' } },
    },
  });
  // Without a secret the address must fail instead of being signed with nothing.
  assert.throws(() => signedLiblibUrl({ ...liblib, credentialFields: { accessKey: 'ada' } }, '/x'), {
    message: 'secret_key_required',
  });
});

test('references of Liblib go up under a signed name, and none before all are checked', async () => {
  const sent: unknown[] = [];
  const calls: ProviderCalls = {
    // Rejects at once, so the test would fail if the preparation used this call.
    upload: () => Promise.reject(new Error('uploaded')),
    async requestJson(url, { body }) {
      sent.push([new URL(url).pathname, JSON.parse(String(body))]);
      // Only some of the signed members are answered; the test looks at the key and the expiry.
      const data = { postUrl: 'https://files.test/', key: 'up/clip.png', policy: 'p', xossExpires: 60 };
      return { code: 0, data };
    },
    async uploadForm(url, { key, 'x-oss-expires': expires }) {
      sent.push([url, key, expires]);
      return undefined;
    },
  };
  const prepare = (images: object[]) =>
    prepareCloudWorkflowInputs(
      liblib,
      routeOf(binding('liblib')),
      { prompt: 'rain', images: images as never },
      calls,
    );
  // The name has no dot, so the extension falls back to png.
  const { images } = await prepare([{ ...PNG, name: 'clip' }]);
  assert.equal(images?.[0]?.uploaded, 'https://files.test/up/clip.png');
  // Taking the entries out with splice also empties the list, which the last check of this test
  // relies on. The expiry was answered as the number 60 and goes into the form as text.
  assert.deepEqual(sent.splice(0), [
    ['/api/generate/upload/signature', { name: 'clip', extension: 'png' }],
    ['https://files.test/', 'up/clip.png', '60'],
  ]);
  // Two pictures for one field and a film for a picture field fail in the trial of the request,
  // since the file check looks at neither the count nor the kind. The GIF has a type that can't be
  // uploaded.
  for (const wrong of [[PNG, PNG], [{ ...PNG, kind: 'video' }], [{ ...PNG, mimeType: 'image/gif' }]]) {
    await assert.rejects(prepare(wrong), { message: 'MEDIA_PROVIDER_REFERENCE_UNSUPPORTED' });
  }
  assert.deepEqual(sent, []);
});

test('what both services answer becomes the state of a task', () => {
  const image = (auditStatus: number, imageUrl: string) => ({ auditStatus, imageUrl });
  // Two pictures with different audits: only b, with an auditStatus of 3, may come out as the
  // result.
  const status = (generateStatus: unknown) => ({
    code: 0,
    data: { generateStatus, images: [image(2, 'a'), image(3, 'b')] },
  });
  const files = (...list: object[]) => ({ code: 0, data: list });
  const finished = { state: 'completed', complete: true };
  const failed = 'MEDIA_PROVIDER_TASK_FAILED';
  // In order: the service, whether the answer is to the run itself or to a question about it, the
  // answer, and the expected task or error message.
  type Case = ['runninghub' | 'liblib', boolean, JsonObject, object | string];
  const cases: Case[] = [
    [
      'runninghub',
      true,
      { code: 0, data: { taskId: '7' } },
      { taskId: '7', state: 'queued', complete: false },
    ],
    ['runninghub', true, { code: 0, data: {} }, 'MEDIA_PROVIDER_TASK_ID_MISSING'],
    ['runninghub', false, { code: 813 }, { state: 'queued', complete: false }],
    ['runninghub', false, { code: 804 }, { state: 'running', complete: false }],
    ['runninghub', false, { code: 805 }, failed],
    ['runninghub', false, { code: 301 }, 'MEDIA_PROVIDER_REJECTED:301'],
    ['runninghub', false, {}, 'MEDIA_PROVIDER_REJECTED:INVALID_RESPONSE'],
    ['runninghub', false, files({ fileUrl: 'x/a.mp4' }), finished],
    [
      ...(['runninghub', false, files({ fileUrl: 'a.mp4' }, { fileUrl: 'b.PNG?c=d.mp4' })] as const),
      { ...finished, outputUrl: 'b.PNG?c=d.mp4' },
    ],
    ['runninghub', false, files({ fileUrl: 'a', fileType: 'png' }), { ...finished, outputUrl: 'a' }],
    ['liblib', false, status(3), { state: '3', complete: false }],
    ['liblib', false, status(5), { state: '5', complete: true, outputUrl: 'b' }],
    ['liblib', false, status(6), failed],
    ['liblib', false, status(0), 'MEDIA_PROVIDER_RESPONSE_INVALID'],
    ['liblib', false, status('5'), 'MEDIA_PROVIDER_RESPONSE_INVALID'],
  ];
  // The context always says image, so a lone mp4 completes without an outputUrl, and of two files
  // the picture is chosen. In b.PNG?c=d.mp4 the extension is read before the question mark and in
  // any case, so it counts as png.
  for (const [providerId, submitted, body, expected] of cases) {
    const context: CloudTaskContext = { providerId, modelId: 'm', kind: 'image', endpoint: '/x' };
    const project = () => projectCloudWorkflowResult(providerId, body, context, submitted);
    const label = `${providerId} ${JSON.stringify(body)}`;
    if (typeof expected === 'string') assert.throws(project, { message: expected }, label);
    else assert.deepEqual(project(), { context, ...expected }, label);
  }
});
