/*
 * Checks how compileComfyModelProduct turns a plan, a binding and a template into a graph, and
 * with which codes it refuses. The tests start from the templates of example-template.ts, change
 * them where a case needs it, and compare the finished nodes and links. Because compiling leaves
 * its template alone, a test can compile one graph several times and then spoil it for a last,
 * failing case. The ids of generated nodes are spelled out in the expectations, so a change to how
 * they are formed shows up here.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { ModelProductExecutionPlan } from '../../models/execution-plan.ts';
import type { TemplateBinding } from '../../models/model-product.ts';
import type { ComfyPromptGraph } from '../prompt-graph.ts';
import { compileComfyModelProduct } from './compile-product.ts';
import { exampleRequest, exampleStoryboard, exampleTemplate } from './example-template.ts';

type Plan = Partial<ModelProductExecutionPlan>;
/**
 * A test passes only what it cares about; exampleRequest supplies the rest of the request.
 */
const compile = (plan: Plan = {}, binding: TemplateBinding = {}, graph?: ComfyPromptGraph) =>
  compileComfyModelProduct(exampleRequest(plan, binding, graph));
/**
 * inputId says which input of the binding is filled, and sourceNodeId says where the content comes
 * from. Several entries may therefore share one inputId.
 */
const input = (inputId: string, sourceNodeId: string, kind = 'image') => ({
  inputId,
  kind,
  role: 'reference',
  sourceNodeId,
});

test('only what the binding declares changes, and the template stays as it was', () => {
  const template = exampleTemplate();
  const { workflowGraph, contextTextBindings } = compile(
    { parameters: { prompt: 'a fox', width: 1024 } },
    {},
    template,
  );
  // Compared with a fresh template, because the one that was passed in would match itself even
  // after a change.
  assert.deepEqual(template, exampleTemplate());
  const expected = exampleTemplate();
  expected['1']!.inputs.ckpt_name = 'sketch.safetensors';
  // No LoRA is chosen, so node 2, the slot, goes. Its readers 3, 4 and 6 are linked to node 1
  // instead, and the comparison of the whole graph proves that nothing else moved.
  expected['3']!.inputs = { clip: ['1', 1], text: 'a fox' };
  expected['4']!.inputs.clip = ['1', 1];
  expected['5']!.inputs.width = 1024;
  expected['6']!.inputs.model = ['1', 0];
  delete expected['2'];
  assert.deepEqual(workflowGraph, expected);
  assert.deepEqual(contextTextBindings, [{ node_id: '3', parameter: 'text' }]);
});

test('two LoRAs make a chain, and every reader of the slot reads the last one', () => {
  const loras = ['ink', 'glow'].map((id) => ({ id, artifactId: id, strengths: { strength: 0.5 } }));
  const { workflowGraph: graph } = compile({ loras });
  // The chain runs from node 1 through ql-lora-0 to ql-lora-1. The second LoRA must read the first
  // one, or the first would have no effect.
  assert.deepEqual(graph['ql-lora-1']?.inputs, {
    model: ['ql-lora-0', 0],
    clip: ['ql-lora-0', 1],
    lora_name: 'glow.safetensors',
    strength_model: 0.5,
  });
  assert.deepEqual(graph['ql-lora-0']?.inputs.model, ['1', 0]);
  assert.deepEqual(
    [graph['6']?.inputs.model, graph['3']?.inputs.clip],
    [
      ['ql-lora-1', 0],
      ['ql-lora-1', 1],
    ],
  );
  assert.equal(graph['2'], undefined);
});

