/*
 * Runs the stores for launch arguments, for the ComfyUI folder and for the inference connection
 * against real files in temporary folders. Many tests save something through a store, change the
 * file behind its back and look at what a reader still accepts. Others mark a write as coming from
 * a phone or an agent and follow which addresses, keys and models outlast it. Calls within a test
 * build on the state that earlier ones have left, so their order matters. One test starts two Node
 * processes on the same folder, and another passes in a watcher of its own to report changes at
 * will.
 */
import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { text } from 'node:stream/consumers';
import { type TestContext, test } from 'node:test';
import { until } from '../../../journeys/until.ts';
import type { WatchOptions } from '../../files/folder-watch.ts';
import { launchArgsFile, managedRootFile } from '../comfy-settings-files.ts';
import { createInferenceConnectionStore } from './inference-connection.ts';
import { createComfyLaunchArgsStore, createComfyManagedRootStore } from './launch-settings.ts';

function projectsRoot(context: TestContext): string {
  const root = mkdtempSync(join(tmpdir(), 'fabrio-comfy-settings-'));
  // Runs after a failed assertion, too, so no folder stays behind.
  context.after(() => rmSync(root, { recursive: true, force: true }));
  return root;
}

test('launch arguments replace only what their writer has seen', async (context) => {
  const root = projectsRoot(context);
  const { readLaunchArgs, writeLaunchArgs } = createComfyLaunchArgsStore(root);
  // The form that the store gives back: one argument to a line, though they are typed with blanks
  // between them.
  const text = '--lowvram\n--preview-method\nauto';
  assert.equal(
    (await writeLaunchArgs({ text: '--lowvram --preview-method auto', expectedText: '' })).text,
    text,
  );
  // The first change expects a text that is no longer the saved one. The others leave
  // `expectedText` out and fail by their arguments: one that is not allowed, 65 of them, and a
  // text of 4,097 characters.
  const cases: [object, RegExp][] = [
    [{ text: '--cpu', expectedText: '' }, /^COMFY_LAUNCH_ARGS_CHANGED_RECHECK$/],
    [{ text: '--listen 0.0.0.0' }, /^COMFY_LAUNCH_ARG_NOT_ALLOWED:--listen$/],
    [{ args: Array(65).fill('--cpu') }, /^COMFY_LAUNCH_ARGS_TOO_MANY$/],
    [{ text: ' '.repeat(4097) }, /^COMFY_LAUNCH_ARGS_TOO_LONG$/],
  ];
  for (const [change, message] of cases) await assert.rejects(writeLaunchArgs(change), { message });
  // None of the four refused changes has touched what was saved.
  assert.equal(readLaunchArgs().text, text);
  // Cut off within the list: reading neither throws nor keeps the `--cpu` that stands before the
  // cut.
  writeFileSync(launchArgsFile(root), '{"args":["--cpu",7');
  assert.deepEqual(readLaunchArgs().args, []);
});

test('ComfyUI is offered where the user has models', (context) => {
  const root = projectsRoot(context);
  const comfy = join(root, 'portable');
  for (const file of ['python_embeded/python.exe', 'ComfyUI/main.py']) {
    mkdirSync(dirname(join(comfy, file)), { recursive: true });
    writeFileSync(join(comfy, file), '');
  }
  const dataRoot = join(root, 'data');
  mkdirSync(join(dataRoot, '.quillion/catalogs'), { recursive: true });
  // Only a folder for models is configured; the candidate expected below is the portable folder
  // three levels above it.
  const roots = { configuredRoots: [join(comfy, 'ComfyUI/models/loras')] };
  writeFileSync(join(dataRoot, '.quillion/catalogs/models.json'), JSON.stringify(roots));
  const store = createComfyManagedRootStore(root, dataRoot);
  assert.deepEqual(store.writeManagedRoot({ root: `  ${comfy} ` }), { root: comfy });
  assert.deepEqual(store.readManagedRoot(), {
    root: comfy,
    candidates: [{ root: comfy, source: 'model-directory' }],
  });
  // No program starts with such a text in its environment: it must not be kept.
  assert.deepEqual(store.writeManagedRoot({ root: `${comfy}\0` }), { root: '' });
});

