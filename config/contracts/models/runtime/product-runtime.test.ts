/*
 * Runs the assessment on a policy and a machine that suit each other, then changes a few facts at
 * a time and looks at which answers move. The shared objects are spread into new ones and not
 * changed, so the tests don't depend on their order. Most results are read from the returned
 * assessment: its status, its checks by id, and its agent text. The tuning tests pass that
 * assessment on, since tuning is applied only on the strength of it. Comparing version numbers is
 * tested directly.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  evaluateModelRuntime,
  modelPerformanceTuningCandidates,
  resolveModelPerformanceTuning,
} from './product-runtime.ts';
import { isVersionAtLeast, type ModelRuntimePolicy } from './runtime-policy.ts';
import type { ModelRuntimeContext, ModelRuntimeEvidence } from './runtime-scene.ts';

/**
 * The policy's requirement, its tuning entries and the machine's kernels must all use this same
 * name; otherwise the route isn't "optimized" and the first case fails.
 */
const operation = 'scaled_mm_fp8';
/**
 * Both tuning entries are automatic and need the same operation, so the tuning test can show that
 * `steps` is dropped for its name alone.
 */
const policy: ModelRuntimePolicy = {
  schemaVersion: 1,
  requirements: [
    {
      artifactId: 'weight',
      format: 'fp8',
      operations: [operation],
      loaders: ['UNETLoader'],
      backends: ['nvidia-cuda'],
      minimumComputeCapability: [8, 9],
    },
  ],
  sources: [{ url: 'https://example.org/card', sourceKind: 'card', versionScope: '1' }],
  tuning: [
    { parameter: 'tiles', value: 4, reason: 'fits', automatic: true, requiresOperations: [operation] },
    { parameter: 'steps', value: 4, reason: 'faster', automatic: true, requiresOperations: [operation] },
  ],
};
/**
 * The architecture sits exactly on the required minimum of 8.9, so the baseline also covers the
 * boundary.
 */
const machine: ModelRuntimeEvidence = {
  backend: 'nvidia-cuda',
  available: true,
  device: 'Card',
  architecture: 'sm_89',
  python: '/py',
  configurationChecked: true,
  kitchen: {
    cuda: {
      available: true,
      capabilities: [operation],
      constraints: { [operation]: { minComputeCapability: [8, 9] } },
    },
    eager: { available: true, capabilities: [operation] },
  },
};

test('a machine suits a product when its device and kernels are known to', () => {
  // Status and acceleration move apart on purpose: an older card is refused although eager kernels
  // exist, a machine with only eager kernels is supported, and a missing loader refuses a machine
  // whose kernels are optimized.
  const cases: [status: string, acceleration: string, changes: ModelRuntimeEvidence][] = [
    ['supported', 'optimized', {}],
    ['supported', 'optimized', { architecture: 'sm_120' }],
    ['unsupported', 'fallback', { architecture: 'sm_86' }],
    ['supported', 'fallback', { architecture: 'gfx1100' }],
    ['unsupported', 'fallback', { executionBackend: 'amd-rocm' }],
    ['supported', 'fallback', { kitchen: { eager: machine.kitchen!.eager! } }],
    ['unknown', 'unknown', { kitchen: {} }],
    ['unknown', 'unknown', { configurationChecked: false }],
    ['unsupported', 'optimized', { bound: true, loaders: { UNETLoader: false } }],
  ];
  // The spread is shallow: `kitchen: {}` replaces the whole entry and takes the eager kernels away
  // as well. The changes serve as the message, to tell which row failed.
  for (const [status, acceleration, changes] of cases) {
    const assessed = evaluateModelRuntime(policy, { ...machine, ...changes });
    assert.deepEqual(
      [assessed.status, assessed.acceleration],
      [status, acceleration],
      JSON.stringify(changes),
    );
  }
});

test('without a policy or evidence everything is unknown, and said so', () => {
  const { status, reasons, checks } = evaluateModelRuntime(undefined, { issues: ['没有运行时'] });
  // What the evidence reports comes before the reason that is added for the missing policy.
  assert.deepEqual(
    [status, reasons],
    ['unknown', ['没有运行时', '此产品尚未声明硬件规则；保留原执行配置。']],
  );
  // Pins the order as well: the summary follows its details, and no requirement check appears
  // without a policy.
  assert.deepEqual(
    checks.map(({ id }) => id),
    [
      'gpu',
      'configured-python',
      'runtime',
      'model-storage',
      'encoder-storage',
      'configuration-fit:recipe',
      'configuration-fit',
      'automatic-strategy',
      'alternatives',
    ],
  );
  assert.ok(checks.every((check) => check.status === 'unknown'));
});

