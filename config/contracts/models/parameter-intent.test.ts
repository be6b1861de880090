/*
 * Pins down how the parameters that an agent or a user asks for become values of a model's
 * controls. Small builders make controls, size presets and a capability profile, and each test
 * passes these to the functions of `parameter-intent.ts`. The first three tests bind intents,
 * including those that must be refused with a code. The rest cover the ratio of a preset, the
 * sizes offered for a mode and the stored values that a mode keeps. No state is shared beyond
 * constants that the tests only read.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { ModelControl } from './model-controls.ts';
import type { CapabilityProfile } from './model-product.ts';
import {
  activeStoredModelParameters,
  applyModelParameterIntent,
  modelProductParameterPresets,
  modelSizePresetRatio,
  selectModelSizePreset,
} from './parameter-intent.ts';

/**
 * Id and node field are the same by default, so a test that needs them to differ sets `nodeField`
 * itself.
 */
const control = (id: string, changes: Partial<ModelControl> = {}): ModelControl => ({
  id,
  label: id,
  type: 'integer',
  nodeField: id,
  ...changes,
});
const preset = (label: string, width: number, height: number, more = {}) => ({
  id: `${width}x${height}`,
  label,
  parameters: { width, height, ...more },
});
/**
 * Both default presets are 9:16 and have empty labels, so their ratio can come only from width and
 * height. The controls belong to the profile; the mode adds none.
 */
const profile = (controls: ModelControl[], options = [preset('', 576, 1024), preset('', 720, 1280)]) =>
  ({
    id: 'film',
    controls,
    parameterPresets: [{ id: 'size', label: '画幅', options }],
    modes: [{ id: 'make', label: 'make', operation: 'generate', inputs: [], outputs: [], controls: [] }],
  }) as CapabilityProfile;
const size = [control('width'), control('height')];

test('a ratio chooses the size nearest to the one that was set, and binds every value of it', () => {
  // The expected sizes agree with the areas: 1024 × 576 is 589,824, exactly that of 576 × 1024,
  // while 1,000,000 lies nearer to 921,600 (720 × 1280). With nothing set, the first and smaller
  // preset is expected.
  const cases: [current: Record<string, number>, expected: number[]][] = [
    [{ width: 1024, height: 576 }, [576, 1024]],
    [{}, [576, 1024]],
    [{ width: 1000, height: 1000 }, [720, 1280]],
  ];
  for (const [current, [width, height]] of cases) {
    const { parameters } = applyModelParameterIntent(profile(size), 'make', current, { aspectRatio: '9:16' });
    assert.deepEqual(parameters, { width, height });
  }
  // Two names for the same ratio don't conflict, and each gets its own binding.
  const both = applyModelParameterIntent(profile(size), 'make', {}, { ratio: '9:16', aspectRatio: '9:16' });
  assert.deepEqual(
    both.bindings.map(({ field }) => field),
    ['ratio', 'aspectRatio'],
  );
});

test('a name that no control carries, that several carry, or that is not free to set is refused', () => {
  const fixed = control('steps', { valueSource: 'configuration', default: 20 });
  // `steps: 20` equals the fixed default and is refused all the same. `JSON.parse` is needed for
  // the last case: it makes `__proto__` an own key, whereas an object literal would treat it as
  // the prototype.
  const cases: [controls: ModelControl[], intent: unknown, code: string][] = [
    [size, { stepz: 3 }, 'MODEL_PARAMETER_BINDING_MISSING'],
    [size, { aspectRatio: 9 }, 'MODEL_PARAMETER_BINDING_MISSING'],
    [size, { ratio: '9:16', aspectRatio: '16:9' }, 'MODEL_PARAMETER_BINDING_AMBIGUOUS'],
    [[...size, control('w', { nodeField: 'width' })], { width: 9 }, 'MODEL_PARAMETER_BINDING_AMBIGUOUS'],
    [[fixed], { steps: 20 }, 'MODEL_PARAMETER_CONFIGURATION_ONLY'],
    [size, { width: null }, 'MODEL_PARAMETER_BINDING_INTENT_INVALID'],
    [size, JSON.parse('{"__proto__": 1}'), 'MODEL_PARAMETER_BINDING_INTENT_INVALID'],
  ];
  for (const [controls, intent, code] of cases) {
    assert.throws(() => applyModelParameterIntent(profile(controls), 'make', {}, intent), { code });
  }
  // The only 9:16 preset brings 8 steps, against the 30 asked for. So no preset is left for the
  // ratio, and the one issue names `ratio`, not `steps`.
  const steps = [...size, control('steps')];
  const options = [preset('', 576, 1024, { steps: 8 })];
  assert.throws(
    () => applyModelParameterIntent(profile(steps, options), 'make', {}, { steps: 30, ratio: '9:16' }),
    { issues: [{ code: 'MODEL_PARAMETER_BINDING_MISSING', parameter: 'ratio' }] },
  );
});

