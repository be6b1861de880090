/*
 * Holds the checks of ids and names to their edges: lengths, allowed characters, and the names
 * that new projects and canvases may not take. The table of values goes through a helper that
 * turns a throw into false, while the tests of the default project and of lists look at the
 * error's message, too.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  projectIdFrom,
  requireIdentifier,
  requireIdentifiers,
  requireNewCanvasId,
  requireNewProjectId,
  requirePluginId,
  requireProjectId,
  voiceName,
} from './identifiers.ts';

/**
 * Whatever is thrown counts as a refusal; its message is not looked at.
 */
function accepts(check: (value: unknown) => unknown, value: unknown): boolean {
  try {
    check(value);
    return true;
  } catch {
    return false;
  }
}

test('which ids and names pass', () => {
  const identifier = (value: unknown) => requireIdentifier(value, 'node_id');
  // A check, what it takes, what it refuses. `voiceName` looks for control characters before it
  // trims, so 'a\n' fails, while blanks around 80 letters don't count towards the length.
  const cases: [(value: unknown) => unknown, unknown[], unknown[]][] = [
    [
      requireProjectId,
      ['a', '0-_', 'a'.repeat(64), 'index'],
      ['a'.repeat(65), '_a', 'a.b', 'a:b', 'a\n', undefined],
    ],
    [identifier, ['a:b', 'a'.repeat(120)], [':a', 'a'.repeat(121), 'a\n', 5]],
    [requirePluginId, ['plugin:ab', 'PLUGIN:AB'], ['plugin:a', 'plugin:-a', 'ab', 'plugin:a_b']],
    [voiceName, ['声', ` ${'a'.repeat(80)} `], ['', '  ', 'a\tb', 'a\n', 'a'.repeat(81), null]],
    // "canvases/index.json" is the directory of the canvases: no new canvas may take that name.
    [requireNewProjectId, ['index-1'], ['index', 'Index', 'a:b']],
    [requireNewCanvasId, ['a:b'], ['INDEX', 'a/b']],
  ];
  for (const [check, good, bad] of cases) {
    for (const value of good) assert.ok(accepts(check, value), `${check.name} ${value}`);
    for (const value of bad) assert.ok(!accepts(check, value), `${check.name} ${value}`);
  }
});

test('only an absent project id stands for the default project', () => {
  assert.equal(projectIdFrom(undefined), 'default');
  assert.equal(projectIdFrom({ projectId: null }), 'default');
  // An empty text is not nullish: `??` keeps it, and the pattern refuses it.
  for (const projectId of ['', 5]) assert.throws(() => projectIdFrom({ projectId }), /project_id_invalid/);
});

test('lists of ids', () => {
  assert.deepEqual(requireIdentifiers(['b', 'a'], 'ids'), ['b', 'a']);
  assert.deepEqual(requireIdentifiers([], 'ids', 0), []);
  assert.throws(() => requireIdentifiers([], 'ids'), { message: 'ids_invalid' });
  assert.throws(() => requireIdentifiers(Array(101).fill('a'), 'ids'), { message: 'ids_invalid' });
  // Entries are checked before duplicates are looked for, so '?' decides the code although 'a'
  // stands twice.
  assert.throws(() => requireIdentifiers(['a', 'a', '?'], 'ids'), { message: 'ids_invalid' });
  assert.throws(() => requireIdentifiers(['a', 'a'], 'ids'), { message: 'ids_duplicate' });
});
