/*
 * Takes one small ComfyUI graph through the whole path: import guesses a binding, the capabilities
 * are derived from it, and a request is compiled into the values to send. The first test looks at
 * the guesses, the second at the values and the refusals. Both import the graph anew, so the seed
 * that the second test changes in its binding doesn't reach the first.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { mediaControlInputIssue } from '../models/media-controls.ts';
import { validateCloudWorkflow } from './binding.ts';
import { importCloudWorkflow } from './import.ts';
import { cloudWorkflowCapabilities, compileCloudWorkflow } from './request.ts';

/**
 * Node 1 is titled Negative although the sampler links it as positive, so the links have to win
 * over the title. Nodes 3 and 4 both have a width and a height, but only 3 has a latent class. The
 * api_key must not appear among the fields.
 */
const graph = {
  1: { class_type: 'Encode', inputs: { text: 'a lake', clip: ['9', 1] }, _meta: { title: 'Negative' } },
  2: { class_type: 'Encode', inputs: { text: 'blurry', api_key: 'secret' } },
  3: { class_type: 'EmptyLatentImage', inputs: { width: 1004, height: 512 } },
  4: { class_type: 'Upscale', inputs: { width: 2048, height: 2048 } },
  5: { class_type: 'Sampler', inputs: { positive: ['1', 0], negative: ['2', 0], seed: 7, steps: 20 } },
  6: { class_type: 'LoadImage', inputs: { image: 'example.png' } },
};

test('an exported graph tells by its links which text is the prompt', () => {
  const binding = importCloudWorkflow(graph, 'runninghub', 'image');
  const sources = Object.fromEntries(
    binding.fields.map(({ nodeId, fieldName, source }) => [`${nodeId}.${fieldName}`, source]),
  );
  assert.deepEqual(sources, {
    '1.text': 'prompt',
    '2.text': 'negativePrompt',
    '3.width': 'width',
    '3.height': 'height',
    '4.width': 'fixed',
    '4.height': 'fixed',
    '5.seed': 'seed',
    '5.steps': 'steps',
    '6.image': 'reference',
  });
  // Only node 3 is bound to the size: its longer edge 1004 is 125.5 steps of 8, which rounds to
  // 126 steps, or 1008.
  assert.equal(cloudWorkflowCapabilities(binding)?.dimensions?.defaultLongestEdge, 1008);
  // With no sampler only the title is left, so both texts count as negative and no prompt remains.
  const unlinked = importCloudWorkflow({ 1: graph[1], 2: { ...graph[1] } }, 'runninghub', 'image');
  assert.throws(() => validateCloudWorkflow(unlinked, 'runninghub', 'image'), {
    message: '请选择工作流的正向提示词输入。',
  });
});

test('a request fills the bound inputs, and is refused where the workflow can not follow', () => {
  const binding = importCloudWorkflow(graph, 'runninghub', 'image');
  const images = [{ kind: 'image', uploaded: 'api/1.png' }] as const;
  const compile = (request: object) =>
    compileCloudWorkflow(binding, { prompt: 'a sea', images, ...request }, 'runninghub', 'image', () => 0.5);
  // Seed 0 asks for a fresh one: half of 2147483647, rounded down, is 1073741823. The ratio
  // changes node 3 only, and 150 is the highest number of steps allowed here.
  const values = compile({ ratio: '1:1', seed: 0, controls: { workflowSteps: 150 } });
  assert.deepEqual(
    values.map(({ fieldValue }) => fieldValue),
    ['a sea', 'blurry', 1008, 1008, 2048, 2048, 1073741823, 150, 'api/1.png'],
  );
  assert.equal(compile({ negativePrompt: 'fog' })[1]?.fieldValue, 'fog');
  assert.equal(compile({ negativePrompt: '' })[1]?.fieldValue, 'blurry');
  // The last two values are each one above their limit.
  const cases: [object, string][] = [
    [{ ratio: '5:1' }, 'MEDIA_PROVIDER_RATIO_UNSUPPORTED'],
    [{ images: [] }, 'CLOUD_WORKFLOW_REFERENCE_REQUIRED'],
    [{ images: [{ kind: 'video' }] }, 'MEDIA_PROVIDER_REFERENCE_UNSUPPORTED'],
    [{ controls: { other: 1 } }, 'MEDIA_PROVIDER_PARAMETERS_UNSUPPORTED'],
    [{ controls: { workflowSteps: 151 } }, 'CLOUD_WORKFLOW_CONFIGURATION_INVALID'],
    [{ seed: 2147483648 }, 'CLOUD_WORKFLOW_CONFIGURATION_INVALID'],
  ];
  for (const [request, message] of cases) assert.throws(() => compile(request), { message });

  // The card checks what it offers with the rules of all media controls.
  const issue = (workflowSteps: unknown) =>
    mediaControlInputIssue({ controls: { workflowSteps } }, cloudWorkflowCapabilities(binding));
  assert.equal(issue(30), undefined);
  for (const wrong of [30.5, 151]) assert.match(issue(wrong) ?? '', /^参数 workflowSteps 不在/);

  // ComfyUI exports the seed of its last run, which may be too large for the service.
  const seed = binding.fields.find(({ source }) => source === 'seed')!;
  const sent = () => compile({}).find(({ nodeId, fieldName }) => `${nodeId}.${fieldName}` === '5.seed');
  assert.equal(sent()?.fieldValue, 7);
  // Above the largest seed, so it counts as none: the card offers 0, and a request without a seed
  // gets a drawn one.
  seed.fieldValue = 1125899906842624;
  assert.equal(cloudWorkflowCapabilities(binding)?.seed?.default, 0);
  assert.equal(sent()?.fieldValue, 1073741823);
});
