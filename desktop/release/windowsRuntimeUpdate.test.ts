/*
 * Runs the deployment, its rollback and the recovery after a crash against small text files in a
 * temporary folder that stand for an installation and an update. beforeEach builds both anew and
 * derives the plan from their hashes, so a test makes a mismatch by changing a file or a field
 * afterwards. Failures are provoked through the injected process list, which also serves as a hook
 * at known moments, and crashes through a child process that is stopped at a named step and
 * killed. The outcome is mostly judged by comparing manifests taken before and after.
 */
import assert from 'node:assert/strict';
import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterEach, beforeEach, test } from 'node:test';
import { errorCode } from '../../local-backend/files/error-code.ts';
import { completeRuntimeManifest, requireSameRuntime } from './runtime-manifest.ts';
import type { RuntimeUpdatePlan } from './updates/update-plan.ts';
import { sha256File } from './windowsRuntimeFilesystem.ts';
import { recoverInterruptedSwap } from './windowsRuntimeSwap.ts';
import { applyAuthenticatedWindowsRuntime, restorePreviousWindowsRuntime } from './windowsRuntimeUpdate.ts';

let folder: string;
let root: string;
let stage: string;
let runtime: string;
let plan: RuntimeUpdatePlan;
/**
 * Reads root when it is called, not when it is defined, because beforeEach assigns another folder
 * for each test.
 */
const at = (...parts: string[]) => join(root, ...parts);

beforeEach(async () => {
  folder = mkdtempSync(join(tmpdir(), 'fabrio-update-'));
  root = join(folder, 'Fabrio');
  stage = join(folder, 'verified-updates/candidate-a1');
  runtime = join(stage, 'candidate-runtime');
  write(at('Fabrio.exe'), 'launcher 1');
  writeRuntime(at('current'), '1');
  writeRuntime(runtime, '2');
  write(join(stage, 'verified-launcher.exe'), 'launcher 2');
  // The hashes are taken from the files just written, so this plan fits as it stands. Of the
  // manifest only the version is filled in, hence the cast.
  plan = {
    installationRoot: root,
    installedExecutable: at('current/Fabrio.exe'),
    currentVersion: '1.0.0',
    manifest: { version: '2.0.0' } as RuntimeUpdatePlan['manifest'],
    sourceSha256: await sha256File(at('current/Fabrio.exe')),
    launcherSha256: await sha256File(at('Fabrio.exe')),
    expectedFiles: await completeRuntimeManifest(runtime),
    releaseLauncherSha256: await sha256File(join(stage, 'verified-launcher.exe')),
  };
});
afterEach(() => rmSync(folder, { recursive: true, force: true }));

function write(path: string, content: string): void {
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, content);
}

function writeRuntime(target: string, version: string): void {
  write(join(target, 'Fabrio.exe'), `program ${version}`);
  write(join(target, 'resources/app.mjs'), `host ${version}`);
  // Tells an order by folders from one by plain strings: "-" sorts before "/", so a plain sort
  // would put this file ahead of resources/app.mjs, while the first test expects it after.
  write(join(target, 'resources-like.txt'), 'after the folder');
  // Must not show up in a manifest, which lists files only.
  mkdirSync(join(target, 'empty'));
}

const running = () => [
  readFileSync(at('Fabrio.exe'), 'utf8'),
  readFileSync(at('current/Fabrio.exe'), 'utf8'),
];
const apply = () => applyAuthenticatedWindowsRuntime({ plan, runtime, stage });

test('a manifest lists files by their place, and no links', async () => {
  const files = await completeRuntimeManifest(runtime);
  assert.deepEqual(
    files.map(({ path }) => path),
    ['Fabrio.exe', 'resources/app.mjs', 'resources-like.txt'],
  );
  // One byte more than 1 MiB, 1,048,577 in all, to compare size and hash of a larger file with
  // what sha256File says.
  write(join(runtime, 'large.bin'), 'x'.repeat(2 ** 20 + 1));
  const large = (await completeRuntimeManifest(runtime)).find(({ path }) => path === 'large.bin');
  assert.deepEqual(large, {
    path: 'large.bin',
    bytes: 2 ** 20 + 1,
    sha256: await sha256File(join(runtime, 'large.bin')),
  });
  // A link isn't left out of the list: it makes the whole manifest fail.
  symlinkSync(at('Fabrio.exe'), join(runtime, 'link.exe'));
  await assert.rejects(completeRuntimeManifest(runtime), { code: 'RUNTIME_REPARSE_POINT_DENIED' });
});

