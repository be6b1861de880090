/*
 * Runs the surface host against a registry of the built-in manifests with the plug-ins switched
 * on. Each test opens a host of its own, registers hand-made editors for one card type and reads
 * the answers mostly by their code. Handlers that stay pending are settled by hand, so a test
 * decides when a call ends. The time limit test waits on a real timer of 100 ms.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { BUILTIN_PLUGINS } from './builtin-manifests.ts';
import { createEditorSurfaceHost, type EditorSurfaceRegistration } from './editor-surface-host.ts';
import { createPluginRegistry } from './plugin-registry.ts';
import type { SurfaceAcknowledgement } from './surface-acknowledgement.ts';

const STAGE = 'plugin:3d-director-stage';

/**
 * A new host for each test starts its count of editors at zero, which is why a test can name exact
 * ids such as a@1.
 */
function openHost() {
  const registry = createPluginRegistry(BUILTIN_PLUGINS);
  // The host throws PLUGIN_DISABLED on registration unless the registry says the plug-in is on.
  for (const { id } of BUILTIN_PLUGINS) registry.setEnabled(id, true);
  const host = createEditorSurfaceHost(registry);
  // By default an editor answers with its own node id, so a test sees which one was reached. What
  // is given in more comes last and replaces the fields above it.
  const stage = (
    nodeId: string,
    execute: EditorSurfaceRegistration['execute'] = () => ({ ok: true, data: nodeId }),
    more: Partial<EditorSurfaceRegistration> = {},
  ): EditorSurfaceRegistration => ({
    pluginId: STAGE,
    nodeId,
    projectId: 'film',
    canvasId: 'main',
    executionMode: 'asyncOnly',
    methods: ['scene.get', 'scene.snapshot', 'scene.edit'],
    execute,
    ...more,
  });
  const ask = (method: string, nodeId?: string, timeoutMs?: number) =>
    host.executeAsync(STAGE, method, {}, nodeId, timeoutMs, 'film', undefined, 'main');
  return { registry, host, stage, ask };
}

const codeOf = (answer: SurfaceAcknowledgement) => (answer.ok ? 'ok' : answer.error.code);

test('exactly one open editor answers a call', async () => {
  const { host, stage, ask } = openHost();
  assert.equal(codeOf(await ask('scene.get')), 'SURFACE_NOT_ATTACHED');
  const close = host.register(stage('a'));
  assert.deepEqual(await ask('scene.get'), { ok: true, data: 'a' });
  host.register(stage('b'));
  // Both a and b offer the method and the call names no node, so the host refuses to choose.
  assert.equal(codeOf(await ask('scene.get')), 'AMBIGUOUS_SURFACE');
  assert.deepEqual(await ask('scene.get', 'b'), { ok: true, data: 'b' });
  assert.equal(codeOf(await ask('scene.paint')), 'METHOD_NOT_DECLARED');
  assert.throws(() => host.register(stage('a')), /SURFACE_ALREADY_REGISTERED/);
  // The pattern also fits the longer code SURFACE_METHOD_NOT_DECLARED, which is what register
  // throws.
  assert.throws(() => host.register(stage('c', undefined, { methods: ['project.get'] })), /NOT_DECLARED/);

  const first = host.currentSurfaceId(STAGE, 'a', 'scene.get', 'film', 'main');
  assert.equal(first, `film:main:${STAGE}:a@1`);
  close();
  host.register(stage('a'));
  // Editor a had number 1 and b number 2. The two refused registrations threw before the count was
  // raised, so the reopened a gets 3.
  assert.equal(host.currentSurfaceId(STAGE, 'a', 'scene.get', 'film', 'main'), `film:main:${STAGE}:a@3`);
  // The second call of the same end finds another object in the place and leaves it there.
  close();
  assert.ok(
    host.currentSurfaceId(STAGE, 'a', 'scene.get', 'film', 'main'),
    'a late end takes no later editor away',
  );
});

test('a method stays busy until its handler settles, also after its time is up', async () => {
  const { host, stage, ask } = openHost();
  const handler = Promise.withResolvers<SurfaceAcknowledgement>();
  let signal: AbortSignal | undefined;
  host.register(
    stage('a', (call) => {
      signal = call.signal;
      return call.method === 'scene.get' ? handler.promise : { ok: true, data: 1 };
    }),
  );
  // The call runs up to its handler before ask returns, so the method is busy by the next line.
  const late = ask('scene.get', 'a', 100);
  assert.equal(codeOf(await ask('scene.get')), 'busy');
  // Being busy belongs to one method of one editor, so another method still goes through.
  assert.equal(codeOf(await ask('scene.snapshot')), 'ok');
  assert.equal(codeOf(await late), 'SURFACE_TIMEOUT');
  assert.equal(codeOf(await ask('scene.get')), 'busy');
  assert.ok(host.hasActivity('film', 'main'));
  handler.resolve({ ok: true, data: 2 });
  // The flight is cleared in promise callbacks. Waiting for setImmediate lets them run first.
  await new Promise(setImmediate);
  assert.equal(host.hasActivity('film'), false);
  assert.equal(codeOf(await ask('scene.get')), 'ok');
  assert.ok(signal);
});

