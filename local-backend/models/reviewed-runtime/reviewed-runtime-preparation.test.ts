// A reviewed ComfyUI, made of small archives from a server on this machine, beside the one that the user has.
import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { cpSync, existsSync, mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { dirname, join, resolve } from 'node:path';
import { after, before, beforeEach, test } from 'node:test';
import { copyComfyFolder } from '../../../stand-ins/comfy/comfy-folder.ts';
import { treeHash } from '../../comfy/runtime-digests.ts';
import { sha256 } from '../../files/catalog-files.ts';
import { hashFile } from '../../files/file-identity.ts';

/**
 * Prepares a runtime end to end, with the real script and a local server that hands out archives,
 * in a folder copied for the purpose. The `before` hook builds the user's installation, zips a
 * core and two wheels, and takes the profile's digests from those same files, so that an unchanged
 * profile must succeed. Tests steer a run through two shared values: `publish` rewrites the
 * manifest with one field changed, and `more` spoils what the server sends. The count in
 * `downloads` and the listing from `besides` then tell what was fetched and what was left on disk.
 */
const { root: home, remove } = copyComfyFolder();
const resources = join(home, 'resources');
// Set before the dynamic imports below: static ones are evaluated before this line, and a module
// that reads the variable while it loads would miss it.
process.env.QUILLION_RESOURCE_ROOT = resources;
const { createReviewedComfyRuntimePreparation } = await import('./reviewed-runtime-preparation.ts');
const { runPreparationPython } = await import('./preparation-script.ts');
const { downloadReviewedFile } = await import('./reviewed-download.ts');
const { readManagedRuntimeProfile } = await import('../../comfy/runtime-profile.ts');

const put = (path: string, content: string | Buffer) => {
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, content);
};
const shared = join(home, 'portable');
const nodes = join(shared, 'ComfyUI', 'custom_nodes');
const archives = join(home, 'archives');
const manifest = join(resources, 'config', 'comfy-runtime-profiles.json');
/**
 * The profile searches for this text without its line break, so the break survives the relocation
 * and stands in the expected file.
 */
const NODE = 'PROJECT_ROOT = Path(__file__).parent\n';
/**
 * Counts requests, not archives: one that is taken from the cache leaves it unchanged.
 */
let downloads = 0;
/** What the server adds to every archive. */
let more = Buffer.alloc(0);
/**
 * `more` is read at each request, so a test can spoil and restore the archives while the server
 * keeps running.
 */
const source = createServer((request, response) => {
  downloads += 1;
  response.end(Buffer.concat([readFileSync(join(archives, request.url!)), more]));
});
let profile: { id: string; patches: object[] };

/**
 * The merge is shallow: a change to `patches` has to bring the whole list.
 */
const publish = (change: object = {}) =>
  put(manifest, JSON.stringify({ profiles: [{ ...profile, ...change }] }));

