import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { CloudReference } from '../../../../config/contracts/cloud-media/provider-requests.ts';
import type { MediaProviderRequestPlan } from '../request-plan.ts';
import { BEARER, expectPlan, JSON_TYPE, type PlanCase, PNG, PNG_URI, planned } from './test-protocol.ts';

const prompt = ' rain ';
const controls = { style: 'ink' };
const images = [PNG];
const first = { ...PNG, role: 'first-frame' };
const last = { ...PNG, role: 'last-frame' };
const song: CloudReference = { kind: 'audio', role: 'reference', base64: 'bXAz', mimeType: 'audio/mpeg' };
const whole = { prompt, controls, aspectRatio: '16:9', duration: 5, resolution: '720p' };
const model = 'a/b c';
const media = {
  referenceInputs: [
    { kind: 'image', roles: ['reference', 'first-frame', 'last-frame'], maximum: 9 },
    { kind: 'audio', roles: ['reference'], maximum: 1, maximumBytes: 99 },
  ],
} satisfies PlanCase['declares'];
const ASYNC = { ...BEARER, 'X-DashScope-Async': 'enable' };

test('each provider of films gets its request in its own form', () => {
  const cases: [string, PlanCase, Partial<MediaProviderRequestPlan>][] = [
    [
      'runway',
      { input: { prompt, controls } },
      {
        headers: { ...BEARER, 'X-Runway-Version': '2024-11-06' },
        body: { model, promptText: 'rain', ratio: '1280:720', duration: 5, style: 'ink' },
      },
    ],
    [
      'runway',
      { input: { prompt, ratio: '1:1', duration: 10, images } },
      {
        headers: { ...BEARER, 'X-Runway-Version': '2024-11-06' },
        body: { model, promptText: 'rain', ratio: '960:960', duration: 10, promptImage: PNG_URI },
      },
    ],
    [
      'luma',
      { input: { ...whole, images } },
      {
        headers: BEARER,
        body: {
          model,
          type: 'video',
          prompt: 'rain',
          aspect_ratio: '16:9',
          video: { duration: '5s', resolution: '720p', start_frame: { data: PNG_URI } },
        },
      },
    ],
    [
      'xai',
      { input: { ...whole, images } },
      {
        headers: BEARER,
        body: {
          model,
          prompt: 'rain',
          duration: 5,
          aspect_ratio: '16:9',
          resolution: '720p',
          image: { url: PNG_URI },
        },
      },
    ],
    [
      'vidu',
      { input: { ...whole, images: [PNG, PNG] } },
      {
        headers: { Authorization: 'Token KEY', ...JSON_TYPE },
        body: {
          model,
          prompt: 'rain',
          duration: 5,
          aspect_ratio: '16:9',
          resolution: '720p',
          style: 'ink',
          images: [PNG_URI, PNG_URI],
        },
      },
    ],
    [
      'orvex',
      { input: { ...whole, images } },
      {
        headers: BEARER,
        body: { model, prompt: 'rain', duration: 5, resolution: '720p', first_frame_image: PNG_URI },
      },
    ],
    [
      'orvex-nimbra',
      { declares: media, input: { ...whole, images: [PNG, song] } },
      {
        headers: BEARER,
        body: {
          model,
          content: [
            { type: 'text', text: 'rain' },
            { type: 'image_url', image_url: { url: PNG_URI }, role: 'reference_image' },
            { type: 'audio_url', audio_url: { url: 'data:audio/mpeg;base64,bXAz' }, role: 'reference_audio' },
          ],
          duration: 5,
          resolution: '720p',
          ratio: '16:9',
        },
      },
    ],
    [
      'orvex-nimbra',
      { input: { prompt, ratio: '9:16', images: [first, last] } },
      {
        headers: BEARER,
        body: {
          model,
          content: [
            { type: 'text', text: 'rain' },
            { type: 'image_url', image_url: { url: PNG_URI }, role: 'first_frame' },
            { type: 'image_url', image_url: { url: PNG_URI }, role: 'last_frame' },
          ],
          ratio: 'adaptive',
        },
      },
    ],
    [
      'ark',
      { route: { deploymentId: 'ep-1' }, input: { ...whole, prompt: '', images: [first, last] } },
      {
        headers: BEARER,
        body: {
          model: 'ep-1',
          content: [
            { type: 'image_url', image_url: { url: PNG_URI }, role: 'first_frame' },
            { type: 'image_url', image_url: { url: PNG_URI }, role: 'last_frame' },
          ],
          duration: 5,
          resolution: '720p',
          ratio: '16:9',
        },
      },
    ],
    [
      'wan',
      {
        baseUrl: 'https://api.test/api/v1',
        declares: { submit: '/api/v1/films' },
        input: whole,
      },
      {
        url: 'https://api.test/api/v1/films',
        headers: ASYNC,
        body: {
          model,
          input: { prompt: 'rain' },
          parameters: { duration: 5, resolution: '720p', size: '1280*720' },
        },
      },
    ],
    [
      'wan',
      { input: { prompt, ratio: '1:1', images } },
      { headers: ASYNC, body: { model, input: { prompt: 'rain', img_url: PNG_URI }, parameters: {} } },
    ],
    [
      'wan3',
      { declares: media, input: { ...whole, images: [PNG, { ...song, temporaryUrl: 'oss://a/b.mp3' }] } },
      {
        headers: { ...ASYNC, 'X-DashScope-OssResourceResolve': 'enable' },
        body: {
          model,
          input: {
            prompt: 'rain',
            media: [
              { type: 'reference_image', url: PNG_URI },
              { type: 'reference_audio', url: 'oss://a/b.mp3' },
            ],
          },
          parameters: { style: 'ink', ratio: '16:9', duration: 5, resolution: '720p' },
        },
      },
    ],
    [
      'wan3',
      { input: { images: [first] } },
      {
        headers: ASYNC,
        body: { model, input: { media: [{ type: 'first_frame', url: PNG_URI }] }, parameters: {} },
      },
    ],
    [
      'veo',
      { input: { ...whole, images } },
      {
        headers: { 'x-goog-api-key': 'KEY', ...JSON_TYPE },
        body: {
          instances: [{ prompt: 'rain', image: { bytesBase64Encoded: 'cG5n', mimeType: 'image/png' } }],
          parameters: { aspectRatio: '16:9', durationSeconds: 5, resolution: '720p' },
        },
      },
    ],
    [
      'kling',
      { input: { ...whole, images } },
      {
        headers: BEARER,
        body: { model_name: model, prompt: 'rain', aspect_ratio: '16:9', duration: '5', image: 'cG5n' },
      },
    ],
    [
      'pika',
      { input: { ...whole, images } },
      {
        headers: { 'X-API-Key': 'KEY', ...JSON_TYPE },
        body: { prompt: 'rain', duration_s: 5, aspect_ratio: '16:9', resolution: '720p' },
      },
    ],
  ];
  for (const [protocol, given, expected] of cases) expectPlan('video', protocol, given, expected);
});

