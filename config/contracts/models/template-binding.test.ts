/*
 * Checks how a mode of a product is resolved to one workflow, with profiles small enough to trace
 * by hand. One shared execution profile serves the selection cases. The fault cases replace its
 * variants, and the inspection cases add a capability profile whose control supplies a default.
 * The list of weights is checked by itself, as it needs only a binding.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { CapabilityProfile, TemplateVariant } from './model-product.ts';
import {
  modelProductTemplateArtifactDependencies,
  selectModelProductInspectionTemplate,
  selectModelProductTemplate,
} from './template-binding.ts';

/**
 * Each variant hangs on the same control. Its workflow is named after its id unless a third
 * argument is given, so the answer shows which variant won.
 */
const variant = (
  id: string,
  equals: TemplateVariant['when']['equals'],
  workflowId = id,
): TemplateVariant => ({
  id,
  when: { controlId: 'upscale', equals },
  binding: { workflowId },
});
/**
 * Mode b only points to a, so a's variants must apply to it and b's own list must stay unread.
 */
const execution = {
  templateBindings: { a: { workflowId: 'base', x: 1 }, b: { reuseMode: 'a' }, c: { workflowId: '' } },
  templateVariants: { a: [variant('off', false), variant('twice', 2)], b: [variant('never', false)] },
  bindingDefaults: { x: 0, y: 0 },
};

test('a mode runs its own workflow, another mode’s, or a variant of it', () => {
  const select = (modeId: string, parameters = {}) =>
    selectModelProductTemplate(execution, { modeId, parameters });
  // Without a value for the control no variant matches, so a's own binding lies over the defaults:
  // x is 1 instead of 0, and y stays 0.
  assert.deepEqual(select('a'), { binding: { x: 1, y: 0, workflowId: 'base' }, variantId: null });
  // A variant replaces the base binding as a whole. The x of 1 in a is gone, and the default 0
  // shows again.
  assert.deepEqual(select('b', { upscale: false }), {
    binding: { x: 0, y: 0, workflowId: 'off' },
    variantId: 'off',
  });
  // Values are compared strictly, so the text '2' doesn't choose the variant for the number 2.
  assert.equal(select('a', { upscale: '2' }).variantId, null);
  // Every plain object inherits a toString, which must not pass for a declared mode.
  for (const modeId of ['c', 'toString']) {
    assert.throws(() => select(modeId), { message: 'MODEL_EXECUTION_MODE_NOT_CONNECTED' });
  }
});

test('a fault among the variants is found whatever is chosen', () => {
  // The run always has upscale true. In the second and third case the faulty variant waits for
  // false and would not be chosen, yet the list is refused.
  const cases: [code: string, variants: unknown][] = [
    ['VARIANTS_INVALID', {}],
    ['VARIANT_INVALID', [variant('on', true), variant('on', false)]],
    ['VARIANT_INVALID', [variant('on', true), variant('empty', false, '')]],
    ['VARIANT_AMBIGUOUS', [variant('on', true), variant('also', true)]],
  ];
  for (const [code, variants] of cases) {
    const given = { ...execution, templateVariants: { a: variants as TemplateVariant[] } };
    const select = () => selectModelProductTemplate(given, { modeId: 'a', parameters: { upscale: true } });
    assert.throws(select, { message: `MODEL_EXECUTION_${code}` });
  }
});

test('a look at a mode sees the workflow that a run would use', () => {
  // The caller gives 2 and the default is false. As a selection the 2 counts and leads to 'twice';
  // as configuration it is ignored, and false leads to 'off'.
  const control = { id: 'upscale', label: 'a', type: 'boolean', default: false } as const;
  const profile = (valueSource: 'configuration' | 'selection') =>
    ({
      id: 'p',
      controls: [{ ...control, valueSource }],
      modes: [{ id: 'a', controls: [] }],
    }) as unknown as CapabilityProfile;
  const look = (valueSource: 'configuration' | 'selection', modeId = 'a') =>
    selectModelProductInspectionTemplate(execution, profile(valueSource), {
      modeId,
      parameters: { upscale: 2 },
    });
  assert.equal(look('selection')?.variantId, 'twice');
  assert.equal(look('configuration')?.variantId, 'off');
  assert.equal(look('selection', 'z'), undefined);
});

test('a workflow names each weight that it loads once', () => {
  // The second entry repeats the first, and the third names no artifact, so one remains.
  const artifactBindings = [
    { role: 'vae', artifactId: 'A' },
    { role: 'vae', artifactId: 'A' },
    { role: 'vae' },
  ];
  assert.deepEqual(modelProductTemplateArtifactDependencies({ artifactBindings }), [artifactBindings[0]]);
});
