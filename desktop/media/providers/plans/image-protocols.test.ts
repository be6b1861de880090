/*
 * Plans picture requests for made-up providers and compares the plan, or the error, with what each
 * protocol should give; nothing is sent. Every case goes through planned, directly or by way of
 * expectPlan, which declares a new provider and then runs the real planner, so the checks on the
 * declaration are exercised along with the builder. The first test compares whole plans, the next
 * two pick out the reference parts and the size, and the last compares error messages. Because
 * declarations stay in a shared table, cases tell their providers apart by a counted id.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { CloudMediaInput } from '../../../../config/contracts/cloud-media/provider-requests.ts';
import type { JsonObject } from '../../../../config/contracts/json-values.ts';
import type { MediaProviderRequestPlan } from '../request-plan.ts';
import {
  BEARER,
  expectPlan,
  JSON_TYPE,
  type PlanCase,
  PNG,
  PNG_FILE,
  PNG_URI,
  planned,
} from './test-protocol.ts';

/**
 * The blanks are deliberate input: the expected bodies hold 'rain', so the cases check trimming as
 * well.
 */
const prompt = ' rain ';
const controls = { style: 'ink' };

test('each provider of pictures gets its request in its own form', () => {
  // A row holds the protocol, the input and the parts of the plan that are particular to it;
  // expectPlan fills in the common rest. For bfl, 16:9 on an edge of 1024 gives 1024 * 9 / 16 =
  // 576. For seedream the edge sets an area instead: 2720 * 1536 is 4,177,920 pixels, close to
  // 2048 * 2048. The qwen-image row gives its own url because the base address and the path share
  // a beginning, which must appear only once.
  const cases: [string, PlanCase, Partial<MediaProviderRequestPlan>][] = [
    [
      'bfl',
      { input: { prompt, aspectRatio: '16:9', controls, images: [PNG, PNG, PNG] } },
      {
        headers: { 'x-key': 'KEY', ...JSON_TYPE },
        body: {
          prompt: 'rain',
          width: 1024,
          height: 576,
          style: 'ink',
          output_format: 'png',
          input_image: PNG_URI,
          input_image_2: PNG_URI,
          input_image_3: PNG_URI,
        },
      },
    ],
    [
      'gemini-image',
      { input: { prompt, ratio: '3:4', resolution: '2K', images: [PNG] } },
      {
        headers: { 'x-goog-api-key': 'KEY', ...JSON_TYPE },
        body: {
          contents: [
            {
              role: 'user',
              parts: [{ text: 'rain' }, { inlineData: { mimeType: 'image/png', data: 'cG5n' } }],
            },
          ],
          generationConfig: {
            responseModalities: ['TEXT', 'IMAGE'],
            imageConfig: { aspectRatio: '3:4', imageSize: '2K' },
          },
        },
      },
    ],
    [
      'orvex-image',
      { input: { prompt, controls, images: [PNG] } },
      {
        headers: BEARER,
        body: {
          model: 'a/b c',
          prompt: 'rain',
          style: 'ink',
          aspect_ratio: '1:1',
          response_format: 'url',
          n: 1,
          subject_reference: [{ type: 'character', image_file: PNG_URI }],
        },
      },
    ],
    [
      'orvex-image',
      { model: 'cirvo-01', input: { prompt, width: 1024, height: 1032 } },
      {
        headers: BEARER,
        body: { model: 'cirvo-01', prompt: 'rain', width: 1024, height: 1032, response_format: 'url', n: 1 },
      },
    ],
    [
      'seedream',
      { route: { deploymentId: 'ep-1' }, input: { prompt, aspectRatio: '16:9', images: [PNG, PNG] } },
      {
        headers: BEARER,
        body: {
          model: 'ep-1',
          prompt: 'rain',
          size: '2720x1536',
          response_format: 'url',
          image: [PNG_URI, PNG_URI],
        },
      },
    ],
    [
      'qwen-image',
      {
        baseUrl: 'https://api.test/API/v1/',
        declares: { submit: '/api/v1/pictures' },
        input: { prompt, controls, resolution: '2K', ratio: '1:1', images: [PNG] },
      },
      {
        url: 'https://api.test/API/v1/pictures',
        headers: BEARER,
        body: {
          model: 'a/b c',
          input: { messages: [{ role: 'user', content: [{ image: PNG_URI }, { text: 'rain' }] }] },
          parameters: { style: 'ink', n: 1, size: '2048*2048' },
        },
      },
    ],
    [
      'ideogram',
      { input: { prompt, controls } },
      {
        headers: { 'Api-Key': 'KEY', ...JSON_TYPE },
        body: { prompt: 'rain', size: '1024x1024', style: 'ink' },
      },
    ],
    [
      'ideogram',
      { input: { prompt, aspectRatio: '16:9', images: [PNG] } },
      {
        headers: { 'Api-Key': 'KEY' },
        formData: { fields: { prompt: 'rain', size: '1024x576' }, files: [PNG_FILE] },
      },
    ],
  ];
  for (const [protocol, given, expected] of cases) expectPlan('image', protocol, given, expected);
});

