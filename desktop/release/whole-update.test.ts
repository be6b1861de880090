// The whole road of an update over an installation of its own: a real installer, real files and real processes. What only
// Windows can tell is played by the stand-ins.
import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import {
  cpSync,
  existsSync,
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
import { after, afterEach, before, beforeEach, test } from 'node:test';
import { setTimeout as sleep } from 'node:timers/promises';
import type { UpdateStatus } from '../../config/contracts/release/update-status.ts';
import { LOOPBACK_CERTIFICATE } from '../../stand-ins/https/loopback.ts';
import {
  buildInstaller,
  installRelease,
  runtimeFiles,
  writeFiles,
} from '../../stand-ins/releases/installer.ts';
import { createPublisher, type Publisher } from '../../stand-ins/releases/publisher.ts';
import { openReleaseFeed, type ReleaseFeed } from '../../stand-ins/releases/release-feed.ts';
import { type Scenario, trustOf } from '../../stand-ins/releases/system.ts';
import {
  type LegacyUpgradeSystem,
  upgradeExistingWindowsInstallation,
  upgradeExitCode,
} from './legacy-upgrade.ts';
import {
  completeRuntimeManifest,
  type RuntimeManifestEntry,
  requireSameRuntime,
} from './runtime-manifest.ts';

/**
 * One line of the application's log in the profile. The fields of `UpdateStatus` are there only on
 * events that carry them.
 */
type Said = { version: string; event: string } & Partial<UpdateStatus>;

/**
 * Made once for the whole run and shared by the tests, which leave `maker` and `release` as they
 * are. Only `offered` is set anew by a test.
 */
let makers: string;
let maker: Publisher;
let feed: ReleaseFeed;
let release: ReturnType<typeof buildInstaller>;
/** What the feed has now. */
let offered: typeof release;

before(async () => {
  makers = mkdtempSync(join(tmpdir(), 'fabrio-makers-'));
  mkdirSync(join(makers, 'own'));
  maker = createPublisher(join(makers, 'own'));
  // A person's own folders are none of the release's business.
  const foreign = { 'models/own.bin': 'x', 'packages/own.bin': 'x' };
  // These folders travel inside the 2.0.0 installer, and the first test expects `current/models`
  // to be absent after the update.
  release = buildInstaller(maker, '2.0.0', { change: (runtime) => writeFiles(runtime, foreign) });
  // The answer is chosen at each request, so a test changes what is on offer by assigning
  // `offered`, with no new server. A path that ends in `.exe` gets the bytes, every other one the
  // manifest.
  feed = await openReleaseFeed((request, response) =>
    response.end(request.url?.endsWith('.exe') ? offered.bytes : JSON.stringify(offered.manifest)),
  );
});
after(() => {
  feed.close();
  rmSync(makers, { recursive: true });
});

let folder: string;
let root: string;
let profile: string;
let scenario: Scenario;
let installed: RuntimeManifestEntry[];

// Gives each test a fresh installation of 1.0.0 with an empty profile. `installed` has to be
// measured before the first start, since it is what `isAsBefore` compares with later. `offered` is
// set back because the test of refused updates leaves its last case there.
beforeEach(async () => {
  folder = mkdtempSync(join(tmpdir(), 'fabrio-whole-'));
  [root, profile] = [join(folder, 'Fabrio'), join(folder, 'profile')];
  mkdirSync(profile);
  const extractorSha256 = installRelease(maker, root, '1.0.0');
  scenario = { feedUrl: feed.url, maker: maker.folder, extractorSha256, quits: true };
  installed = await completeRuntimeManifest(root);
  offered = release;
});
afterEach(() => rmSync(folder, { recursive: true, force: true }));

/** As a person does, and until the application has ended. */
async function start(changes: Partial<Scenario> = {}): Promise<void> {
  // Written again for each start, so what one start changes does not carry over to the next.
  writeFileSync(join(profile, 'scenario.json'), JSON.stringify({ ...scenario, ...changes }));
  // Node reads extra certificates when a process begins, so the one of the loopback feed has to be
  // in the environment already.
  const launcher = spawn(join(root, 'Fabrio.exe'), [`--user-data-dir=${profile}`], {
    stdio: ['ignore', 'inherit', 'inherit'],
    env: { ...process.env, NODE_EXTRA_CA_CERTS: LOOPBACK_CERTIFICATE },
  });
  // Waits for the launcher alone. What an update does after that is awaited with `until`.
  await once(launcher, 'exit');
}

/**
 * Reads the whole log of this profile anew, over all starts of the test so far. It throws while
 * there is no log.
 */
const log = (): Said[] =>
  readFileSync(join(profile, 'log'), 'utf8')
    .trim()
    .split('\n')
    .map((line) => JSON.parse(line));
/**
 * The latest such event of any start, or undefined if there was none.
 */
const last = (event: string) => log().findLast((said) => said.event === event);

/**
 * Looks every 50 ms, 1200 times at most, which makes 60 seconds of sleep; the time that `look`
 * itself takes comes on top. Any falsy answer means "not yet", so a condition has to answer true.
 * An exception from `look` ends the waiting at once.
 */
async function until<Found>(look: () => Found | undefined, what: string): Promise<Found> {
  for (let waited = 0; waited < 60_000; waited += 50) {
    const found = look();
    if (found) return found;
    await sleep(50);
  }
  return assert.fail(`Waited in vain for ${what}`);
}

const updates = () => join(profile, 'verified-updates');
/**
 * The folder is missing until an update has been staged, and that counts as no stage.
 */
const stages = () => (existsSync(updates()) ? readdirSync(updates()) : []);
/**
 * Looks into the first stage only, which fits tests that stage a single update. While the file is
 * missing the answer is undefined, and `until` goes on waiting.
 */
const result = () =>
  until(() => {
    const file = join(updates(), stages()[0] ?? '', 'runtime-update-result.json');
    return existsSync(file) ? JSON.parse(readFileSync(file, 'utf8')) : undefined;
  }, 'the result of the update');
const isAsBefore = () => requireSameRuntime(root, installed);

test('a newer version is fetched, proven, and runs after the quit; the old one is kept', async () => {
  await start();
  // Compares the order as well as the words: one start has to report exactly these three steps,
  // each once.
  assert.deepEqual(
    log()
      .filter(({ event }) => ['check', 'download', 'apply'].includes(event))
      .map(({ status }) => status),
    ['available', 'downloaded', 'install-scheduled'],
  );
  const { status, version } = await result();
  assert.deepEqual([status, version], ['installed', '2.0.0']);
  const files = runtimeFiles(maker, '2.0.0');
  // Two programs are replaced: the application inside `current`, and the launcher beside it, which
  // is called `Fabrio-launcher.exe` in the release but `Fabrio.exe` in the installation.
  assert.equal(readFileSync(join(root, 'current/Fabrio.exe'), 'utf8'), files['Fabrio.exe']);
  assert.equal(readFileSync(join(root, 'Fabrio.exe'), 'utf8'), files['Fabrio-launcher.exe']);
  assert.equal(existsSync(join(root, 'current/models')), false);
  // The old runtime is kept in the folder of its deployment, and its program still has to name
  // 1.0.0.
  const [deployment = ''] = readdirSync(join(root, 'packages/deployments'));
  const previous = join(root, 'packages/deployments', deployment, 'previous-current');
  assert.match(readFileSync(join(previous, 'Fabrio.exe'), 'utf8'), /^\/\/ Fabrio 1\.0\.0$/m);
  // Its next start knows of it, and clears away what is needed no more.
  await start();
  assert.deepEqual(last('status')?.lastInstall, { status: 'installed', version: '2.0.0' });
  const stage = join(updates(), stages()[0]!);
  // Clearing away may take more than one start, so up to five more are allowed. The installer and
  // the unpacked candidate must go, while the result file has to stay.
  for (let more = 0; more < 5 && existsSync(join(stage, 'candidate-runtime')); more += 1) await start();
  assert.deepEqual(
    readdirSync(stage).filter((name) => /\.exe$|candidate-runtime/.test(name)),
    [],
  );
  assert.ok(existsSync(join(stage, 'runtime-update-result.json')));
});

test('who stays instead of quitting keeps the version he has', async () => {
  await start({ quits: false });
  // The refusal leaves the update on offer: the status goes back to `available` and the code
  // stands beside it. The same code must be in the result file.
  const { status, error } = last('status')!;
  assert.deepEqual([status, error], ['available', 'UPDATE_INSTALL_CANCELLED']);
  assert.equal((await result()).error, 'UPDATE_INSTALL_CANCELLED');
  await isAsBefore();
});

test('an update that is not exactly the announced one ends with its code, and changes nothing', async () => {
  mkdirSync(join(makers, 'other'));
  const stranger = createPublisher(join(makers, 'other'));
  // A copy, because `release.bytes` is still needed whole by the other cases and tests.
  const changed = Buffer.from(release.bytes);
  // Flips the lowest bit of the middle byte, for 1001 bytes the one at index 500. The length stays
  // the same, so only the hash can tell.
  changed[changed.length >> 1]! ^= 1;
  const files = runtimeFiles(maker, '2.0.0');
  // Each case names the step that must report the error, its code and the offer. The first three
  // keep the sound manifest and change only the bytes: one bit, one byte less, one byte more. The
  // others are installers built for the purpose, which pass the comparison of size and hash and
  // have to be stopped by a later check.
  const cases: [string, string, typeof release][] = [
    ['download', 'RELEASE_ARTIFACT_HASH_MISMATCH', { ...release, bytes: changed }],
    ['download', 'RELEASE_ARTIFACT_HASH_MISMATCH', { ...release, bytes: release.bytes.subarray(1) }],
    [
      'download',
      'UPDATE_ARTIFACT_TOO_LARGE',
      { ...release, bytes: Buffer.concat([release.bytes, Buffer.alloc(1)]) },
    ],
    ['download', 'RELEASE_SIGNATURE_INVALID', buildInstaller(stranger, '2.0.0')],
    [
      'apply',
      'UPDATE_RUNTIME_PATH_INVALID',
      buildInstaller(maker, '2.0.0', { files: { ...files, 'resources/aux.json': '{}' } }),
    ],
    [
      'apply',
      'UPDATE_RUNTIME_LINK_DENIED',
      buildInstaller(maker, '2.0.0', {
        change: (runtime) => symlinkSync('/etc/passwd', join(runtime, 'resources/link')),
      }),
    ],
    [
      'apply',
      'UPDATE_RUNTIME_SIGNATURE_INVALID',
      buildInstaller(maker, '2.0.0', {
        files: { ...files, 'Fabrio.exe': runtimeFiles(stranger, '2.0.0')['Fabrio.exe']! },
      }),
    ],
  ];
  // All cases run on the same installation, so each one must leave no stage and no changed file
  // behind, or the next would start from something else.
  for (const [step, code, given] of cases) {
    offered = given;
    await start();
    assert.equal(last(step)?.error, code);
    assert.deepEqual(stages(), [], code);
    await isAsBefore();
  }
});

test('killed in the middle of the swap, the update is undone by the next start', async () => {
  await start({ stopsInSwap: true });
  const stopped = join(profile, 'stopped');
  // The file may exist a moment before its content does, so an empty one is not enough: the
  // process id is read from it below.
  await until(() => existsSync(stopped) && readFileSync(stopped, 'utf8') !== '', 'the first rename');
  // The swap stands between its two halves here: the old runtime has been moved away and nothing
  // has taken its place.
  assert.equal(existsSync(join(root, 'current')), false);
  // SIGKILL can't be caught, so no cleanup of the process itself runs and the repair is left to
  // the next start.
  process.kill(Number(readFileSync(stopped, 'utf8')), 'SIGKILL');
  // The number of lines so far is also the index of the first line that the next start will write.
  const before = log().length;
  // Another feed than the one of these tests, so that this start can't take up the offered 2.0.0
  // again.
  await start({ feedUrl: 'https://127.0.0.1:9/none.json' });
  assert.deepEqual(log()[before], { version: '1.0.0', event: 'started' });
  const current = installed.filter(({ path }) => path.startsWith('current/'));
  // Measured from `current` itself, so its paths lack that folder: `Fabrio.exe` becomes
  // `current/Fabrio.exe` before the comparison.
  const now = await completeRuntimeManifest(join(root, 'current'));
  assert.deepEqual(
    now.map((each) => ({ ...each, path: `current/${each.path}` })),
    current,
  );
  assert.deepEqual(readdirSync(join(root, 'packages/deployments')), []);
});

test('a new version that ends before it shows anything gives way to the old one, which tells of it', async () => {
  await start({ newVersionFails: true });
  const failed = { status: 'failed', version: '2.0.0', error: 'UPDATE_NEW_RUNTIME_EXITED_BEFORE_READY' };
  assert.deepEqual(await result(), failed);
  // Counted over the whole log, so the very first start is one of the three. The last of them has
  // to be 1.0.0 again.
  await until(() => log().filter((said) => said.event === 'started').length === 3, 'the old version');
  assert.equal(last('started')?.version, '1.0.0');
  // The copies may still be there when the old version has already started, so their end is
  // awaited and not asserted at once.
  await until(() => readdirSync(join(root, 'packages/deployments')).length === 0, 'the end of its copies');
  await isAsBefore();
  await start();
  assert.deepEqual(last('status')?.lastInstall, failed);
});

test('an installer brings an installation that can’t update itself to its version', async () => {
  // The upgrade is called directly here and not through `start`, so the scenario has to be put
  // into the profile by hand.
  writeFileSync(join(profile, 'scenario.json'), JSON.stringify(scenario));
  const given = join(folder, 'given.exe');
  writeFileSync(given, release.bytes);
  const seed = join(folder, 'seed');
  // What an installer unpacks, with the archive program that the application brings.
  writeFiles(seed, runtimeFiles(maker, '2.0.0'));
  const extractor = 'resources/windows-update-extractor';
  cpSync(join(root, 'current', extractor), join(seed, extractor), { recursive: true });
  // The upgrade runs inside the test process. What it would ask of Windows, the platform, the
  // running processes and the trust in a signature, is handed in.
  const system: LegacyUpgradeSystem = {
    platform: 'win32',
    env: { APPDATA: folder, FABRIO_UPGRADE_USER_DATA_DIRECTORY: profile },
    seedExecutable: join(seed, 'Fabrio.exe'),
    processes: async () => [],
    createTrust: ({ installedExecutable }) => trustOf(scenario, installedExecutable),
    extractorSha256: scenario.extractorSha256,
  };
  const upgrade = (changes: Partial<LegacyUpgradeSystem> = {}, to = root) =>
    upgradeExistingWindowsInstallation(given, to, { ...system, ...changes });
  const running = async () => [{ pid: 1, path: join(root, 'current/Fabrio.exe') }];
  await assert.rejects(upgrade({ processes: running }), { code: 'INSTALLED_APP_RUNNING' });
  // The folder around the installation is not an installation itself.
  await assert.rejects(upgrade({}, folder), { code: 'UPDATE_INSTALLATION_LAYOUT_UNSUPPORTED' });
  // With the installed program as the seed, 1.0.0 would replace 1.0.0, and an equal version is not
  // a newer one.
  const same = join(root, 'current/Fabrio.exe');
  await assert.rejects(upgrade({ seedExecutable: same }), { code: 'UPDATE_RELEASE_NOT_NEWER' });
  // All three refusals came before anything was staged.
  assert.deepEqual(stages(), []);
  assert.equal(upgradeExitCode(await upgrade()), 0);
  assert.match(readFileSync(join(root, 'current/Fabrio.exe'), 'utf8'), /^\/\/ Fabrio 2\.0\.0$/m);
  assert.equal(last('started')?.version, '2.0.0');
});