test('a template that drifted, or a value that finds no place, ends the compilation', () => {
  const steps = { node_id: '6', class_type: 'KSampler', parameter: 'steps' };
  const primary = {
    role: 'primary',
    node_id: '1',
    class_type: 'CheckpointLoaderSimple',
    parameter: 'ckpt_name',
  };
  // Node 5 now reads from node 8, which itself depends on node 5, so no order of running is left.
  const circle = exampleTemplate();
  circle['5']!.inputs.width = ['8', 0];
  // Each row spoils one thing in an otherwise working example. The conflict row, for instance,
  // sets steps to 3 by the plan and to 4 by a literal.
  const cases: [code: string, plan: Plan, binding?: TemplateBinding, graph?: ComfyPromptGraph][] = [
    ['MODEL_TEMPLATE_HASH_DRIFT', {}, { sourceSha256: 'b'.repeat(64) }],
    ['MODEL_TEMPLATE_PRIMARY_UNBOUND', {}, { artifactBindings: [] }],
    ['MODEL_TEMPLATE_ARTIFACT_UNBOUND', {}, { artifactBindings: [{ ...primary, fileIndex: 1 }] as never }],
    ['MODEL_TEMPLATE_PARAMETER_UNBOUND', { parameters: { stepz: 3 } }],
    ['MODEL_TEMPLATE_PARAMETER_UNBOUND', { derived: { frames: 3 } }],
    [
      'MODEL_TEMPLATE_BINDING_CONFLICT',
      { parameters: { steps: 3 } },
      { literalBindings: [{ ...steps, value: 4 }] },
    ],
    [
      'MODEL_TEMPLATE_LITERAL_TARGET_INVALID',
      {},
      { literalBindings: [{ ...steps, parameter: 'model', value: 4 }] },
    ],
    ['MODEL_TEMPLATE_SOURCE_UNBOUND', { inputs: [input('reference', 'n')] }],
    ['MODEL_STORYBOARD_BINDING_MISSING', { storyboardGrid: {} as never }],
    ['MODEL_TEMPLATE_CYCLE', {}, {}, circle],
    ['MODEL_TEMPLATE_DANGLING_CONNECTION', {}, {}, { a: { class_type: 'A', inputs: { x: ['b', 0] } } }],
    [
      'MODEL_TEMPLATE_LORA_NOT_SUPPORTED',
      { loras: [{ id: 'a', artifactId: 'a', strengths: {} }] },
      { loraSlot: undefined },
    ],
  ];
  // The code is also passed as the message, so that a failing row can be told from the others.
  for (const [code, plan, binding, graph] of cases) {
    assert.throws(() => compile(plan, binding, graph), { code }, code);
  }
});

test('a block for pictures is copied for each of them, and is gone without any', () => {
  const graph = exampleTemplate();
  // Nodes 9 and 10 are the pattern to be copied, and look1 on node 6 is the place where its result
  // is read.
  graph['9'] = { class_type: 'LoadImage', inputs: { image: 'placeholder.png' } };
  graph['10'] = { class_type: 'Scale', inputs: { image: ['9', 0] } };
  graph['6']!.inputs.look1 = ['10', 0];
  // With an indexOffset of 1 the three pictures arrive as looks.look1 to looks.look3, and at most
  // three are allowed.
  const repeatedInputBlocks = [
    {
      inputId: 'reference',
      nodeIds: ['9', '10'],
      maximum: 3,
      sources: [{ node_id: '9', class_type: 'LoadImage', parameter: 'image', uploadKind: 'image' }],
      outputs: [
        {
          node_id: '6',
          class_type: 'KSampler',
          sourceNodeId: '10',
          output: 0,
          parameterPrefix: 'look',
          indexOffset: 1,
          parameterGroup: 'looks',
        },
      ],
    },
  ];
  const three = ['a', 'b', 'c'].map((id) => input('reference', id));
  const made = compile({ inputs: three }, { repeatedInputBlocks }, graph);
  const { inputs } = made.workflowGraph['6']!;
  // The last two numbers of an id are the picture and the place in nodeIds, both from 0:
  // ql-input-0-2-1 is the third picture's copy of node 10. The plain look1 has to be gone, since
  // its pattern is.
  assert.deepEqual(
    [inputs['looks.look1'], inputs['looks.look3'], inputs.look1],
    [['ql-input-0-0-1', 0], ['ql-input-0-2-1', 0], undefined],
  );
  // Links inside the block must lead to the same picture's copies, not to the pattern or to a
  // neighbour.
  assert.deepEqual(made.workflowGraph['ql-input-0-2-1']?.inputs.image, ['ql-input-0-2-0', 0]);
  assert.deepEqual(
    made.sourceBindings.map(({ node_id, sourceNodeId }) => [node_id, sourceNodeId]),
    [
      ['ql-input-0-0-0', 'a'],
      ['ql-input-0-1-0', 'b'],
      ['ql-input-0-2-0', 'c'],
    ],
  );
  const none = compile({}, { repeatedInputBlocks }, graph).workflowGraph;
  assert.deepEqual([none['9'], none['10'], none['6']?.inputs.look1], [undefined, undefined, undefined]);
  const four = { inputs: [...three, input('reference', 'd')] };
  assert.throws(() => compile(four, { repeatedInputBlocks }, graph), { code: 'MODEL_REPEAT_COUNT_INVALID' });
  // Node 11 reads the pattern without being declared among the outputs. Removing the block would
  // leave its link dangling, so even a plan without pictures is refused.
  graph['11'] = { class_type: 'PreviewImage', inputs: { images: ['10', 0] } };
  assert.throws(() => compile({}, { repeatedInputBlocks }, graph), { code: 'MODEL_REPEAT_UNDECLARED_USE' });
});

