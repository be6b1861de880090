/*
 * Checks how a clip's product, mode, LoRAs, prompt and inputs are worked out from the nodes that
 * are wired into it. All tests share one small configuration with a single video product, and two
 * of them build their documents from pairs of links through one helper. The first follows a full
 * chain of nodes, with and without a frame from the clip before. The second sets a stored choice
 * of mode against a connected picture, and the last expects failures by their codes.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { CanvasDocument, CanvasNode } from '../../../config/contracts/canvas-document.ts';
import type { ModelProductConfiguration } from '../../../config/contracts/models/model-product.ts';
import { clipConfigurationNodes, clipProductSelection } from './clip-product.ts';

/**
 * The product's weight has no runtimeName, so it is matched by the last part of its path,
 * film.safetensors. The LoRA's has one, so it is matched as slow-motion.safetensors and not as
 * slow.safetensors.
 */
const configuration = {
  products: [
    {
      id: 'film',
      nodeKind: 'video',
      primaryArtifactId: 'film-weight',
      capabilityProfileId: 'p',
      defaultLoras: [],
    },
  ],
  artifacts: [
    { id: 'film-weight', files: [{ relativePath: 'video/film.safetensors' }] },
    {
      id: 'slow-weight',
      files: [{ relativePath: 'loras/slow.safetensors', runtimeName: 'slow-motion.safetensors' }],
    },
  ],
  loras: [{ id: 'slow', artifactId: 'slow-weight' }],
  aliases: [],
  capabilityProfiles: [
    {
      id: 'p',
      controls: [],
      modes: [
        { id: 'words', operation: 'generate', inputs: [] },
        {
          id: 'frames',
          operation: 'generate',
          inputs: [{ id: 'first', kind: 'image', role: 'first-frame', minimum: 1, maximum: 1 }],
        },
      ],
    },
  ],
} as unknown as ModelProductConfiguration;

/**
 * All five nodes are in each canvas and only the links differ, so a node that is not linked must
 * not turn up in a result.
 */
function canvas(links: [from: string, to: string][]) {
  // The clip has to stay the first key, because it is returned as nodes[0]. The model's path has
  // backslashes and another folder than the configuration: only the file name may count.
  const data: Record<string, object> = {
    clip: { text: 'a fox runs' },
    model: { modelPath: 'C:\\models\\FILM\\film.safetensors' },
    lora: { file: 'slow-motion.safetensors' },
    stage: { camPaths: ['left'] },
    behind: { file: 'another.safetensors' },
  };
  // A node that is not named here has its id as its type. The node 'behind' is a second model,
  // under an id of its own.
  const types: Record<string, string> = { stage: 'director_stage', behind: 'model' };
  const nodes = Object.keys(data).map((id) => ({ id, type: types[id] ?? id, data: data[id] }));
  const edges = links.map(([from, to]) => ({
    id: `${from}-${to}`,
    sourceNodeId: from,
    targetNodeId: to,
    sourcePortId: 'out',
    targetPortId: 'in',
  }));
  return { document: { nodes, edges } as unknown as CanvasDocument, clip: nodes[0] as unknown as CanvasNode };
}

test('a clip is made with what is wired into it, and goes on from the last frame before it', () => {
  const { document, clip } = canvas([
    ['model', 'clip'],
    ['lora', 'model'],
    ['stage', 'clip'],
    ['behind', 'stage'],
  ]);
  // The LoRA feeds the model and so comes before it. The model behind the stage is missing,
  // because the walk does not go on through a stage.
  assert.deepEqual(
    clipConfigurationNodes(document, clip).map(({ id }) => id),
    ['lora', 'model', 'stage'],
  );
  const selection = clipProductSelection(document, clip, configuration);
  assert.deepEqual(
    [selection.productId, selection.modeId, selection.loras],
    ['film', 'words', [{ id: 'slow' }]],
  );
  // The text of the stage follows the clip's own words on a new line.
  assert.equal(selection.parameters.prompt, 'a fox runs\n{"camPaths":["left"]}');

  const frame = { nodeId: 'before', title: '', kind: 'image', assetId: 'a', role: 'first-frame' } as const;
  const next = clipProductSelection(document, clip, configuration, frame, 'it stops');
  // The mode 'words' takes no inputs, so the frame moves the clip to the mode that has a place for
  // a first frame.
  assert.equal(next.modeId, 'frames');
  assert.deepEqual(next.inputs, [{ sourceNodeId: 'before', kind: 'image', role: 'first-frame' }]);
  // The given words replace 'a fox runs', while the text of the stage still follows them.
  assert.ok(String(next.parameters.prompt).startsWith('it stops\n'));
});

test('a clip that is to be made from words alone leaves a connected picture out, but not the clip before it', () => {
  const chosen = { productId: 'film', modeId: 'words' };
  const data = { text: 'rain', mediaProductSelection: chosen, videoInputMode: chosen };
  const clip = { id: 'clip', type: 'clip', data } as unknown as CanvasNode;
  const picture = { id: 'picture', type: 'image', data: { assetId: 'asset:a' } } as unknown as CanvasNode;
  const link = {
    id: 'l',
    sourceNodeId: 'picture',
    targetNodeId: 'clip',
    sourcePortId: 'out',
    targetPortId: 'in',
  };
  const document = { nodes: [clip, picture], edges: [link] } as unknown as CanvasDocument;
  const made = clipProductSelection(document, clip, configuration);
  // The stored choice of 'words' holds against the connected picture, which is left out of the
  // inputs.
  assert.deepEqual([made.modeId, made.inputs], ['words', []]);
  const frame = { nodeId: 'before', title: '', kind: 'image', assetId: 'a', role: 'first-frame' } as const;
  // With a frame from the clip before, the same stored choice no longer holds.
  assert.equal(clipProductSelection(document, clip, configuration, frame).modeId, 'frames');
});

test('models that feed each other, and a clip without a model, are refused', () => {
  // The model feeds the LoRA that feeds it, so the walk from the clip meets the model again while
  // it is still collecting what lies behind it.
  const circle = canvas([
    ['model', 'clip'],
    ['lora', 'model'],
    ['model', 'lora'],
  ]);
  assert.throws(() => clipConfigurationNodes(circle.document, circle.clip), {
    code: 'MODEL_CLIP_CONFIGURATION_CYCLE',
  });
  // A model is wired in here, but no product has a file named another.safetensors, and the clip
  // names no product itself.
  const bare = canvas([['behind', 'clip']]);
  assert.throws(() => clipProductSelection(bare.document, bare.clip, configuration), {
    code: 'MODEL_PRODUCT_PREPARATION_REQUIRED',
  });
});
