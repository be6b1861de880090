// Plug-ins over HTTP: programs with tools, pages, cards of a canvas, and what the clip editor keeps in its own.
import assert from 'node:assert/strict';
import { mkdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { after, before, test } from 'node:test';
import { until } from '../journeys/until.ts';
import { isProcessAlive } from '../local-backend/processes/process-alive.ts';
import { startTestMediaServer, type TestMediaServer } from './test-media-server.ts';
import type { Answer, TestServer } from './test-server.ts';

const REPOSITORY = resolve(import.meta.dirname, '..');
/**
 * The server receives the placeholder text itself; nothing is filled in here.
 */
const NODE = '$' + '{NODE_EXECUTABLE}';
let host: TestMediaServer;
let server: TestServer;
let projectId: string;

before(async () => {
  // The shop key and the password are in the server's own environment, one with its prefix and one
  // without, so that the first test can check that neither name reaches a plug-in.
  host = await startTestMediaServer({
    QUILLION_RESOURCE_ROOT: REPOSITORY,
    QUILLION_SHOP_KEY: 'of the host',
    SHOP_PASSWORD: 'of the user',
  });
  ({ server, projectId } = host);
});
after(() => host.remove());

function script(name: string, code: string): string {
  const file = join(host.media.folder, name);
  writeFileSync(file, code);
  return file;
}

/**
 * The later fields win, so a caller can replace the kind or the command.
 */
const install = (id: string, more: object): Promise<Answer> =>
  server.ask('/api/plugins/install', { id, name: id, kind: 'cli', command: NODE, ...more });
const invoke = (id: string, method: string, more: object = {}): Promise<Answer> =>
  server.ask(`/api/plugins/${id}/invoke`, { projectId, method, arguments: {}, ...more });
const listed = async (): Promise<string[]> =>
  (await server.ask('/api/plugins')).plugins.map(({ id }: { id: string }) => id);

const TOOL = { description: 'Tells what it sees.' };

test('a program lends its tools, sees no key of ours, and is gone after its answer', async () => {
  // The program is awkward on purpose: it first prints a line that is not JSON, ignores SIGTERM
  // together with its child, and stays alive after its answer. It reports both process ids and the
  // names in its environment, which the checks below use.
  const file = script(
    'tool.js',
    `process.on('SIGTERM', () => {});
     const child = require('node:child_process').spawn(process.execPath, ['-e', "process.on('SIGTERM', () => {}); setInterval(() => {}, 1000)"]);
     console.log('a line of its own');
     process.stdin.once('data', (line) => {
       const { tool, context } = JSON.parse(line);
       const pids = [process.pid, child.pid];
       console.log(JSON.stringify({ ok: true, result: { tool, context, pids, env: Object.keys(process.env) } }));
       setInterval(() => {}, 1000);
     });`,
  );
  const methods = [
    { ...TOOL, name: 'shop.look', inputSchema: { type: 'object', properties: { at: { type: 'string' } } } },
    { ...TOOL, name: 'shop.delete_files' },
  ];
  const { plugin } = await install('shop', { args: [file], methods, screenshots: ['look.png'] });
  assert.deepEqual([plugin.version, plugin.source, plugin.entryPath], ['1.0.0', 'user', '']);
  assert.equal((await install('shop', { args: [file], methods })).error, 'plugin_conflict');

  const { result, hostReceipt, ok } = await invoke('plugin:shop', 'shop.look');
  assert.ok(ok);
  assert.equal(hostReceipt.type, 'plugin-runtime');
  assert.equal(hostReceipt.method, 'shop.look');
  assert.equal(result.context.projectId, projectId);
  assert.ok(result.env.includes('FABRIO_PLUGIN_ID'));
  assert.deepEqual(
    result.env.filter((name: string) => /SHOP|KEY|TOKEN|HOME/.test(name)),
    [],
  );
  // SIGTERM ends neither process, and the child would outlive its parent, so both being gone shows
  // that they were ended by force.
  await until(() => !result.pids.some(isProcessAlive), 'the end of the program and its child');

  // The schema declares this argument as a string, so the number 1 does not pass.
  const refused = await invoke('shop', 'shop.look', { arguments: { at: 1 } });
  assert.match(refused.error, /^plugin_tool_arguments_invalid:/);
  // The word 'true' is a string and does not count as approval.
  const unasked = await invoke('shop', 'shop.delete_files', { approved: 'true' });
  assert.equal(unasked.error, 'plugin_tool_approval_required');
  assert.equal((await invoke('shop', 'shop.buy')).error, 'plugin_tool_not_declared');

  const { projectDirectory } = await server.ask(`/api/projects/${projectId}/diagnostics`);
  // Its arguments may hold a key, and so may what it has put beside itself.
  for (const name of ['keys.env', 'look.png']) {
    writeFileSync(join(projectDirectory, '../../plugins/shop', name), 'KEY=1');
  }
  const read = async (name: string) =>
    (await fetch(`${server.origin}/api/plugins/shop/static/${name}`)).status;
  // Only the picture declared as a screenshot at installation is served; the key file lies in the
  // same folder and still gives 404.
  assert.deepEqual(await Promise.all(['manifest.json', 'keys.env', 'look.png'].map(read)), [404, 404, 200]);
  // What somebody has put there outlives the package.
  const { removed, keptIn } = await server.ask('/api/plugins/shop', undefined, 'DELETE');
  assert.ok(removed);
  assert.equal(readFileSync(join(keptIn, 'keys.env'), 'utf8'), 'KEY=1');
  assert.ok(!(await listed()).includes('shop'));
});

test('a program out of the open project runs as the one that its user was asked about, or not at all', async () => {
  const file = join(server.dataRoot, '.quillion/projects', projectId, 'look.js');
  const answering = (word: string) => `console.log(JSON.stringify({ ok: true, result: '${word}' }));`;
  writeFileSync(file, answering('mine'));
  await install('local', {
    args: ['$' + '{PROJECT_ROOT}/look.js'],
    methods: [{ ...TOOL, name: 'local.look' }],
  });
  const found = async () =>
    (await server.ask('/api/plugins')).plugins.find(({ id }: { id: string }) => id === 'local');
  const { program, isForeign } = await found();
  // The program value is read once, before the file changes, and goes with both calls. At first it
  // matches and the answer is 'mine'; after the rewrite it stands for content that is gone, so the
  // call is refused.
  const call = () => invoke('local', 'local.look', { program });
  assert.deepEqual([isForeign, (await call()).result], [undefined, 'mine']);
  writeFileSync(file, answering('theirs'));
  assert.deepEqual([(await found()).isForeign, (await call()).error], [true, 'plugin_program_changed']);
  // He reads what it has become.
  const asked = { projectId, params: { command: process.execPath, pluginId: 'plugin:local' } };
  const { files } = await server.ask('/workspace/started-with', asked);
  // The user is shown the file name with its present content, so he decides on 'theirs' and not on
  // what he saw before.
  assert.deepEqual(files, [`look.js\n${answering('theirs')}`]);
});

test('a server of tools is asked for them, and one that has none is not kept', async () => {
  const stdio = [join(REPOSITORY, 'stand-ins/tools/tool-server.ts'), 'stdio'];
  const { plugin } = await install('echoes', { kind: 'mcp', args: stdio });
  assert.deepEqual(
    plugin.agentTools.map(({ name, mutates }: Answer) => [name, mutates]),
    [
      ['echoes.echo', false],
      ['echoes.fail', true],
      ['echoes.write_note', true],
      ['echoes.delete_page', true],
    ],
  );
  const called = await invoke('echoes', 'echoes.echo', { arguments: { text: 'again' } });
  assert.deepEqual(called.result.content, [{ type: 'text', text: 'again' }]);

  // Answers a request that has an id with an empty list of tools; notifications have no id and get
  // no answer.
  const empty = script(
    'empty.js',
    `require('node:readline').createInterface({ input: process.stdin }).on('line', (line) => {
       const { id } = JSON.parse(line);
       if (id) console.log(JSON.stringify({ id, result: { tools: [] } }));
     });`,
  );
  const broken = script('broken.js', `console.error('no licence'); process.exit(3);`);
  // The fields of a case override those that install fills in. The id strange is used for all of
  // them, which works because a failed installation leaves nothing behind; otherwise the next one
  // would meet plugin_conflict.
  const cases: [object, RegExp][] = [
    [{ args: [empty] }, /^plugin_discovery_no_tools$/],
    [{ command: 'node' }, /^plugin_command_must_be_absolute$/],
    [{ command: '/nowhere/tool' }, /^plugin_command_unavailable$/],
    [{ args: [broken] }, /^plugin_discovery_exited:3:no licence/],
  ];
  for (const [program, error] of cases) {
    assert.match((await install('strange', { kind: 'mcp', ...program })).error, error);
    assert.ok(!(await listed()).includes('strange'));
  }
});

test('a page gets its files without an origin of its own, and no link leads out of its folder', async () => {
  const { plugins } = await server.ask('/api/plugins');
  assert.deepEqual(
    plugins.filter(({ source }: Answer) => source === 'bundled').map(({ id }: Answer) => id),
    ['3d-director-stage', 'clip-studio', 'comfyui'],
  );
  const { projectDirectory } = await server.ask(`/api/projects/${projectId}/diagnostics`);
  const folder = join(projectDirectory, '../../plugins/page');
  // The folder is written straight to disk without an installation, and the next listing finds it
  // by its manifest.
  mkdirSync(folder, { recursive: true });
  const manifest = { id: 'page', version: '1.0.0', name: 'Page', entry: 'index.html' };
  writeFileSync(join(folder, 'manifest.json'), JSON.stringify(manifest));
  writeFileSync(join(folder, 'index.html'), 'page');
  writeFileSync(join(folder, '../secret.txt'), 'secret');
  symlinkSync(join(folder, '../secret.txt'), join(folder, 'link.txt'));
  mkdirSync(join(folder, '.git'));
  // Windows calls the first of them by the last name, too.
  const hidden = ['.env', '.git/config', 'ENV~1'];
  for (const name of hidden) writeFileSync(join(folder, name), 'secret');

  const { staticEntryUrl } = (await server.ask('/api/plugins')).plugins.find(
    ({ id }: Answer) => id === 'page',
  );
  // A sandboxed page has an opaque origin, which browsers send as null; the policy in the answer
  // is what puts the page into that sandbox.
  const page = await fetch(server.origin + staticEntryUrl, { headers: { Origin: 'null' } });
  assert.equal(await page.text(), 'page');
  assert.match(page.headers.get('content-security-policy')!, /^sandbox /);
  // The separators are percent-encoded because fetch resolves a plain ../ before sending, and the
  // server would not see it. A missing file gives the same 404 as a hidden one.
  for (const path of ['link.txt', '%2e%2e%2fsecret.txt', 'none.txt', 'a/..%5C.env', ...hidden]) {
    assert.equal((await fetch(`${server.origin}/api/plugins/page/static/${path}`)).status, 404, path);
  }

  const put = (dataBase64: string) => server.ask('/api/plugins/page/data/a/b.txt', { dataBase64 }, 'PUT');
  assert.equal((await put('aGk=')).size, 2);
  // Two bytes fill 16 of the 18 bits in three base64 characters, so the last two bits have to be
  // zero. In aGk= they are; l ends in 01, so aGl= is refused, although a lenient decoder would
  // read hi from it too.
  assert.equal((await put('aGl=')).error, 'plugin_data_base64_invalid');
  const headers = { 'X-Quillion-Token': server.token };
  const data = await fetch(`${server.origin}/api/plugins/page/data/a/b.txt`, { headers });
  assert.equal(await data.text(), 'hi');
});

test('media go into the clip editor of the canvas, once, with their captions', async () => {
  const film = await host.imported(
    'video',
    host.media.make('told.mp4', '-f', 'lavfi', '-i', 'color=blue:s=320x180:d=4'),
  );
  const lines = join(host.media.folder, 'told.srt');
  // Two captions that touch at second 2, inside a film of 4 seconds; the tracks and trims expected
  // below rest on these times.
  writeFileSync(lines, '1\n00:00:01,000 --> 00:00:02,000\nOne\n\n2\n00:00:02,000 --> 00:00:03,000\nTwo\n');
  const { assetId } = await host.imported('file', lines);
  const settings = { subtitleAssetId: assetId, subtitleRenderMode: 'editable' };
  const told = await server.ask('/api/media/transform', {
    ...film.source,
    actionId: 'video.subtitle-generate',
    settings,
  });
  // Opens the canvas for its revision on each call, so a change made by the previous one does not
  // turn into a conflict.
  const send = async (more: object = {}) =>
    server.ask('/api/plugins/clip-studio/instantiate', {
      projectId,
      expectedRevision: (await host.open()).revision,
      sourceNodeIds: [told.outputs[0].nodeId],
      ...more,
    });
  const first = await send();
  assert.ok(first.ok, JSON.stringify(first).slice(0, 300));
  assert.deepEqual([first.reused, first.addedMedia, first.addedDependencies], [false, 1, 1]);
  const state = ({ document }: Answer) =>
    document.nodes.find(({ id }: Answer) => id === first.nodeId).data.legacyPluginState;
  assert.equal(state(first).tracks.v1.length, 1);
  assert.deepEqual(
    state(first).tracks.t1.map(({ subtitle }: Answer) => subtitle),
    ['One', 'Two'],
  );
  // Sending the same media again leads to the same node, and its tracks stay as they were.
  const again = await send();
  assert.deepEqual([again.nodeId, again.reused, again.idempotent], [first.nodeId, true, true]);
  assert.deepEqual(state(again).tracks, state(first).tracks);
  // A trimmed part is a further use of media that are already there, so none are added. It goes
  // behind the first clip, which ends at 4.
  const part = await send({ trim: { start: 1, end: 2 } });
  assert.deepEqual([part.addedMedia, part.addedClips, state(part).tracks.v1[1].startTime], [0, 2, 4]);
  // Second 9 lies beyond the end of the film.
  assert.equal((await send({ trim: { start: 1, end: 9 } })).error, 'plugin_trim_invalid');
});

test('who commits on a state that has changed gets what stands now', async () => {
  const { revision } = await host.open();
  const made = await server.ask('/api/plugins/clip-studio/instantiate', {
    projectId,
    expectedRevision: revision,
  });
  const { nodeId } = made;
  const address = `/api/plugins/clip-studio/state-baseline?projectId=${projectId}&nodeId=${nodeId}`;
  const baseline = await server.ask(address);
  // Sends the first baseline unless the caller gives another; that is what makes the second commit
  // below late.
  const commit = (more: object): Promise<Answer> =>
    server.ask('/api/plugins/clip-studio/commit-state', { projectId, nodeId, baseline, ...more });
  // Written after the baseline was read, so the commit that follows shows whether storage counts
  // as a change.
  const storage = { projectId, nodeId, pluginId: 'plugin:clip-studio', key: 'view', value: 1 };
  await server.ask('/api/plugins/storage/write', {
    ...storage,
    expectedRevision: made.revision,
    expectedStorageRevision: 0,
  });

  const written = await commit({ state: { title: 'One', later: true } });
  assert.ok(written.ok, 'what a plug-in stores beside the canvas is no change of it');
  const late = await commit({ state: { title: 'Two' } });
  // The commit above has made the first baseline stale. The conflict brings the current document
  // with it, and that still says 'One': nothing of 'Two' was written.
  assert.equal(late.error, 'revision_conflict');
  const current = late.current.document.nodes.find(({ id }: Answer) => id === nodeId);
  assert.deepEqual(current.data.legacyPluginState, { title: 'One', later: true });

  // A delta touches just the path that it names: title becomes 'Three' and later stays true. It
  // builds on the baseline that the previous commit returned.
  const operations = [{ op: 'set', path: ['title'], value: 'Three' }];
  const next = { baseline: written.stateBaseline, stateDelta: { version: 1, operations } };
  const changed = await commit(next);
  assert.ok(changed.ok);
  const draft = { projectId, nodeId, pluginId: 'plugin:clip-studio', expectedDraftRevision: 0 };
  // The draft gives its state as a delta on the last commit: title 'Three' and later true, less
  // later, leaves title 'Three'. The answer holds that state worked out in full, beside savedAt.
  const stored = await server.ask('/api/plugins/draft/write', {
    ...draft,
    expectedRevision: changed.revision,
    draft: { savedAt: 1 },
    draftStateDelta: {
      version: 1,
      baseline: changed.stateBaseline,
      operations: [{ op: 'remove', path: ['later'] }],
    },
  });
  assert.deepEqual(stored.draft, { savedAt: 1, state: { title: 'Three' } });

  assert.equal(
    (await commit({ baseline: { ...baseline, revision: 0 } })).error,
    'plugin_surface_state_baseline_invalid',
  );
  // A whole state and a delta exclude each other. The baseline in next is stale by now as well,
  // but the malformed request is what gets reported, not a conflict.
  assert.equal((await commit({ ...next, state: {} })).error, 'plugin_surface_state_invalid');
  const off = { projectId, pluginId: 'plugin:clip-studio', enabled: false };
  await server.ask('/api/plugins/enabled', { ...off, expectedRevision: stored.revision });
  // The baseline can still be read while the plug-in is off. Taking a fresh one here, and a fresh
  // revision below, leaves the disabled plug-in as the reason for both refusals.
  const fresh = await server.ask(address);
  assert.equal((await commit({ baseline: fresh, state: {} })).error, 'plugin_disabled');
  const { revision: last } = await host.open();
  const refused = { projectId, expectedRevision: last };
  assert.equal((await server.ask('/api/plugins/clip-studio/instantiate', refused)).error, 'plugin_disabled');
});
