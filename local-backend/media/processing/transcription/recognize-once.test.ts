/*
 * Runs recognizeAudioFile twice in child processes over the same folder, with a transcriber that
 * answers at once. The first process may write only very small files, and the identity, with a
 * voice of 4000 characters, does not fit, so it fails with EFBIG. The second has no limit and must
 * still print the words, which shows that a failed write leaves nothing behind that blocks
 * listening again.
 */
import assert from 'node:assert/strict';
import { spawnSync } from 'node:child_process';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { sha256 } from '../../../files/catalog-files.ts';

/** Listens to a recording in the folder, and prints its words. */
const PROGRAM = `
  const [module, root, sha256] = process.argv.slice(1);
  const { recognizeAudioFile } = await import(module);
  const model = { engine: 'ours', sha256: 'm' };
  const binding = { root, workDir: root + '/work', identity: { voice: 'x'.repeat(4000) }, recipe: {}, model };
  const run = {
    progress() {},
    tell() {},
    transcode: async () => {},
    transcriber: {
      resolveRuntime: async () => {},
      transcribe: async () => ({ cues: [{ start: 0, end: 1, text: 'Hello.' }], engine: 'ours', modelSha256: 'm' }),
    },
  };
  const recording = { file: root + '/anna.wav', sha256, duration: 2 };
  console.log((await recognizeAudioFile(binding, recording, run)).text);`;

test('a disk that was full when a recording was listened to is no reason not to listen again', (t) => {
  const root = mkdtempSync(join(tmpdir(), 'fabrio-heard-'));
  t.after(() => rmSync(root, { recursive: true }));
  writeFileSync(join(root, 'anna.wav'), 'sound');
  const module = join(import.meta.dirname, 'recognize-once.ts');
  const args = ['--input-type=module', '-e', PROGRAM, module, root, sha256('sound')];
  // The limit is set in a shell because it holds for the process that sets it and its children.
  // exec then replaces the shell with Node: "$0" is its path and "$@" its arguments.
  const listen = (limit: string) =>
    spawnSync('sh', ['-c', `ulimit -f ${limit}; exec "$0" "$@"`, process.execPath, ...args], {
      encoding: 'utf8',
    });
  // A kilobyte at the most, in each file.
  assert.match(listen('1').stderr, /EFBIG/);
  const { stdout, stderr } = listen('unlimited');
  assert.equal(stdout, 'Hello.\n', stderr);
});
