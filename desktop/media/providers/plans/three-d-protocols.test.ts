/*
 * Plans requests for made-up providers of 3D models and compares them with the form that each
 * protocol expects, without sending anything. The first test hands its cases to expectPlan, which
 * compares whole plans; the second calls planned directly and compares the error message. Both run
 * the real planner, so a refusal may come from its general checks as well as from the builder.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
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
 * The blanks are there to be trimmed: the plans hold 'boat'.
 */
const prompt = ' boat ';
const controls = { style: 'ink' };
const images = [PNG];
/**
 * Forms carry no JSON content type, unlike BEARER.
 */
const FORM = { Authorization: 'Bearer KEY' };

test('each provider of 3D models gets its request in its own form', () => {
  const model = 'a/b c';
  // The rows show what becomes of text and pictures together. The second meshy row gives both, and
  // only the picture is sent; rodin sends both. Tripo sends the id of an uploaded picture in place
  // of its data. In the rodin row a reference's name becomes the filename, and one without a name
  // is called reference.png.
  const cases: [string, PlanCase['input'], Partial<MediaProviderRequestPlan>][] = [
    ['hunyuan', { prompt, controls }, { headers: BEARER, body: { model, style: 'ink', prompt: 'boat' } }],
    ['hunyuan', { images }, { headers: BEARER, body: { model, image_base64: 'cG5n' } }],
    [
      'meshy',
      { prompt, controls },
      {
        headers: BEARER,
        body: { ai_model: model, style: 'ink', target_formats: ['glb'], mode: 'preview', prompt: 'boat' },
      },
    ],
    [
      'meshy',
      { prompt, images },
      { headers: BEARER, body: { ai_model: model, target_formats: ['glb'], image_url: PNG_URI } },
    ],
    ['tripo', { prompt, controls }, { headers: BEARER, body: { model, style: 'ink', prompt: 'boat' } }],
    ['tripo', { images, uploadedImage: 't1' }, { headers: BEARER, body: { model, input: 't1' } }],
    [
      'rodin',
      { prompt, controls, images: [PNG, { ...PNG, name: 'side.png' }] },
      {
        headers: FORM,
        formData: {
          fields: { tier: model, geometry_file_format: 'glb', style: 'ink', prompt: 'boat' },
          files: [PNG_FILE, { ...PNG_FILE, filename: 'side.png' }],
        },
      },
    ],
    [
      'hi3d',
      { controls, images },
      {
        headers: FORM,
        formData: { fields: { model, request_type: 3, format: 2, style: 'ink' }, files: [PNG_FILE] },
      },
    ],
    [
      'fal',
      { controls, images },
      {
        headers: { Authorization: 'Key KEY', ...JSON_TYPE },
        body: { image_url: PNG_URI, style: 'ink' },
      },
    ],
  ];
  for (const [protocol, input, expected] of cases) expectPlan('3d', protocol, { input }, expected);
});

test('what a provider of 3D models does not take together is refused', () => {
  const exclusive = 'MEDIA_PROVIDER_TEXT_IMAGE_EXCLUSIVE';
  // Declares the one control that a case needs, in place of the default style, so that its value
  // is accepted as a parameter and the refusal comes from the rule under test.
  const select = (key: string) => ({
    parameters: [key],
    controls: [{ key, label: key, type: 'text', maxLength: 9 } as const],
  });
  // The same prompt and picture are refused in different words: two protocols take either one,
  // while hi3d takes pictures only. Tripo with a picture alone still fails, because it needs the
  // uploaded id. The meshy-6 case is stopped in planAsyncMediaRequest, before its builder runs.
  const cases: [string, PlanCase, string][] = [
    ['hunyuan', { input: { prompt, images } }, exclusive],
    ['tripo', { input: { prompt, images } }, exclusive],
    ['tripo', { input: { images } }, 'uploaded_image_required'],
    ['hi3d', { input: { prompt, images } }, 'MEDIA_PROVIDER_IMAGE_ONLY'],
    ['fal', { input: { prompt } }, 'MEDIA_PROVIDER_IMAGE_ONLY'],
    [
      'hunyuan',
      {
        model: 'hy-3d-3.1',
        declares: select('generate_type'),
        input: { prompt, controls: { generate_type: 'LowPoly' } },
      },
      'MEDIA_PROVIDER_MODE_UNSUPPORTED',
    ],
    [
      'meshy',
      {
        model: 'meshy-6',
        declares: select('geometry_resolution'),
        input: { prompt, controls: { geometry_resolution: 'high' } },
      },
      'MEDIA_PROVIDER_PARAMETERS_UNSUPPORTED',
    ],
  ];
  for (const [protocol, given, message] of cases) {
    // A string here must equal the whole message, so a longer message with the same beginning
    // would fail.
    assert.throws(() => planned('3d', protocol, given), { message });
  }
});
