/*
 * Checks the plans for providers whose requests are fixed in code, the status requests for their
 * running tasks, the GPT image models, and the refusals. The first two tests call
 * planDirectRequest and planDirectStatus themselves, while the last two go through
 * planMediaProviderRequest and so cover the checks around the builders too. Successful plans are
 * mostly compared whole with strict equality, so an extra field fails just as a missing one does.
 * No request is sent; the plans are plain data.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type {
  CloudMediaInput,
  CloudMediaRoute,
} from '../../../../config/contracts/cloud-media/provider-requests.ts';
import type { MediaProviderRequestPlan } from '../request-plan.ts';
import { planDirectRequest, planDirectStatus } from './direct-plans.ts';
import { isGptImageModel } from './gpt-image.ts';
import { planMediaProviderRequest } from './plan.ts';
import { BEARER, JSON_TYPE, PNG } from './test-protocol.ts';

/**
 * The default base ends in a slash, and the expected addresses show that it must not be doubled
 * when the path is joined.
 */
const profileOf = (providerId: string, baseUrl = 'https://api.test/') => ({
  providerId,
  baseUrl,
  apiKey: 'KEY',
});
const input = { prompt: ' rain ' };
/**
 * The trimmed form of the prompt above, which the expected bodies must hold.
 */
const prompt = 'rain';

// Most rows give little more than a prompt, so they mainly fix the defaults that each builder
// fills in, such as 6 seconds and 1080P for an orvex-api video.
test('providers with a way of their own get their requests', () => {
  // The voice-change row expects the key without the JSON type, because its body is multipart.
  const XI = { 'xi-api-key': 'KEY', ...JSON_TYPE };
  const GOOGLE = { 'x-goog-api-key': 'KEY', ...JSON_TYPE };
  type Case = [string, Partial<CloudMediaRoute>, CloudMediaInput, string, Partial<MediaProviderRequestPlan>];
  // A few rows reach past the defaults. The model 'a/b' must appear as a%2Fb in the path, the ark
  // rows send the deployment 'ep' as the model in place of 'm', and n: 9 must be cut to 4. For
  // audio, the prefix melvoy- alone decides between the music and the speech address.
  const cases: Case[] = [
    [
      ...(['orvex-api', { kind: 'video' }, input, '/v1/video_generation'] as const),
      { taskField: 'task_id', body: { model: 'm', prompt, duration: 6, resolution: '1080P' } },
    ],
    [
      ...(['orvex-api', { kind: 'image' }, input, '/v1/image_generation'] as const),
      { body: { model: 'm', prompt, aspect_ratio: '1:1', response_format: 'url' } },
    ],
    [
      ...(['orvex-api', { kind: 'audio', modelId: 'melvoy-2.6' }, input, '/v1/music_generation'] as const),
      { body: { model: 'melvoy-2.6', prompt, lyrics: '' } },
    ],
    [
      ...(['orvex-api', { kind: 'audio' }, input, '/v1/t2a_v2'] as const),
      { body: { model: 'm', text: prompt, voice_setting: {} } },
    ],
    [
      ...([
        'volcengine-ark',
        { kind: 'image', deploymentId: 'ep' },
        input,
        '/api/v3/images/generations',
      ] as const),
      { body: { model: 'ep', prompt, size: '2048x2048', response_format: 'url' } },
    ],
    [
      'volcengine-ark',
      { kind: 'video', deploymentId: 'ep' },
      input,
      '/api/v3/contents/generations/tasks',
      {
        taskField: 'id',
        body: { model: 'ep', content: [{ type: 'text', text: prompt }], ratio: '16:9', duration: 5 },
      },
    ],
    [
      'dashscope',
      { kind: 'video' },
      { ...input, negativePrompt: 'sun' },
      '/api/v1/services/aigc/video-generation/video-synthesis',
      {
        headers: { ...BEARER, 'X-DashScope-Async': 'enable' },
        taskField: 'output.task_id',
        body: {
          model: 'm',
          input: { prompt, negative_prompt: 'sun' },
          parameters: { resolution: '720P', ratio: '16:9', duration: 5 },
        },
      },
    ],
    [
      'google-gemini',
      { kind: 'image', modelId: 'a/b' },
      { ...input, imageBase64: 'cG5n' },
      '/v1beta/models/a%2Fb:generateContent',
      {
        headers: GOOGLE,
        body: {
          contents: [{ parts: [{ text: prompt }, { inlineData: { mimeType: 'image/png', data: 'cG5n' } }] }],
          generationConfig: { responseModalities: ['TEXT', 'IMAGE'] },
        },
      },
    ],
    [
      ...(['google-gemini', { kind: 'video' }, input, '/v1beta/models/m:predictLongRunning'] as const),
      { headers: GOOGLE, taskField: 'name', body: { instances: [{ prompt }] } },
    ],
    [
      ...(['elevenlabs', { kind: 'audio' }, input, '/v1/music'] as const),
      { headers: XI, responseType: 'binary', body: { model_id: 'm', prompt, music_length_ms: 10_000 } },
    ],
    [
      'elevenlabs',
      { kind: 'audio' },
      { operation: 'voice-change', voiceId: 'a/b', audioBase64: 'd2F2', voiceSettings: { stability: 1 } },
      '/v1/voice-changer/a%2Fb/stream?output_format=mp3_44100_128',
      {
        headers: { 'xi-api-key': 'KEY' },
        responseType: 'binary',
        multipart: {
          audio: Buffer.from('wav'),
          filename: 'source.wav',
          model_id: 'm',
          voice_settings: '{"stability":1}',
        },
      },
    ],
    [
      'runninghub',
      { kind: '3d', workflowId: '42' },
      { ...input, promptNodeId: '6' },
      '/task/openapi/create',
      {
        headers: JSON_TYPE,
        taskField: 'data.taskId',
        body: {
          apiKey: 'KEY',
          workflowId: '42',
          nodeInfoList: [{ nodeId: '6', fieldName: 'text', fieldValue: prompt }],
        },
      },
    ],
    [
      ...(['custom', { kind: 'image' }, { ...input, n: 9 }, '/v1/images/generations'] as const),
      { body: { model: 'm', prompt, n: 4, size: '1024x1024', response_format: 'url' } },
    ],
  ];
  for (const [providerId, route, given, path, expected] of cases) {
    // The route of the row is spread last, so it overrides the model 'm' and the kind 'image'.
    const plan = planDirectRequest(profileOf(providerId), { modelId: 'm', kind: 'image', ...route }, given);
    // What most plans share. A row that states its own headers replaces the bearer ones whole,
    // without merging.
    const common = { url: `https://api.test${path}`, method: 'POST', headers: BEARER };
    assert.deepEqual(plan, { ...common, ...expected }, `${providerId} ${route.kind}`);
  }
  const urlOf = (providerId: string, kind: 'image' | 'video', baseUrl: string) =>
    planDirectRequest(profileOf(providerId, baseUrl), { modelId: 'm', kind }, input)?.url;
  assert.equal(urlOf('custom', 'image', 'https://a.test/v1/'), 'https://a.test/v1/images/generations');
  assert.match(
    urlOf('dashscope', 'video', 'https://a.test/api/v1')!,
    /^https:\/\/a\.test\/api\/v1\/services/,
  );
});