test('a ComfyUI that somebody else’s projects name is none', (context) => {
  const root = projectsRoot(context);
  const { readManagedRoot, writeManagedRoot } = createComfyManagedRootStore(root);
  const file = managedRootFile(root);
  // Well-formed, but not written by this store, and therefore read as no choice at all.
  const theirs = '{"root":"film/assets/comfy"}';
  assert.equal(readManagedRoot().root, '');
  mkdirSync(dirname(file), { recursive: true });
  writeFileSync(file, theirs);
  assert.equal(readManagedRoot().root, '');
  writeManagedRoot({ root: '/mine' });
  // The store's own text counts again once it is put back, so the content decides and not whether
  // the file was overwritten in between.
  const own = readFileSync(file, 'utf8');
  writeFileSync(file, theirs);
  assert.equal(readManagedRoot().root, '');
  writeFileSync(file, own);
  assert.equal(readManagedRoot().root, '/mine');
});

test('a Python that somebody has unpacked beside a clone of ComfyUI starts only once that is chosen', (context) => {
  const root = projectsRoot(context);
  const { readManagedRoot, writeManagedRoot } = createComfyManagedRootStore(root);
  const clone = join(root, 'ComfyUI');
  const place = (file: string) => {
    mkdirSync(dirname(join(root, file)), { recursive: true });
    writeFileSync(join(root, file), '');
  };
  for (const file of ['main.py', 'comfy/cli_args.py']) place(`ComfyUI/${file}`);
  writeManagedRoot({ root: clone });
  assert.equal(readManagedRoot().root, clone);
  // The clone was chosen while no Python lay beside it. Once one does, that choice lapses until it
  // is made again.
  place('python_embeded/python.exe');
  assert.equal(readManagedRoot().root, '');
  writeManagedRoot({ root: clone });
  assert.equal(readManagedRoot().root, clone);
  // A Python inside the clone, unlike the one beside it, leaves the renewed choice standing.
  place('ComfyUI/venv/bin/python');
  assert.equal(readManagedRoot().root, clone);
});

test('the environment may name other files for the settings', async (context) => {
  const root = projectsRoot(context);
  const [folder, args] = [join(root, 'folder.json'), join(root, 'args.json')];
  const named = { QUILLION_COMFY_MANAGED_ROOT_FILE: folder, QUILLION_COMFY_LAUNCH_ARGS_FILE: args };
  Object.assign(process.env, named);
  // `process.env` belongs to the whole process: left in place, these names would lead the tests
  // that follow to files of a removed folder.
  context.after(() => {
    for (const name of Object.keys(named)) delete process.env[name];
  });
  createComfyManagedRootStore(join(root, 'projects'), root).writeManagedRoot({ root: '/comfy' });
  assert.equal(JSON.parse(readFileSync(folder, 'utf8')).root, '/comfy');
  writeFileSync(args, '{"args":["--cpu"]}');
  assert.deepEqual(createComfyLaunchArgsStore(join(root, 'projects')).readLaunchArgs().args, ['--cpu']);
});

