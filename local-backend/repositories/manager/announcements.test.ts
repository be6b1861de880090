/*
 * Runs one project through writes of several kinds and collects what the manager announces. The
 * writes depend on their order: each one that succeeds raises the revision that the next must
 * expect. Among them are calls that must stay silent, and the single list at the end shows both
 * what was announced and what was not.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { ProjectChangeEvent } from '../../../config/contracts/project-answers.ts';
import { canvas, textNode } from '../database/test-project.ts';
import { openTestManager } from './test-film.ts';

test('a write is announced under its kind, with the canvas; a new text version is not', async (t) => {
  const { manager } = openTestManager(t);
  const surface = { pluginEntry: 'index.html', pluginDisplayMode: 'launcher', viewMode: 'preview' };
  const plugin = { status: 'ready', name: 'x', model: 'plugin', pluginId: 'director', pluginVersion: '1' };
  const stage = { ...textNode('stage', { ...plugin, ...surface }), type: 'file' };
  await manager.createProject('film', canvas(textNode('a'), stage));
  const events: ProjectChangeEvent[] = [];
  // Subscribed only after the project exists, so its creation at revision 1 is not in the list.
  manager.onChanged((event) => events.push(event));

  const node = { nodeId: 'stage', pluginId: 'plugin:director' };
  const value = { ...node, key: 'k', value: 1 };
  await manager.writePluginStorage('film', { ...value, expectedRevision: 1, expectedStorageRevision: 0 });
  // The same value again: no event, and the revision stays 2, which the draft below still expects.
  await manager.writePluginStorage('film', { ...value, expectedRevision: 2, expectedStorageRevision: 1 });
  await manager.writePluginDraft('film', {
    ...node,
    draft: {},
    expectedRevision: 2,
    expectedDraftRevision: 1,
  });
  await manager.setPluginEnabled('film', { pluginId: node.pluginId, enabled: true, expectedRevision: 3 });
  // The call before has raised the revision to 4, so this one comes with an outdated 3 and
  // announces nothing.
  await manager.setPluginEnabled('film', { pluginId: node.pluginId, enabled: false, expectedRevision: 3 });
  const documentId = 'text-document:a';
  await manager.writeTextDocument('film', { documentId, nodeId: 'a', text: 'one' });
  await manager.materializeTextDocumentVersion('film', { documentId, version: 1 });
  assert.equal(events.at(-1)?.sourceDocumentId, documentId);
  await manager.assetCreate('film', { assetId: 'photo', expectedRevision: 5 });
  // Outdated as well, since the asset has made it 6. The same task succeeds with 6 and gives
  // revision 7.
  await manager.generationCreate('film', { taskId: 'run', expectedRevision: 5 });
  await manager.generationCreate('film', { taskId: 'run', expectedRevision: 6 });

  // The third node appears with revision 5, when the text version is put on the canvas.
  assert.deepEqual(
    events.map(({ kind, revision, document }) => [kind, revision, document?.nodes.length]),
    [
      ['plugin-storage', 2, 2],
      ['plugin-draft', 3, 2],
      ['plugin', 4, 2],
      ['canvas.updated', 5, 3],
      ['asset', 6, 3],
      ['generation', 7, 3],
    ],
  );
});
