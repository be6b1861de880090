// The file of a canvas is damaged while nothing runs: the person finds an older state, and is told so.
import assert from 'node:assert/strict';
import { readdirSync, rmSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { openBrowserSetup } from './browser-setup.ts';

test('a canvas that comes back as an older state says from when it is', async (context) => {
  const setup = await openBrowserSetup();
  context.after(() => setup.close());
  // Opened once and closed again, so no page has the canvas open while the nodes are added.
  await (await setup.open()).close();
  for (const id of ['first', 'second']) {
    const node = { id, type: 'text', data: { title: id, text: id } };
    await setup.edit('/api/canvas/add-node', { node });
  }
  // The server stops before its file is taken away; a running one could still answer from memory.
  await setup.stopServer();
  const folder = join(setup.projectsRoot, 'default/canvases/current/checkpoints');
  const files = readdirSync(folder).map((name) => join(folder, name));
  const timeOf = (file: string) => statSync(file).mtimeMs;
  // Sorted with the newest first, so the state that has both nodes goes and the one before it,
  // with 'first' alone, is left.
  rmSync(files.sort((a, b) => timeOf(b) - timeOf(a))[0]!);
  await setup.startServer();

  const page = await setup.open({ look: { language: 'en' } });
  await page.waitForSelector('[data-node-id="first"]');
  // 'first' is already drawn here, so the absence of 'second' is not just a page that is still
  // loading.
  assert.equal(await page.$('[data-node-id="second"]'), null);
  await page.waitForFunction(() =>
    /damaged.*as it was at|已损坏，现显示/.test(document.body.textContent ?? ''),
  );
});