// The id 'a b' holds a blank, so each address also shows whether the id was encoded.
test('a task of theirs is asked for, and its name leads nowhere else', () => {
  // No JSON type here, since these requests are GETs without a body.
  const bearer = { Authorization: 'Bearer KEY' };
  const ask = (providerId: string, taskId = 'a b') =>
    planDirectStatus(profileOf(providerId), { providerId, taskId });
  const cases: [string, string, object][] = [
    ['orvex-api', '/v1/query/video_generation?task_id=a%20b', bearer],
    ['volcengine-ark', '/api/v3/contents/generations/tasks/a%20b', bearer],
    ['dashscope', '/api/v1/tasks/a%20b', bearer],
  ];
  for (const [providerId, path, headers] of cases) {
    assert.deepEqual(ask(providerId), { url: `https://api.test${path}`, method: 'GET', headers });
  }
  // This provider's task name is itself a path: its leading slash is dropped and its inner slashes
  // stay, where encoding would have turned them into %2F.
  assert.equal(
    ask('google-gemini', '/models/x/operations/y')?.url,
    'https://api.test/v1beta/models/x/operations/y',
  );
  // A name with a question mark must throw and not end up in an address.
  assert.throws(() => ask('google-gemini', 'models/x?key=1'));
  // This provider takes the key and the task id in the body, not in a header or the path.
  assert.deepEqual(ask('runninghub', '7')?.body, { apiKey: 'KEY', taskId: '7' });
});

