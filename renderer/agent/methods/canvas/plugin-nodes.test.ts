/*
 * Puts the clip editor on a canvas through the agent's method and takes it back through its
 * history, on a project kept by a test manager. `openCards` stores the given cards as the project
 * "film" and hands out `put`, `undo` and `cards`, which all work on that one project. The order of
 * calls within a test therefore matters: an undo takes back the put before it, and a refused put
 * must leave the canvas fit for the next one. The tests cover a film of its own, a film that is
 * joined by name, an empty editor that gets filled, and sources or targets that are refused.
 */
import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import type { CanvasNode } from '../../../../config/contracts/canvas-document.ts';
import type { JsonObject } from '../../../../config/contracts/json-values.ts';
import { defaultClipState } from '../../../../config/contracts/plugins/clip-project/clip-timeline.ts';
import { canvas, textNode } from '../../../../local-backend/repositories/database/test-project.ts';
import { openTestManager } from '../../../../local-backend/repositories/manager/test-film.ts';
import type { PluginPackageRecord } from '../../../../local-backend/services/plugins/package-repository.ts';
import {
  createPluginInstantiation,
  createPluginNode,
} from '../../../../local-backend/services/plugins/plugin-instantiation.ts';
import { createCanvasService } from '../../../../local-backend/services/projects/canvas-service.ts';
import { createProjectEventBus } from '../../../../local-backend/services/projects/project-event-bus.ts';
import { testBackend } from '../../../backend/test-backend.ts';
import { canvasHistory } from './canvas-history.ts';
import { PLUGIN_NODE_METHODS } from './plugin-nodes.ts';

/**
 * The id has to be the one by which the method knows the clip editor: sources become clips only
 * there.
 */
const PLUGIN = {
  ...{ id: 'clip-studio', name: 'Clips', version: '1', entry: 'index.html' },
  ...{ displayMode: 'launcher', width: 350, height: 400 },
} as unknown as PluginPackageRecord;
const PLACE = { projectId: 'film', canvasId: 'film', threadKey: 't', requestId: 'r', provider: 'local' };

/**
 * The asset is what makes it a source that can be cut; a plain text card such as "note" has none
 * and is refused.
 */
const film = (id: string): CanvasNode => ({
  ...textNode(id),
  type: 'video',
  data: {
    ...{ title: id, status: 'idle', progress: 0, duration: 4 },
    ...{ assetId: `asset:${id}`, videoUrl: `/${id}.mp4` },
  },
});
const editor = (id: string, state?: JsonObject) => createPluginNode(PLUGIN, { x: 900, y: 0 }, id, state);
/** Made on another evening. */
const finished = () => {
  // With a clip and an entry in the library this editor doesn't count as empty. Its length and
  // title come back in the refusal below as "4 s: sea".
  const clip = { id: 'old', title: 'sea', startTime: 0, duration: 4, mediaId: 'sea' };
  return editor('finished', { ...defaultClipState(), tracks: { v1: [clip] }, mediaLibrary: [{ id: 'sea' }] });
};

async function openCards(context: TestContext, ...nodes: CanvasNode[]) {
  const { manager: projects } = openTestManager(context);
  await projects.createProject('film', canvas(...nodes));
  const canvasService = createCanvasService(projects, createProjectEventBus());
  const instantiate = createPluginInstantiation({ projects, canvasService, fileStorage: {} as never });
  const backend = testBackend({
    projectOpen: () => projects.openProject('film'),
    pluginInstantiate: (payload: JsonObject) => instantiate(PLUGIN, payload),
    projectCanvasHistoryStep: (request: never) => projects.canvasHistoryStep('film', request),
  });
  const call = () => ({ place: PLACE, actionId: 'action', signal: new AbortController().signal, backend });
  return {
    // The first method of the list is plugin.instantiate. The given parameters are spread last, so
    // a test could name another plug-in.
    put: async (params: JsonObject) =>
      (await PLUGIN_NODE_METHODS[0]!.execute({ pluginId: 'clip-studio', ...params }, call()))
        .data as JsonObject,
    undo: async () => (await canvasHistory.execute({ action: 'undo' }, call())).data as JsonObject,
    // Opens the project anew each time, so the tests compare what was stored.
    cards: async () => (await projects.openProject('film')).document.nodes,
  };
}

test('a new film leaves the finished one as it was, and its maker can take it back', async (context) => {
  const { put, undo, cards } = await openCards(context, film('fox'), film('owl'), finished());
  const before = await cards();
  const sourceNodeIds = ['fox', 'owl'];
  const { nodeId, clips } = await put({ sourceNodeIds });
  assert.equal((clips as JsonObject[]).length, 2);
  // The new editor comes fourth, behind the three cards that were there, and none of these may
  // differ, the finished film included.
  assert.deepEqual((await cards()).slice(0, 3), before);
  assert.deepEqual((await undo()).removedNodeIds, [nodeId]);
  assert.deepEqual(await cards(), before);

  // Whoever names it means it.
  const joined = await put({ sourceNodeIds, surfaceNodeId: 'finished' });
  // One clip was there, and fox and owl are added to it: three, in the same card.
  assert.deepEqual([joined.nodeId, (joined.clips as JsonObject[]).length], ['finished', 3]);
  // This time undo reports an updated card instead of a removed one, since no card was added.
  assert.deepEqual((await undo()).updatedNodeIds, ['finished']);
  assert.deepEqual(await cards(), before);
});

test('an editor without a film takes one, and what can’t be cut is refused', async (context) => {
  // The finished editor stands before the empty one, so the last check proves that the choice goes
  // by the film and not by the order.
  const nodes = [film('fox'), textNode('note'), finished(), editor('empty')];
  const { put } = await openCards(context, ...nodes);
  const sourceNodeIds = ['fox'];
  await assert.rejects(put({ sourceNodeIds: ['fox', 'note'] }), /no picture, film or sound yet on note/);
  await assert.rejects(
    put({ sourceNodeIds, surfaceNodeId: 'fox' }),
    /one of finished \(clip-studio, 4 s: sea\), empty \(clip-studio\)/,
  );
  // Works only because both refusals above wrote nothing: "empty" is still without a film.
  assert.equal((await put({ sourceNodeIds })).nodeId, 'empty');
});
