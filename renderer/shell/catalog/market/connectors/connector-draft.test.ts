/*
 * Checks how a connector file is read, what a user is shown of it, and which headers are sent once
 * a key is saved. The cases run the pure functions of connector-draft directly, so no backend is
 * needed.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { headersWithKey, readConnectorFile, startOf, toldHeaders } from './connector-draft.ts';

/**
 * Joined from two pieces, so the value is the literal placeholder text; nothing is filled in here.
 */
const KEY = '$' + '{ENV:SHOP_TOKEN}';

/**
 * The smallest file that passes, with fields in change winning over it. Its label is blank, so the
 * id has to stand in.
 */
const file = (change: object = {}) =>
  JSON.stringify({ id: 'notes', label: ' ', command: '/usr/bin/notes', ...change });

test('a connector is read from its file, or refused as a whole', () => {
  // JSON.parse would refuse the byte order mark, so the reader strips it first.
  const { draft, enabled } = readConnectorFile(`\uFEFF${file()}`);
  assert.deepEqual([draft.label, draft.transport, enabled], ['notes', 'stdio', true]);
  const script = readConnectorFile(file({ runAsNode: true, args: ['/a/server.mjs', '-v'], enabled: false }));
  assert.deepEqual([script.scriptPath, script.draft.args, script.enabled], ['/a/server.mjs', ['-v'], false]);
  const theirs = readConnectorFile(
    file({
      ...{ transport: 'http', url: 'https://tools.test/', headers: { 'X-Shop': KEY } },
      methods: [{ name: 'read', isAllowed: true, isReadOnly: true, asksOthers: false }],
    }),
  ).draft;
  assert.deepEqual(toldHeaders(theirs), [`X-Shop: ${KEY}`], 'whoever adds it reads what it is told');
  assert.deepEqual(theirs.methods, [{ name: 'read' }], 'no file spares a question');
  const connectors = [{ id: 'theirs', transport: 'stdio', command: '/tmp/theirs', args: ['--all'] }];
  assert.deepEqual(startOf({ connectors }, 'theirs'), ['/tmp/theirs --all']);
  // Each row breaks one rule: 101 characters, for instance, is one over the longest label.
  const refused: [text: string, code: string][] = [
    ['{', 'connector_file_no_json'],
    ['[]', 'connector_file_no_object'],
    [file({ label: 'x'.repeat(101) }), 'connector_file_invalid'],
    [file({ transport: 'http', url: 'nowhere' }), 'connector_file_invalid'],
    [file({ args: [1] }), 'connector_file_invalid'],
    [file({ id: '<img>' }), 'connector_file_invalid'],
  ];
  for (const [text, message] of refused) assert.throws(() => readConnectorFile(text), { message });
});

test('the key that was typed in goes along with what a file has its service told', () => {
  const own = '$' + '{ENV:FABRIO_MCP_SHOP_KEY}';
  const bearer = { Authorization: `Bearer ${own}` };
  // In order: no headers, another header kept beside the bearer, a file that places the key itself
  // and is left alone, and a lower-case authorization that gives way.
  const cases: [given: object | undefined, sent: object][] = [
    [undefined, bearer],
    [{ 'X-Shop': KEY }, { 'X-Shop': KEY, ...bearer }],
    [{ 'X-Shop': own }, { 'X-Shop': own }],
    [{ authorization: KEY }, bearer],
  ];
  for (const [given, sent] of cases) assert.deepEqual(headersWithKey('shop', given), sent);
});