test('a number binds to a choice of texts only under the name that agents use', () => {
  const duration = control('seconds', {
    type: 'string',
    intentField: 'duration',
    choices: [{ value: '6', label: '6' }],
  });
  const bind = (intent: object) =>
    applyModelParameterIntent(profile([duration]), 'make', {}, intent).parameters.seconds;
  // Under `duration` the number 6 becomes the choice "6". Under the control's own id it stays a
  // number, although the control takes texts.
  assert.equal(bind({ duration: 6 }), '6');
  assert.equal(bind({ seconds: 6 }), 6);
});

test('a preset is known by its label, else by its size', () => {
  // 1000 × 563 isn't exactly 16:9, so the label must have decided; 1920 × 1080 divided by 120
  // gives 16:9. A width of 0 has no ratio. "32:18" finds nothing, though it is the same
  // proportion.
  assert.equal(modelSizePresetRatio(preset('16:9 · 1000 × 563', 1000, 563)), '16:9');
  assert.equal(modelSizePresetRatio(preset('HD', 1920, 1080)), '16:9');
  assert.equal(modelSizePresetRatio(preset('HD', 0, 1080)), '');
  assert.equal(selectModelSizePreset([preset('HD', 1920, 1080)], '32:18', {}), undefined);
});

test('sizes are offered from the table of ratios, without those that a control refuses', () => {
  // Width 1920 exceeds the maximum of 1500, so just the square size can remain.
  const capabilityProfile = profile([control('width', { maximum: 1500 }), control('height')], []);
  const clipRatioDimensions = { '16:9': { width: 1920, height: 1080 }, '1:1': { width: 1024, height: 1024 } };
  const executionProfile = { id: 'graph', backend: 'comfyui', adapterId: 'a', clipRatioDimensions };
  const offer = (declared: CapabilityProfile) =>
    modelProductParameterPresets({ capabilityProfile: declared, executionProfile }, 'make');
  // The profile still declares a preset group, though one without options, and that keeps the
  // table of ratios out. With no group at all the table is used.
  assert.deepEqual(offer(capabilityProfile), []);
  const [group] = offer({ ...capabilityProfile, parameterPresets: [] });
  assert.deepEqual(
    group?.options.map(({ label }) => label),
    ['1:1 · 1024 × 1024'],
  );
});

test('of stored values a mode keeps its own, and those that nobody declares', () => {
  const own = profile([control('steps'), control('fixed', { valueSource: 'configuration' })]);
  const other = { ...own.modes[0]!, id: 'edit', controls: [control('strength')] };
  // `fixed` is dropped because the configuration sets it, `strength` because it belongs to the
  // mode `edit`. `unknown` has no control anywhere and stays.
  const stored = { steps: 4, fixed: 1, strength: 2, unknown: 3 };
  const kept = activeStoredModelParameters({ ...own, modes: [...own.modes, other] }, 'make', stored);
  assert.deepEqual(kept, { steps: 4, unknown: 3 });
});
