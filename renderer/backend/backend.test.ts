/*
 * Follows the page's way to its backend with small objects made here: which object is chosen, how
 * views of it answer, which origin and route a call gets, and what happens around a call in a
 * page. Most tests hand their objects straight to the function. Two go through getLocalBackend,
 * which needs `window` and `localBackend` on globalThis; they remove both afterwards, or later
 * tests in the same process would find them. The last one reads the renderer's sources instead of
 * running them.
 */
import assert from 'node:assert/strict';
import { readdirSync, readFileSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { test } from 'node:test';
import type { OfferedBackend } from '../../config/contracts/local-backend-api.ts';
import { OPERATIONS, SERVER_OPERATIONS } from '../../config/contracts/operations/index.ts';
import { requireUnblocked } from '../persistence/persistence-registry.ts';
import { backendOrigin, isPrivateNetworkOrigin } from './backend-origin.ts';
import { selectLocalBackend } from './backend-selection.ts';
import { scopedToCanvas } from './canvas-scope.ts';
import { getLocalBackend, wholeBackend } from './local-backend.ts';
import { routeFor } from './local-backend-routes.ts';
import { testBackend } from './test-backend.ts';

test('a host bridge is never replaced; an older web client gains what it lacks', async () => {
  const bridge: OfferedBackend = { authorityDescriptor: { desktopAuthority: true } };
  // assert.fail throws when called, but selectLocalBackend catches what createClient throws and
  // would still return the bridge; the identity check is what counts here.
  const refuse = () => assert.fail('no client may be made');
  assert.equal((await selectLocalBackend(bridge, refuse)).backend, bridge);

  const client: OfferedBackend = { runtimeKind: 'web-local-backend', projectOpen: async () => null as never };
  assert.deepEqual(await selectLocalBackend(undefined, async () => client), {
    backend: client,
    source: 'client',
  });
  const older: OfferedBackend = { runtimeKind: 'web-local-backend' };
  const merged = await selectLocalBackend(older, async () => client);
  assert.equal(merged.source, 'merged');
  assert.equal(merged.backend?.projectOpen, client.projectOpen);
  // The methods went into a new object, so whoever still holds the older client sees no change in
  // it.
  assert.equal(older.projectOpen, undefined);

  // The strict comparison also proves that there is no `backend` key, not even one that is
  // undefined.
  const failed = await selectLocalBackend(undefined, () =>
    Promise.reject(new Error('local_backend_token_missing')),
  );
  assert.deepEqual(failed, { source: 'existing-fallback' });
});

test('a view of one canvas fills it in, and refuses another canvas of the same project', async () => {
  const sent: unknown[] = [];
  const record = async (payload: unknown) => void sent.push(payload);
  // Frozen on purpose: a proxy whose target is frozen may not return another value for its
  // members, so a view laid directly over this object would throw on the first wrapped method.
  const backend = Object.freeze({
    projectTransact: record,
    projectCloneNodes: record,
    canvasTextRead: record,
    projectExportFile: record,
  });
  const view = scopedToCanvas(testBackend(backend), { projectId: 'p', canvasId: 'c' });
  for (const method of ['projectTransact', 'projectCloneNodes', 'canvasTextRead']) {
    await (view as unknown as Record<string, (payload: object) => Promise<unknown>>)[method]!({
      projectId: 'p',
    });
    // pop empties the list again, so that the comparison further down sees only the two calls made
    // after this loop.
    assert.deepEqual(sent.pop(), { projectId: 'p', canvasId: 'c' }, method);
  }
  // Another project's payload passes through untouched. So does that of projectExportFile, which
  // isn't among the canvas-scoped methods, even though its project is the scope's.
  await view.projectTransact?.({ projectId: 'q' } as never);
  await view.projectExportFile!({ projectId: 'p' });
  assert.deepEqual(sent, [{ projectId: 'q' }, { projectId: 'p' }]);
  // The mismatch is thrown while the payload is being filled in, before the backend is called: it
  // comes at once and not as a rejected promise, hence throws and not rejects.
  assert.throws(() => view.projectTransact?.({ projectId: 'p', canvasId: 'd' } as never), {
    message: 'CANVAS_SCOPE_MISMATCH',
  });
});

test('an operation that a backend lacks fails by its name, in each view, and can be asked for', async () => {
  const offered = Object.freeze({ projectOpen: async () => null as never, webPageCreate: undefined });
  const backend = wholeBackend(offered as OfferedBackend);
  // One view is kept for each offered object, so callers may compare views by identity.
  assert.equal(wholeBackend(offered as OfferedBackend), backend);
  for (const view of [backend, scopedToCanvas(backend, { projectId: 'p', canvasId: 'c' })]) {
    assert.equal(await view.projectOpen({ projectId: 'p' }), null);
    // webPageCreate is present with the value undefined, and counts as lacking just as a missing
    // key does.
    const refused = { code: 'operation_unavailable', values: { operation: 'webPageCreate' } };
    await assert.rejects(view.webPageCreate({} as never), refused);
    // With several names, offers is true only if each is a function: projectOpen alone passes,
    // together with clipExport it doesn't.
    assert.deepEqual(
      [view.offers('projectOpen'), view.offers('webPageCreate'), view.offers('projectOpen', 'clipExport')],
      [true, false, false],
    );
    // News that never come are no failure, and a backend is no promise.
    view.onProjectChanged(() => assert.fail())();
    // await looks for a `then`. If the view answered that name with a failing function, as it does
    // for other unknown names, this line would reject.
    assert.equal(await view, view);
    // A trait that is missing reads as undefined. Were it a function like a missing operation, a
    // check for its presence would wrongly succeed.
    assert.equal(view.authorityDescriptor, undefined);
  }
});

test('only private networks count as the server’s own origin', () => {
  // The pairs sit on the edges of the ranges: 172.16 to 172.31 is private, so 172.32 is out;
  // 100.64 to 100.127 is in; 256 is no valid group even within 10.x. A user name in the address
  // rules out even loopback.
  const cases: [string, boolean][] = [
    ['http://192.168.1.20:4179', true],
    ['http://172.31.0.1', true],
    ['http://172.32.0.1', false],
    ['http://100.127.255.255', true],
    ['http://10.0.0.256', false],
    ['https://fabrio.example', false],
    ['http://user@127.0.0.1', false],
    ['file:///tmp', false],
  ];
  for (const [origin, expected] of cases) assert.equal(isPrivateNetworkOrigin(origin), expected, origin);
  // 'null' is what a page of opaque origin reports. It doesn't parse as a URL, so the default is
  // taken. A configured address is checked before the page's origin is looked at.
  assert.equal(backendOrigin('null'), 'http://127.0.0.1:17331');
  assert.throws(() => backendOrigin('null', 'http://example.com'), /non_loopback_forbidden/);
});

test('no id climbs out of its route', () => {
  assert.equal(routeFor('projectOpen', { projectId: 'a/b' }).path, '/api/projects/a%2Fb/open');
  // Percent-encoding turns a slash into %2F but leaves dots alone, and a URL parser resolves `..`
  // as a step upwards, so such an id has to be refused.
  assert.throws(() => routeFor('projectOpen', { projectId: '..' }), /local_backend_path_invalid/);
  // Each object inherits toString, so a plain property lookup would take it for an operation.
  assert.throws(() => routeFor('toString', {}), /local_backend_method_unknown/);
});

test('the host compares pictures, and the server where the host lacks the program for it', async (t) => {
  // Each comparison takes the next phase: the first is refused at 'readiness' and goes on to the
  // server, the second at 'input' and comes back as the host gave it.
  const phases = ['readiness', 'input'];
  const refused = (phase: string) => ({ ok: false, error: { code: 'REFUSED', phase, message: '' } });
  const localBackend = {
    authorityDescriptor: { desktopAuthority: true },
    agentBridgeOrigin: 'http://127.0.0.1:1',
    // Only 32 to 128 characters of the token alphabet are accepted; 43 fit.
    getAgentBridgeSessionToken: async () => 't'.repeat(43),
    directorModelCompare: async () => refused(phases.shift()!),
  };
  // As in a page, where both are one.
  Object.assign(globalThis, { window: globalThis, localBackend });
  t.after(() => {
    for (const name of ['window', 'localBackend']) Reflect.deleteProperty(globalThis, name);
  });
  const { mock } = t.mock.method(globalThis, 'fetch', async () => Response.json({ ok: true }));
  const request = { projectId: 'default', requestId: '', renderPath: 'a.jpg', referencePath: 'b.jpg' };
  const compare = () => getLocalBackend().directorModelCompare(request);
  assert.deepEqual(await compare(), { ok: true });
  // Noted rather than fixed at one: what matters is that the second comparison adds no fetch.
  const asked = mock.callCount();
  assert.deepEqual(await compare(), refused('input'));
  assert.equal(mock.callCount(), asked);
});

test('a window does not close in silence while a cloud service is at work on what was paid for', async (t) => {
  // Kept open by hand, so that the order is still under way when the window is asked about
  // closing.
  const { promise, reject } = Promise.withResolvers<never>();
  const localBackend = {
    authorityDescriptor: { desktopAuthority: true },
    submitMediaGeneration: () => promise,
  };
  Object.assign(globalThis, { window: globalThis, localBackend });
  t.after(() => {
    for (const name of ['window', 'localBackend']) Reflect.deleteProperty(globalThis, name);
  });
  const ordered = getLocalBackend().submitMediaGeneration({} as never);
  // Checked without an await in between: the order has to count as under way from the moment of
  // the call.
  assert.throws(() => requireUnblocked([]), /^Error: window_order_under_way$/);
  reject(new Error('refused'));
  await assert.rejects(ordered, /^Error: refused$/);
  // A refused order must release the window too, or it could not be closed any more after a
  // failure.
  requireUnblocked([]);
});

test('nobody asks whether an operation is there before he calls it', () => {
  const root = resolve(import.meta.dirname, '..');
  // The names become one alternation, so that `projectOpen?.(` and `projectOpen!(` are both found,
  // as is `getLocalBackend()?.`.
  const names = Object.keys({ ...OPERATIONS, ...SERVER_OPERATIONS }).join('|');
  // Each is there: a call that may be left out would only look as if nothing went wrong.
  const guarded = new RegExp(`\\b(?:${names})(?:\\?\\.|!)\\(|\\bgetLocalBackend\\([^()]*\\)(?:\\?\\.|!)`);
  // Tests and the backend folder itself are left out, as they handle objects that may really lack
  // a method.
  const sources = readdirSync(root, { recursive: true, encoding: 'utf8' }).filter(
    (path) => /\.tsx?$/.test(path) && !/\.test\.ts$|^backend[\\/]/.test(path),
  );
  // Compared with an empty list so that a failure names the files.
  assert.deepEqual(
    sources.filter((path) => guarded.test(readFileSync(join(root, path), 'utf8'))),
    [],
  );
});
