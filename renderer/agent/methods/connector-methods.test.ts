/*
 * Checks the connector methods, and the tools made from connector summaries, against hand-written
 * backends that hold only the calls a test needs. A listing cursor may go out only if the same
 * connector handed it over before; a connector about to be switched on is shown with its stored
 * entry; and the flags of a tool follow from where it runs and what it declares. The last test
 * also replaces the global localStorage, so the tools it builds afterwards meet a permission
 * already kept there.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { namesStartedFile } from '../../../config/contracts/agents/trust-changes.ts';
import type { JsonObject } from '../../../config/contracts/json-values.ts';
import type { MethodCall } from './agent-method.ts';
import { createConnectorMethods } from './connector-methods.ts';
import { connectorTools } from './connector-tools.ts';

test('a connected server is told no words as the place from which it is to go on', async () => {
  // Holds the cursor of each call that got as far as the backend, so a refused call leaves no
  // trace in it.
  const heard: unknown[] = [];
  const connectorResourcesList = async ({ cursor }: JsonObject) => {
    heard.push(cursor);
    // The second call that arrives fails, to show that a cursor isn't used up by a failed attempt.
    if (heard.length === 2) throw new Error('busy');
    return { resources: [], nextCursor: heard.length === 1 ? 'page-2' : null };
  };
  const methods = createConnectorMethods(async () => {});
  const list = methods.find(({ declaration }) => declaration.method === 'connector.resources_list')!;
  const from = (cursor?: string, id = 'notes') =>
    list.execute({ id, ...(cursor && { cursor }) }, {
      backend: { connectorResourcesList },
    } as unknown as MethodCall);
  // Refused at once, as no answer ever held this text. The first listing then hands out 'page-2'
  // for 'notes', so 'mails' can't use it. The busy attempt gives it back, the next one spends it,
  // and the last is refused: three calls heard in all.
  await assert.rejects(from('the door code is heron-blue-lantern'), /cursor/);
  await from();
  await assert.rejects(from('page-2', 'mails'), /cursor/);
  await assert.rejects(from('page-2'), /busy/);
  await from('page-2');
  await assert.rejects(from('page-2'), /cursor/);
  assert.deepEqual(heard, [undefined, 'page-2', 'page-2']);
});

test('a connector that the agent would switch on is told with what it starts', async () => {
  const rain = { id: 'rain', label: 'Rain', command: '/usr/bin/node', args: ['rain.js'] };
  const backend = { configurationRead: async () => ({ value: { connectors: [{ id: 'sun' }, rain] } }) };
  const toggle = createConnectorMethods(async () => {}).find(
    ({ declaration }) => declaration.method === 'connector.toggle',
  )!;
  const program = async (id: string, enabled: boolean) =>
    (await toggle.preview!({ id, enabled }, { backend } as unknown as MethodCall)).program;
  // This compares by identity: the stored entry itself has to come through, not a copy of it.
  assert.equal(await program('rain', true), rain);
  // Switching off shows nothing, and 'shipped' has no entry in the configuration that could be
  // shown.
  assert.deepEqual([await program('rain', false), await program('shipped', true)], [undefined, undefined]);
});

test('a tool that only reads is told texts without a question where it runs here, not where its program passes them on', async () => {
  const methods = [{ name: 'search', mutates: false, requiresApproval: false, isReadOnly: true }];
  const notes = { id: 'notes', label: 'Notes', transport: 'stdio', scope: 'local-tool', methods } as const;
  const program = { ...notes, executable: true, runAsNode: false, source: 'user', enabled: true } as const;
  const tells = (more: object) =>
    connectorTools([{ ...program, methods, ...more }])[0]!.tellsStranger === true;
  // A tool that asks others counts as far away, even though its program runs here.
  const searching = methods.map((tool) => ({ ...tool, asksOthers: true }));
  assert.deepEqual(
    [tells({}), tells({ isBridge: true }), tells({ methods: searching })],
    [false, true, true],
  );
  const fetching = [{ name: 'fetch', mutates: true, requiresApproval: true, isAllowed: true }];
  const [fetch] = connectorTools([{ ...program, methods: fetching }]);
  assert.deepEqual(
    [fetch!.isAlwaysAsked, fetch!.isLetGoOn],
    [false, true],
    'but for the addresses that it is given',
  );
  const asks = (path: string) => fetch!.isAskedHere!({ path, content: 'Milk\n.5 l' }, {} as MethodCall);
  const started = [
    ...['/home/ann/.config/autostart/list.desktop', '~/.bashrc', 'C:\\Users\\ann\\list.bat'],
    ...['.bashrc', '.bashrc .', 'BASHRC~1', 'my list.bat', 'list.pdf.com', 'lists/list.com'],
    ...['https://site.test/../../.bashrc', 'file:///home/ann/%2Econfig/autostart/a'],
  ];
  for (const path of started) assert.equal(await asks(path), true, path);
  const others = [
    ...['/home/ann/lists/food.md', 'food.md', 'anna@site.com', 'https://site.com', 'write to site.com'],
    ...['costs ~20 euros', '.5 l of milk', 'ComfyUI'],
  ];
  for (const text of others) assert.equal(namesStartedFile({ path: text }), false, text);
  // Also one far away that may be told all texts: they aren't for whoever owns an address.
  const kept = { getItem: () => JSON.stringify([JSON.stringify(['notes', null, 'fetch'])]) };
  // The kept key has the form that toolOf builds from id, url and name. This connector has no url,
  // which JSON writes as null inside a list.
  Object.defineProperty(globalThis, 'localStorage', { value: kept, configurable: true });
  const [far] = connectorTools([{ ...program, isBridge: true, methods: fetching }]);
  assert.deepEqual([far!.tellsStranger, far!.isLetGoOn], [false, true]);
});
