/*
 * Starts the test runner on an endless test that has itself started a detached `sleep`, then ends
 * the runner with SIGTERM. The test file writes the id of that program into a note, which tells
 * when to send the signal and whose end to wait for.
 */
import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { until } from '../journeys/until.ts';
import { isProcessAlive } from '../local-backend/processes/process-alive.ts';

test('tests that are ended leave no program behind that they have started', async (t) => {
  const folder = mkdtempSync(join(tmpdir(), 'fabrio-ended-tests-'));
  t.after(() => rmSync(folder, { recursive: true, force: true }));
  const [file, note] = [join(folder, 'endless.test.cjs'), join(folder, 'pid')];
  writeFileSync(
    file,
    `const window = require('node:child_process').spawn('sleep', ['60'], { stdio: 'inherit', detached: true });
     require('node:fs').writeFileSync(${JSON.stringify(note)}, String(window.pid));
     require('node:test').test('endless', () => new Promise(() => setTimeout(() => {}, 60_000)));`,
  );
  // With the variable of the outer test run inherited, the inner runner would take itself for part
  // of it.
  const run = spawn(process.execPath, [join(import.meta.dirname, 'run-test-files.ts'), '1', '60000'], {
    stdio: ['pipe', 'ignore', 'inherit'],
    env: { ...process.env, NODE_TEST_CONTEXT: undefined },
  });
  t.after(() => run.kill('SIGKILL'));
  run.stdin.end(file);
  await until(() => existsSync(note) && readFileSync(note, 'utf8'), 'the program');
  run.kill('SIGTERM');
  // Code 1 and no signal: the runner handled SIGTERM and ended by itself.
  assert.deepEqual(await once(run, 'exit', { signal: AbortSignal.timeout(20_000) }), [1, null]);
  await until(() => !isProcessAlive(Number(readFileSync(note, 'utf8'))), 'its end');
});
