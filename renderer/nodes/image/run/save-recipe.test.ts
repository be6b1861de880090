import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { JsonObject } from '../../../../config/contracts/json-values.ts';
import { type RecipeStore, saveImageToolRecipe } from './save-recipe.ts';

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
    return data !== undefined && !('editorTool' in data);
  };
  assert.equal(await closes({ layerMode: 'elements' }, { layerMode: 'elements', backend: undefined }), true);
  assert.equal(await closes(undefined, undefined), true);
  assert.equal(await closes(undefined, undefined, 'crop'), false);
  assert.equal(await closes({ layerMode: 'other' }, { layerMode: 'elements' }), false);
});
