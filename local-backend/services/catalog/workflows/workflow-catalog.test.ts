import assert from 'node:assert/strict';
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { importedWorkflows } from '../../../comfy/imported-workflows.ts';
import { openTestHome } from '../../../files/test-home.ts';
import { createWorkflowCatalogRepository } from './workflow-catalog.ts';

test('workflows that came with somebody else’s projects count as imported, and his list of folders isn’t taken', async () => {
  using user = openTestHome();
  const home = user.path;
  const [own, theirs] = ['.quillion/workflows', 'film/workflows'].map((name) => join(home, name));
  for (const folder of [own!, theirs!, join(home, '.quillion/catalogs')])
    mkdirSync(folder, { recursive: true });
  const put = (folder: string, name: string, text: string) =>
    writeFileSync(join(folder, name), JSON.stringify({ 1: { class_type: 'Text', inputs: { text } } }));
  const open = () => createWorkflowCatalogRepository(home, { bundledRoot: join(home, 'shipped') });

  put(own!, 'before.json', 'mine');
  open();
  put(own!, 'theirs.json', 'theirs');
  put(theirs!, 'hidden.json', 'theirs, too');
  const state = { disabled: [], metadata: {}, directories: [theirs] };
  writeFileSync(join(home, '.quillion/catalogs/workflows.json'), JSON.stringify(state));
  const catalogue = open();
  const found: Record<string, boolean> = {};
  for (const { id } of await catalogue.list()) {
    const { source_sha256: digest } = await catalogue.detail(id);
    found[id.split('/').at(-1)!] = importedWorkflows.has(digest);
  }
  assert.deepEqual(Object.values(found), [false, true], JSON.stringify(found));

  const before = (await catalogue.list()).find(({ id }) => id.includes('before'))!;
  const { source_sha256: expectedSourceSha256 } = await catalogue.detail(before.id);
  const graph = { 1: { class_type: 'Text', inputs: { text: 'mine, again' } } };
  const { workflow } = await catalogue.updateGraph({ id: before.id, graph, expectedSourceSha256 });
  assert.equal(importedWorkflows.has((await open().detail(before.id)).source_sha256), false, workflow.id);
});