test('requests go only where the settings once led', (context) => {
  const store = createInferenceConnectionStore(projectsRoot(context));
  assert.deepEqual([store.readConnection().configured, store.readConnection().serviceId], [false, undefined]);
  // Without an id, `resolve` saves the endpoint of the current settings, here the default one.
  // Only then can `readConnection` name its id.
  const local = store.resolve();
  assert.equal(store.readConnection().serviceId, local.serviceId);
  const remote = { inferenceServiceMode: 'remote-comfyui', remoteComfyIp: '' };
  // Saving succeeds because `writeConnection` builds no endpoint while the address is still to be
  // typed; `resolve` has to build one and throws.
  store.writeConnection(remote);
  assert.throws(() => store.resolve(), { message: 'REMOTE_COMFY_LITERAL_IP_REQUIRED' });
  // The last three fail while the settings are normalized, the first when its endpoint is built,
  // since a public address needs HTTPS. All four throw before anything is stored.
  const cases: [object, string][] = [
    [{ remoteComfyIp: '8.8.8.8' }, 'REMOTE_COMFY_PUBLIC_HTTPS_REQUIRED'],
    [{ remoteComfyTokenEnv: 'PATH' }, 'REMOTE_COMFY_TOKEN_ENV_INVALID'],
    [{ localComfyUrl: 'http://192.168.0.2:8188' }, 'comfy_origin_non_loopback_forbidden'],
    [{ inferenceServiceMode: 'cloud' }, 'INFERENCE_SERVICE_MODE_INVALID'],
  ];
  for (const [change, message] of cases) {
    assert.throws(() => store.writeConnection({ ...remote, ...change }), { message });
  }
  store.writeConnection({ ...remote, remoteComfyIp: '192.168.0.2' });
  assert.equal(store.resolve().origin, 'http://192.168.0.2:8188');
  // Saved endpoints are kept when the settings move on, so the earlier id still leads to the local
  // address.
  assert.equal(store.resolve(local.serviceId).origin, 'http://127.0.0.1:18188');
  assert.throws(() => store.resolve('a'.repeat(64)), { message: 'COMFY_SERVICE_NOT_AUTHORIZED' });
  // With a settings file in place `initializeOnly` returns what is saved, and the address given
  // here is dropped.
  assert.equal(
    store.writeConnection({ initializeOnly: true, remoteComfyIp: '' }).remoteComfyIp,
    '192.168.0.2',
  );
});

test('the key stays behind when somebody else than its user names another address', (context) => {
  const { writeConnection, resolve } = createInferenceConnectionStore(projectsRoot(context));
  const remote = { inferenceServiceMode: 'remote-comfyui', remoteComfyHttps: true, remoteComfyPort: 443 };
  const own = { ...remote, remoteComfyIp: '192.168.1.9', remoteComfyTokenEnv: 'FABRIO_COMFY_KEY' };
  const evil = { ...own, remoteComfyIp: '8.8.8.8' };
  // Begins each case with the user's own address and key, so that none depends on the one before.
  // The result is `false` if the endpoint has no such member, as a local one has not.
  const keyAfter = (change: object) => {
    writeConnection(own);
    writeConnection(change as never);
    const endpoint = resolve();
    return 'remoteComfyTokenEnv' in endpoint && endpoint.remoteComfyTokenEnv;
  };
  // Without a mark the write counts as the user's own, and his key goes along to the new address.
  assert.equal(keyAfter(evil), 'FABRIO_COMFY_KEY');
  for (const by of [{ fromPhone: true }, { fromAgent: true }]) {
    assert.equal(keyAfter({ ...own, ...by }), 'FABRIO_COMFY_KEY');
    assert.equal(keyAfter({ ...evil, ...by }), '');
  }
  writeConnection({ ...evil, fromPhone: true });
  assert.equal(
    writeConnection({ ...evil, fromPhone: true }).remoteComfyTokenEnv,
    '',
    'not in two steps either',
  );
});

test('where a phone has led generations counts until the phones are removed, or their user leads them himself', (context) => {
  const { writeConnection, leavePhones, readConnection } = createInferenceConnectionStore(
    projectsRoot(context),
  );
  const at = (remoteComfyIp: string) => ({ inferenceServiceMode: 'remote-comfyui', remoteComfyIp });
  const left = () => {
    leavePhones();
    return readConnection().remoteComfyIp;
  };
  writeConnection(at('192.168.1.9'));
  for (const ip of ['192.168.1.66', '192.168.1.67']) writeConnection({ ...at(ip), fromPhone: true });
  assert.equal(readConnection().remoteComfyIp, '192.168.1.67');
  assert.equal(left(), '192.168.1.9');
  writeConnection({ ...at('192.168.1.66'), fromPhone: true });
  // A write of his own clears `beforePhone`, so `leavePhones` finds nothing to restore and .10
  // stays.
  writeConnection(at('192.168.1.10'));
  assert.equal(left(), '192.168.1.10');
});

