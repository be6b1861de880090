// What is wired into a node reaches the model, once, through the input that was meant for it.
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { CanvasDocument } from '../../../../config/contracts/canvas-document.ts';
import type { JsonObject } from '../../../../config/contracts/json-values.ts';
import { createConnectedInputs } from './connected-inputs.ts';
import type { SourceToStage } from './source-staging.ts';

/**
 * A choice of files with an upload flag marks an input that takes a picture; the film loader has
 * the same form with its own flag.
 */
const picture = [['none.png'], { image_upload: true }];
const schema = {
  Load: { input: { required: { image: picture } } },
  LoadFilm: { input: { required: { file: [['none.mp4'], { video_upload: true }] } } },
  Say: { input: { required: { text: ['STRING', {}] } } },
};
/**
 * Nodes 1 and 2 are alike, so that one picture can be bound to two places. Node 3 holds the prompt
 * text and node 4 takes a film.
 */
const graph = {
  1: { class_type: 'Load', inputs: { image: 'none.png' } },
  2: { class_type: 'Load', inputs: { image: 'none.png' } },
  3: { class_type: 'Say', inputs: { text: 'paint it' } },
  4: { class_type: 'LoadFilm', inputs: { file: 'none.mp4' } },
};
const node = (id: string, type: string, data: object) => ({ id, type, position: { x: 0, y: 0 }, data });
/**
 * The source's id serves as the edge's id too, so a test wires each source at most once.
 */
const into = (sourceNodeId: string, targetPortId = 'canvas-target') => ({
  id: sourceNodeId,
  sourceNodeId,
  sourcePortId: 'canvas-source',
  targetNodeId: 'target',
  targetPortId,
});
const canvas = (edges: object[], target = node('target', 'image', { assetId: 'asset:own' })) =>
  ({
    nodes: [
      target,
      node('photo', 'image', { assetId: 'asset:photo' }),
      node('note', 'text', { title: 'Idea', text: 'a fox' }),
    ],
    edges,
  }) as unknown as CanvasDocument;
const bind = (sourceNodeId: string, node_id: string, kind = 'image', parameter = 'image') => ({
  sourceNodeId,
  node_id,
  parameter,
  kind,
});

/**
 * Runs the real input filling with a stand-alone canvas. `uploads` records each call to
 * `stageSource`, so its length tells how often material was staged, not how many inputs were
 * filled. Reading a run fails the test, as none of these cases continues a clip.
 */
async function staged(document: CanvasDocument, request: JsonObject) {
  const uploads: SourceToStage[] = [];
  const inputs = createConnectedInputs({
    projectRepository: {
      openProject: async () => ({ projectId: 'p', revision: 1, updatedAt: 1, document }),
      getAsset: async () => undefined,
    },
    runRepository: { get: () => assert.fail() },
    async stageSource(_, source) {
      uploads.push(source);
      const reference = { assetId: source.assetId, kind: source.kind };
      const { inputNodeId: node_id, parameter } = source;
      return { node_id, parameter, value: `${source.assetId}.png`, sourceReference: reference };
    },
  });
  const endpoint = { mode: 'local-comfyui', origin: 'http://127.0.0.1:18188' };
  const { values } = await inputs({ sourceNodeId: 'target', ...request }, 'p', endpoint, graph, schema);
  return { uploads, values };
}
const edit = (snapshot: object, more: object = {}) => ({
  productExecution: { snapshot: { operation: 'edit', nodeKind: 'image', ...snapshot }, ...more },
});