test('each request to "pixverse" is traced by a name of its own', () => {
  const plan = () => planned('video', 'pixverse', { input: { ...whole, images, uploadedImage: '42' } });
  const [{ headers, body }, other] = [plan(), plan()];
  const { 'Ai-trace-id': trace, ...rest } = headers;
  assert.deepEqual(rest, { 'API-KEY': 'KEY', ...JSON_TYPE });
  assert.match(trace!, /^[0-9a-f-]{36}$/);
  assert.notEqual(trace, other.headers['Ai-trace-id']);
  const fields = { duration: 5, aspect_ratio: '16:9', quality: '720p', style: 'ink', img_id: 42 };
  assert.deepEqual(body, { model, prompt: 'rain', ...fields });
});

test('films that a provider does not make are refused', () => {
  const combination = 'MEDIA_PROVIDER_REFERENCE_ROLE_COMBINATION';
  const ratio = 'MEDIA_PROVIDER_RATIO_UNSUPPORTED';
  const mode = 'MEDIA_PROVIDER_MODE_INPUT_MISMATCH';
  const cases: [string, PlanCase, string][] = [
    ['runway', { input: { prompt, ratio: '1:1' } }, ratio],
    ['runway', { input: { prompt, ratio: '21:9', images } }, ratio],
    ['orvex-nimbra', { input: { prompt, images: [first, PNG] } }, combination],
    ['orvex-nimbra', { input: { prompt, images: [first, first] } }, combination],
    ['wan3', { input: { prompt, images: [last] } }, combination],
    ['wan3', { declares: media, input: { prompt, images: [song] } }, 'MEDIA_PROVIDER_UPLOAD_REQUIRED'],
    ['wan', { model: 'w-i2v', declares: media, input: { prompt } }, mode],
    ['wan', { model: 'w-t2v', declares: media, input: { prompt, images } }, mode],
    ['pixverse', { input: { prompt, images } }, 'uploaded_image_required'],
    ['ark', { input: { prompt } }, 'deployment_required'],
    ['kling', { input: {} }, 'prompt_required'],
    [
      'xai',
      {
        declares: { capabilities: { duration: { minimum: 4, maximum: 12, step: 2 } } },
        input: { prompt, duration: 5.5 },
      },
      'MEDIA_PROVIDER_DURATION_UNSUPPORTED',
    ],
    [
      'orvex-nimbra',
      { declares: media, input: { prompt, images: [{ ...song, mimeType: 'audio/flac' }] } },
      'MEDIA_PROVIDER_REFERENCE_UNSUPPORTED',
    ],
  ];
  for (const [protocol, given, message] of cases) {
    assert.throws(() => planned('video', protocol, given), { message }, `${protocol} ${message}`);
  }
});
