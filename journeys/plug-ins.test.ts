// Plug-ins beside an open workspace: programs bring their own, and a project may switch one off.
import assert from 'node:assert/strict';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import type { Answer } from '../server/test-server.ts';
import { openBrowserSetup } from './browser-setup.ts';

const projectId = 'default';
const LAUNCHER = '[data-action-ui-id="canvas.plugin-node.open-launcher"]';

test('a program brings a tool, and the card of a plug-in that is switched off says so', async (context) => {
  const setup = await openBrowserSetup();
  context.after(() => setup.close());
  const ask = (path: string, body?: object) => setup.request(path, body) as Promise<Answer>;
  const page = await setup.open();
  await page.waitForSelector('.canvas-view');

  const file = join(setup.projectsRoot, '../counts.js');
  writeFileSync(
    file,
    `process.stdin.once('data', (line) => {
       const { arguments: { text } } = JSON.parse(line);
       console.log(JSON.stringify({ ok: true, result: { letters: text.length } }));
     });`,
  );
  const inputSchema = { type: 'object', properties: { text: { type: 'string' } }, required: ['text'] };
  const installed = await ask('/api/plugins/install', {
    id: 'counts',
    name: 'Counts',
    kind: 'cli',
    command: process.execPath,
    args: [file],
    methods: [{ name: 'counts.letters', description: 'Counts letters.', inputSchema }],
  });
  assert.ok(installed.plugin, JSON.stringify(installed));
  const called = await ask('/api/plugins/counts/invoke', {
    projectId,
    method: 'counts.letters',
    arguments: { text: 'fox' },
  });
  assert.deepEqual([called.result, called.hostReceipt.method], [{ letters: 3 }, 'counts.letters']);

  const newest = async () => (await ask(`/api/projects/${projectId}`)).revision;
  const add = async () =>
    ask('/api/plugins/clip-studio/instantiate', { projectId, expectedRevision: await newest() });
  const { nodeId } = await add();
  await page.waitForSelector(`${LAUNCHER}[data-plugin-node-id="${nodeId}"]:enabled`);
  const change = async (enabled: boolean) =>
    ask('/api/plugins/enabled', {
      projectId,
      pluginId: 'plugin:clip-studio',
      enabled,
      expectedRevision: await newest(),
    });
  await change(false);
  await page.waitForSelector(`${LAUNCHER}:disabled::-p-text(（插件已禁用）)`);
  assert.equal((await add()).error, 'plugin_disabled');
  await change(true);
  await page.locator(`${LAUNCHER}:enabled`).click();
  await page.waitForSelector('[data-action-ui-id="canvas.plugin-editor-host.root"] iframe');
  if (process.env.SHOTS) await page.screenshot({ path: `${process.env.SHOTS}/own-page.png` });
});
