// Every connected medium is used, or it is known why not. A wrong answer here makes a wrong picture without a word.
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { CanvasDocument, CanvasEdge, CanvasNode } from '../../../../config/contracts/canvas-document.ts';
import type { ComfyRunReceipt } from '../../../../config/contracts/comfy/comfy-run.ts';
import type { ComfySourceBinding } from '../../../../config/contracts/comfy/source-binding.ts';
import type { ProjectAsset } from '../../../../config/contracts/project-asset.ts';
import { projectComfyClipContinuation } from './clip-continuation.ts';
import { type CoverageRequest, resolveComfyVideoInputCoverage } from './input-coverage.ts';

/**
 * The asset id follows from the node id, so node('photo') shows asset:photo. A data object that
 * brings its own assetId replaces it, which is how one node can show the picture of another.
 */
const node = (id: string, type = 'image', data: object = {}): CanvasNode =>
  ({
    id,
    type,
    position: { x: 0, y: 0 },
    data: { assetId: `asset:${id}`, ...data },
  }) as unknown as CanvasNode;
/**
 * The default port stands for no frame, so an edge from it fits a binding of any role. A test that
 * cares about frames has to name the port.
 */
const edge = (sourceNodeId: string, targetPortId = 'canvas-target', id = sourceNodeId): CanvasEdge => ({
  id,
  sourceNodeId,
  sourcePortId: 'canvas-source',
  targetNodeId: 'target',
  targetPortId,
});
/**
 * One hex letter repeated 64 times has the length of a SHA-256 in hex. Different letters stand for
 * different contents of a file.
 */
const digest = (letter: string) => letter.repeat(64);
const asset = (id: string, changes: object = {}): ProjectAsset => ({
  assetId: `asset:${id}`,
  kind: 'image',
  available: true,
  sha256: digest('a'),
  size: 5,
  ...changes,
});
const binding = (sourceNodeId: string, role?: string): ComfySourceBinding => ({
  sourceNodeId,
  node_id: '1',
  parameter: 'image',
  kind: 'image',
  ...(role && { role }),
});

/**
 * Runs the resolver as a video generation without bindings unless a test says otherwise. The
 * changes are spread last, so they replace these defaults, and the sets and the map come back as
 * arrays that deepEqual can compare and print.
 */
async function covered(
  sources: { node: CanvasNode; edge: CanvasEdge }[],
  assets: ProjectAsset[],
  changes: Partial<CoverageRequest> & { others?: CanvasNode[] } = {},
) {
  const { target = node('target', 'video'), others = [], ...rest } = changes;
  // The others are on the canvas without an edge to the target. A binding can name them, because
  // the resolver looks up bound nodes in this map and not among the connected sources.
  const nodes = [target, ...others, ...sources.map((source) => source.node)];
  const {
    covered: ids,
    indirect,
    origins,
    unused,
  } = await resolveComfyVideoInputCoverage({
    execution: { nodeKind: 'video', operation: 'generate' },
    target,
    bindings: [],
    incomingSources: sources,
    projectId: 'p',
    nodes: new Map(nodes.map((each) => [each.id, each])),
    assetIdForNode: ({ data }) => String(data.assetId ?? ''),
    getAsset: async (assetId) => assets.find((each) => each.assetId === assetId),
    ...rest,
  });
  return { ids: [...ids], indirect: [...indirect], origins: [...origins], unused };
}