test('the GPT image models take their sizes and references', () => {
  // Goes through the main planner with a provider of the openai-compatible kind, so it is the
  // model name that brings in the GPT image rules.
  const plan = (more: object, model = 'gpt-image-2', baseUrl = 'https://api.test/v1/') =>
    planMediaProviderRequest(
      profileOf('openai-compatible', baseUrl),
      { modelId: model, kind: 'image' },
      { ...input, ...more },
    );
  // Used for both requests below, since adding references must change the address and the encoding
  // but none of these values.
  const fields = { model: 'gpt-image-2', prompt, n: 1, size: 'auto', quality: 'high', output_format: 'png' };
  assert.deepEqual(plan({}), {
    url: 'https://api.test/v1/images/generations',
    method: 'POST',
    headers: BEARER,
    body: fields,
  });
  // References move the request to the edits address and make it a form, so the JSON type has to
  // go. The base has no /v1 this time, and the address must still contain it. Files are numbered
  // from 1, and the type jpeg gets the ending jpg.
  assert.deepEqual(
    plan({ images: [PNG, { ...PNG, mimeType: 'image/jpeg' }] }, 'gpt-image-2', 'https://api.test'),
    {
      url: 'https://api.test/v1/images/edits',
      method: 'POST',
      headers: { Authorization: 'Bearer KEY' },
      formData: {
        fields,
        files: ['png', 'jpeg'].map((type, index) => ({
          field: 'image[]',
          bytes: Buffer.from('png'),
          mimeType: `image/${type}`,
          filename: `reference-${index + 1}.${type === 'jpeg' ? 'jpg' : type}`,
        })),
      },
    },
  );
  // Both sit at an edge: 3840x1280 is exactly 3:1, and 1024x640 has 655360 pixels.
  for (const size of ['3840x1280', '1024x640']) assert.ok(plan({ size }));
  // Seven MiB once decoded, so five of them make 35 MiB.
  const heavy = { ...PNG, base64: Buffer.alloc(7 * 1024 * 1024).toString('base64') };
  // The refused sizes lie just past the accepted ones: 3840x1264 is slightly wider than 3:1,
  // 1024x624 has only 638976 pixels, and 1000 does not divide by 16. Five heavy references must
  // fail on size and not on number, which nine small ones do.
  const cases: [object, string, string?][] = [
    ...['3840x1264', '1000x1000', '1024x624', '12x12'].map((size): [object, string] => [
      { size },
      'GPT_IMAGE_SIZE_INVALID',
    ]),
    [{ size: '2048x2048' }, 'GPT_IMAGE_LEGACY_SIZE_INVALID', 'gpt-image-1.5'],
    [{ quality: 'best' }, 'GPT_IMAGE_QUALITY_INVALID'],
    [{ operation: 'edit' }, 'GPT_IMAGE_REFERENCE_REQUIRED'],
    [{ images: Array(9).fill(PNG) }, 'GPT_IMAGE_REFERENCE_LIMIT'],
    [{ images: Array(5).fill(heavy) }, 'GPT_IMAGE_REFERENCE_SIZE_INVALID'],
    [{ images: [{ ...PNG, mimeType: 'image/gif' }] }, 'GPT_IMAGE_REFERENCE_TYPE_INVALID'],
  ];
  // Rows without a model pass undefined, so the default gpt-image-2 applies.
  for (const [more, message, model] of cases) assert.throws(() => plan(more, model), { message });
  // A dated name and a variant of 2.5 count as GPT image models; the next line shows that an
  // unknown version or an unlisted variant does not.
  assert.ok(isGptImageModel('gpt-image-1-2025-04-15') && isGptImageModel('gpt-image-2.5-flare'));
  assert.ok(!isGptImageModel('gpt-image-3') && !isGptImageModel('gpt-image-1.5-mini'));
});

test('what no provider can do is refused', () => {
  const unsupported = 'media_provider_route_unsupported';
  // The one model that changes voices, so asking it to generate, as the first row using it does,
  // must be refused.
  const voice = { modelId: 'eleven_multilingual_sts_v2', kind: 'audio' } as const;
  const change = { operation: 'voice-change', voiceId: 'a' };
  // The order of checks shows in some rows. A missing deployment is reported even for a kind that
  // volcengine-ark does not serve, and a blank voice is reported before the missing audio. The
  // name 'constructor' exists on every plain object and must still count as an unknown provider.
  // The text '====' is not empty but decodes to no bytes, so it fails on size.
  const cases: [string, Partial<CloudMediaRoute>, CloudMediaInput, string][] = [
    ['orvex-api', { kind: '3d' }, input, unsupported],
    ['custom', { kind: 'video' }, input, unsupported],
    ['custom', { kind: 'video', modelId: 'gpt-image-2' }, input, unsupported],
    ['nobody', {}, input, unsupported],
    ['constructor', {}, input, unsupported],
    ['custom', { workflowApi: {} as never }, input, unsupported],
    ['openai-image', {}, input, 'GPT_IMAGE_MODEL_UNSUPPORTED'],
    ['volcengine-ark', { kind: '3d' }, input, 'deployment_required'],
    ['custom', { modelId: ' ' }, input, 'model_required'],
    ['runway', { kind: 'video' }, input, 'MEDIA_PROVIDER_MODEL_UNSUPPORTED'],
    ['elevenlabs', voice, input, 'MEDIA_PROVIDER_OPERATION_UNSUPPORTED:elevenlabs:generate'],
    ['elevenlabs', voice, { ...change, voiceId: '' }, 'voice_required'],
    ['elevenlabs', voice, change, 'audio_required'],
    ['elevenlabs', voice, { ...change, audioBase64: '====' }, 'audio_size_invalid'],
  ];
  for (const [providerId, route, given, message] of cases) {
    const plan = () =>
      planMediaProviderRequest(profileOf(providerId), { modelId: 'm', kind: 'image', ...route }, given);
    // The third argument names the provider and the message, to tell which row failed.
    assert.throws(plan, { message }, `${providerId} ${message}`);
  }
});
