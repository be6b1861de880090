/*
 * Takes one test project through a chain of edits and checks after each that exactly the expected
 * epoch rows rose. All steps share one store, so every step starts from the canvas and counters
 * that the one before left. The whole set of rows is compared each time, which also catches a
 * counter that rose or appeared without cause.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { readSnapshot } from '../canvases/snapshots.ts';
import { canvas, openTestProject, textNode } from '../database/test-project.ts';
import { registerEpochs, trackGeneratedAssetChange } from './generated-output-epochs.ts';
import { canonicalPatch } from './transact.ts';

test('counters rise with what they track, also when it is changed back, and never otherwise', (t) => {
  const group = { ...textNode('group', { color: '#888' }), type: 'group' };
  const store = openTestProject(t, canvas(textNode('a', { text: 'one' }), textNode('b'), group));
  const epochs = () =>
    Object.fromEntries(
      store.image.db
        .all<{ key: string; value: string }>(
          "SELECT key, value FROM meta WHERE key LIKE 'generated_output_%'",
        )
        .map(({ key, value }) => [key.slice('generated_output_'.length), value]),
    );
  // Node a is tracked under two keys, with and without its layout, so one edit can raise the first
  // and leave the second.
  const plain = 'node_epoch:["film","a"]';
  const still = 'node_epoch:["film","a","ignore-layout"]';
  const members = 'membership_epoch:["film","group"]';
  const asset = 'asset_epoch:["asset:1"]';
  const edit = (path: string, value: unknown) =>
    canonicalPatch(store, {
      expectedRevision: readSnapshot(store)!.revision,
      patch: [{ op: 'add', path, value }],
    });

  // Nothing is registered yet, so this edit must make no row. Its text is also the one that "text
  // back" returns to.
  edit('/nodes/0/data/text', 'untracked');
  assert.deepEqual(epochs(), {});
  registerEpochs(store, {
    nodes: [{ nodeId: 'a' }, { nodeId: 'a', ignoreLayout: true }],
    assetIds: ['asset:1'],
    groupIds: ['group'],
  });
  assert.deepEqual(epochs(), { [plain]: '0', [still]: '0', [members]: '0', [asset]: '0' });

  // The order matters: "text back" needs the "two" written before it. At the end the plain key
  // stands at 5, the layout-free one at 4, the other two at 1.
  const steps: [string, () => unknown, string[]][] = [
    ['text', () => edit('/nodes/0/data/text', 'two'), [plain, still]],
    ['text back', () => edit('/nodes/0/data/text', 'untracked'), [plain, still]],
    ['place', () => edit('/nodes/0/position', { x: 5, y: 5 }), [plain]],
    ['progress', () => edit('/nodes/0/data/progress', 50), []],
    ['another node', () => edit('/nodes/1/data/text', 'x'), []],
    ['member', () => edit('/nodes/1/parentId', 'group'), [members]],
    ['edge', () => edit('/edges/-', { id: 'e', sourceNodeId: 'a', targetNodeId: 'b' }), [plain, still]],
    ['settings', () => edit('/settings', { theme: 'x' }), [plain, still]],
    ['asset', () => trackGeneratedAssetChange(store, 'asset:1'), [asset]],
    ['unknown asset', () => trackGeneratedAssetChange(store, 'asset:2'), []],
  ];
  for (const [name, change, raised] of steps) {
    const expected = epochs();
    // Expected values come from the rows just before the change, so a step names only the keys it
    // raises.
    for (const key of raised) expected[key] = String(Number(expected[key]) + 1);
    change();
    assert.deepEqual(epochs(), expected, name);
  }
});
