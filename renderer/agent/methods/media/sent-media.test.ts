import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { CanvasEdge, CanvasNode } from '../../../../config/contracts/canvas-document.ts';
import { canvas } from '../../../../local-backend/repositories/database/test-project.ts';
import { testBackend } from '../../../backend/test-backend.ts';
import type { MethodCall } from '../agent-method.ts';
import { MEDIA_METHODS } from './media-methods.ts';

const card = (id: string, data: object, type = 'image'): CanvasNode => ({
  ...{ id, type, position: { x: 0, y: 0 }, size: { width: 350, height: 300 } },
  data: { assetId: `asset:${id}`, ...data } as CanvasNode['data'],
});
const by = (providerId: string, modelId: string) => ({
  mediaRoute: { source: 'cloud', providerId, modelId },
});
const link = { id: 'l', sourceNodeId: 'pass', targetNodeId: 'boat' } as CanvasEdge;

test('whoever is asked about a paid edit reads which pictures and recordings go along, whatever their tool is told', async () => {
  const picture = by('openai-image', 'gpt-image-2');
  const nodes = [
    card('boat', { title: 'Boat', prompt: 'At sea', ...picture }),
    card('pass', { prompt: 'My passport' }),
    card('talk', { title: 'A talk', text: 'Hi', ...by('elevenlabs', 'eleven_v3') }, 'audio'),
  ];
  const backend = testBackend({
    projectOpen: async () => ({ document: { ...canvas(...nodes), edges: [link] }, revision: 1 }),
    modelCatalog: async () => ({ models: [] }),
    workflowCatalog: async () => ({ workflows: [] }),
    codexImageCatalog: async () => ({ models: [] }),
    comfyConnectionRead: async () => ({}),
    mediaProviderSettings: async () => ({ configuredProviderIds: ['openai-image'] }),
  });
  const media = { voicedCard: async () => nodes[2], paidModel: () => undefined };
  const call = { place: { projectId: 'film', canvasId: 'film' }, backend, media } as unknown as MethodCall;
  const sentBy = async (method: string, params: object) => {
    const { orderOf } = MEDIA_METHODS.find(({ declaration }) => declaration.method === method)!;
    return (await orderOf!({ ...params }, call))?.sent?.map(({ title, assetId }) => [title, assetId]);
  };
  const [boat, pass] = [
    ['Boat', 'asset:boat'],
    ['图像: My passport', 'asset:pass'],
  ];
  const redraw = { sourceNodeId: 'boat', actionId: 'image.redraw', settings: { prompt: 'At night' } };
  assert.deepEqual(await sentBy('image.edit', redraw), [boat, pass]);
  assert.deepEqual(await sentBy('image.generate', { sourceNodeId: 'boat' }), [pass]);
  const settings = { storyboardSourceKind: 'image', storyboardSourceAssetId: 'asset:pass' };
  const grid = { sourceNodeId: 'boat', actionId: 'image.storyboard-grid', settings };
  assert.deepEqual(await sentBy('image.edit', grid), [pass]);
  assert.deepEqual(await sentBy('audio.voice_change', { sourceNodeId: 'talk' }), [['A talk', 'asset:talk']]);
});
