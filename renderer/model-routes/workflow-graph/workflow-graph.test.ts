/*
 * Tests the path from a parsed workflow through its edits to both written forms, the editor's and
 * the prompt. Small workflows are built by helpers, edited, and compared with the whole expected
 * result, so that unwanted changes show up as well. Several tests look at the graph from before
 * the edit again, to prove that it was not altered.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { objectOf } from '../../../config/contracts/json-values.ts';
import { projectLiteGraphWorkflow } from './editor-workflow.ts';
import { applyWorkflowOperations, updateWorkflowNode } from './graph-edits.ts';
import { parseComfyWorkflowGraph, workflowApiPrompt } from './workflow-graph.ts';

const node = (class_type: string, inputs: object = {}) => ({ class_type, inputs });
/**
 * Built anew at each call, so that no test can see what another did to it.
 */
const prompt = () => ({ 1: node('Loader'), 2: node('Sampler', { steps: 20, model: ['1', 0] }) });
const inputsOf = (value: unknown, id: string) => objectOf(objectOf(objectOf(value)[id]).inputs);

/** A loader feeds a sampler through a reroute, with a note beside them. */
const editorForm = (extra: object = { api_prompt: prompt() }) => ({
  nodes: [
    { id: 1, type: 'Loader', pos: [5, 6], outputs: [{ name: 'MODEL' }] },
    { id: 2, type: 'Sampler', widgets_values: [20], inputs: [{ name: 'model' }] },
    { id: 3, type: 'Reroute', inputs: [{ name: '' }], outputs: [{ name: '' }] },
    { id: 4, type: 'Note' },
  ],
  links: [
    [7, 1, 0, 3, 0, 'MODEL'],
    [9, 3, 0, 2, 0, 'MODEL'],
  ],
  version: 0.4,
  extra,
});

test('a prompt is laid out in rows, and its links are told from its values', () => {
  const graph = parseComfyWorkflowGraph({
    ...prompt(),
    3: node('A'),
    4: node('A'),
    5: node('A'),
    10: node('A'),
  });
  // JavaScript lists keys that are whole numbers in ascending order, so '10' is the sixth node
  // although five others come first only by number. It opens the second row at 0, 110, while '2'
  // stands 180 to the right of the first.
  assert.deepEqual(
    graph.nodes.map(({ id, x, y }) => [id, x, y]).filter(([id]) => id === '2' || id === '10'),
    [
      ['2', 180, 0],
      ['10', 0, 110],
    ],
  );
  const [link] = graph.links;
  // The slot is 1 because `steps`, a plain value, takes slot 0.
  assert.deepEqual([link?.id, link?.toSlot, graph.links.length], ['api:2:model', 1, 1]);
  assert.deepEqual([graph.nodes[1]!.inputs, graph.nodes[1]!.connectionInputs], [{ steps: 20 }, ['model']]);
  assert.throws(() => projectLiteGraphWorkflow(graph), /LITEGRAPH_PROJECTION_UNAVAILABLE: API prompt/);
  assert.throws(() => parseComfyWorkflowGraph({ a: 1 }), /WORKFLOW_INVALID/);
  // The number 1 and the text '1' are the same id once both are text.
  assert.throws(() => parseComfyWorkflowGraph({ nodes: [{ id: 1 }, { id: '1' }] }), /node id 1$/);
});

test('an edit reaches both forms, and what only the editor knows stays out of the prompt', () => {
  const graph = parseComfyWorkflowGraph(editorForm());
  const faster = updateWorkflowNode(graph, '2', { inputs: { steps: 4 }, widgetValues: [4] }, 'merge');
  const expected = { 1: node('Loader'), 2: node('Sampler', { steps: 4, model: ['1', 0] }) };
  // The sampler is still fed by ['1', 0], although its link in the editor comes from the reroute,
  // node 3. Neither the reroute nor the note appears.
  assert.deepEqual(workflowApiPrompt(faster), expected);
  assert.deepEqual(workflowApiPrompt(graph), prompt());
  const saved = projectLiteGraphWorkflow(faster);
  assert.deepEqual(objectOf(saved.extra).api_prompt, expected);
  // Links come back exactly as they were, with their numeric ids.
  assert.deepEqual(saved.links, editorForm().links);
  // Reading the saved form and writing it again must change nothing, or each save would drift
  // further.
  assert.deepEqual(projectLiteGraphWorkflow(parseComfyWorkflowGraph(saved)), saved);
});