test('answers that are none, and errors, come back as failures', async () => {
  const { host, stage, ask } = openHost();
  // One registered editor serves all cases, because its handler calls whatever give holds at that
  // moment.
  let give: () => unknown = () => undefined;
  host.register(stage('a', () => give() as SurfaceAcknowledgement));
  const cases: [() => unknown, string][] = [
    [() => 'done', 'SURFACE_RESPONSE_INVALID'],
    [() => ({ ok: true, data: null }), 'SURFACE_RESPONSE_INVALID'],
    [() => ({ ok: true, data: 1, error: {} }), 'SURFACE_RESPONSE_INVALID'],
    [() => ({ ok: false, error: { code: 'X', message: ' ' } }), 'SURFACE_RESPONSE_INVALID'],
    [() => Promise.reject(Object.assign(new Error('gone'), { code: 'SURFACE_ABORTED' })), 'SURFACE_ABORTED'],
    [
      () => {
        // Thrown before there is a promise, so the fixed code is used and OWN is dropped. The
        // rejection in the case before keeps its own code.
        throw Object.assign(new Error(''), { code: 'OWN' });
      },
      'SURFACE_COMMAND_FAILED',
    ],
  ];
  for (const [answer, code] of cases) {
    give = answer;
    assert.equal(codeOf(await ask('scene.get')), code);
  }
  // One below the range, one above it, and a value that fails each comparison.
  for (const timeout of [99, 300_001, Number.NaN]) {
    assert.equal(codeOf(await ask('scene.get', 'a', timeout)), 'INVALID_TIMEOUT');
  }
});

test('what was read goes to methods that change nothing, and to the editor that it was read from', async () => {
  const { host, stage } = openHost();
  host.register(stage('a', ({ readAuthority }) => ({ ok: true, data: readAuthority ?? 'none' })));
  const ask = async (method: string, authority: object) =>
    codeOf(await host.executeAsync(STAGE, method, {}, 'a', 1000, 'film', authority as never, 'main'));
  const read = { projectId: 'film', nodeId: 'a', revision: 3 };
  assert.equal(await ask('scene.get', read), 'ok');
  // An extra key, a revision that is no whole number, and a card other than the selected one.
  for (const wrong of [
    { ...read, more: 1 },
    { ...read, revision: 1.5 },
    { ...read, nodeId: 'b' },
  ]) {
    assert.equal(await ask('scene.get', wrong), 'INVALID_READ_AUTHORITY');
  }
  // The same authority was accepted for scene.get. It is refused here because the manifest says
  // that this method changes something.
  assert.equal(await ask('scene.edit', read), 'INVALID_READ_AUTHORITY');
});

test('switching a plug-in off in a project ends its editors there, and on again brings them back', async () => {
  const { registry, host, stage, ask } = openHost();
  const handler = Promise.withResolvers<SurfaceAcknowledgement>();
  let signal: AbortSignal | undefined;
  const close = host.mount(
    stage('a', (call) => {
      signal = call.signal;
      return handler.promise;
    }),
  );
  // The same node id in another project has another key, so both editors can be open together.
  host.register(stage('a', undefined, { projectId: 'other' }));
  void ask('scene.get');
  registry.setEnabled(STAGE, false, 'film');
  assert.ok(signal?.aborted);
  assert.equal(codeOf(await ask('scene.get')), 'PLUGIN_DISABLED');
  assert.equal(host.list(STAGE).length, 1);
  assert.ok(host.hasActivity('film'), 'the call is still under way');
  registry.setEnabled(STAGE, true, 'film');
  assert.equal(host.list(STAGE).length, 2);
  close();
  assert.equal(host.list(STAGE).length, 1);
  // Settling the handler also clears the timer of the call, which would otherwise run on.
  handler.resolve({ ok: true, data: 1 });
});

test('long work and requests of agents keep an editor busy', () => {
  const { host, stage } = openHost();
  const place = { pluginId: STAGE, projectId: 'film', canvasId: 'main', nodeId: 'a' };
  // With no editor open in this place the answer is a function that does nothing, so it can be
  // called all the same.
  host.beginActivity(place)();
  const close = host.register(stage('a'));
  const end = host.beginActivity(place);
  assert.ok(host.hasActivity('film', 'main', 'a', STAGE));
  end();
  const surfaceId = host.currentSurfaceId(STAGE, 'a', 'scene.get', 'film', 'main')!;
  const request = { projectId: 'film', canvasId: 'main', requestId: 'r', active: true };
  // An id that fits no open editor gives the request no owner, and nothing is stored.
  host.trackRequestOwner({ ...request, surfaceIds: ['another'] });
  assert.equal(host.hasActivity('film'), false);
  host.trackRequestOwner({ ...request, surfaceIds: [surfaceId] });
  assert.ok(host.hasActivity('film'));
  host.trackRequestOwner({ ...request, surfaceIds: [], active: false });
  // This activity is left without an end on purpose of the next check: closing the editor must
  // clear it.
  host.beginActivity(place);
  assert.ok(host.hasActivity('film'));
  close();
  assert.equal(host.hasActivity('film'), false);
});