test('a picture stands for the model that it was drawn from, and for its own copy', async () => {
  const model = { node: node('model', 'file'), edge: edge('model') };
  const provenance = {
    source: 'model-fixed-camera-render',
    sourceProjectId: 'p',
    sourceAssetId: 'asset:model',
    sourceSha256: digest('b'),
  };
  // Only the model is connected and only the picture is bound. The argument is the digest that the
  // model has now, while the picture remembers b from when it was drawn.
  const drawn = (sha256: string) =>
    covered(
      [model],
      [
        asset('view', { provenance }),
        asset('model', { kind: 'file', mimeType: 'model/gltf-binary', sha256 }),
      ],
      { others: [node('view')], bindings: [binding('view')] },
    );
  const origin = { upstreamNodeId: 'model', upstreamAssetId: 'asset:model', upstreamSha256: digest('b') };
  assert.deepEqual(await drawn(digest('b')), {
    ids: ['model'],
    indirect: ['view'],
    origins: [['view', origin]],
    unused: [],
  });
  // The digest c no longer equals the remembered b, so the picture proves nothing about this
  // model, and the model stays uncovered.
  assert.deepEqual((await drawn(digest('c'))).ids, [], 'the model has changed since');

  // Another node with the same asset as view, connected to the port for the first frame. The copy
  // counts only if the role of the binding fits that port.
  const copy = {
    node: node('copy', 'image', { assetId: 'asset:view' }),
    edge: edge('copy', 'in_first_frame'),
  };
  const bound = (role: string, declared: string[] = []) =>
    covered([copy], [asset('view')], {
      others: [node('view')],
      bindings: [binding('view', role)],
      execution: {
        nodeKind: 'video',
        operation: 'generate',
        declaredInputSlots: declared.map((each) => ({ kind: 'image', role: each })),
      },
    });
  assert.deepEqual((await bound('first-frame')).ids, ['copy']);
  assert.deepEqual((await bound('last-frame')).ids, []);
  // The roles differ, but the product declares a reference slot and no frame slot, so the picture
  // at the frame port can only have been meant as the reference.
  assert.deepEqual((await bound('reference', ['reference'])).ids, ['copy']);
  // Once a first-frame slot is declared too, the port has a place of its own, and a binding as
  // reference no longer speaks for it.
  assert.deepEqual((await bound('reference', ['reference', 'first-frame'])).ids, []);
});

test('pictures are left aside only where the user has chosen to', async () => {
  const choice = { productId: 'film', modeId: 'words' };
  // Only photo has an asset in the list given below. The note resolves to nothing, so it is no
  // usable picture and must not appear among the unused ones.
  const sources = ['photo', 'note'].map((id) => ({ node: node(id), edge: edge(id) }));
  const aside = (chosen: object) =>
    covered(sources, [asset('photo')], {
      target: node('target', 'video', { videoInputMode: chosen, mediaProductSelection: choice }),
      execution: { nodeKind: 'video', operation: 'generate', ...choice, inputs: [{ kind: 'text' }] },
    });
  const reason = 'explicit-no-image-mode';
  assert.deepEqual((await aside(choice)).unused, [
    { sourceNodeId: 'photo', assetId: 'asset:photo', kind: 'image', reason },
  ]);
  // The mode chosen on the node is frames while the run uses words. The two disagree, so there is
  // no proof of a choice and the photo still has to be bound.
  assert.deepEqual((await aside({ ...choice, modeId: 'frames' })).ids, []);
});

