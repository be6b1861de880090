/*
 * Holds small graphs against a made-up catalogue of node types and compares the issues that
 * inspectPromptInputs reports. A second test covers the sizes proposed for a width or height that
 * doesn't fit, first through the inspection and then by calling the dimension functions directly.
 * Nothing here needs a running ComfyUI.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { dimensionSuggestion, mediaRatioDimensions, nearby } from './comfy-dimension-constraints.ts';
import { type ComfyInputIssue, inspectPromptInputs } from './comfy-input-constraints.ts';
import type { ComfyPromptGraph } from './prompt-graph.ts';

const grid = { min: 16, max: 4096, step: 8 };
/**
 * Each type stands for one rule. Open describes no inputs, so anything goes; Film takes crf only
 * with the format mp4; Load is an upload input; Batch needs at least two numbered images and takes
 * up to four.
 */
const catalogue = {
  Size: { input: { required: { width: ['INT', grid], height: ['INT', grid] } } },
  Seeded: { input: { required: { noise_seed: ['INT', {}] }, optional: { rate: ['FLOAT', {}] } } },
  Open: {},
  Film: {
    input: { required: { format: [['mp4', 'gif'], { formats: { mp4: [['crf', 'INT', {}]] } }] } },
  },
  Load: { input: { required: { image: [['a.png'], { image_upload: true }] } } },
  Batch: {
    input: {
      required: {
        images: [
          'COMFY_AUTOGROW_V3',
          { template: { prefix: 'image_', min: 2, max: 4, input: { required: { image: [] } } } },
        ],
      },
    },
  },
};

/**
 * Puts a single node into the graph and shortens each issue to its code and parameter. With staged
 * set, new.png counts as uploaded although the catalogue doesn't list it.
 */
function issuesOf(class_type: string, inputs: object, staged = false): string[] {
  const graph = { a: { class_type, inputs } } as ComfyPromptGraph;
  const uploads = staged ? [{ node_id: 'a', parameter: 'image', value: 'new.png' }] : [];
  return inspectPromptInputs(graph, catalogue, uploads).map(
    ({ code, parameter }: ComfyInputIssue) => `${code}:${parameter ?? ''}`,
  );
}

test('a graph is compared with what ComfyUI offers', () => {
  // Node b isn't in the graph: these cases look only at the inputs of node a.
  const link = ['b', 0];
  // A picture with a folder or a bracketed ending passes for Load without being listed, while the
  // same kind of path is refused for Film, whose list isn't one of uploads. In the last case
  // image_4 is out of range, as four images are numbered 0 to 3.
  const cases: [type: string, inputs: object, issues: string[]][] = [
    ['Gone', { a: 1 }, ['node_type_missing:']],
    ['Seeded', { noise_seed: 1, seed: 1 }, ['input_not_supported:seed']],
    ['Open', { anything: 1 }, []],
    ['Film', { format: 'mp4', crf: 1 }, []],
    ['Film', { format: 'gif', crf: 1 }, ['input_not_supported:crf']],
    ['Load', { image: 'new.png' }, ['choice_unavailable:image']],
    ['Load', { image: 'faces/new.png' }, []],
    ['Load', { image: 'clipspace/mask 1.png [input]' }, []],
    ['Load', { image: 'a.png [output]' }, []],
    ['Film', { format: 'films/mp4' }, ['choice_unavailable:format']],
    ['Load', { image: link }, []],
    ['Load', {}, ['required_input_missing:image']],
    ['Size', { width: link, height: '1024' }, ['integer_constraint_mismatch:height']],
    ['Batch', { 'images.image_0': link, 'images.image_1': link }, []],
    [
      'Batch',
      { image_0: link, 'images.image_0': link, 'images.image_4': link },
      [
        'input_not_supported:image_0',
        'dynamic_input_group_required:image_0',
        'dynamic_input_name_invalid:images.image_4',
        'required_input_missing:images.image_1',
      ],
    ],
  ];
  // The order of the issues is compared too, and the message tells which case failed.
  for (const [type, inputs, issues] of cases) {
    assert.deepEqual(issuesOf(type, inputs), issues, `${type} ${JSON.stringify(inputs)}`);
  }
  assert.deepEqual(issuesOf('Load', { image: 'new.png' }, true), [], 'it was just uploaded');
  const unfilled = { a: { class_type: 'Batch', inputs: { 'images.image_0': link } } } as ComfyPromptGraph;
  const [missing] = inspectPromptInputs(unfilled, catalogue);
  assert.deepEqual([missing?.class_type, missing?.parameter], ['Batch', 'images.image_1']);
});

test('the nearest size that a model takes is proposed', () => {
  const graph = { a: { class_type: 'Size', inputs: { width: 1001, height: 563 } } };
  const [issue] = inspectPromptInputs(graph, catalogue);
  // The grid starts at 16 in steps of 8: 1001 lies just after 1000, and 563 between 560 and 568,
  // nearer to 560. The issue about the width already carries the proposal for both edges.
  assert.deepEqual([issue?.suggestedValue, issue?.suggestedDimensions], [1000, { width: 1000, height: 560 }]);
  const coarse = { min: 64, step: 32, max: 2048 };
  assert.deepEqual(nearby(1000, coarse), [992, 1024, 960, 1056]);
  assert.deepEqual(dimensionSuggestion(1000, 563, coarse, coarse), { width: 992, height: 576 });
  // Around 5000 all four candidates are above 4096, so none is left; around 4100 the two lower
  // ones remain, with 4096 the nearer.
  assert.deepEqual([nearby(5000, grid), nearby(4100, grid)[0]], [[], 4096]);
  // Covers a wide and a tall shape, rounding to 8 (682.67 becomes 680), the smallest edge of 64,
  // and a text that isn't a ratio, with the default edge.
  const ratios: [ratio: string | undefined, edge: number | undefined, width: number, height: number][] = [
    ['16:9', 1024, 1024, 576],
    ['9:16', 1024, 576, 1024],
    ['3:2', 1024, 1024, 680],
    ['1:8', 256, 64, 256],
    ['wide', undefined, 512, 512],
  ];
  for (const [ratio, edge, width, height] of ratios) {
    assert.deepEqual(mediaRatioDimensions(ratio, edge), { width, height });
  }
});
