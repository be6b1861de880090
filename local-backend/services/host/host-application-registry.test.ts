/*
 * Exercises the discovery of applications against a made-up machine: a fixed registry listing, a
 * set of paths that count as installed, and a temporary folder for the real cache file. A test
 * asks the registry object to discover or to save a path, then changes the disk or the installed
 * set and asks again. Applications are picked by position, so the tests depend on the order of
 * `HOSTS`: 2 is Photoshop, 3 Blender, 4 Friction.
 */
import assert from 'node:assert/strict';
import {
  chmodSync,
  copyFileSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { test } from 'node:test';
import { createHostApplicationRegistry } from './host-application-registry.ts';

const PHOTOSHOP = 'D:\\软件\\Adobe Photoshop 2024\\Photoshop.exe';
const BLENDER = 'C:\\Program Files\\Blender Foundation\\Blender 4.1\\blender.exe';
/**
 * Covers both ways of finding a program: Photoshop is named by its full, quoted path, Blender only
 * by the folder it was installed in. The slashes are swapped for `dirname`, which doesn't split at
 * backslashes outside Windows.
 */
const LISTING = `HKEY_LOCAL_MACHINE\\…\\Photoshop.exe
    (Default)    REG_SZ    "${PHOTOSHOP}"
HKEY_LOCAL_MACHINE\\…\\Uninstall\\{1}
    InstallLocation    REG_SZ    ${dirname(BLENDER.replaceAll('\\', '/')).replaceAll('/', '\\')}\\`;

/** A machine with a registry, and a folder for the cache. */
function machine(listing: string | Uint8Array = LISTING) {
  // A folder of its own for each machine, so no cache leaks from one test into another; `using`
  // removes it at the end, also after a failed assertion.
  const userDataPath = mkdtempSync(join(tmpdir(), 'fabrio-hosts-'));
  const installed = new Set([PHOTOSHOP, BLENDER]);
  const at = {
    installed,
    queries: 0,
    userDataPath,
    registry: createHostApplicationRegistry({
      userDataPath,
      run: async () => {
        at.queries += 1;
        return Buffer.from(listing);
      },
      // The Windows paths exist only in the set; files that a test writes itself are found on the
      // disk.
      exists: async (path) => installed.has(path) || existsSync(path),
    }),
    [Symbol.dispose]: () => rmSync(userDataPath, { recursive: true, force: true }),
  };
  return at;
}

test('applications are found once and remembered until one of them is gone', async () => {
  using at = machine();
  const first = await at.registry.discover();
  const [, , photoshop, blender, friction] = first.applications;
  assert.deepEqual([photoshop?.executablePath, photoshop?.version], [PHOTOSHOP, '2024']);
  assert.deepEqual([blender?.executablePath, blender?.version], [BLENDER, '4.1']);
  assert.deepEqual([friction?.source, friction?.available], ['missing', false]);
  // The picture is added to the answer only, so the stored file stays free of it.
  assert.equal(readFileSync(at.registry.cachePath, 'utf8').includes('iconDataUrl'), false);

  assert.equal((await at.registry.discover()).source, 'cache');
  // Five registry keys make five queries, all from the first call; the answer from the cache added
  // none.
  assert.equal(at.queries, 5);
  at.installed.delete(PHOTOSHOP);
  const again = await at.registry.discover();
  assert.deepEqual([again.source, again.applications[2]?.available], ['registry', false]);
});

test('programs that somebody else’s projects folder names are not taken', async () => {
  using theirs = machine();
  using here = machine();
  const own = join(theirs.userDataPath, 'blender.exe');
  writeFileSync(own, '');
  assert.equal((await theirs.registry.saveManualPath('blender', own)).applications[3]?.executablePath, own);
  mkdirSync(dirname(here.registry.cachePath), { recursive: true });
  // The copied cache names a program that does exist, so only the missing mark of ownership can
  // keep it from being used.
  copyFileSync(theirs.registry.cachePath, here.registry.cachePath);
  assert.equal((await here.registry.discover()).applications[3]?.executablePath, BLENDER);
  assert.equal((await here.registry.discover()).source, 'cache');
});

test('a path of the user goes before the one found, and only the right program is taken', async () => {
  using at = machine();
  // The folder carries another version than the listing, so "5.0" shows that the version is taken
  // from the path in use.
  const own = join(at.userDataPath, 'Blender 5.0', 'blender.exe');
  mkdirSync(dirname(own));
  writeFileSync(own, '');
  chmodSync(own, 0o755);
  const save = at.registry.saveManualPath;
  // In turn: a host that isn't in the list, an existing program of the wrong name, and a path that
  // isn't absolute.
  await assert.rejects(save('gimp', own), { code: 'HOST_APPLICATION_UNKNOWN' });
  await assert.rejects(save('photoshop', own), { code: 'HOST_APPLICATION_EXECUTABLE_MISMATCH' });
  await assert.rejects(save('blender', 'blender.exe'), { code: 'HOST_APPLICATION_PATH_INVALID' });

  const chosen = (await save('blender', ` ${own} `)).applications[3];
  assert.deepEqual([chosen?.executablePath, chosen?.source, chosen?.version], [own, 'manual', '5.0']);
  assert.equal(chosen?.discoveredPath, BLENDER);
  // An empty path takes the choice back, and the program from the listing is in use again.
  assert.equal((await save('blender', '')).applications[3]?.executablePath, BLENDER);
});

test('a cache that can’t be read for a moment costs no path of the user', async () => {
  using at = machine();
  const own = join(at.userDataPath, 'blender.exe');
  writeFileSync(own, '');
  await at.registry.saveManualPath('blender', own);
  const { cachePath } = at.registry;
  const stored = readFileSync(cachePath);
  // Reading a folder fails, also for root.
  rmSync(cachePath);
  mkdirSync(cachePath);
  // Discovery still answers while the cache is unreadable, but without the user's path and without
  // writing.
  assert.equal((await at.registry.discover()).applications[3]?.executablePath, BLENDER);
  await assert.rejects(at.registry.saveManualPath('blender', ''));
  rmSync(cachePath, { recursive: true });
  writeFileSync(cachePath, stored);
  // Forced, so the path has to come from the stored `manualPaths` and not from the remembered
  // applications.
  assert.equal((await at.registry.discover(true)).applications[3]?.executablePath, own);
});

test('two paths that are chosen at once are both kept', async () => {
  using at = machine();
  const own = ['Photoshop.exe', 'blender.exe'].map((name) => join(at.userDataPath, name));
  for (const path of own) writeFileSync(path, '');
  const [photoshop, blender] = own;
  const save = at.registry.saveManualPath;
  // Both saves and a forced search overlap here. If one of them wrote back a cache it had read
  // before the others, a path would be missing below.
  await Promise.all([save('photoshop', photoshop), save('blender', blender), at.registry.discover(true)]);
  const { applications } = await at.registry.discover();
  assert.deepEqual([applications[2]?.executablePath, applications[3]?.executablePath], own);
});

test('the listing of a Chinese console is read as such', async () => {
  // 软件 in the code page 936.
  const gbk = Buffer.concat([
    Buffer.from('REG_SZ    D:\\'),
    Buffer.from([0xc8, 0xed, 0xbc, 0xfe]),
    Buffer.from('\\Adobe Photoshop 2024\\Photoshop.exe'),
  ]);
  using at = machine(gbk);
  // The installed set holds the path in proper characters, so wrongly decoded bytes would match
  // nothing and leave the path empty.
  assert.equal((await at.registry.discover()).applications[2]?.executablePath, PHOTOSHOP);
});
