/*
 * Checks the folder layout against the list of what a release carries, using the folders of these
 * sources, and checks from paths alone where the tool folder lands.
 */
import assert from 'node:assert/strict';
import { existsSync } from 'node:fs';
import { join, relative, resolve } from 'node:path';
import { test } from 'node:test';
import { APPLICATION_FILES, createApplicationResourceLayout } from './application-resources.ts';

test('a release brings every folder in which the application looks for its own things', () => {
  const sources = join(import.meta.dirname, '../..');
  const { dataRoot, resourceRoot, modelRoot, toolRoot, ...own } = createApplicationResourceLayout(sources);
  for (const folder of Object.values(own)) {
    const name = relative(sources, folder);
    const isBrought = APPLICATION_FILES.some((file) => name === file || name.startsWith(`${file}/`));
    // A folder that is absent from these sources passes, as there is nothing to leave out.
    assert.ok(isBrought || !existsSync(folder), name);
  }
});

test('programs that were fetched aren’t looked for among the projects, wherever these were moved', () => {
  const { toolRoot } = createApplicationResourceLayout('/media/films', '/app', '/home/ann/Fabrio/models');
  // The parent of the third argument decides, not `/media/films`.
  assert.equal(toolRoot, resolve('/home/ann/Fabrio/tools'));
});