test('an edit doesn’t ask again for what its picture was made from', async () => {
  const provenance = { source: 'comfyui', runId: 'r', promptId: 'q' };
  const lineage = {
    stage: 'materialized',
    nodeId: 'target',
    requestId: 'r',
    assetId: 'asset:target',
    bytesMatch: true,
    outputHashStatus: 'full',
    outputSha256: digest('a'),
  };
  // An edit of a picture excuses only edges that isLegacyComfyOutputSourceEdge accepts. Hence the
  // derivation type and an id of edge_comfy_ with 24 hex digits, where the plain edge of the
  // helper has neither.
  const old = {
    ...edge('photo', 'canvas-target', `edge_comfy_${'0a'.repeat(12)}`),
    semanticType: 'derivation',
  };
  // The receipt has to agree with the target in run, prompt, project, asset, digest and size. The
  // size of 5 and the digest a are the defaults of the asset helper, so changing them there breaks
  // this proof.
  const run = {
    runId: 'r',
    projectId: 'p',
    promptId: 'q',
    status: 'succeeded',
    materializedOutputs: [{ assetId: 'asset:target', sha256: digest('a'), size: 5 }],
    sourceReferences: [{ sourceNodeId: 'photo', assetId: 'asset:photo', sha256: digest('a'), kind: 'image' }],
  } as unknown as ComfyRunReceipt;
  const edited = (photo: object, getRun = async () => run) =>
    covered([{ node: node('photo'), edge: old }], [asset('target', { provenance }), asset('photo', photo)], {
      target: node('target', 'image', { provenance, lineage }),
      execution: { nodeKind: 'image', operation: 'edit' },
      bindings: [binding('target')],
      getRun,
    });
  const [unused] = (await edited({})).unused;
  assert.deepEqual([unused?.reason, unused?.sourceRunId], ['source-generation-provenance', 'r']);
  // A project that came from another machine has the picture, and not the record of its run.
  const isGone = () => Promise.reject(new Error('comfy_run_not_found'));
  // A lost record is no error here: the call still resolves, and the photo just isn't covered.
  assert.deepEqual((await edited({}, isGone)).ids, []);
  // The receipt names the photo with digest a. With c it is another picture under the same id,
  // which the earlier run never saw.
  assert.deepEqual((await edited({ sha256: digest('c') })).ids, [], 'the photo has changed since');
});

test('a clip goes on from the proven last frame of the one before it', async () => {
  const clip = (id: string, startTime: number, data: object = {}) => node(id, 'clip', { startTime, ...data });
  // The clips are listed out of their order in time. The one before next, at 5, is before, at 2,
  // and neither its place in the list nor first, at 0, may decide that.
  const document = {
    nodes: [
      clip('next', 5, { extensionMode: 'continuation' }),
      clip('first', 0),
      clip('before', 2),
      node('tail'),
    ],
    edges: [],
  } as unknown as CanvasDocument;
  // A finished run of the clip before, with a film and its last frame as outputs. The subfolder
  // and the changes let each case below break one link of the proof.
  const run = (subfolder: string, changes: object = {}) =>
    ({
      status: 'succeeded',
      sourceNodeId: 'before',
      attachmentClipId: 'before',
      outputs: [
        { mediaType: 'video', filename: 'film.mp4', subfolder: '' },
        { mediaType: 'image', filename: 'last.png', subfolder },
      ],
      materializedOutputs: [
        { nodeId: 'before' },
        { nodeId: 'tail', assetId: 'asset:tail', mediaType: 'image' },
      ],
      ...changes,
    }) as unknown as ComfyRunReceipt;
  const clipComposition = {
    clipId: 'next',
    saveTailFrame: true,
    continuationSourceNodeId: 'tail',
    continuationRunId: 'r',
  };
  const productExecution = {
    snapshot: { clipComposition },
    digest: '',
    modelFiles: [],
    contextTextBindings: [],
  };
  const continued = (found: ComfyRunReceipt, role = 'first-frame') =>
    projectComfyClipContinuation(
      document,
      {
        sourceNodeId: 'next',
        sourceBindings: [binding('tail', role)],
        productExecution,
      },
      async () => found,
    );
  const [drawn] = (await continued(run('Quillion/tails'))).edges;
  assert.deepEqual([drawn?.sourceNodeId, drawn?.targetNodeId], ['tail', 'next']);
  // The new edge exists only in the document that comes back. The one that was passed in stays as
  // it was.
  assert.deepEqual(document.edges, []);
  // A pattern given to assert.rejects is tested against the error as a string, name included, so
  // the anchors pin the whole text.
  const unverified = /^Error: comfy_clip_continuation_unverified$/;
  // This folder starts with the right name and is still another one, so comparing only the
  // beginning of the path would wrongly let it pass.
  await assert.rejects(continued(run('Quillion/tails-old')), unverified);
  await assert.rejects(continued(run('Quillion/tails', { attachmentClipId: 'first' })), unverified);
  // A last frame continues a clip only as its first frame. Bound as a reference, the same picture
  // is refused.
  await assert.rejects(continued(run('Quillion/tails'), 'reference'), unverified);
});