test('a storyboard of two rows and three columns is six pictures put together by five stitches', () => {
  const { graph, binding } = exampleStoryboard();
  // In a replacement text "$&" stands for whatever was matched. It is put into the prompts to
  // prove that they are inserted literally.
  const shots = [1, 2].flatMap((row) =>
    [1, 2, 3].map((column) => ({ row, column, prompt: `$& shot ${row}.${column}` })),
  );
  // Three columns of 16 and two rows of 9 make 48:18. At 1536 by 576 each picture is 512 by 288,
  // which is 16:9.
  const storyboardGrid = { columns: 3, rows: 2, ratio: '48:18', cellRatio: '16:9', shots };
  const plan: Plan = {
    mediaActionId: 'image.storyboard-grid',
    storyboardGrid,
    parameters: { prompt: 'a fox', width: 1536, height: 576 },
  };
  const made = compile(plan, binding, graph);
  const nodes = made.workflowGraph;
  const stitches = Object.keys(nodes).filter((id) => nodes[id]?.class_type === 'ImageStitch');
  // Each row of three takes two stitches, which makes four, and a fifth puts the two rows
  // together. Sampling happens once per picture, so six times.
  assert.deepEqual([stitches.length, made.storyboardGrid?.samplingCount], [5, 6]);
  assert.deepEqual(nodes['8']?.inputs.images, ['ql-story-grid-2', 0]);
  // The last stitch of a row adds the third picture to the two that are already joined.
  assert.deepEqual(nodes['ql-story-row-1-3']?.inputs, {
    image1: ['ql-story-row-1-2', 0],
    image2: ['ql-story-cell-1-3-4', 0],
    direction: 'right',
    match_image_size: false,
    spacing_width: 0,
  });
  assert.equal(nodes['ql-story-cell-2-3-0']?.inputs.text, 'One picture: $& shot 2.3.');
  assert.deepEqual(
    [nodes['ql-story-cell-2-3-2']?.inputs.width, nodes.resize?.inputs.largest_size],
    [512, 512],
  );
  // Words that come from a connected node reach every picture.
  assert.deepEqual(
    made.contextTextBindings.map(({ node_id }) => node_id),
    [1, 2].flatMap((row) => [1, 2, 3].map((column) => `ql-story-cell-${row}-${column}-0`)),
  );

  // At 1536 by 1536 a picture would be 512 by 768, which is not 16:9.
  const square = { ...plan, parameters: { ...plan.parameters, height: 1536 } };
  assert.throws(() => compile(square, binding, graph), { code: 'MODEL_STORYBOARD_RATIO_UNSUPPORTED' });
  // An extra reader of node 7 is not declared, and with six copies there is no single result that
  // it could read.
  graph['11'] = { class_type: 'PreviewImage', inputs: { images: ['7', 0] } };
  assert.throws(() => compile(plan, binding, graph), { code: 'STORYBOARD_UNDECLARED_PROTOTYPE_USE' });
});

test('a clip takes its last frame and its sound only where the template has them', () => {
  const clipComposition = {
    tail: {
      nodes: { tail: { class_type: 'SaveImage', inputs: { images: ['7', 0], filename_prefix: 'x' } } },
      filenameTarget: { node_id: 'tail', class_type: 'SaveImage', parameter: 'filename_prefix' },
    },
  };
  // The clip context is not part of the plan, so it is added to the request here instead of going
  // through compile.
  const clip = (clipContext: object, binding: TemplateBinding = { clipComposition }) =>
    compileComfyModelProduct({ ...exampleRequest({}, binding), clipContext });
  const made = clip({ clipId: 'one', saveTailFrame: true });
  assert.equal(made.workflowGraph.tail?.inputs.filename_prefix, 'Quillion/tails/one');
  // In turn: an id with characters that are not allowed, a run without its source node, sound that
  // the template neither has nor adds, and a template without any composition. The last fails
  // although neither a frame nor sound is asked for.
  const cases: [code: string, context: object, binding?: TemplateBinding][] = [
    ['MODEL_CLIP_CONTEXT_INVALID', { clipId: '../x', saveTailFrame: true }],
    ['MODEL_CLIP_CONTEXT_INVALID', { clipId: 'one', saveTailFrame: true, continuationRunId: 'r' }],
    ['MODEL_CLIP_AUDIO_CAPABILITY_UNAVAILABLE', { clipId: 'one', saveTailFrame: false, enableAudio: true }],
    ['MODEL_CLIP_COMPOSITION_UNAVAILABLE', { clipId: 'one', saveTailFrame: false }, {}],
  ];
  // Rows without a binding pass undefined, so clip falls back to the composition above.
  for (const [code, context, binding] of cases) assert.throws(() => clip(context, binding), { code }, code);
});
