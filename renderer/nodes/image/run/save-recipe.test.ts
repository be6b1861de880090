/*
 * Checks what is left on a node when a tool's run ends and its recipe is to be stored. The first
 * test sends the recipe through a fake backend and looks at the patch, the second applies it to a
 * plain object in memory. In both, settings changed or a tool opened in the meantime win over the
 * recipe.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { JsonObject } from '../../../../config/contracts/json-values.ts';
import { type RecipeStore, runWithRecipe, saveImageToolRecipe } from './save-recipe.ts';

test('a tool is closed with what it was run with, unless its settings or the open tool have changed meanwhile', async () => {
  const closes = async (
    stored: JsonObject | undefined,
    editorSettings: JsonObject | undefined,
    editorTool = 'layers',
  ) => {
    const node = { id: 'a', data: { editorTool: 'layers', ...(stored && { editorSettings: stored }) } };
    let data: JsonObject | undefined;
    const store = {
      projectId: 'p',
      storing: (work: () => unknown) => work(),
      backend: {
        projectOpen: async () => ({ document: { nodes: [node] }, revision: 1 }),
        async projectCanonicalPatch({ patch }: { patch: { value: JsonObject }[] }) {
          // Stays undefined when no patch is sent, which is how a skipped save is noticed.
          data = patch[0]!.value;
          return { ok: true };
        },
      },
    } as unknown as RecipeStore;
    await saveImageToolRecipe(
      store,
      'a',
      { editorSettings: { mode: 1 }, editorTool: undefined },
      { editorSettings, editorTool },
    );
    // The recipe's undefined `editorTool` has to be gone from the patch, not stored as a key.
    return data !== undefined && !('editorTool' in data);
  };
  // A key that holds undefined counts as absent, so the settings are equal.
  assert.equal(await closes({ layerMode: 'elements' }, { layerMode: 'elements', backend: undefined }), true);
  assert.equal(await closes(undefined, undefined), true);
  // The stored node has 'layers' open while the run began under 'crop', so it is left alone.
  assert.equal(await closes(undefined, undefined, 'crop'), false);
  assert.equal(await closes({ layerMode: 'other' }, { layerMode: 'elements' }), false);
});

test('a tool that ends takes nothing from the one that is open by now', async () => {
  const recipe = { editorSettings: { fps: 60 }, editorTool: undefined };
  const after = async (meanwhile: JsonObject) => {
    let data: JsonObject = { editorSettings: { fps: 60, resolution: undefined }, editorTool: 'enhance' };
    const update = (patch: JsonObject) => {
      data = { ...data, ...patch };
    };
    await runWithRecipe(async () => update(meanwhile), recipe, { stored: () => data, update });
    return data;
  };
  const watermark = { editorSettings: { watermarkText: '雨夜' }, editorTool: 'watermark' };
  assert.deepEqual(await after(watermark), watermark);
  // A new status touches neither settings nor tool, so the recipe is still applied.
  assert.deepEqual(await after({ status: 'completed' }), { ...recipe, status: 'completed' });
});
