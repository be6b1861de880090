// The members that a page gets, over a recording way to the host.
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { participatesInExitSave } from '../config/contracts/exit-persistence.ts';
import { CHANNELS } from '../config/contracts/ipc-channels.ts';
import type { Messaging } from './messaging.ts';
import { createRendererPersistenceBridge } from './persistence-bridge.ts';
import { createWindowBridgeApi } from './window-bridge-api.ts';

/**
 * Builds a host in memory. Calls by invoke and send land in one list in their order, so a test can
 * compare the whole traffic. An answer is looked up by channel and gets only the first argument; a
 * channel without one resolves to undefined.
 */
function openHost(answers: Record<string, (payload: never) => unknown> = {}) {
  const sent: unknown[][] = [];
  const listeners = new Map<string, Set<(payload: unknown) => void>>();
  const messaging: Messaging = {
    async invoke(channel, ...args) {
      sent.push([channel, ...args]);
      return answers[channel]?.(args[0] as never);
    },
    send: (channel) => void sent.push([channel]),
    on(channel, listener) {
      const those = listeners.get(channel) ?? new Set();
      listeners.set(channel, those.add(listener));
      return () => those.delete(listener);
    },
    values: {},
    takeLentFile: () => undefined,
    // Only a file named 'picked' has a path; any other name gives the empty string, like a file
    // without a place on disk.
    filePath: async (file) => (file.name === 'picked' ? '/picked' : ''),
  };
  const emit = (channel: string, payload: unknown) => {
    for (const listener of listeners.get(channel) ?? []) listener(payload);
  };
  return { sent, messaging, emit };
}

test('every operation has its member, and each channel serves one kind of call', () => {
  const host = openHost();
  const { members } = createRendererPersistenceBridge(host.messaging);
  const names = Object.keys({ ...createWindowBridgeApi(host.messaging), ...members });
  // A floor and not an exact count: it catches a table that came out nearly empty, while new
  // operations need no change here.
  assert.ok(names.length > 300);
  const channels = Object.values(CHANNELS);
  // Keeps each repeated occurrence after the first, so a single entry means that one channel
  // stands under exactly two names.
  const twice = channels.filter((channel, index) => channels.indexOf(channel) !== index);
  assert.deepEqual(twice, ['project:asset-reveal']);
});

test('members send what their channel expects', async () => {
  const { sent, messaging } = openHost();
  const api = createWindowBridgeApi(messaging);
  const relink = { projectId: 'p', assetId: 'a', expectedRevision: 1 };
  await api.projectTransact({ projectId: 'p' });
  // The cast allows an argument that the type does not have. The expected traffic shows the
  // channel alone, so the argument was dropped.
  await (api.closeWorkspaceWindow as (event: unknown) => Promise<unknown>)('a click');
  await api.modelCatalog('image', 'all');
  await api.checkMediaReadability(['a']);
  await api.checkMediaReadability(['a'], 'p');
  await api.projectRelinkAssetFromFile({ ...relink, file: new File([], 'picked') });
  // This call leaves no entry in the list below, which proves that the host is not asked without a
  // path.
  assert.equal(await api.projectRelinkAssetFromFile({ ...relink, file: new File([], 'made') }), null);
  const off = api.onModelProductConfigurationChanged(() => {});
  off();
  // The second call must add nothing: the list ends with a single unsubscribe.
  off();
  assert.deepEqual(sent, [
    ['project:transact', { projectId: 'p' }],
    ['window:close'],
    ['model-catalog:get', 'image', 'all'],
    ['media:check-readability', ['a']],
    ['media:check-project-readability', { inputs: ['a'], projectId: 'p' }],
    ['project:asset-relink-path', { ...relink, sourcePath: '/picked' }],
    ['model-products:subscribe'],
    ['model-products:unsubscribe'],
  ]);
});

