/*
 * Checks the planning of a packaged runtime against a made-up file check instead of the disk:
 * root, missing entries and refused paths.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { planPackagedRuntime } from './runtime-plan.ts';

test('a packaged runtime is planned inside its root, and says what it lacks', () => {
  const request = {
    name: 'project-archive',
    kind: 'archive-helper',
    isPackaged: true,
    appPath: '/app',
    resourcesPath: '/resources',
    exists(path: string) {
      if (path.endsWith('locked')) throw new Error('EACCES');
      return path === '/resources/archive/manifest.json';
    },
  } as const;
  const plan = planPackagedRuntime({
    ...request,
    entries: { manifest: 'archive/manifest.json', worker: 'worker.py', other: 'locked' },
  });
  // 'locked' counts as missing too, because its check throws.
  assert.deepEqual([plan.ready, plan.missing], [false, ['worker', 'other']]);
  assert.equal(plan.entries.other?.error, 'EXISTS_CHECK_FAILED');
  assert.equal(planPackagedRuntime({ ...request, isPackaged: false, entries: {} }).root, '/app');
  // 'a/' leaves an empty last part, and backslashes separate like slashes, so the last path
  // contains '..' on every platform.
  for (const path of ['../a', 'a/./b', '/a', 'a/', '', 'a\\..\\b']) {
    assert.throws(
      () => planPackagedRuntime({ ...request, entries: { path } }),
      /^Error: RUNTIME_ENTRY_PATH_INVALID$/,
    );
  }
});
