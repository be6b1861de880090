// What is asked of Windows' own programs, which this machine may not have: their answers are given here.
import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, test } from 'node:test';
import type { ReleaseSignature } from '../../config/contracts/release/release-manifest.ts';
import type { CapturedRun, runCaptured } from '../../local-backend/processes/captured-run.ts';
import { createPublisher, inspectAs } from '../../stand-ins/releases/publisher.ts';
import { assertInstallationQuiescent, readRunningProcesses } from './installation-processes.ts';
import { createWindowsReleaseTrust } from './trust/release-trust.ts';
import type { SignatureReport } from './trust/windows-signature.ts';
import { grantWindowsRuntimeSandboxReadAccess } from './windowsRuntimeSandboxAcl.ts';

/**
 * Shared by the tests below, which keep to names of their own inside it.
 */
const folder = mkdtempSync(join(tmpdir(), 'fabrio-windows-'));
after(() => rmSync(folder, { recursive: true, force: true }));

/**
 * Stands in for the running of a program. Every call gets the same output and exit code, and is
 * noted as the program followed by its arguments. The error text is `denied` each time, which the
 * test of the sandbox rights finds again in a message.
 */
function answering(stdout: string, code = 0) {
  const calls: (readonly string[])[] = [];
  const execute = async (program: string, args: readonly string[]): Promise<CapturedRun> => {
    calls.push([program, ...args]);
    return { stdout: Buffer.from(stdout), stderr: 'denied', exit: { code, signal: null } };
  };
  return { calls, execute: execute as typeof runCaptured };
}

test('a program that runs out of the installation holds up its update, another one does not', async () => {
  const root = join(folder, 'Fabrio');
  const own = { ProcessId: 7, ExecutablePath: join(root, 'current/Fabrio.exe'), CommandLine: 'x' };
  const read = (stdout: string, code = 0) =>
    readRunningProcesses({ platform: 'win32', execute: answering(stdout, code).execute });
  // Its path begins with the same letters as the root but lies in a neighbouring folder, so a mere
  // comparison of prefixes would wrongly count it.
  const beside = { ProcessId: 8, ExecutablePath: join(folder, 'Fabrio2/Fabrio.exe') };
  await assert.rejects(
    assertInstallationQuiescent(root, {
      // The third process has no path at all, and must neither hold up the update nor break the
      // reading. Only 7 is named in the refusal.
      processes: () => read(JSON.stringify([own, beside, { ProcessId: 9 }])),
    }),
    { message: 'INSTALLED_APP_RUNNING:7' },
  );
  // A single process comes as an object and not as a list, and has to be read all the same. Its id
  // is allowed, so it holds up nothing.
  await assertInstallationQuiescent(root, { processes: () => read(JSON.stringify(own)), allowPids: [7] });
  // Empty output after exit code 0 is an empty list. The same output after exit code 1 is an
  // error, as is JSON that breaks off.
  assert.deepEqual(await read(''), []);
  // Nothing known is not the same as nothing running.
  await assert.rejects(read('', 1), { code: 'INSTALLED_PROCESSES_UNREADABLE' });
  await assert.rejects(read('{'), { code: 'INSTALLED_PROCESSES_UNREADABLE' });
});

