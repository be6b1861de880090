// Plug-ins beside an open workspace: programs bring their own, and a project may switch one off.
import assert from 'node:assert/strict';
import { join } from 'node:path';
import { test } from 'node:test';
import { textNode } from '../local-backend/repositories/database/test-project.ts';
import type { Answer } from '../server/test-server.ts';
import { openBrowserSetup } from './browser-setup.ts';
import { lettersProgram } from './letters-program.ts';
import { takeShot } from './page-actions.ts';
import { until } from './until.ts';

const projectId = 'default';
const LAUNCHER = '[data-action-ui-id="canvas.plugin-node.open-launcher"]';

test('a program brings a tool, and the card of a plug-in that is switched off says so', async (context) => {
  const setup = await openBrowserSetup();
  context.after(() => setup.close());
  const ask = (path: string, body?: object) => setup.request(path, body) as Promise<Answer>;
  const page = await setup.open();
  await page.waitForSelector('.canvas-view');

  // The program is put beside the projects' folder, not inside it.
  const program = lettersProgram(join(setup.projectsRoot, '..'));
  const installed = await ask('/api/plugins/install', { ...program, kind: 'cli' });
  assert.ok(installed.plugin, JSON.stringify(installed));
  const called = await ask('/api/plugins/letters/invoke', {
    projectId,
    method: 'letters.count',
    arguments: { text: 'fox' },
  });
  // The word fox has three letters, so the result shows that the program really ran with the
  // argument, and the receipt names the method it was called by.
  assert.deepEqual([called.result, called.hostReceipt.method], [{ letters: 3 }, 'letters.count']);

  const edit = (path: string, members = {}) => setup.edit(`/api/plugins/${path}`, members) as Promise<Answer>;
  const add = () => edit('clip-studio/instantiate');
  const { nodeId } = await add();
  // The launcher's selector is narrowed to the card just made, and it must be usable before the
  // plug-in is switched off. Otherwise the disabled state below could have been there from the
  // start.
  await page.waitForSelector(`${LAUNCHER}[data-plugin-node-id="${nodeId}"]:enabled`);
  const change = (enabled: boolean) => edit('enabled', { pluginId: 'plugin:clip-studio', enabled });
  await change(false);
  await page.waitForSelector(`${LAUNCHER}:disabled::-p-text(（插件已禁用）)`);
  // The existing card stays on the canvas with a disabled launcher, while making another is
  // refused by the server.
  await assert.rejects(add(), /plugin_disabled/);
  await change(true);
  // Waits for the page to notice that the plug-in is on again, since a click on a disabled
  // launcher would open nothing.
  await page.locator(`${LAUNCHER}:enabled`).click();
  await page.waitForSelector('[data-action-ui-id="canvas.plugin-editor-host.root"] iframe');
  await takeShot(page, 'own-page');
});

test('an editor of an earlier version opens with its timeline, and other projects are not written for it', async (context) => {
  const setup = await openBrowserSetup();
  context.after(() => setup.close());
  const ask = (path: string, body?: object) => setup.request(path, body) as Promise<Answer>;
  const at = { position: { x: 100, y: 100 }, size: { width: 350, height: 400 } };
  const clip = { id: 'one', startTime: 0, duration: 2, title: 'Sea' };
  const state = { title: 'Teaser', tracks: { v1: [clip] }, mediaLibrary: [], totalDuration: 2 };
  const documentOf = (...nodes: object[]) => ({ version: 1, title: 'Film', nodes, edges: [] });
  // The older form is a node of type clip_studio with the state directly in its data. After
  // opening, the type must be file and the same state must lie under legacyPluginState.
  const cut = { id: 'cut', type: 'clip_studio', data: state, ...at };
  await ask('/api/projects', { projectId: 'older', initialDocument: documentOf(cut) });
  // The size of this card is its user's: the page has none to find and store.
  const note = { ...textNode('note'), sizeModesByMode: { freeform: 'manual', workflow: 'manual' } };
  await ask('/api/projects', { projectId: 'plain', initialDocument: documentOf(note) });
  const { revision } = await ask('/api/projects/plain');
  // Without a real revision the comparison at the end would hold for two missing values as well.
  assert.ok(revision);

  const page = await setup.open({ search: '?project=older' });
  await page.waitForSelector(`${LAUNCHER}[data-plugin-node-id="cut"]:enabled`);
  // Opening the page is what brings about the conversion, and it is stored some time after the
  // launcher shows, so the server is asked until the type has changed.
  await until(
    async () => (await ask('/api/projects/older')).document.nodes[0].type === 'file',
    'the new card',
  );
  const [card] = (await ask('/api/projects/older')).document.nodes;
  assert.deepEqual(card.data.legacyPluginState.tracks.v1, [clip]);
  const other = await setup.open({ search: '?project=plain' });
  await other.waitForSelector('[data-node-id="note"]');
  // An unchanged revision means that neither converting the other project nor opening this one has
  // written to it.
  assert.equal((await ask('/api/projects/plain')).revision, revision);
});
