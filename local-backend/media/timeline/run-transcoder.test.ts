/*
 * Records the timeout that runFirstAble passes on; Node's own executable serves as candidate
 * because only existing files are tried.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { runFirstAble } from './run-transcoder.ts';

test('the export of a long film is given an hour', async () => {
  const given: unknown[] = [];
  await runFirstAble(
    [process.execPath],
    [],
    async (_program, _args, { timeout }) => given.push(timeout) as never,
    {},
  );
  assert.deepEqual(given, [3_600_000]);
});
