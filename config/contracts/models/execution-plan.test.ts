/*
 * Checks the resolver of execution plans against the example registry: the values and origins it
 * settles on, the code of each refusal, how LoRA advice is reported, and how seconds become
 * frames. The first three tests go through `plan`, which lays changes over a valid choice and may
 * edit the registry before it is resolved. Only the frame mapping is asked directly.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { JsonObject } from '../json-values.ts';
import { resolveModelProductExecutionPlan } from './execution-plan.ts';
import { mappedFrames } from './frame-mapping.ts';
import { exampleRegistry } from './registry/example-registry.ts';

/**
 * Members are replaced whole, so a case that gives `parameters` must bring its own prompt.
 */
const choice = (changes: JsonObject = {}) => ({
  productId: 'painter',
  modeId: 'text-to-image',
  parameters: { prompt: 'a fox' },
  ...changes,
});
const plan = (
  changes: JsonObject = {},
  change: (registry: ReturnType<typeof exampleRegistry>) => void = () => {},
) => {
  const registry = exampleRegistry();
  change(registry);
  return resolveModelProductExecutionPlan(registry, choice(changes));
};

test('every value is told with its origin, and the same choice gives the same text', () => {
  const made = plan({ parameters: { prompt: 'a fox', steps: 8 } });
  assert.deepEqual(made.parameters, { prompt: 'a fox', width: 1024, steps: 8 });
  assert.deepEqual(made.parameterOrigins, { prompt: 'user', width: 'configuration', steps: 'user' });
  // The parameters come in another order; the plan still lists them in the order of the controls,
  // and only a comparison of texts can show that.
  const again = plan({ parameters: { steps: 8, prompt: 'a fox' } });
  assert.equal(JSON.stringify(again), JSON.stringify(made));
});

test('a choice that the product does not offer is refused by name', () => {
  const reference = { inputId: 'reference', kind: 'image', role: 'reference', sourceNodeId: 'n' };
  // Only the members named in an expected error are compared. The five references have different
  // source nodes, as equal ones would be refused as duplicates before they are counted. A
  // `storyboardGrid` of null counts as given.
  const cases: [error: object, changes: JsonObject][] = [
    [
      { message: 'MODEL_PARAMETER_UNKNOWN', values: { field: 'stepz' } },
      { parameters: { prompt: 'x', stepz: 3 } },
    ],
    [{ message: 'MODEL_PARAMETER_REQUIRED: prompt' }, { parameters: {} }],
    [{ message: 'MODEL_PARAMETER_REQUIRED: prompt' }, { parameters: { prompt: '  ' } }],
    [{ code: 'MODEL_PARAMETER_RANGE_INVALID' }, { parameters: { prompt: 'x', steps: 51 } }],
    [{ code: 'MODEL_PARAMETER_TYPE_INVALID' }, { parameters: { prompt: 'x', steps: null } }],
    [{ code: 'MODEL_PRODUCT_UNAVAILABLE' }, { productId: 'retired' }],
    [{ code: 'MODEL_LORA_UNKNOWN', values: { field: 'gone' } }, { loras: [{ id: 'gone' }] }],
    [{ code: 'MODEL_LORA_STRENGTH_UNKNOWN' }, { loras: [{ id: 'ink-style', strengths: { x: 1 } }] }],
    [{ code: 'MODEL_INPUT_DUPLICATE' }, { inputs: [reference, reference] }],
    [{ code: 'MODEL_INPUT_ROLE_INVALID' }, { inputs: [{ ...reference, kind: 'video' }] }],
    [
      { code: 'MODEL_INPUT_COUNT_INVALID' },
      { inputs: ['a', 'b', 'c', 'd', 'e'].map((sourceNodeId) => ({ ...reference, sourceNodeId })) },
    ],
    [{ code: 'MODEL_STORYBOARD_PLAN_UNEXPECTED' }, { storyboardGrid: null }],
  ];
  for (const [error, changes] of cases) assert.throws(() => plan(changes), error, JSON.stringify(changes));
});

test('a disabled LoRA is left out unseen, and what a LoRA recommends is told, not applied', () => {
  // The same id is refused when it is enabled, so this shows that a disabled choice raises no
  // refusal.
  assert.deepEqual(plan({ loras: [{ id: 'gone', enabled: false }] }).loras, []);
  const { parameters, recommendations, conflicts, loras } = plan(
    { loras: [{ id: 'ink-style' }], parameters: { prompt: 'x', steps: 8 } },
    ({ loras: [lora] }) => Object.assign(lora!, { recommendedParameters: { steps: 4 } }),
  );
  assert.deepEqual([parameters.steps, recommendations], [8, { steps: 4 }]);
  assert.deepEqual(loras, [{ id: 'ink-style', artifactId: 'ink', strengths: { strength: 1 } }]);
  assert.equal(conflicts[0]?.code, 'user_parameter_differs_from_recommendation');
});

test('a length becomes the nearest count of frames that the model makes', () => {
  // 5 seconds at 24 frames are 120, but the grid holds only counts of 4n + 1: 117 lies below and
  // 121 above, and 121 is nearer.
  const mapping = { durationParameter: 's', frameParameter: 'f', fps: 24, grid: { step: 4, offset: 1 } };
  assert.deepEqual(
    ([undefined, 'floor', 'ceil'] as const).map((rounding) => mappedFrames(5, { ...mapping, rounding })),
    [121, 117, 121],
  );
  assert.throws(() => mappedFrames(0, mapping), { code: 'MODEL_FRAME_MAPPING_INVALID' });
});
