/*
 * The first test holds single values against one control, the second runs a small list of controls
 * through checking, projecting and describing, and the third does the same for the real video
 * actions. Checking throws at what it can't accept, while projecting quietly drops what isn't
 * declared; the tests keep these two apart.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { controlValue } from '../models/model-controls.ts';
import {
  normalizeSettingControls,
  projectSettingControls,
  settingControlsSchema,
} from './setting-controls.ts';
import {
  projectNativeVideoActionSettings,
  normalizeNativeVideoActionSettings as video,
} from './video-action-settings.ts';

test('a value passes as it is, or is refused', () => {
  // The order of checks shows in the refusals: 4.5 is off the grid too, but fails by type. 0.3
  // must pass although (0.3 - 0.1) / 0.1 comes out slightly below 2 in floating point, so the grid
  // needs some tolerance. 'toString' is a name that plain objects inherit, and it must not pass
  // for a known type.
  const cases: [control: object, value: unknown, refusal?: string][] = [
    [{ type: 'integer', minimum: 0, step: 2 }, 4],
    [{ type: 'integer', minimum: 0, step: 2 }, 5, 'GRID'],
    [{ type: 'integer', minimum: 0, step: 2 }, 4.5, 'TYPE'],
    [{ type: 'number', minimum: 0.1, step: 0.1 }, 0.3],
    [{ type: 'number', step: 0.25 }, 0.8, 'GRID'],
    [{ type: 'number', maximum: 1 }, 1.1, 'RANGE'],
    [{ type: 'choice', choices: [{ value: 1 }] }, 1],
    [{ type: 'choice', choices: [{ value: 1 }] }, '1', 'TYPE'],
    [{ type: 'string', choices: [{ value: 'a' }] }, 'b', 'CHOICE'],
    [{ type: 'toString' }, 'a', 'TYPE'],
  ];
  for (const [rules, value, refusal] of cases) {
    const check = () => controlValue({ id: 'it', ...rules } as Parameters<typeof controlValue>[0], value);
    if (refusal) assert.throws(check, new RegExp(`MODEL_PARAMETER_${refusal}_INVALID`));
    else assert.equal(check(), value);
  }
});

test('one declaration checks, keeps and describes the settings', () => {
  const controls = [
    { id: 'size', label: '大小', unit: '像素', type: 'integer', minimum: 2, default: 8 },
    { id: 'look', label: '外观', type: 'choice', choices: [{ value: 'a' }, { value: 1 }, { value: 'b' }] },
    { id: 'name', label: '名称', type: 'string', maxLength: 3, pattern: '^[a-z]*$' },
  ];
  const check = (settings: unknown) =>
    normalizeSettingControls(controls, settings, (field) => new Error(field));
  assert.deepEqual(check({}), { size: 8 });
  // Compared as text because deepEqual ignores the order of keys: the result follows the controls,
  // not the settings that were given. An absent value is filled in only where a default is
  // declared.
  assert.equal(JSON.stringify(check({ name: 'abc', look: 1 })), '{"size":8,"look":1,"name":"abc"}');
  // In the second case 1 is below the minimum of 2 as well, yet the undeclared 'Size' is what gets
  // named. A null is refused and not taken for an absent value, which would have received the
  // default 8.
  const refused: [settings: unknown, field: string][] = [
    [[], 'settings'],
    [{ size: 1, Size: 4 }, 'Size'],
    [{ size: null }, 'size'],
    [{ name: 'abcd' }, 'name'],
    [{ name: 'A' }, 'name'],
  ];
  for (const [settings, field] of refused)
    assert.throws(() => check(settings), new RegExp(`^Error: ${field}$`));
  // Projecting checks no values: 'x' stays although size is an integer, and no defaults are added.
  assert.deepEqual(projectSettingControls(controls, { brush: 1, size: 'x' }), { size: 'x' });
  const { properties } = settingControlsSchema({ description: 'd', controls });
  assert.deepEqual(properties, {
    size: { type: 'integer', minimum: 2, default: 8, description: '大小 (像素)' },
    look: { anyOf: [{ type: 'string' }, { type: 'number' }], enum: ['a', 1, 'b'], description: '外观' },
    name: { type: 'string', maxLength: 3, pattern: '^[a-z]*$', description: '名称' },
  });
});

test('the settings of the video tools hold together', () => {
  const erase = 'video.erase-subtitle';
  const inpaint = { eraseMode: 'inpaint' };
  const model = { ...inpaint, repairEngine: 'model', prompt: '去掉标志' };
  const selection = { cropX: 10, cropY: 10, cropWidth: 20, cropHeight: 20 };
  // Several of these fields are declared but don't fit the others: a prompt outside inpainting, a
  // start without an end, or an end equal to its start.
  const refused: [id: string, settings: object, field: string][] = [
    ['video.resize', { longEdge: 2561 }, 'longEdge'],
    ['video.resize', { longedge: 640 }, 'longedge'],
    ['video.resize', { annotationSelection: selection }, 'annotationSelection'],
    ['video.subtitle-generate', { subtitleOutput: 'attachment' }, 'subtitleOutput'],
    [erase, inpaint, 'eraseRegionX'],
    [erase, { ...model, eraseMode: 'subtitle' }, 'prompt'],
    [erase, { ...model, repairEngine: 'lama' }, 'repairEngine'],
    [erase, { annotationTrackingMode: 'sam3' }, 'annotationTrackingMode'],
    [erase, { eraseRegionX: 30 }, 'repair rectangle'],
    [erase, { eraseStartTime: 2 }, 'repair time range'],
    [erase, { eraseStartTime: 2, eraseEndTime: 2 }, 'repair time range'],
  ];
  // The whole message is compared, so action, field and the closing advice are all fixed by it.
  for (const [id, settings, field] of refused) {
    assert.throws(() => video(id, settings), {
      message: `NATIVE_VIDEO_ACTION_SETTINGS_INVALID:${id}:${field}; use the declared action-specific settings schema`,
    });
  }
  assert.deepEqual(video('video.resize', {}), { longEdge: 2560 });
  assert.throws(() => video('video.subtitle-generate', { recognizer: 'nobody' }), /RECOGNIZER_UNSUPPORTED/);
  const accepted = video(erase, { ...model, annotationSelection: selection });
  // Accepted settings can be checked again without changing, so they may be stored and passed
  // through once more.
  assert.deepEqual(video(erase, accepted), accepted);
  // Checking refuses this same inpainting without a region, as the table above shows. Projecting
  // fills in a rectangle instead, and drops both the undeclared zoom and the prompt, which has no
  // place without the model engine.
  const opened = projectNativeVideoActionSettings(erase, { ...inpaint, prompt: 'left over', zoom: 3 });
  assert.deepEqual(opened, {
    ...inpaint,
    eraseRegionX: 10,
    eraseRegionY: 70,
    eraseRegionWidth: 80,
    eraseRegionHeight: 20,
  });
});