test('an edit of one picture in the older form is an edit all the same', () => {
  // There is no images array here, only the single-picture fields, which the planner turns into a
  // reference for gemini-image.
  const edit = { prompt, imageBase64: 'anBn', imageMimeType: 'image/jpeg' };
  const partsOf = (input: CloudMediaInput) => {
    const { contents } = planned('image', 'gemini-image', { input }).body as {
      contents: [{ parts: unknown[] }];
    };
    return contents[0].parts;
  };
  const picture = { inlineData: { mimeType: 'image/jpeg', data: 'anBn' } };
  assert.deepEqual(partsOf({ ...edit, operation: 'edit' }), [{ text: 'rain' }, picture]);
  // Without the edit operation the picture is left out and only the text is sent.
  assert.deepEqual(partsOf(edit), [{ text: 'rain' }]);
});

test('a photo of any size can be changed: it comes back in the nearest one that the model paints', () => {
  // 1080 and 1350 are not multiples of 16, so the photo's own size can't be used as it is.
  const photo = { prompt, operation: 'edit', width: 1080, height: 1350, images: [PNG] };
  const sizeOf = (protocol: string, input: CloudMediaInput) => {
    // Only seedream needs the deployment; the other two builders here don't read it.
    const { body } = planned('image', protocol, { route: { deploymentId: 'ep-1' }, input });
    const { width, height, size, parameters } = body as Record<string, unknown> & { parameters: JsonObject };
    // The size is a string at the top for seedream, a string under parameters for qwen-image, and
    // two separate numbers for bfl.
    return size ?? parameters?.size ?? `${width}x${height}`;
  };
  // The ratio is 0.8, so a long side of 1024 calls for 819.2 across; 816 is the nearest multiple
  // of 16.
  assert.equal(sizeOf('bfl', photo), '816x1024');
  assert.equal(sizeOf('qwen-image', photo), '816*1024');
  assert.equal(sizeOf('seedream', photo), '1824x2288');
  // 1200 * 1600 is 1,920,000 pixels, under seedream's minimum of 3,686,400. The result keeps
  // roughly the 3:4 shape with 4,139,520 pixels.
  assert.equal(sizeOf('seedream', { ...photo, width: 1200, height: 1600 }), '1760x2352', 'too few pixels');
  // A size that already fits comes back unchanged: 84 and 48 steps of 16, and 1,032,192 pixels.
  assert.equal(sizeOf('bfl', { ...photo, width: 1344, height: 768 }), '1344x768');
});

test('pictures of a size or form that a provider does not make are refused', () => {
  // 21 MiB once decoded. It is used twice below: with a prompt the picture is refused for its
  // size, without one the missing prompt is reported first, because builders run before the
  // references are validated.
  const tooLarge = { ...PNG, base64: Buffer.alloc(21 * 1024 * 1024).toString('base64') };
  const size = 'MEDIA_PROVIDER_RESOLUTION_UNSUPPORTED';
  const deployed = { route: { deploymentId: 'ep-1' } };
  // The sizes sit close to one limit each. 4096 * 1040 is 4,259,840 pixels, over bfl's 4,194,304.
  // 504 is a multiple of 8 but under the 512 that orvex-image asks for. 1024x1024 is fine for
  // many, but not for the default model of orvex-image, which takes no exact size, nor for
  // seedream, which needs more pixels. An edit without pictures fails on the declared operations
  // before anything is built.
  const cases: [string, PlanCase, string][] = [
    ['bfl', { input: { prompt, width: 1024 } }, size],
    ['bfl', { input: { prompt, width: 1000, height: 1024 } }, size],
    ['bfl', { input: { prompt, width: 4096, height: 1040 } }, size],
    ['bfl', { input: { prompt, ratio: '16:0' } }, 'MEDIA_PROVIDER_RATIO_UNSUPPORTED'],
    ['bfl', { input: { prompt, images: [tooLarge] } }, 'MEDIA_PROVIDER_IMAGE_SIZE'],
    ['bfl', { input: { images: [tooLarge] } }, 'prompt_required'],
    [
      'bfl',
      { input: { prompt, images: [{ ...PNG, mimeType: 'image/gif' }] } },
      'MEDIA_PROVIDER_IMAGE_INVALID',
    ],
    ['bfl', { input: {} }, 'prompt_required'],
    ['orvex-image', { input: { prompt, width: 1024, height: 1024 } }, size],
    ['orvex-image', { model: 'cirvo-01', input: { prompt, width: 504, height: 1024 } }, size],
    ['seedream', { input: { prompt } }, 'deployment_required'],
    ['seedream', { ...deployed, input: { prompt, width: 1024, height: 1024 } }, size],
    ['ideogram', { input: { prompt, aspectRatio: '16:9' } }, size],
    [
      'bfl',
      { declares: { operations: ['generate'] }, input: { prompt, operation: 'edit' } },
      'MEDIA_PROVIDER_OPERATION_UNSUPPORTED:tried-N:edit',
    ],
    [
      'bfl',
      { declares: { capabilities: { ratios: ['1:1'] } }, input: { prompt, ratio: '4:3' } },
      'MEDIA_PROVIDER_RATIO_UNSUPPORTED',
    ],
    [
      'bfl',
      { declares: { capabilities: { resolutions: ['1K'] } }, input: { prompt, resolution: '2K' } },
      size,
    ],
  ];
  for (const [protocol, given, message] of cases) {
    // The counted id in the message is replaced by a fixed one, so a case doesn't depend on how
    // many providers were declared before it.
    assert.throws(
      () => planned('image', protocol, given),
      (error: Error) => error.message.replace(/tried-\d+/, 'tried-N') === message,
      `${protocol} ${message}`,
    );
  }
});