test('an asset is read in chunks that belong together', async () => {
  const bytes = Uint8Array.from({ length: 25 }, (_, index) => index);
  // Reassigned further down; the answer reads the variable at each call, so the same host then
  // describes another asset.
  let info: object = { size: 25, chunkBytes: 10, version: '1', mimeType: 'image/png' };
  const { sent, messaging } = openHost({
    'project:asset-info': () => info,
    'project:asset-chunk': ({ offset, length }: { offset: number; length: number }) => ({
      offset,
      size: length,
      base64: bytes.subarray(offset, offset + length).toBase64(),
    }),
  });
  const { projectReadWebFile: read } = createWindowBridgeApi(messaging);
  const file = await read({ projectId: 'p', assetKey: 'a' });
  assert.deepEqual([file.type, await file.bytes()], ['image/png', bytes]);
  // The third chunk starts at 20 and has only 25 - 20 = 5 bytes left. It carries the version from
  // the info, and no previewOnly, since the request did not ask for it.
  assert.deepEqual(sent.at(-1), [
    'project:asset-chunk',
    { projectId: 'p', assetId: 'a', offset: 20, length: 5, version: '1' },
  ]);

  sent.length = 0;
  // One byte below the size of 25, the closest limit that has to refuse.
  await assert.rejects(read({ projectId: 'p', assetKey: 'a', maxBytes: 24 }), /PROJECT_ASSET_SIZE_LIMIT/);
  const signal = AbortSignal.abort();
  await assert.rejects(read({ projectId: 'p', assetKey: 'a', signal }), { name: 'AbortError' });
  info = { size: 0, chunkBytes: 10, version: '1' };
  await assert.rejects(read({ projectId: 'p', assetKey: 'a' }), /PROJECT_ASSET_INFO_INVALID/);
  // The info claims 30 bytes where 25 exist. The third answer states a size of 10 but decodes to 5
  // bytes, so only the check of the decoded length can notice it.
  info = { size: 30, chunkBytes: 10, version: '1' };
  await assert.rejects(read({ projectId: 'p', assetKey: 'a' }), /PROJECT_ASSET_CHUNK_INVALID/);
});

test('a drain waits for the calls under way, however they end, and for no later ones', async () => {
  const first = Promise.withResolvers<void>();
  const later = Promise.withResolvers<void>();
  // Each transact call takes the next promise, so the first call hangs on first and the second on
  // later.
  const waits = [first.promise, later.promise];
  const host = openHost({ 'project:transact': () => waits.shift() });
  const { messaging, members } = createRendererPersistenceBridge(host.messaging);
  const api = createWindowBridgeApi(messaging);
  assert.deepEqual(await members.workspacePersistenceDrainAccepted({ token: 't' }), {
    acceptedRevision: 0,
    waitedFor: 0,
  });

  // The rejection is expected before it is caused, so that it never counts as unhandled.
  const refused = assert.rejects(api.projectTransact({}), /disk full/);
  // Started between the two calls, so it has to wait for the first alone.
  const drained = members.workspacePersistenceDrainAccepted({ token: 't' });
  api.projectTransact({});
  // These three are under way as well when the count is read, yet it stays at 2: they are not
  // among the calls a drain waits for.
  for (const quiet of [api.runtimeStatus, api.reloadWorkspaceWindow, api.closeWorkspaceWindow]) quiet();
  assert.equal(members.workspacePersistencePendingCount(), 2);
  first.reject(new Error('disk full'));
  await refused;
  // Both calls were accepted by the time the drain ends, hence revision 2, but it waited for one.
  // That this one failed does not fail the drain.
  assert.deepEqual(await drained, { acceptedRevision: 2, waitedFor: 1 });
  assert.equal(members.workspacePersistencePendingCount(), 1);
});

test('a drain ends with its attempt, with its time, or when nobody listens any more', async (context) => {
  context.mock.method(console, 'warn', () => {});
  // The call never settles, so a drain here can only end by one of the other ways.
  const host = openHost({ 'project:transact': () => new Promise(() => {}) });
  const { messaging, members } = createRendererPersistenceBridge(host.messaging, { timeoutMs: 20 });
  createWindowBridgeApi(messaging).projectTransact({});
  const drain = (token: string) => members.workspacePersistenceDrainAccepted({ token });
  const off = members.onWorkspacePersistenceComplete(() => {});

  const [abandoned, other] = [assert.rejects(drain('a'), /已取消/), assert.rejects(drain('b'), /超时/)];
  // Without committed: false this event does not cancel drain b, which runs into its 20 ms
  // instead. The next event cancels a by its token.
  host.emit('window:persistence-complete', { token: 'b' });
  host.emit('window:persistence-complete', { token: 'a', committed: false });
  await Promise.all([abandoned, other]);
  const unobserved = assert.rejects(drain('c'), /观察已结束/);
  // Taking away the only listener ends the drain that is still open; the repeated call must do no
  // harm.
  off();
  off();
  await unobserved;
  await assert.rejects(drain('x'.repeat(257)), /请求无效/);
});

test('the closing waits for every call that is not known to go its own way', () => {
  // 'new' stands for a channel nobody has classified: it is waited for.
  const waited = ['project:transact', 'settings:update:apply', 'new'];
  const others = [
    'runtime:status',
    'project:save-backup',
    'clip:export',
    'model-source:download',
    'model-catalog:get',
    'model-adapter:generate',
  ];
  // The others come first, so the result equals waited only if each of them is filtered out and
  // the order is kept.
  assert.deepEqual([...others, ...waited].filter(participatesInExitSave), waited);
});
