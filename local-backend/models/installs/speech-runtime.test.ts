// The archive of a runtime is downloaded code: nothing of it may land elsewhere, and none of it counts before it is proven.
import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { createHash } from 'node:crypto';
import {
  cpSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import type { DownloadFile } from '../sources/pinned-download.ts';
import { deploySpeechRuntime } from './speech-runtime.ts';

const PROGRAM = 'a program';
/**
 * Gives the digest of a text in hex, the form in which a runtime lists its files.
 */
const digest = (text: string) => createHash('sha256').update(text).digest('hex');

/**
 * Builds a temporary home with a worker, two programs of the same name and an empty package
 * folder, and puts the environment back afterwards.
 */
function setUp(t: TestContext) {
  const home = mkdtempSync(join(tmpdir(), 'fabrio-runtime-'));
  const { SystemRoot } = process.env;
  t.after(() => {
    rmSync(home, { recursive: true, force: true });
    // Assigning undefined to an environment variable would store the text "undefined", so one that
    // was missing is deleted.
    if (SystemRoot === undefined) delete process.env.SystemRoot;
    else process.env.SystemRoot = SystemRoot;
  });
  mkdirSync(join(home, 'System32'));
  // tarTool goes by SystemRoot wherever that is an absolute path. This link leads it to the real
  // tar.
  symlinkSync('/usr/bin/tar', join(home, 'System32', 'tar.exe'));
  process.env.SystemRoot = home;
  for (const folder of ['package', 'bin', 'other']) mkdirSync(join(home, folder));
  for (const name of ['worker.mts', 'bin/speak', 'other/speak']) writeFileSync(join(home, name), PROGRAM);
  const deploy = (archived: readonly string[], more: object = {}) => {
    // With -P, tar keeps leading slashes and ".." in the names. Without it they would be stripped,
    // and the bad archives would turn into good ones.
    execFileSync('tar', ['-czPf', join(home, 'archive'), '-C', home, ...archived], { stdio: 'ignore' });
    // Stands in for the network and checks no digest, so each failure below comes from the
    // deployment itself.
    const download: DownloadFile = async (_, path) => {
      cpSync(join(home, 'archive'), path);
      return { ok: true, status: 'downloaded', path, bytes: 1 };
    };
    // The sha256 is of the word "archive", not of the file. It is only written to the receipt and
    // compared with it later.
    const runtime = {
      ...({ id: 'runtime', kind: 'speech-cpp', platform: process.platform, arch: process.arch } as const),
      url: 'https://host/archive',
      filename: 'archive',
      sha256: digest('archive'),
      bytes: 1,
      executable: 'speak',
      artifacts: { speak: digest(PROGRAM) },
      ...more,
    };
    return deploySpeechRuntime(join(home, 'package'), runtime, join(home, 'worker.mts'), download);
  };
  return { home, deploy, left: () => readdirSync(join(home, 'package')) };
}

test('an archive that reaches outside, or holds something else, is never installed', async (t) => {
  const { deploy, left } = setUp(t);
  // In turn: a path that climbs out, an absolute path, two programs of the wanted name, none of
  // that name, and one whose content differs from its digest.
  const faults: [code: string, archived: string[], more?: object][] = [
    ['MODEL_RUNTIME_ARCHIVE_PATH_INVALID', ['bin/speak', '--transform=s,^other,../..,', 'other/speak']],
    ['MODEL_RUNTIME_ARCHIVE_PATH_INVALID', ['--transform=s,^,/,', 'bin/speak']],
    ['MODEL_RUNTIME_EXECUTABLE_MISSING', ['bin/speak', 'other/speak']],
    ['MODEL_RUNTIME_EXECUTABLE_MISSING', ['worker.mts']],
    ['MODEL_RUNTIME_FILE_HASH_MISMATCH', ['bin/speak'], { artifacts: { speak: digest('another') } }],
  ];
  for (const [code, archived, more] of faults) {
    await assert.rejects(deploy(archived, more), { code });
    // The staging folder is gone and no runtime folder has appeared. The archive stays, as it is
    // removed only after success.
    assert.deepEqual(left(), ['archive'], code);
  }
});

test('a runtime is unpacked once; what an interruption left of one makes room', async (t) => {
  const { home, deploy, left } = setUp(t);
  // A runtime folder without a receipt, as a broken attempt would leave it.
  mkdirSync(join(home, 'package', 'runtime', 'half'), { recursive: true });
  const { executable, worker } = await deploy(['bin/speak']);
  assert.deepEqual(
    [executable, worker].map((path) => readFileSync(path, 'utf8')),
    [PROGRAM, PROGRAM],
  );
  assert.deepEqual(left(), ['runtime']);
  assert.deepEqual(readdirSync(join(home, 'package', 'runtime')).sort(), [
    'bin',
    'installation.json',
    'worker.mts',
  ]);
  // This archive holds the program under "other", yet the answer still names "bin", so the first
  // runtime was used and nothing was unpacked.
  assert.deepEqual(await deploy(['other/speak']), { executable, worker });
  // Another digest for the same runtime id is refused. The runtime in place isn't replaced.
  await assert.rejects(deploy(['bin/speak'], { sha256: digest('a later archive') }), {
    code: 'MODEL_RUNTIME_RECEIPT_INVALID',
  });
});
