import assert from 'node:assert/strict';
import { execFileSync, spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import process from 'node:process';
import { createInterface } from 'node:readline';
import { test } from 'node:test';

test('a worker whose program has ended says so, and starts it anew when it is needed', async (t) => {
  const folder = mkdtempSync(join(tmpdir(), 'fabrio-speech-'));
  const model = join(folder, 'model.gguf');
  writeFileSync(model, 'GGUF');
  const program = join(import.meta.dirname, '../../stand-ins/speech-runtime/speaker.py');
  const args = [join(import.meta.dirname, 'speech-worker.mts'), program, model, '--session'];
  const worker = spawn(process.execPath, args, { stdio: ['pipe', 'pipe', 'ignore'] });
  t.after(() => {
    worker.kill();
    rmSync(folder, { recursive: true, force: true });
  });
  const answers = createInterface({ input: worker.stdout })[Symbol.asyncIterator]();
  const ask = async (request: object) => {
    worker.stdin.write(`${JSON.stringify({ requestId: 'a', ...request })}\n`);
    return JSON.parse(String((await answers.next()).value));
  };
  const prepare = () => ask({ action: 'probe', prepareRuntime: true });
  const programs = () =>
    execFileSync('ps', ['-o', 'pid=', '--ppid', String(worker.pid)], { encoding: 'utf8' }).trim();

  // This only starts the program; nothing has looked at the model yet.
  assert.equal((await ask({ action: 'probe', prepareProcess: true })).runtimeVerified, false);
  assert.equal((await prepare()).runtimeVerified, true);
  const first = programs();
  process.kill(Number(first), 'SIGKILL');
  writeFileSync(model, 'damaged');
  let answer = await prepare();
  // Until the worker notices the exit, it still answers from its loaded state. The damaged model
  // makes the first real load fail, which ends the loop.
  while (answer.ok) answer = await prepare();
  assert.equal(answer.runtimeVerified, false);
  writeFileSync(model, 'GGUF');
  const request = { action: 'generate', input: { prompt: 'hello' }, outputDirectory: folder };
  const { outputs } = await ask({ ...request, releaseSpeechRuntime: true });
  assert.ok(statSync(outputs[0].path).size > 1000);
  // The end of input ends the worker's loop, so it exits by itself with 0.
  worker.stdin.end();
  assert.deepEqual(await once(worker, 'exit'), [0, null]);
});
