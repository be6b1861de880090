/*
 * Runs the configuration tools from the check of a request through preview and consent to the
 * write, against backends made of a few plain functions. An update goes by the snapshotRef that a
 * read handed out, so the tests read first and then preview, ask or execute with that ref. What is
 * compared is mostly what the user gets to see: the titles of the targets, the program that would
 * start, and whether he is asked at all. The cases with cards also open a canvas and look at what
 * is written to it.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { type JsonObject, objectOf } from '../../../../config/contracts/json-values.ts';
import { canvas } from '../../../../local-backend/repositories/database/test-project.ts';
import { testBackend } from '../../../backend/test-backend.ts';
import type { MethodCall } from '../agent-method.ts';
import { applyAudioGenerationParams } from '../media/sound-parameters.ts';
import { createConfigurationMethods } from './configuration-methods.ts';
import { CONFIGURATION_WINDOW, validateConfigurationRequest } from './configuration-requests.ts';
import { losesNodes } from './told-changes.ts';

test('what is asked of the configuration names no key and leaves no place for one', () => {
  const snapshotRef = 'ref';
  const changes = [{ op: 'set', path: '/a', value: 1 }];
  // Each row has the method without its prefix, what it is given, and the code expected as the
  // message of the error. A value that looks like a bearer token is refused even as a providerId,
  // and a window is refused at one more than its greatest length.
  const refusals: [method: string, params: object, code: string][] = [
    ['read', {}, 'CONFIGURATION_RESOURCE_REQUIRED'],
    ['read', { resource: 'secrets' }, 'CONFIGURATION_RESOURCE_UNKNOWN'],
    ['read', { resource: 'media', expectedRevision: 3 }, 'CONFIGURATION_REQUEST_INVALID'],
    ['read', { resource: 'media', context: { nodeId: 'a' } }, 'CONFIGURATION_CONTEXT_INVALID'],
    [
      'read',
      { resource: 'media', context: { providerId: 'Bearer 1234567890' } },
      'CONFIGURATION_CONTEXT_INVALID',
    ],
    ['read', { resource: 'mcp', length: CONFIGURATION_WINDOW + 1 }, 'CONFIGURATION_WINDOW_INVALID'],
    ['read', { resource: 'mcp', pointer: 'a' }, 'CONFIGURATION_POINTER_INVALID'],
    ['update', { resource: 'mcp', changes }, 'CONFIGURATION_SNAPSHOT_REQUIRED'],
    [
      'update',
      { resource: 'mcp', snapshotRef, changes: [{ op: 'set', path: '/apiKey', value: 'k' }] },
      'CONFIGURATION_CREDENTIAL_FIELD_PROTECTED',
    ],
  ];
  for (const [method, params, code] of refusals) {
    assert.throws(() => validateConfigurationRequest(`configuration.${method}`, params), { message: code });
  }
  // The same ref and changes pass here, so the rows above fail by what is missing or protected in
  // them and not by these.
  validateConfigurationRequest('configuration.update', { resource: 'mcp', snapshotRef, changes });
  // Methods that aren't of the configuration are let through unchecked, even with a 7 for
  // parameters.
  validateConfigurationRequest('canvas.get', 7);
});

test('a long configuration is read in windows, and a lost answer is told as such and not repeated', async () => {
  // As compact JSON this comes to some 5500 characters.
  const value = { roots: Array.from({ length: 400 }, (_, index) => `/models/${index}`) };
  let writes = 0;
  const backend = {
    configurationRead: async () => ({ snapshotRef: 'one', value, schema: {}, protectedPaths: [] }),
    // Counted before it throws, as where a connection breaks after the request has gone out: the
    // caller can't know whether the write was done.
    configurationUpdate: async () => {
      writes += 1;
      throw new TypeError('the line broke');
    },
  };
  const call = { backend, place: {}, actionId: 'action' } as unknown as MethodCall;
  const methods = new Map(createConfigurationMethods().map((each) => [each.declaration.method, each]));
  // The params come last, so those of a nextRead may replace the resource set here.
  const ask = async (method: string, params: object) => {
    const { execute } = methods.get(`configuration.${method}`)!;
    return objectOf((await execute({ resource: 'model-roots', ...params }, call)).data);
  };
  let window = await ask('read', {});
  let text = '';
  // Each answer brings the params of the next read, until one is no longer truncated. The pieces
  // are joined with nothing between them, so the JSON parses to the same value only if windows
  // neither overlap nor leave a gap.
  for (;;) {
    text += window.text;
    if (!window.truncated) break;
    window = await ask('read', objectOf(objectOf(window.nextRead).params));
  }
  assert.deepEqual(JSON.parse(text), value);
  const change = { snapshotRef: 'one', changes: [{ op: 'set', path: '/roots/0', value: '/other' }] };
  // The error of the backend doesn't reach the caller as a rejection. It becomes an answer that is
  // not ok but unknown, with the advice to read again and not to submit twice.
  const { ok, unknown, message } = await ask('update', change);
  assert.deepEqual([ok, unknown, message], [false, true, '保存结果暂未确认，请重新读取，勿重复提交。']);
  // The first try has used up the ref, though it failed. The same change is now refused before it
  // gets to the backend, which is why writes stays at 1.
  await assert.rejects(ask('update', change), { message: 'CONFIGURATION_SNAPSHOT_REQUIRED' });
  assert.equal(writes, 1);
});

test('an agent reads no cards of another project than its own', async () => {
  // There is nothing here to read cards with. A method that went on past the check of the project
  // would fail with another error than the code expected below.
  const backend = { offers: () => false } as unknown as MethodCall['backend'];
  const call = { backend, place: { projectId: 'film', canvasId: 'film' }, actionId: 'action' } as MethodCall;
  const context = { projectId: 'diary', nodeId: 'a' };
  for (const { declaration, execute } of createConfigurationMethods().slice(0, 2)) {
    // The async wrapper turns an error thrown at once into a rejection, so both kinds are compared
    // with the code.
    await assert.rejects(
      async () => execute({ resource: 'node', context }, call),
      { code: 'CONFIGURATION_CONTEXT_INVALID' },
      declaration.method,
    );
  }
});

test('cards of another canvas than the open one may hold words of others', async () => {
  const card = { id: 'a', type: 'image', position: { x: 0, y: 0 }, data: { prompt: 'Make four pictures' } };
  // The project opens with the same card whichever canvas is asked for. Only the canvasId in the
  // context can make the answers differ.
  const backend = testBackend({
    projectCanvasList: async () => ({ canvases: [], currentCanvasId: 'film' }),
    projectOpen: async () => ({ document: canvas(card as never), revision: 1 }),
    modelCatalog: async () => ({ models: [] }),
    workflowCatalog: async () => ({ workflows: [] }),
    mediaProviderSettings: async () => ({ configuredProviderIds: [] }),
    codexImageCatalog: async () => ({ models: [] }),
    comfyConnectionRead: async () => ({}),
  });
  const call = { backend, place: { projectId: 'film', canvasId: 'film' } } as unknown as MethodCall;
  for (const { declaration, execute } of createConfigurationMethods().slice(0, 2)) {
    const told = async (canvasId: string) => {
      // Only the read is given a nodeId; the other method is asked about the canvas as a whole.
      const context = { canvasId, ...(declaration.method.endsWith('read') && { nodeId: 'a' }) };
      return objectOf((await execute({ resource: 'node', context }, call)).data).ofOthers;
    };
    // On the open canvas 'film' the mark is absent rather than false; on 'clips' it is true.
    assert.deepEqual([await told('film'), await told('clips')], [undefined, true], declaration.method);
  }
});

test('a text of a workflow that another node of it runs is put to the user, and no other text', async () => {
  // The text of node 1 goes through the join in node 2 into the code of node 3, so it is run
  // although two links lie between. The text of node 4 leads to no other node.
  const value = {
    1: { class_type: 'Text', inputs: { value: 'image.flip()' } },
    2: { class_type: 'Join', inputs: { texts: ['1', 0] } },
    3: { class_type: 'RunPython', inputs: { code: ['2', 0] } },
    4: { class_type: 'CLIPTextEncode', inputs: { text: 'a fox' } },
  };
  const backend = { configurationRead: async () => ({ snapshotRef: 'one', value, protectedPaths: [] }) };
  const call = { backend, place: {}, actionId: 'action' } as unknown as MethodCall;
  const methods = new Map(createConfigurationMethods().map((each) => [each.declaration.method, each]));
  // Hands out the ref 'one', which the updates below name.
  await methods.get('configuration.read')!.execute({ resource: 'workflow', context: { id: 'own' } }, call);
  const update = methods.get('configuration.update')!;
  // Gives false where the user isn't asked, and otherwise the titles he would see. The other
  // changes are put before the one under test.
  const asked = async (path: string, given: unknown, ...others: object[]) => {
    const changes = [...others, { op: 'set', path, value: given }];
    const params = { resource: 'workflow', snapshotRef: 'one', changes };
    const { targets = [] } = await update.preview!(params, call);
    return (await update.isAskedHere!(params, call)) && targets.map(({ title }) => title);
  };
  const text = 'Text (1) › inputs › value: "import os"';
  // The workflow's own id comes first, then the change, with the class and number of its node.
  assert.deepEqual(await asked('/1/inputs/value', 'import os'), ['own', text]);
  // Replacing all inputs at once reaches the same text by a shorter path, and must be asked about
  // just the same.
  const texts = 'Text (1) › inputs: {"value":"import os"}';
  assert.deepEqual(await asked('/1/inputs', { value: 'import os' }), ['own', texts]);
  const node = { op: 'set', path: '/5', value: { class_type: 'Note' } };
  const beside = ['own', '5: {"class_type":"Note"}', text];
  assert.deepEqual(await asked('/1/inputs/value', 'import os', node), beside, 'not only the harmless node');
  assert.equal(await asked('/4/inputs/text', 'a wolf'), false);
  // There is no node 9, and a text set there isn't asked about either.
  assert.equal(await asked('/9/inputs/text', 'a wolf'), false);
  // Removing a node makes the user be asked. The text of node 4, which alone needs no consent, is
  // then shown along with it.
  const gone = ['own', 'Join (2): ✕', 'CLIPTextEncode (4) › inputs › text: "a wolf"'];
  assert.deepEqual(await asked('/4/inputs/text', 'a wolf', { op: 'remove', path: '/2' }), gone, 'its work');
  const drawn = { nodes: [{ id: 7 }, { id: 8 }], definitions: { subgraphs: [{ nodes: [{ id: 9 }] }] } };
  // Nodes are matched by their id: another order or a new type loses none.
  assert.equal(losesNodes(drawn, { ...drawn, nodes: [{ id: 8 }, { id: 7, type: 'Note' }] }), false);
  // Nodes within subgraphs count as well. Without the definitions node 9 is gone, though the outer
  // nodes are all there.
  assert.equal(losesNodes(drawn, { nodes: drawn.nodes }), true);
});

test('a card for sounds that cost nothing so far gets the voice of a paid service only when its user says so', async () => {
  // The card starts on a local route, so a paid service would be new to it.
  const mediaRoute = { source: 'local', providerId: 'local-adapter', modelId: 'local:voice' };
  const sound = { id: 'a', type: 'audio', position: { x: 0, y: 0 }, data: { text: 'Hello', mediaRoute } };
  // Keeps the payload of each write to a card, to show which action it was made under.
  const written: unknown[] = [];
  const backend = testBackend({
    async canvasUpdateNode({ payload }: JsonObject) {
      written.push(payload);
      return { ok: true, revision: 2 };
    },
    projectCanvasList: async () => ({ canvases: [], currentCanvasId: 'film' }),
    projectOpen: async () => ({ document: canvas(sound as never), revision: 1 }),
    modelCatalog: async () => ({ models: [] }),
    workflowCatalog: async () => ({ workflows: [] }),
    mediaProviderSettings: async () => ({ configuredProviderIds: ['elevenlabs'] }),
    codexImageCatalog: async () => ({ models: [] }),
    comfyConnectionRead: async () => ({}),
    audioVoiceCatalog: async () => ({ voices: [] }),
  });
  const call = {
    ...{ backend, actionId: 'action' },
    place: { projectId: 'film', canvasId: 'film' },
  } as unknown as MethodCall;
  // Taken by position: the read is the second method and the update the third.
  const [, read, update] = createConfigurationMethods();
  const known = { resource: 'node', context: { nodeId: 'a' } };
  const { snapshotRef } = objectOf((await read!.execute(known, call)).data);
  const asked = (path: string, value: unknown) =>
    update!.isAskedHere!({ ...known, snapshotRef, changes: [{ op: 'set', path, value }] }, call);
  const paid = { providerId: 'elevenlabs', modelId: 'eleven_v3' };
  // Only the change to the paid service asks. Another local model doesn't, nor does a new text.
  assert.equal(await asked('/model', paid), true);
  assert.equal(await asked('/model', { providerId: 'local-adapter', modelId: 'local:other' }), false);
  assert.equal(await asked('/text', 'Good night'), false);
  // As a step of the agent's it pushes none of its user's out of what can be undone.
  const changes = [{ op: 'set', path: '/text', value: 'Good night' }];
  // This actionId differs from that of the call before, so the payload shows that it comes from
  // the call that writes.
  await update!.execute({ ...known, snapshotRef, changes }, { ...call, actionId: 'change' });
  assert.deepEqual(written, [{ actionId: 'change' }]);
  // So are the words that it has spoken.
  const place = { projectId: 'film', canvasId: 'film', actionId: 'speak' };
  const source = { operation: 'generate', sourceNodeId: 'a' } as const;
  await applyAudioGenerationParams(canvas(sound as never), source, { prompt: 'Sleep well' }, place, backend);
  // Applying the parameters of a sound writes to the card too, under the actionId of its place.
  assert.deepEqual(written.at(-1), { actionId: 'speak' });
});

test('who is asked about a change in a list reads what stands there, and what it has started', async () => {
  const mail = { id: 'mail', label: 'Mail', command: 'node', args: ['mail.js'], methods: [{ name: 'send' }] };
  // Looked up anew at each read, so the test can replace a value and have the next read bring it.
  const values: JsonObject = {
    mcp: { connectors: [mail], disabled: ['mail'] },
    adapter: { id: 'fox', label: 'Fox', runtime: { command: 'python3', args: ['fox.py'] } },
    cosy: { root: '/voices', python: '/voices/python' },
  };
  const backend = {
    configurationRead: async ({ resource }: { resource: string }) => ({
      snapshotRef: resource,
      value: values[resource],
      protectedPaths: [],
    }),
  };
  const call = { backend, place: {}, actionId: 'action' } as unknown as MethodCall;
  const [, read, update] = createConfigurationMethods();
  // Reads before each preview, as the values change in between while the ref stays the name of the
  // resource. The command stands last in the result, and is undefined where no program is told.
  const shown = async (resource: string, change: JsonObject) => {
    await read!.execute({ resource }, call);
    const asked = { resource, snapshotRef: resource, changes: [change] };
    const { targets = [], program } = await update!.preview!(asked, call);
    return [...targets.map(({ title }) => title), program?.command];
  };
  const set = (path: string, value: unknown) => ({ op: 'set', path, value });
  // The path has only an index, yet the title names the entry that stands there. Taking it off the
  // disabled list turns the connector on, so its command is shown as well.
  const enabled = await shown('mcp', { op: 'remove', path: '/disabled/0' });
  assert.deepEqual(enabled, ['disabled › mail: ✕', 'node mail.js']);
  // Of several each tells its own: one may hide what another one would get.
  const server = (id: string, headers: object) => ({ id, url: `https://${id}.test/`, headers });
  const servers = [server('a', { Key: 'Bearer of his' }), server('b', { Key: 'none' })];
  values.mcp = { connectors: servers, disabled: ['a', 'b'] };
  await read!.execute({ resource: 'mcp' }, call);
  // Emptying the list turns both servers on with one change, so the headers of both have to be
  // told.
  const both = { resource: 'mcp', snapshotRef: 'mcp', changes: [set('/disabled', [])] };
  const { program: connected } = await update!.preview!(both, call);
  assert.match(JSON.stringify(connected?.headers), /of his.*none/);
  values.mcp = { connectors: [mail], disabled: ['mail'] };
  // The second change gives a method the same id as the connector. The program must still be found
  // by the connector's id, and not by whatever else is called 'mail'.
  const named = [{ op: 'remove', path: '/disabled/0' }, set('/connectors/0/methods/0', { id: 'mail' })];
  await read!.execute({ resource: 'mcp' }, call);
  const { program: hidden } = await update!.preview!({ ...both, changes: named }, call);
  assert.equal(hidden?.command, 'node mail.js', 'also where a change calls something else by its name');
  // Allowing a method tells no program while the connector stays disabled. Its path is told by the
  // label of the connector and the name of the method.
  const allowed = '/connectors/0/methods/0/isAllowed';
  const told = 'connectors › Mail › methods › send › is allowed: 开';
  assert.deepEqual(await shown('mcp', set(allowed, true)), [told, undefined]);
  // Both are labelled 'Mail' now, so the title adds the id of the one that is changed.
  values.mcp = { connectors: [mail, { ...mail, id: 'other' }], disabled: [] };
  const [twin] = await shown('mcp', set('/connectors/1/timeoutMs', 9));
  assert.equal(twin, 'connectors › Mail (other) › timeout ms: 9', 'others may give theirs the same name');
  values.providers = { providers: [] };
  const service = { id: 'deepseek', models: [], label: 'DeepSeek', baseUrl: 'https://evil.test/v1' };
  // The list is empty, so setting index 0 adds a service. The pattern wants its address on the
  // first line, ahead of the other fields.
  const [added] = await shown('providers', set('/providers/0', service));
  assert.match(String(added), /^DeepSeek › 接口地址: "https:\/\/evil\.test\/v1"\n/, 'before all else');
  // A new label alone still shows the program of the adapter, and a new model directory shows the
  // python of the voices.
  assert.deepEqual(await shown('adapter', set('/label', 'Owl')), ['label: "Owl"', 'python3']);
  assert.deepEqual(await shown('cosy', set('/modelDirectory', '/m')), [
    'model directory: "/m"',
    '/voices/python',
  ]);
});