test('only a new runtime is opened to programs in a sandbox', async () => {
  const runtime = join(folder, 'deployment/candidate-current');
  mkdirSync(join(runtime, 'resources'), { recursive: true });
  const { calls, execute } = answering('');
  const allowedParent = join(folder, 'deployment');
  const grant = (root: string, more: object = {}) =>
    grantWindowsRuntimeSandboxReadAccess(root, { allowedParent, platform: 'win32', execute, ...more });
  // The refusals follow the order of the checks: a relative path, the parent itself, a folder
  // without the files of a runtime, and a link inside.
  await assert.rejects(grant('runtime'), { code: 'SANDBOX_ACL_ABSOLUTE_ROOT_REQUIRED' });
  await assert.rejects(grant(allowedParent), { code: 'SANDBOX_ACL_SCOPE_DENIED' });
  await assert.rejects(grant(runtime), { message: 'SANDBOX_ACL_RUNTIME_REQUIRED: Fabrio.exe' });
  for (const name of ['Fabrio.exe', 'resources/app.mjs']) writeFileSync(join(runtime, name), 'x');
  // The runtime is complete by now, so the link is the only thing left to refuse. Node heeds the
  // type `junction` on Windows only and makes an ordinary link elsewhere.
  symlinkSync(folder, join(runtime, 'resources/link'), 'junction');
  await assert.rejects(grant(runtime), { code: 'SANDBOX_ACL_REPARSE_POINT_DENIED' });
  // None of the refused folders got as far as `icacls.exe`.
  assert.deepEqual(calls, []);
  rmSync(join(runtime, 'resources/link'));
  assert.equal((await grant(runtime)).applied, true);
  const rights = ['*S-1-15-2-1:(OI)(CI)(RX)', '*S-1-15-2-2:(OI)(CI)(RX)'];
  // Outside Windows `toNamespacedPath` gives the path back unchanged, so the plain path is
  // expected here although the platform handed in is `win32`.
  assert.deepEqual(calls, [['icacls.exe', runtime, '/grant', ...rights, '/T', '/Q', '/L']]);
  await assert.rejects(grant(runtime, { execute: answering('', 5).execute }), {
    message: 'WINDOWS_SANDBOX_RUNTIME_ACL_FAILED: denied',
  });
  // On another platform nothing is run, and the answer says so instead of failing.
  assert.deepEqual(await grant(runtime, { platform: 'linux' }), { applied: false, platform: 'linux' });
});

test('only what the certificate of the running installation has signed is trusted', async () => {
  const maker = createPublisher(folder);
  const installed = join(folder, 'installed.exe');
  writeFileSync(installed, maker.signProgram('// Fabrio 1.0.0\n'));
  // The report on the installed program, which the cases below alter for the new file.
  const sound = await inspectAs(folder)(installed);
  const signature: ReleaseSignature = {
    algorithm: 'sha256',
    publisher: 'Quillion Studio',
    certificateThumbprint: maker.sha256,
    signedAt: null,
  };
  // The installed program keeps its sound report, and the changes touch only that of the new file.
  // So an answer of false is due to the new file and not to the installation it is compared with.
  async function isTrusted(
    changes: Partial<SignatureReport>,
    version = '1.0.0',
    selfSigned = '',
  ): Promise<boolean> {
    const inspect = async (path: string) => (path === installed ? sound : { ...sound, ...changes });
    const trust = createWindowsReleaseTrust({ installedExecutable: installed, inspect, selfSigned });
    return trust.verifySignature({ filePath: join(folder, 'new $(x).exe'), signature, version });
  }
  const untrusted = { status: 'UnknownError', nativeTrust: '800B0109' };
  const cases: [
    expected: boolean,
    changes: Partial<SignatureReport>,
    version?: string,
    selfSigned?: string,
  ][] = [
    [true, {}],
    [true, { productVersion: '1.0.0.0' }],
    [false, { productVersion: '1.0.0.1' }],
    [false, { productVersion: '1.0.0-beta.2.0' }, '1.0.0-beta.2'],
    [false, { productName: 'Other' }],
    [false, { publisher: 'Other' }],
    [false, { status: 'HashMismatch' }],
    [false, { certificate: null }],
    [true, untrusted, '1.0.0', maker.sha256],
    [false, untrusted],
    [false, { ...untrusted, nativeTrust: '80096010' }, '1.0.0', maker.sha256],
  ];
  for (const [expected, changes, version, selfSigned] of cases) {
    assert.equal(await isTrusted(changes, version, selfSigned), expected, JSON.stringify(changes));
  }
  // If the installed program is not signed itself, there is no publisher to compare with, and that
  // has to be an error of its own.
  const nobody = createWindowsReleaseTrust({
    installedExecutable: installed,
    inspect: async () => ({ ...sound, status: 'NotSigned' }),
  });
  await assert.rejects(nobody.requireTrustedPublisher(), { code: 'UPDATE_INSTALLED_PUBLISHER_UNVERIFIED' });
});
