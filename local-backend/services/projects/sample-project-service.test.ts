/*
 * Opens a sample project from a folder on disk twice, first with its sound file missing and then
 * with it in place, to show that a failed attempt leaves no project behind and a later one
 * succeeds.
 */
import assert from 'node:assert/strict';
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { canvas, textNode } from '../../repositories/database/test-project.ts';
import { openTestManager } from '../../repositories/manager/test-film.ts';
import { createSampleProjectService } from './sample-project-service.ts';

test('a sample whose media could not be brought in is offered again, and whole then', async (t) => {
  const { root, manager } = openTestManager(t);
  const folder = join(root, '.page', 'nimbra-playground-2');
  mkdirSync(folder, { recursive: true });
  // The node refers to a file that is not written until after the first attempt.
  const sound = { ...textNode('sound'), type: 'audio', data: { path: '36.mp3' } };
  const written = textNode('note');
  const note = { ...written, data: { ...written.data, english: { text: 'Hills' } } };
  writeFileSync(join(folder, 'canvas.json'), JSON.stringify(canvas(note, sound)));
  const samples = createSampleProjectService(manager, join(root, '.page'));
  await assert.rejects(samples.open());
  // The rejection alone would not show whether a half-filled project had stayed in the list.
  assert.deepEqual(await manager.listProjects(), []);
  writeFileSync(join(folder, '36.mp3'), 'ID3 sound');
  const { projectId } = await samples.open({ language: 'en' });
  const { document } = await manager.openProject(projectId);
  // Only the sound has media to bring in, so it alone ends up with an assetId.
  assert.deepEqual(
    document.nodes.map(({ id, data }) => [id, Boolean(data.assetId)]),
    [
      ['note', false],
      ['sound', true],
    ],
  );
  // Opening in English puts the node's english text in place of its own.
  assert.deepEqual(document.nodes[0]!.data.text, 'Hills');
});
