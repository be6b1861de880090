/*
 * Checks which digests land in importedWorkflows, with real files in a temporary home. The first
 * test puts files and a list of folders on the disk behind the repository's back and opens it
 * again; the second adds a folder through the repository itself. Marks belong to digests and not
 * to files, so both tests also change a graph and look at the mark of the new digest.
 */
import assert from 'node:assert/strict';
import { mkdirSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { importedWorkflows } from '../../../comfy/imported-workflows.ts';
import { openTestHome } from '../../../files/test-home.ts';
import { createWorkflowCatalogRepository } from './workflow-catalog.ts';

/**
 * The graphs differ only in their text, which is enough to give each a digest of its own.
 */
const put = (folder: string, name: string, text: string) => {
  mkdirSync(folder, { recursive: true });
  writeFileSync(join(folder, name), JSON.stringify({ 1: { class_type: 'Text', inputs: { text } } }));
};

test('workflows that came with somebody else’s projects count as imported, and his list of folders isn’t taken', async () => {
  using user = openTestHome();
  const home = user.path;
  const [own, theirs] = ['.quillion/workflows', 'film/workflows'].map((name) => join(home, name));
  mkdirSync(join(home, '.quillion/catalogs'), { recursive: true });
  const open = () => createWorkflowCatalogRepository(home, { bundledRoot: join(home, 'shipped') });

  put(own!, 'before.json', 'mine');
  // A link that leads nowhere mustn't keep the repository from opening.
  symlinkSync('nowhere', join(own!, 'gone.json'));
  // This first opening takes what lies in the user's folder as written by him; files that come
  // later get no such mark.
  open();
  put(own!, 'theirs.json', 'theirs');
  put(theirs!, 'hidden.json', 'theirs, too');
  const state = { disabled: [], metadata: {}, directories: [theirs] };
  // Written past addDirectory, so the folder is in the state but not among those the user is known
  // to have added.
  writeFileSync(join(home, '.quillion/catalogs/workflows.json'), JSON.stringify(state));
  const catalogue = open();
  const found: Record<string, boolean> = {};
  for (const { id } of await catalogue.list()) {
    // It is detail that marks a digest, so it has to run before importedWorkflows is asked.
    const { source_sha256: digest } = await catalogue.detail(id);
    found[id.split('/').at(-1)!] = importedWorkflows.has(digest);
  }
  // Sorted by title: before.json isn't imported and theirs.json is. Just two values also show that
  // hidden.json wasn't listed.
  assert.deepEqual(Object.values(found), [false, true], JSON.stringify(found));

  const before = (await catalogue.list()).find(({ id }) => id.includes('before'))!;
  const { source_sha256: expectedSourceSha256 } = await catalogue.detail(before.id);
  const graph = { 1: { class_type: 'Text', inputs: { text: 'mine, again' } } };
  const { workflow } = await catalogue.updateGraph({ id: before.id, graph, expectedSourceSha256 });
  // Opened anew, so the mark of the changed graph must have outlived the repository that made it.
  assert.equal(importedWorkflows.has((await open().detail(before.id)).source_sha256), false, workflow.id);
});

test('a folder of workflows that its user adds may come from anybody, as may all that is saved there later', async () => {
  using user = openTestHome();
  const home = user.path;
  const catalogue = createWorkflowCatalogRepository(home, { bundledRoot: join(home, 'shipped') });
  const pack = join(home, 'Downloads', 'pack');
  put(pack, 'one.json', 'one');
  await catalogue.addDirectory(pack);
  // Saved after the folder was added, so adding it can't have marked this one.
  put(pack, 'two.json', 'two');

  const [one, two] = await catalogue.list();
  const graph = { 1: { class_type: 'Text', inputs: { text: 'changed' } } };
  const change = { id: two!.id, graph, expectedSourceSha256: two!.source_sha256 };
  const { workflow: changed } = await catalogue.updateGraph(change);
  // The changed graph is marked as well: whoever edits an imported workflow doesn't make the rest
  // of it his own.
  for (const { source_sha256: digest } of [await catalogue.detail(one!.id), changed]) {
    assert.ok(importedWorkflows.has(digest));
  }
});
