/*
 * Checks when a finished tool may write its recipe into a node's stored data and when the node
 * must stay as it is. Two of the tests go through a helper that puts a small backend around one
 * stored node and hands back the data that the save wrote. The last one runs a whole video tool
 * against a backend on the global window and looks at which canvas the write reached.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { CanvasNode } from '../../../config/contracts/canvas-document.ts';
import type { JsonObject } from '../../../config/contracts/json-values.ts';
import type { CanvasCards } from '../../canvas-view/cards/canvas-cards.ts';
import type { StoredPlace } from '../../model/saving/edit-stored-canvas.ts';
import { runVideoToolAction } from '../video/tools/use-video-tool-action.ts';
import { saveToolRecipe } from './save-tool-recipe.ts';

/** What the node has once a tool that was run with the recipe has ended; nothing when it was left alone. */
async function afterRun(stored: JsonObject, recipe: JsonObject, atStart: JsonObject) {
  // Stays undefined unless a patch is sent, which is how the tests tell a node left alone from one
  // that was written to.
  let data: JsonObject | undefined;
  const place = {
    projectId: 'p',
    backend: {
      projectOpen: async () => ({ document: { nodes: [{ id: 'a', data: stored }] }, revision: 1 }),
      async projectCanonicalPatch({ patch }: { patch: { value: { data: JsonObject } }[] }) {
        data = patch[0]!.value.data;
        return { ok: true };
      },
    },
  } as unknown as StoredPlace;
  await saveToolRecipe(place, { id: 'a', type: 'image' }, recipe, atStart);
  return data;
}

test('a tool is closed with what it was run with, unless its settings or the open tool have changed meanwhile', async () => {
  const closes = async (
    stored: JsonObject | undefined,
    editorSettings: JsonObject | undefined,
    editorTool = 'layers',
  ) => {
    // Without stored settings the key is left out altogether, not set to undefined, because that
    // is how a stored node lacks them.
    const data = await afterRun(
      { editorTool: 'layers', ...(stored && { editorSettings: stored }) },
      { editorSettings: { mode: 1 }, editorTool: undefined },
      { editorSettings, editorTool },
    );
    // The recipe closes the tool with an undefined `editorTool`. Saving drops absent values, so a
    // closed tool is a missing key.
    return data !== undefined && !('editorTool' in data);
  };
  // The page holds `backend` as undefined and the stored node lacks it; the two must still count
  // as equal.
  assert.equal(await closes({ layerMode: 'elements' }, { layerMode: 'elements', backend: undefined }), true);
  assert.equal(await closes(undefined, undefined), true);
  // Settings agree here, but 'layers' is open in the stored node while the run began from 'crop',
  // so nothing is written.
  assert.equal(await closes(undefined, undefined, 'crop'), false);
  // The stored 'other' matches neither the settings at the start nor the recipe's `{ mode: 1 }`.
  assert.equal(await closes({ layerMode: 'other' }, { layerMode: 'elements' }), false);
});

test('a tool that ends takes nothing from the one that is open by now', async () => {
  const recipe = { editorSettings: { fps: 60 }, editorTool: undefined };
  const atStart = { editorSettings: { fps: 60, resolution: undefined }, editorTool: 'enhance' };
  const after = (meanwhile: JsonObject) => afterRun({ ...atStart, ...meanwhile }, recipe, atStart);
  const watermark = { editorSettings: { watermarkText: '雨夜' }, editorTool: 'watermark' };
  assert.equal(await after(watermark), undefined);
  // Only the status was added meanwhile, so the recipe is merged over the stored data: the status
  // survives and the tool closes.
  assert.deepEqual(await after({ status: 'completed' }), {
    editorSettings: { fps: 60 },
    status: 'completed',
  });
});

test('a tool for films ends on its own canvas, wherever the user is by then', async (t) => {
  const node = { id: 'film', type: 'video', data: { editorTool: 'enhance', editorSettings: { fps: 60 } } };
  const written: unknown[] = [];
  const localBackend = {
    runtimeKind: 'web-local-backend',
    projectOpen: async ({ canvasId }: { canvasId: string }) => ({
      document: { nodes: canvasId === 'one' ? [node] : [] },
      revision: 1,
    }),
    async projectCanonicalPatch({ canvasId, patch }: { canvasId: string; patch: { value: CanvasNode }[] }) {
      written.push([canvasId, patch[0]!.value.data]);
      return { ok: true };
    },
  };
  Object.assign(globalThis, { window: { localBackend } });
  t.after(() => Reflect.deleteProperty(globalThis, 'window'));
  const editing = {
    projectId: 'p',
    canvasId: 'one',
    getDocument: () => ({ nodes: editing.canvasId === 'one' ? [node] : [], edges: [] }),
    storing: (work: () => unknown) => work(),
  };
  const host = {
    async onGenerateMedia() {
      // Switches the open canvas in the middle of the run. A save that read the canvas only
      // afterwards would go to 'two', where the node doesn't exist.
      editing.canvasId = 'two';
    },
  };
  const cards = { editing, host } as unknown as CanvasCards;
  await runVideoToolAction(cards, node as unknown as CanvasNode, 'video.enhance', { fps: 60 });
  const kept = { editorSettings: { fps: 60 }, editorRecipeActionId: 'video.enhance' };
  assert.deepEqual(written, [['one', kept]]);
});