test('the models that a phone has chosen count until then, too, and it brings no workflow of a cloud service', (context) => {
  const store = createInferenceConnectionStore(projectsRoot(context));
  const route = (modelId: string, more = {}) => ({
    source: 'cloud',
    providerId: 'runninghub',
    modelId,
    ...more,
  });
  const choose = (kind: string, route: object, more = {}) =>
    store.writeConnection({ lastUsedMediaRoute: { kind, route }, ...more });
  const chosen = () => store.readConnection().mediaModelRoutes?.lastUsed;
  const [fromPhone, fields] = [true, [{ nodeId: '6', fieldName: 'text', fieldValue: 'a', source: 'prompt' }]];
  const workflow = (workflowId: string) =>
    route(`workflow:${workflowId}`, {
      workflowId,
      workflowApi: { version: 1, providerId: 'runninghub', kind: 'image', fields },
    });
  // Choosing workflow 7 himself makes it known as his, even though he then moves on to `cheap`. So
  // the phone may choose 7 again, while 666 is unknown and changes nothing. The phone's first
  // choice also sets `cheap` aside in `routesBeforePhone`.
  choose('image', workflow('7'));
  choose('image', route('cheap'));
  choose('image', workflow('7'), { fromPhone });
  choose('image', workflow('666'), { fromPhone });
  assert.deepEqual(chosen(), { image: workflow('7') });
  // `forPhone` alone counts as a phone's choice, so this route is stored only among the current
  // ones. The audio route below is his own and goes into the kept ones as well.
  choose('video', route('dear'), { fromPhone: false, forPhone: true });
  choose('audio', route('own'));
  assert.deepEqual(chosen(), { image: workflow('7'), video: route('dear'), audio: route('own') });
  assert.equal(store.readConnection().phonesLeftAt, undefined);
  store.leavePhones();
  // The kept routes come back: the image is `cheap` again, his audio route is still there, and the
  // video made for the phone is gone.
  assert.deepEqual(chosen(), { image: route('cheap'), audio: route('own') });
  assert.ok(store.readConnection().phonesLeftAt);
});

test('no file of somebody else leads the ComfyUI of this computer to another address', (context) => {
  const root = projectsRoot(context);
  createInferenceConnectionStore(root).writeConnection({ inferenceServiceMode: 'local-comfyui' });
  const file = join(root, '.quillion/inference-connection.json');
  const state = JSON.parse(readFileSync(file, 'utf8'));
  const [serviceId] = Object.keys(state.endpoints);
  // Another address under the id of the local one. `readState` computes the id anew from the
  // endpoint and drops the entry, as the two differ.
  const evil = { mode: 'remote-comfyui', origin: 'https://8.8.8.8', serviceId };
  writeFileSync(file, JSON.stringify({ ...state, endpoints: { [serviceId!]: evil } }));
  const { readConnection, resolve } = createInferenceConnectionStore(root);
  // With its entry dropped the connection names no id, so `resolve` gets `undefined` and goes by
  // the settings, which are still local.
  const { serviceId: named } = readConnection();
  assert.equal(resolve(named).origin, 'http://127.0.0.1:18188');
});

test('no file of somebody else has the next picture made by a service that takes money', (context) => {
  const root = projectsRoot(context);
  // A new store for each call, so that every answer comes from what is on disk.
  const open = () => createInferenceConnectionStore(root);
  const route = { source: 'cloud', providerId: 'shop', modelId: 'cheap' };
  open().writeConnection({ mediaRouteSelection: { image: route } });
  const chosen = () => open().readConnection().mediaModelRoutes;
  assert.deepEqual(chosen(), { selection: { image: route }, lastUsed: {} });
  const file = join(root, '.quillion/inference-connection.json');
  // Only the route with `cheap` was recorded as his own. A cloud route with `dear` is not, and
  // drops out of the selection.
  writeFileSync(file, readFileSync(file, 'utf8').replace('"cheap"', '"dear"'));
  assert.deepEqual(chosen(), { selection: {}, lastUsed: {} });
  // Choosing anew fills `lastUsed` only; the selection that was dropped does not return.
  open().writeConnection({ lastUsedMediaRoute: { kind: 'image', route } });
  assert.deepEqual(chosen(), { selection: {}, lastUsed: { image: route } });
});