test('a deployment replaces runtime and launcher, and can be taken back', async () => {
  const before = await completeRuntimeManifest(at('current'));
  const deployment = await apply();
  assert.deepEqual(running(), ['launcher 2', 'program 2']);
  assert.equal(existsSync(at('.runtime-recovery.pending')), false);
  await requireSameRuntime(at('packages/deployments/update-candidate-a1/previous-current'), before);
  // The installed program is now "program 2", whose hash is no longer the sourceSha256 of the
  // plan.
  await assert.rejects(apply(), { code: 'UPDATE_INSTALLED_RUNTIME_CHANGED' });
  await restorePreviousWindowsRuntime(plan, deployment);
  assert.deepEqual(running(), ['launcher 1', 'program 1']);
  await requireSameRuntime(at('current'), before);
  // The same update a second time finds its folder, and leaves it alone.
  await assert.rejects(apply(), { code: 'EEXIST' });
  // The folder is created before the block that discards it on failure, so EEXIST leaves the
  // earlier deployment and its receipt in place.
  assert.ok(existsSync(join(deployment.directory, 'deployment.json')));
});

test('whatever stands in the way, the installation stays byte for byte as it was', async () => {
  // Covers the whole installation, launcher included. An empty packages/deployments folder left by
  // a failed attempt makes no difference, since folders aren't listed.
  const before = await completeRuntimeManifest(root);
  const cases: [string, () => unknown][] = [
    ['COMPLETE_RUNTIME_HASH_MISMATCH', () => write(join(runtime, 'more.txt'), 'x')],
    ['UPDATE_LAUNCHER_SIGNATURE_PAYLOAD_CHANGED', () => write(join(stage, 'verified-launcher.exe'), 'x')],
    ['UPDATE_INSTALLED_RUNTIME_CHANGED', () => ({ ...plan, sourceSha256: 'x' })],
    ['UPDATE_INSTALLATION_LAYOUT_UNSUPPORTED', () => ({ ...plan, installationRoot: folder })],
  ];
  for (const [code, change] of cases) {
    // A case either changes a file and returns nothing, or returns a changed plan; without one the
    // common plan is used.
    const changed = change();
    const given = changed ? (changed as RuntimeUpdatePlan) : plan;
    await assert.rejects(applyAuthenticatedWindowsRuntime({ plan: given, runtime, stage }), { code });
    await requireSameRuntime(root, before);
    // The extra file would make the next case fail with the first code. The altered launcher may
    // stay, because the two cases after it fail before it is looked at.
    rmSync(join(runtime, 'more.txt'), { force: true });
  }
  // Started while the copy was made, or just before the renames.
  for (const quiet of [1, 2]) {
    let asked = 0;
    write(join(stage, 'verified-launcher.exe'), 'launcher 2');
    const processes = async () =>
      asked++ < quiet ? [] : [{ pid: 4242, path: at('current/resources/python/python.exe') }];
    await assert.rejects(
      applyAuthenticatedWindowsRuntime({ plan, runtime, stage, processes }),
      (error) => errorCode(error) === 'INSTALLED_APP_RUNNING' && (error as Error).message.endsWith(':4242'),
    );
    await requireSameRuntime(root, before);
  }
});

test('a runtime that differs once it is in place goes back', async () => {
  const acl = async () => ({ applied: false as const, platform: 'test' });
  // Used as a hook: it changes the staged copy after deploy has compared it, so that only
  // verifyPromotion can notice. When the swap is undone it is asked again, but by then the copy
  // has moved away and nothing is written.
  const processes = async () => {
    // The last look comes right before the renames.
    if (existsSync(at('packages/deployments/update-candidate-a1/candidate-launcher.exe'))) return [];
    const copy = at('packages/deployments/update-candidate-a1/candidate-current/Fabrio.exe');
    if (readFileSync(at('Fabrio.exe'), 'utf8') === 'launcher 2' && existsSync(copy)) write(copy, 'virus');
    return [];
  };
  const before = await completeRuntimeManifest(root);
  await assert.rejects(applyAuthenticatedWindowsRuntime({ plan, runtime, stage, processes, acl }), {
    message: 'COMPLETE_RUNTIME_PROMOTION_FAILED:COMPLETE_RUNTIME_HASH_MISMATCH',
  });
  await requireSameRuntime(root, before);
});