test('each edge is used, once and by its own input', async () => {
  const wired = canvas([into('photo')]);
  // One photo goes to two inputs. A product may do that: the photo is staged once, for node 1, and
  // the second value reuses the upload. The reference must still name node 2, though the staged
  // answer was made for node 1.
  const twice = [bind('photo', '1'), bind('photo', '2')];
  const { uploads, values } = await staged(wired, { sourceBindings: twice, ...edit({}) });
  assert.deepEqual(
    [uploads.length, values.map(({ node_id, sourceReference }) => [node_id, sourceReference?.node_id])],
    [
      1,
      [
        ['1', '1'],
        ['2', '2'],
      ],
    ],
  );
  // These requests have no product execution, so the same two bindings that passed above now
  // conflict. The others are an edge with no binding, an edge into `in_source_frame`, which does
  // not count as an input, a text for a picture input, and a picture for a text input.
  const cases: [code: string, document: CanvasDocument, bindings: object[]][] = [
    ['comfy_source_binding_conflict', wired, twice],
    ['comfy_source_edge_unmapped', wired, []],
    ['comfy_source_edge_missing', canvas([into('photo', 'in_source_frame')]), [bind('photo', '1')]],
    ['comfy_source_text_type_unsupported', canvas([into('note')]), [bind('note', '1', 'text')]],
    ['comfy_source_image_type_unsupported', wired, [bind('photo', '3', 'image', 'text')]],
  ];
  for (const [message, document, sourceBindings] of cases) {
    await assert.rejects(staged(document, { sourceBindings }), { message });
  }
});

test('connected texts are given to a product as reference material', async () => {
  // The note has no source binding. It is used because the product names a place for context
  // texts; otherwise its edge would be unmapped.
  const contextTextBindings = [{ node_id: '3', parameter: 'text' }];
  const request = { sourceBindings: [], ...edit({}, { contextTextBindings }) };
  const [value] = (await staged(canvas([into('note')]), request)).values;
  assert.match(String(value?.value), /\[上游节点：Idea\]\na fox[\s\S]*<user_prompt>\npaint it/);
  // The target has no reference text of its own, so only the note is listed as a source.
  assert.deepEqual(value?.sourceReference?.sourceNodeIds, ['note']);
});

test('an edit takes the node’s own picture, with the region that was marked in it', async () => {
  const imageAnnotation = { sourceAssetId: 'asset:own', settings: {} };
  // Node 2 is to get the picture as it is, so only the upload for node 1 may carry the annotation
  // and the mask.
  const imageRegionMask = { strategy: 'reference-canvas-composite', preservedReferenceNodeId: '2' };
  const sourceBindings = [bind('target', '1'), bind('target', '2')];
  const request = { sourceBindings, mediaActionId: 'image.annotate', ...edit({ imageRegionMask }) };
  const { uploads } = await staged(canvas([]), { ...request, imageAnnotation });
  // Node, asset and kind are the same for both bindings, so two uploads show that the marked
  // picture and the plain one are kept apart.
  assert.deepEqual(
    uploads.map((upload) => [upload.inputNodeId, upload.imageAnnotation, upload.sourceMask]),
    [
      ['1', imageAnnotation, imageRegionMask],
      ['2', undefined, undefined],
    ],
  );
  // Marks that were made on another asset are refused, and so is a mask recipe that comes without
  // its marks.
  const changed = { ...imageAnnotation, sourceAssetId: 'asset:old' };
  await assert.rejects(staged(canvas([]), { ...request, imageAnnotation: changed }), /图片标记来源已变化/);
  await assert.rejects(staged(canvas([]), request), /动作与蒙版配方不匹配/);
});

test('a film that is repaired goes in whole, and its region as a picture', async () => {
  const film = canvas([], node('target', 'video', { assetId: 'asset:own' }));
  const videoAnnotation = { sourceAssetId: 'asset:own', settings: {} };
  const videoRegionMask = { strategy: 'native-latent-mask', maskSourceNodeId: '1' };
  const request = {
    sourceBindings: [bind('target', '4', 'video', 'file'), bind('target', '1', 'video')],
    ...edit({ nodeKind: 'video', videoRegionMask }),
    videoAnnotation,
  };
  // Both bindings have the kind video, yet node 1 has a picture input. It is accepted because the
  // node's own media decides what kind is uploaded there, and the region is given to that upload
  // only.
  const { uploads } = await staged(film, { ...request, mediaActionId: 'video.erase-subtitle' });
  assert.deepEqual(
    uploads.map((upload) => [upload.inputNodeId, upload.videoAnnotation]),
    [
      ['4', undefined],
      ['1', videoAnnotation],
    ],
  );
  // The same request without its media action is refused: the mask source counts only for an
  // action that it belongs to.
  await assert.rejects(staged(film, request), { message: 'VIDEO_REPAIR_MASK_SOURCE_INVALID' });
});