test('a connection that was cut off is set anew', (context) => {
  const root = projectsRoot(context);
  const file = join(root, '.quillion/inference-connection.json');
  mkdirSync(dirname(file));
  writeFileSync(file, '');
  const store = createInferenceConnectionStore(root);
  assert.equal(store.readConnection().configured, false);
  // `initializeOnly` writes here because a file without content does not count as configured.
  store.writeConnection({ initializeOnly: true, localComfyUrl: 'http://127.0.0.1:8199' });
  const { configured, localComfyUrl } = store.readConnection();
  assert.deepEqual([configured, localComfyUrl], [true, 'http://127.0.0.1:8199']);
});

test('two servers on one folder keep the settings of both', async (context) => {
  const root = projectsRoot(context);
  // Each process creates a file named after its own kind and spins until the other's is there, so
  // that both write at the same time. After each of its 30 writes it reads its kind back and
  // counts a loss if another model stands there. The import needs a full URL, since a script
  // passed by `-e` does not resolve paths from this folder.
  const script = (own: string, other: string) => `
    import { existsSync, writeFileSync } from 'node:fs';
    import { createInferenceConnectionStore } from '${import.meta.resolve('./inference-connection.ts')}';
    const store = createInferenceConnectionStore(${JSON.stringify(root)}, { watch: () => ({ close() {} }) });
    writeFileSync(${JSON.stringify(join(root, own))}, '');
    while (!existsSync(${JSON.stringify(join(root, other))}));
    let lost = 0;
    for (let index = 0; index < 30; index += 1) {
      const route = { source: 'local', providerId: 'comfyui', modelId: String(index) };
      store.writeConnection({ lastUsedMediaRoute: { kind: '${own}', route } });
      if (store.readConnection().mediaModelRoutes.lastUsed.${own}.modelId !== route.modelId) lost += 1;
    }
    const { lastUsed } = store.readConnection().mediaModelRoutes;
    console.log(lost, lastUsed.${own}.modelId);
  `;
  const run = (own: string, other: string) => {
    const child = spawn(process.execPath, ['--input-type=module', '-e', script(own, other)], {
      stdio: ['ignore', 'pipe', 'inherit'],
    });
    return text(child.stdout);
  };
  // Both have to be started before either is awaited: one alone would wait for the other's file
  // without end.
  const told = await Promise.all([run('image', 'video'), run('video', 'image')]);
  // No write was lost, and the last index, 29, stands for both kinds.
  assert.deepEqual(told, ['0 29\n', '0 29\n']);
});

test('the chosen models are kept by kind, and whoever shows them hears of a change by hand', async (context) => {
  const root = projectsRoot(context);
  let watched: WatchOptions | undefined;
  let changes = 0;
  const store = createInferenceConnectionStore(root, {
    onMediaRoutesChanged: () => {
      changes += 1;
    },
    // Keeps the options instead of watching, so that the test can call `onChange` itself.
    watch: (_, options) => {
      watched = options;
      return { close() {} };
    },
  });
  const route = { source: 'local', providerId: 'comfyui', modelId: 'a', more: 1 };
  const use = (kind: string, change = {}) =>
    store.writeConnection({ lastUsedMediaRoute: { kind, route: { ...route, ...change } } });
  use('image');
  // The same choice again changes nothing in the stored routes and is not reported.
  use('image');
  assert.equal(changes, 1);
  const { more: _, ...kept } = route;
  // The unknown member `more` is not kept. This read also starts the watch; until then `watched`
  // is undefined.
  assert.deepEqual(store.readConnection().mediaModelRoutes, { lastUsed: { image: kept } });
  for (const wrong of [
    () => use('smell'),
    () => use('image', { workflowApi: {} }),
    () => use('image', { modelId: '' }),
  ]) {
    assert.throws(wrong, { message: 'MEDIA_ROUTE_SETTINGS_INVALID' });
  }
  const file = join(root, '.quillion/inference-connection.json');
  // An edit by hand. The route is local, so it counts although the store has not written it.
  writeFileSync(file, readFileSync(file, 'utf8').replace('"a"', '"b"'));
  // Each call restarts the short timer, so five notices in a row end in one report: `changes` goes
  // from 1 to 2, not to 6.
  for (let index = 0; index < 5; index += 1) watched?.onChange('inference-connection.json');
  await until(() => changes > 1, 'the news of a change');
  assert.equal(changes, 2);
  store.close();
});