// The order matters: the port must be known before the archives get their urls, and the core must
// be zipped and hashed before its `main.py` is patched on disk.
before(async () => {
  await new Promise<void>((listening) => source.listen(0, '127.0.0.1', listening));
  const origin = `http://127.0.0.1:${(source.address() as AddressInfo).port}`;
  // The user's ComfyUI lies one level below `home`, so the runtime and the cache, which go beside
  // it, land in `home` itself.
  for (const name of ['ComfyUI', 'python_embeded']) {
    cpSync(join(home, name), join(shared, name), { recursive: true });
  }
  put(join(nodes, 'mine', 'node.py'), NODE);
  put(join(nodes, 'mine', 'large.safetensors'), 'weights stay where they are');
  const script = 'runtime/comfy_runtime_bootstrap.py';
  put(join(resources, script), readFileSync(resolve(import.meta.dirname, '../../..', script)));

  const wrapped = join(home, 'ComfyUI-c0ffee');
  cpSync(join(home, 'ComfyUI'), wrapped, { recursive: true });
  put(join(home, 'comfy_aimdo', '__init__.py'), '');
  put(join(home, 'comfy_kitchen', '__init__.py'), '');
  mkdirSync(archives);
  // Zips with `home` as the working folder, so that the entries start with the folder's own name.
  // The digest is taken from the finished file, since the call waits for Python.
  const archive = (filename: string, ...folders: string[]) => {
    const file = join(archives, filename);
    execFileSync('python3', ['-m', 'zipfile', '-c', file, ...folders], { cwd: home });
    return { url: `${origin}/${filename}`, filename, ...hashFile(file) };
  };
  const main = readFileSync(join(wrapped, 'main.py'), 'utf8');
  const first = main.slice(0, 80);
  // The replacement is a function because a string would have its `$` sequences interpreted, and
  // `first` is whatever text the file starts with.
  const patched = main.replace(first, () => `# Reviewed\n${first}`);
  // Still the unpatched tree. The second hash, in the profile below, is taken after `main.py` was
  // overwritten.
  const archiveTreeSha256 = await treeHash(wrapped, { core: true });
  const core = { ...archive('core.zip', 'ComfyUI-c0ffee'), archiveTreeSha256 };
  writeFileSync(join(wrapped, 'main.py'), patched);
  // Both packages side by side, since the profile has one digest for the two wheels together.
  const overlay = join(home, 'overlay');
  for (const name of ['comfy_aimdo', 'comfy_kitchen'])
    cpSync(join(home, name), join(overlay, name), { recursive: true });
  profile = {
    id: 'reviewed',
    replaces: ['retired'],
    version: '0.3.68',
    commit: 'c0ffee',
    platform: process.platform,
    architecture: process.arch,
    core: { ...core, treeSha256: await treeHash(wrapped, { core: true }) },
    wheels: [archive('aimdo.whl', 'comfy_aimdo'), archive('kitchen.whl', 'comfy_kitchen')],
    overlayTreeSha256: await treeHash(overlay),
    patches: [
      {
        file: 'main.py',
        beforeSha256: sha256(main),
        find: first,
        replace: `# Reviewed\n${first}`,
        afterSha256: sha256(patched),
      },
    ],
    extensionRelocations: [
      { file: 'mine/node.py', sourceSha256: sha256(NODE), find: NODE.trim(), moduleRoot: 'mine' },
    ],
  } as typeof profile;
});
after(() => {
  source.close();
  remove();
});
// The cache goes too, because its name has the same beginning, so each test starts with nothing
// downloaded.
beforeEach(() => {
  publish();
  downloads = 0;
  more = Buffer.alloc(0);
  for (const name of besides()) rmSync(join(home, name), { recursive: true });
});

/**
 * Finds the runtime, the cache and also a staging folder left behind, whose name starts with that
 * of the runtime.
 */
const besides = () => readdirSync(home).filter((name) => name.startsWith('Fabrio-ComfyUI'));
/**
 * Notes the arguments of each run and still runs the script. Each call makes a separate
 * preparation, which knows nothing of what another has under way.
 */
const preparation = (runs: string[][] = []) =>
  createReviewedComfyRuntimePreparation({
    runPython: (interpreter, args) => {
      runs.push([...args]);
      return runPreparationPython(interpreter, args);
    },
  });

