/*
 * Runs small hand-made canvases through the migration and compares the cards and edges that come
 * out. One test turns an editor node of a former kind into a file card, the other covers cards
 * that are files already. Both also check that a current canvas comes back as the same object, so
 * that running the migration again changes nothing.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { CanvasDocument, CanvasEdge, CanvasNode } from '../../contracts/canvas-document.ts';
import { defaultClipState } from '../../contracts/plugins/clip-project/clip-timeline.ts';
import { migrateLegacyPluginNodes, pluginFileNodeData } from './legacy-plugin-nodes.ts';

/**
 * `more` is spread last, so a test can replace the size or add members such as `meta`.
 */
const node = (id: string, type: string, data: object, more: object = {}) =>
  ({ id, type, position: { x: 0, y: 0 }, size: { width: 350, height: 400 }, data, ...more }) as CanvasNode;
const edge = (sourceNodeId: string, targetNodeId: string): CanvasEdge => ({
  id: `${sourceNodeId}-${targetNodeId}`,
  sourceNodeId,
  targetNodeId,
  sourcePortId: 'out',
  targetPortId: 'in_video_track1',
});
const canvas = (nodes: CanvasNode[], edges: CanvasEdge[] = []) =>
  ({ version: 1, title: 'Film', nodes, edges }) as unknown as CanvasDocument;

test('an editor of an earlier version becomes a card of its plug-in, with its timeline and its links', () => {
  const state = { ...defaultClipState(), title: 'Teaser' };
  // A width of 0 is no usable size, so the 350 by 400 expected below must come from the plug-in.
  const old = node('cut', 'clip_studio', state, { size: { width: 0 }, meta: { by: 'me' } });
  const film = node('film', 'video', {});
  // The second edge touches no migrated node and has to keep its ports.
  const { document, migratedNodeIds } = migrateLegacyPluginNodes(
    canvas([film, old], [edge('film', 'cut'), edge('film', 'film')]),
  );
  assert.deepEqual(migratedNodeIds, ['cut']);
  const [, card] = document.nodes;
  assert.partialDeepStrictEqual(card, {
    type: 'file',
    size: { width: 350, height: 400 },
    data: { name: 'Teaser', pluginId: 'clip-studio', model: 'plugin', legacyPluginState: state },
    meta: { by: 'me', legacyNodeType: 'clip_studio' },
  });
  // Only the end at the migrated card gets a new port; the source end at the film stays `out`.
  assert.partialDeepStrictEqual(document.edges, [
    { sourcePortId: 'out', targetPortId: 'canvas-target', dataType: 'asset' },
    { targetPortId: 'in_video_track1' },
  ]);
  // What it was made into is of today.
  assert.equal(migrateLegacyPluginNodes(document).document, document);
});

test('cards of today stay the very same, and former names are brought up to date', () => {
  const today = canvas([
    node('a', 'video', {}),
    ...['comfyui', 'clip-studio', '3d-director-stage'].map((id) => node(id, 'file', pluginFileNodeData(id))),
  ]);
  assert.equal(migrateLegacyPluginNodes(today).document, today);

  // The present name is taken out because it would win over the former `backendReady`.
  const { comfyuiBackendReady: _, ...comfy } = pluginFileNodeData('comfyui');
  const { document } = migrateLegacyPluginNodes(
    canvas([
      node('c', 'file', { ...comfy, backendReady: true, runSummary: 'done' }),
      node('d', 'file', { ...pluginFileNodeData('3d-director-stage'), name: '3D 导演台' }),
    ]),
  );
  const [comfyCard, stage] = document.nodes.map(({ data }) => data);
  assert.partialDeepStrictEqual(comfyCard, { comfyuiBackendReady: true, comfyuiRunSummary: 'done' });
  // Former names must go, and not just be copied.
  assert.ok(!('backendReady' in comfyCard!) && !('runSummary' in comfyCard!));
  assert.equal(stage!.name, '导演台');
});