// The prompt holds things that the links do not tell: node 5 stands for the inner nodes '5:1' and
// '5:2', and node 8 has no entry, so the encoder takes its clip straight from node 1.
test('an edit leaves alone what only the editor could tell of the rest', () => {
  const stored = {
    1: node('Checkpoint'),
    '5:1': node('Encode', { clip: ['1', 1], text: 'a fox' }),
    '5:2': node('Sample', { model: ['1', 0], positive: ['5:1', 0] }),
    6: node('Decode', { samples: ['5:2', 0], vae: ['1', 2], tile: 64 }),
    // Its text encoder comes past a LoRA that is passed over.
    7: node('Encode', { clip: ['1', 1], text: 'rain' }),
  };
  const slots = (...names: string[]) => names.map((name) => ({ name }));
  const graph = parseComfyWorkflowGraph({
    nodes: [
      { id: 1, type: 'Checkpoint' },
      { id: 5, type: 'a-subgraph', inputs: slots('model') },
      { id: 6, type: 'Decode', inputs: slots('samples', 'vae') },
      { id: 8, type: 'LoraLoader', mode: 4, inputs: slots('model', 'clip') },
      { id: 7, type: 'Encode', inputs: slots('clip') },
    ],
    links: [
      [1, 1, 0, 5, 0, 'MODEL'],
      [2, 5, 0, 6, 0, 'LATENT'],
      [3, 1, 2, 6, 1, 'VAE'],
      [4, 1, 0, 8, 0, 'MODEL'],
      [5, 1, 1, 8, 1, 'CLIP'],
      [6, 8, 1, 7, 0, 'CLIP'],
    ],
    extra: { api_prompt: stored },
  });
  const promptOf = (edited: typeof graph) => objectOf(projectLiteGraphWorkflow(edited).extra).api_prompt;
  assert.deepEqual(promptOf(graph), stored);
  const tiled = updateWorkflowNode(graph, '6', { inputs: { tile: 32 } }, 'merge');
  const decode = { ...stored[6], inputs: { ...stored[6].inputs, tile: 32 } };
  // Only `tile` differs. `samples` still names the inner node '5:2', not node 5, which the link
  // comes from.
  assert.deepEqual(promptOf(tiled), { ...stored, 6: decode });
  const { 1: loader, 7: encode } = stored;
  const without = applyWorkflowOperations(graph, [{ type: 'remove_node', nodeId: 5 }]);
  const rest = { 1: loader, 6: node('Decode', { vae: ['1', 2], tile: 64 }), 7: encode };
  // Both inner nodes go with node 5, and the decoder loses `samples`, which one of them fed. Its
  // `vae` and the clip of node 7 stay.
  assert.deepEqual(promptOf(without), rest);
});

// Without a stored prompt the edit still succeeds and the editor's form can be written, but
// `extra` gains no prompt, and asking for one throws.
test('without a snapshot an edit invents no prompt', () => {
  const graph = updateWorkflowNode(parseComfyWorkflowGraph(editorForm({})), '2', { inputs: { steps: 4 } });
  assert.deepEqual([graph.apiPrompt, objectOf(projectLiteGraphWorkflow(graph).extra)], [{}, {}]);
  assert.throws(() => workflowApiPrompt(graph), /API_PROJECTION_UNAVAILABLE/);
});

test('an input has one link, and a list of edits is done whole or not at all', () => {
  const link = { from: '5', fromSlot: 0, to: '2', toSlot: 1, targetInputName: 'model' };
  const graph = parseComfyWorkflowGraph(prompt());
  const changed = applyWorkflowOperations(graph, [
    { type: 'add_node', node: { id: 5, type: 'Loader' } },
    { op: 'connect', link },
  ]);
  // The new link takes the place of the one from node 1, so `model` is fed by node 5 alone.
  assert.deepEqual(inputsOf(workflowApiPrompt(changed), '2'), { steps: 20, model: ['5', 0] });
  // The link there before was called 'api:2:model', which is not all digits, so the new id is made
  // of its ends.
  assert.equal(changed.links[0]?.id, 'link:5:0:2:1');

  const alone = applyWorkflowOperations(changed, [{ type: 'remove_node', nodeId: 5 }]);
  // The removal clears the link and also the name of the input on the sampler.
  assert.deepEqual([alone.links, alone.nodes[1]!.connectionInputs], [[], []]);
  assert.deepEqual(inputsOf(workflowApiPrompt(alone), '2'), { steps: 20 });
  // The first edit is valid by itself; the unknown second one must still keep it from taking
  // effect.
  const edits = [{ type: 'remove_node', nodeId: 1 }, { type: 'paint' }];
  assert.throws(() => applyWorkflowOperations(graph, edits), /WORKFLOW_OPERATION_UNSUPPORTED:paint/);
  assert.deepEqual(workflowApiPrompt(graph), prompt());
});