/** A process that deploys and takes it back, and stops for ever at one of its steps. */
async function killedAt(step: string): Promise<void> {
  const module = (name: string) => JSON.stringify(join(import.meta.dirname, name));
  // The script wraps renameSync and linkSync before it imports the update, and
  // syncBuiltinESMExports carries the wrappers over to named imports. Atomics.wait blocks the
  // thread, so no catch or finally of the update can run. Renames 1 and 2 belong to the
  // deployment, 3 and 4 to the rollback; the pending markers count likewise, 1 and 2.
  const script = `
    import fs from 'node:fs';
    import { syncBuiltinESMExports } from 'node:module';
    const { renameSync, linkSync } = fs;
    const stop = (name) => {
      if (name !== ${JSON.stringify(step)}) return;
      process.stdout.write('here');
      Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0);
    };
    let renames = 0;
    let markers = 0;
    fs.renameSync = (from, to) => {
      const isSwap = /current$/.test(from);
      renameSync(from, to);
      if (from.endsWith('candidate-launcher.exe')) stop('launcher');
      if (isSwap) stop('rename ' + ++renames);
    };
    fs.linkSync = (from, to) => {
      linkSync(from, to);
      if (to.endsWith('.deployment.lock')) stop('lock');
      if (to.endsWith('.pending')) stop('marker ' + ++markers);
      if (to.endsWith('runtime-promoted')) stop('promoted');
    };
    syncBuiltinESMExports();
    const { applyAuthenticatedWindowsRuntime, restorePreviousWindowsRuntime } = await import(${module('windowsRuntimeUpdate.ts')});
    const update = ${JSON.stringify({ plan, runtime, stage })};
    const deployment = await applyAuthenticatedWindowsRuntime(update);
    await restorePreviousWindowsRuntime(update.plan, deployment);
  `;
  const child: ChildProcess = spawn(process.execPath, ['--input-type=module', '-e', script], {
    stdio: ['ignore', 'pipe', 'inherit'],
  });
  // Whichever comes first: the word that the step was reached, or an end that shows it never was.
  // The second promise still rejects after the kill, but the race has handled it by then.
  await Promise.race([
    once(child.stdout!, 'data'),
    once(child, 'exit').then(() => assert.fail(`it ended before "${step}"`)),
  ]);
  child.kill('SIGKILL');
  // Waits for the real end, so that the dead process can't touch the folder while the test goes
  // on.
  await once(child, 'exit');
}

test('an update that was killed is undone before the next start, whatever it had done', async () => {
  const before = await completeRuntimeManifest(at('current'));
  // At these steps the pending marker exists and the promoted one doesn't, so recovery names the
  // failed deployment. At the lock and launcher steps there is no pending marker yet, and it
  // answers undefined.
  const isOpen = (step: string) => ['marker 1', 'rename 1', 'rename 2'].includes(step);
  for (const step of ['lock', 'launcher', 'marker 1', 'rename 1', 'rename 2']) {
    await killedAt(step);
    const failed = isOpen(step) ? at('packages/deployments/update-candidate-a1') : undefined;
    assert.equal(await recoverInterruptedSwap(root), failed, step);
    await requireSameRuntime(at('current'), before);
    assert.equal(await recoverInterruptedSwap(root), undefined);
    // The launcher stays: it starts any version.
    write(at('Fabrio.exe'), 'launcher 1');
    // The next round needs a fresh deployment folder, or its mkdir would fail. Force is for the
    // lock step, which stops before the deployment folder is made.
    rmSync(at('packages'), { recursive: true, force: true });
  }
  // Once the promoted marker exists the swap counts as done: recovery only removes the pending
  // marker and keeps the new runtime.
  await killedAt('promoted');
  assert.equal(await recoverInterruptedSwap(root), undefined);
  await requireSameRuntime(at('current'), plan.expectedFiles);
  assert.equal(existsSync(at('.runtime-recovery.pending')), false);
});

test('an update that died keeps no later one out, also when the launcher was not used in between', async () => {
  // Names a deployment that has no folder here. No recovery runs in this test, so the update
  // itself has to clear the marker away.
  write(at('.runtime-recovery.pending'), 'update-candidate-earlier\n1\n');
  await apply();
  assert.deepEqual(running(), ['launcher 2', 'program 2']);
  assert.equal(existsSync(at('.runtime-recovery.pending')), false);
});

test('a rollback that was killed is finished before the next start: what it left did not work', async () => {
  const before = await completeRuntimeManifest(at('current'));
  // At marker 2 both renames are still to be made, at rename 3 only the second, and at rename 4
  // none. All three must end with the old runtime.
  for (const step of ['marker 2', 'rename 3', 'rename 4']) {
    await killedAt(step);
    assert.equal(await recoverInterruptedSwap(root), undefined);
    await requireSameRuntime(at('current'), before);
    assert.equal(existsSync(at('.runtime-recovery.pending')), false);
    // The rollback restores the launcher only after rename 4, so the new one is still there at all
    // three stops.
    write(at('Fabrio.exe'), 'launcher 1');
    rmSync(at('packages'), { recursive: true });
  }
});
