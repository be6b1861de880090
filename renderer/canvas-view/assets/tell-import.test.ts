/*
 * Holds an import open with a promise that the test resolves itself, and looks at the exit guard
 * before and after.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { hasExitGuard } from '../../persistence/persistence-registry.ts';
import { tellImport } from './tell-import.ts';

test('a window doesn’t close on files that were dropped and are still being looked at', async () => {
  const { promise, resolve } = Promise.withResolvers<void>();
  const told = tellImport(1, async () => {
    await promise;
    return { placements: [], refused: [] };
  });
  // Nothing was awaited yet, so the guard must be registered synchronously within the call.
  assert.ok(hasExitGuard());
  resolve();
  await told;
  assert.ok(!hasExitGuard());
});
