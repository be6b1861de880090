import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { CanvasDocument } from '../../../config/contracts/canvas-document.ts';
import type { ModelStoryboardOptions } from '../../media-actions/storyboard/export-model-storyboard.ts';
import { prepareConnectedModelViews } from './connected-model-views.ts';

const CAMERA = { position: [0, 0, 4] };
const seen = { modelPreviewCamera: CAMERA, modelPreviewCameraAssetId: 'asset:gull' };
const node = (id: string, type: string, data: object) => ({
  id,
  type,
  position: { x: 100, y: 200 },
  size: { width: 300, height: 200 },
  data,
});
function board(model: object): CanvasDocument {
  const nodes = [
    node('gull', 'file', { assetId: 'asset:gull', name: 'gull.glb', ...model }),
    node('picture', 'image', {}),
  ];
  const edges = ['in_ref_image', 'in_first_frame'].map((targetPortId) => ({
    id: targetPortId,
    sourceNodeId: 'gull',
    sourcePortId: 'out',
    targetNodeId: 'picture',
    targetPortId,
  }));
  return { version: 1, title: '', canonicalCanvasId: 'board', nodes, edges } as unknown as CanvasDocument;
}

function prepare(before: object, after: object = before, error?: Error) {
  const document = board(before);
  const asked: ModelStoryboardOptions[] = [];
  const prepared = prepareConnectedModelViews(document, document.nodes[1]!, 'film', {
    projectOpen: (async () => ({ document: board(after) })) as never,
    async photograph(options) {
      asked.push(options);
      if (error) throw error;
      return { nodeId: 'view' };
    },
  });
  return { prepared, asked };
}

test('a linked model is photographed once, as the user looks at it or from its four sides', async () => {
  const one = prepare(seen);
  assert.deepEqual([...(await one.prepared).views], [['gull', 'view']]);
  assert.equal(one.asked.length, 1);
  assert.partialDeepStrictEqual(one.asked[0], {
    canvasId: 'board',
    modelAssetId: 'asset:gull',
    position: { x: 440, y: 440 },
    currentView: { camera: CAMERA },
    settings: { rows: 1, columns: 1 },
  });
  const ofAnotherFile = prepare({ ...seen, modelPreviewCameraAssetId: 'asset:old' });
  await ofAnotherFile.prepared;
  assert.equal(ofAnotherFile.asked[0]!.currentView!.camera, undefined);
  const four = prepare({ modelReferenceMode: 'four-view' });
  await four.prepared;
  const { currentView, settings } = four.asked[0]!;
  const shots = settings.storyboardShots as { row: number; column: number; angle: number }[];
  assert.deepEqual(
    [currentView, shots.map(({ row, column, angle }) => [row, column, angle])],
    [
      undefined,
      [
        [1, 1, 0],
        [1, 2, 90],
        [2, 1, 180],
        [2, 2, 270],
      ],
    ],
  );
});

test('a model that is turned meanwhile stops the run; a picture that may be there is nobody’s to take again', async () => {
  await assert.rejects(prepare(seen, { ...seen, modelRotation: [0, 90, 0] }).prepared, {
    code: 'MEDIA_GRAPH_MODEL_VIEW_REQUIRED',
    message:
      '三维参考图自动渲染未完成：渲染期间三维模型或机位已变化，请从当前节点重新生成。 尚未提交图片生成。',
  });
  const uncertain = Object.assign(new Error('x'), { code: 'MODEL_STORYBOARD_IMPORT_OUTCOME_UNKNOWN' });
  await assert.rejects(prepare(seen, seen, uncertain).prepared, uncertain);
});