test('two who ask at once get one runtime, which is found again and shares the interpreter alone', async () => {
  const runs: string[][] = [];
  const { prepare } = preparation(runs);
  const before = await treeHash(shared);
  // The retired id leads to the profile that replaces it, which is why this root is compared with
  // the prepared one further down.
  const unprepared = await prepare({ profileId: 'retired', sharedRoot: shared, inspectOnly: true });
  assert.deepEqual([unprepared.status, besides()], ['runtime-unprepared', []]);

  const request = { profileId: 'reviewed', sharedRoot: shared };
  const [one, other] = await Promise.all([prepare(request), prepare(request)]);
  assert.equal(one, other);
  // Three archives, two runs of the script (unpack, then inspect), and two folders: one runtime
  // and the cache.
  assert.deepEqual([downloads, runs.length, besides().length], [3, 2, 2]);
  const root = one.candidateRoot;
  assert.equal(root, unprepared.candidateRoot);
  assert.equal(readManagedRuntimeProfile(root, { requirePrepared: true })?.profile.id, 'reviewed');
  assert.match(readFileSync(join(root, 'ComfyUI', 'main.py'), 'utf8'), /^# Reviewed\n/);
  const kept = join(root, 'custom_nodes_preserved', 'mine');
  assert.equal(
    readFileSync(join(kept, 'node.py'), 'utf8'),
    `PROJECT_ROOT = Path("${join(nodes, 'mine')}")\n`,
  );
  assert.ok(!existsSync(join(kept, 'large.safetensors')));
  assert.equal(await treeHash(shared), before);

  // A new preparation has no operation to join, so this answer must come from the receipt on disk.
  const again = await preparation().prepare(request);
  assert.deepEqual([again.reused, again.candidateRoot, downloads], [true, root, 3]);
  // What was published before it was inspected is completed in its place.
  rmSync(join(root, 'comfy-runtime-prepared.json'));
  assert.equal((await prepare(request)).reused, undefined);
  // Here the prepared runtime itself is given as the user's ComfyUI, and is answered at once.
  assert.equal((await prepare({ ...request, sharedRoot: root })).reused, true);

  // One more file changes the digest of the custom nodes, and with it the folder's name.
  put(join(nodes, 'mine', 'more.py'), 'more');
  assert.notEqual((await prepare({ ...request, inspectOnly: true })).candidateRoot, root);
  rmSync(join(nodes, 'mine', 'more.py'));
});

test('what is not as reviewed leaves no runtime, and the next attempt finishes', async () => {
  const { prepare } = preparation();
  const request = { profileId: 'reviewed', sharedRoot: shared };
  const cache = join(home, 'Fabrio-ComfyUI-runtime-cache');
  // One byte too many. The core is fetched first and fails, so the wheels are never requested:
  // this attempt counts as one download.
  more = Buffer.from('!');
  await assert.rejects(prepare(request), { message: 'COMFY_RUNTIME_DOWNLOAD_SIZE_INVALID' });
  assert.deepEqual(readdirSync(cache), []);
  more = Buffer.alloc(0);

  const [patch] = profile.patches;
  // A line break occurs more than once, so the place to patch is ambiguous. An empty replacement
  // is applied, but gives another digest than the reviewed one.
  const cases: [code: string, change: object][] = [
    ['COMFY_RUNTIME_COMPATIBILITY_PATCH_BASIS_MISMATCH', { patches: [{ ...patch, find: '\n' }] }],
    ['COMFY_RUNTIME_COMPATIBILITY_PATCH_HASH_MISMATCH', { patches: [{ ...patch, replace: '' }] }],
    ['COMFY_RUNTIME_CONTENT_MISMATCH', { overlayTreeSha256: sha256('another') }],
    ['COMFY_RUNTIME_PROFILE_PLATFORM_MISMATCH', { platform: 'another' }],
  ];
  for (const [message, change] of cases) {
    publish(change);
    await assert.rejects(prepare(request), { message });
    // The cache survives each failure while the staging folder is gone.
    assert.deepEqual(besides(), ['Fabrio-ComfyUI-runtime-cache']);
  }
  publish();
  // Its parent is `below`, not the folder that holds the user's ComfyUI.
  const paths = { candidateRoot: join(home, 'below', 'candidate') };
  await assert.rejects(prepare({ ...request, ...paths }), {
    message: 'COMFY_RUNTIME_CANDIDATE_PATH_INVALID',
  });
  assert.equal((await prepare(request)).status, 'runtime-prepared');
  // One for the spoiled core, then three for the first case. Later attempts use the cache.
  assert.equal(downloads, 1 + 3);
});

test('a damaged archive in the cache is told, not replaced', async () => {
  const folder = join(home, 'cache');
  // `rust` is as long as `core`, four bytes, so the size agrees and the digest has to tell them
  // apart.
  const file = { url: 'http://127.0.0.1:9/none', filename: 'core.zip', size: 4, sha256: sha256('core') };
  put(join(folder, 'core.zip'), 'rust');
  await assert.rejects(downloadReviewedFile(file, folder), {
    message: 'COMFY_RUNTIME_DOWNLOAD_HASH_MISMATCH',
  });
  assert.equal(readFileSync(join(folder, 'core.zip'), 'utf8'), 'rust');
});

test('the last line of the script is its answer', async () => {
  const run = (code: string) => runPreparationPython('python3', ['-c', code]);
  assert.deepEqual(await run('print("unpacking"); print("{\\"done\\": 1}")'), { done: 1 });
  await assert.rejects(run('print("unpacking")'), { message: 'COMFY_RUNTIME_PREPARATION_RECEIPT_INVALID' });
  // Python writes this text to stderr and exits with 1. The line break after it is trimmed from
  // the message.
  await assert.rejects(run('raise SystemExit("no room")'), {
    message: 'COMFY_RUNTIME_PREPARATION_FAILED:no room',
  });
});