test('the agent’s text names every source once', () => {
  const context: ModelRuntimeContext = {
    configuration: { product: { primaryArtifactId: 'weight' }, executionProfile: { runtimePolicy: policy } },
  };
  const { agentPrompt } = evaluateModelRuntime(policy, machine, context);
  const lines = agentPrompt.split('\n');
  // Compact JSON has no raw line breaks, so the text splits into introduction, facts and
  // instructions, and the middle line can be parsed alone.
  assert.equal(lines.length, 3);
  const { configuration, sources } = JSON.parse(lines[1]!);
  assert.equal(configuration.executionProfile.runtimePolicySourcesRef, '#/sources');
  assert.equal(configuration.executionProfile.runtimePolicy.sources, undefined);
  assert.deepEqual(sources, policy.sources);
});

test('what the author recommends is compared with the workflow as it stands', () => {
  const expectation = { classType: 'ManualSigmas', parameter: 'sigmas', oneOf: [3] };
  const fitting: ModelRuntimePolicy = {
    ...policy,
    hardwareGuidance: { backends: ['nvidia-cuda'], scope: '', referenceVramGiB: 24 },
    configurationFit: {
      attentionAdvice: '',
      recipes: [
        {
          id: 'turbo',
          label: 'Turbo',
          loraIds: ['fast'],
          reason: '',
          minimumComfyVersion: '0.3.9',
          expectations: [{ ...expectation, transform: 'sigma-intervals' }],
          strengths: { model: 1 },
        },
      ],
    },
  };
  // Gives the statuses of version, LoRA, steps and VRAM in this order. A check that isn't found
  // leaves a gap in the text, so the comparison fails visibly.
  const statuses = (strength: number, sigmas: string, evidence: ModelRuntimeEvidence = {}) => {
    const template = {
      modeId: 'm',
      loraIds: ['fast'],
      attention: { sparse: [], dense: [] },
      loraApplications: [
        { id: 'fast', strengths: { model: strength }, bindingVerified: true, onModelPath: true },
      ],
      observations: [{ classType: 'ManualSigmas', parameter: 'sigmas', value: sigmas }],
    };
    const given = { ...machine, comfyVersion: '0.3.10+cu128', ...evidence };
    const { checks } = evaluateModelRuntime(fitting, given, { configurationFitTemplates: [template] });
    const found = (id: string) => checks.find((check) => check.id === id)?.status;
    return ['m:source-version', 'm:lora:fast', 'm:ManualSigmas:sigmas', 'vram-reference']
      .map((id) => found(`configuration-fit:${id}`))
      .join(' ');
  };
  // Just under the reference of 24 GiB, to show that it is rounded up.
  const vramTotal = 23.6 * 1024 ** 3;
  assert.equal(
    statuses(1, '14.61, 7.0, 3.1, 0.03', { vramTotal }),
    'supported supported supported supported',
  );
  // Strength 0 turns the LoRA off, two levels make 1 step and not 3, and 12 bytes round to 0 GiB.
  // The version is untouched and stays supported.
  assert.equal(statuses(0, '14.61, 7.0', { vramTotal: 12 }), 'supported unsupported unsupported unsupported');
  // Nothing here can be judged: 0.5 isn't the author's strength, one level is no list, "v1" isn't
  // readable as a version, and no VRAM is given.
  assert.equal(statuses(0.5, '14.61', { comfyVersion: 'v1' }), 'unknown unknown unknown unknown');
});

test('only speed is tuned, never what a person chose or what the picture becomes', () => {
  const control = (id: string) => ({ id, label: id, type: 'integer', purpose: 'performance' });
  const binding = {
    parameterBindings: [
      { controlId: 'tiles', parameter: 'tile_count' },
      { controlId: 'steps', parameter: 'amount' },
    ],
  };
  // Both controls are bound and marked as performance, and nothing is set by hand, so only the
  // names can make a difference.
  const request = { policy, binding, controls: [control('tiles'), control('steps')], explicit: {} };
  const assessment = evaluateModelRuntime(policy, machine);
  assert.deepEqual(resolveModelPerformanceTuning({ ...request, assessment }), { tiles: 4 });
  // Without an assessment nothing is applied, though `tiles` is a candidate.
  assert.deepEqual(resolveModelPerformanceTuning(request), {});
  assert.deepEqual(modelPerformanceTuningCandidates({ ...request, explicit: { tiles: 2 } }), []);
  // The control's own name is harmless, but it drives a protected parameter of the workflow, and
  // that rules it out.
  const bound = { parameterBindings: [{ controlId: 'tiles', parameter: 'steps' }] };
  assert.deepEqual(modelPerformanceTuningCandidates({ ...request, binding: bound }), []);
});

test('versions compare by their numbers', () => {
  // 10 is more than 9 although it sorts lower as text, a missing part counts as 0, and a version
  // with a leading letter doesn't satisfy the minimum.
  const cases: [string, string, boolean][] = [
    ['0.3.10+cu128', '0.3.9', true],
    ['0.3', '0.3.0', true],
    ['0.2.99', '0.3', false],
    ['v1.0', '0.3', false],
  ];
  for (const [version, minimum, holds] of cases) assert.equal(isVersionAtLeast(version, minimum), holds);
});
