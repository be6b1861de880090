// A ComfyUI folder prepared as reviewed, and what is found when any of it has changed since.
import assert from 'node:assert/strict';
import { cpSync, mkdirSync, realpathSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { after, beforeEach, test } from 'node:test';
import { copyComfyFolder } from '../../stand-ins/comfy/comfy-folder.ts';
import { hashFile } from '../files/file-identity.ts';
import { inspectPreservedCustomNodes, treeHash } from './runtime-digests.ts';

const { root: folder, remove } = copyComfyFolder();
after(remove);
const resources = join(folder, 'resources');
// Static imports are evaluated before this line. The modules below are therefore imported
// dynamically, so that they find the variable set from their first line on.
process.env.QUILLION_RESOURCE_ROOT = resources;
const {
  profileManifestDigest,
  readManagedRuntimeProfile,
  reviewedComfyProfile,
  verifyManagedRuntimeProfile,
} = await import('./runtime-profile.ts');
const { isManagedRootReady } = await import('./comfy-folders.ts');
const { managedComfyRootsNear, modelPackageComfyRoot, resolveManagedRoot } = await import(
  './managed-root.ts'
);

/**
 * Text is written as it stands, anything else as JSON, so a test can also write a broken
 * descriptor.
 */
const put = (path: string, content: unknown) => {
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, typeof content === 'string' ? content : JSON.stringify(content));
};
const manifest = join(resources, 'config', 'comfy-runtime-profiles.json');
const root = join(folder, 'prepared');
const $schema = 'fabrio.comfy-runtime.v1';

// Built anew each time, as the tests change the folder, the manifest and the receipt. The order
// matters: first the files, then their digests in the manifest, then the manifest's own digest in
// the descriptor and the receipt.
beforeEach(async () => {
  rmSync(root, { recursive: true, force: true });
  for (const name of ['ComfyUI', 'python_embeded']) {
    cpSync(join(folder, name), join(root, name), { recursive: true });
  }
  const [core, overlay, nodes] = ['ComfyUI', 'python_overlay', 'custom_nodes_preserved'].map((name) =>
    join(root, name),
  ) as [string, string, string];
  put(join(overlay, 'comfy_kitchen.py'), 'kitchen');
  put(join(nodes, 'mine', 'nodes.py'), 'nodes');
  // The descriptor below still names the profile `old`, which this one replaces. So each test that
  // finds `new` has gone through `replaces`.
  const profile = {
    id: 'new',
    replaces: ['old'],
    version: '0.3.68',
    commit: 'c0ffee',
    core: { treeSha256: await treeHash(core, { core: true }) },
    overlayTreeSha256: await treeHash(overlay),
  };
  put(manifest, { profiles: [profile] });
  // Reads the manifest from disk, so it can't move above the line that writes it.
  const manifestSha256 = profileManifestDigest();
  const customNodesSha256 = (await inspectPreservedCustomNodes(nodes)).sha256;
  const runtimeProfile = { id: 'old', manifestSha256, customNodesSha256 };
  put(join(root, 'fabrio-runtime.json'), { $schema, managedRoot: root, runtimeProfile });
  const python = join(root, 'python_embeded', 'python.exe');
  // Both overlay modules name this one file, `torch` the shared Python, and `comfy` the core: each
  // import is recorded with the place it came from.
  const inOverlay = [join(overlay, 'comfy_kitchen.py')];
  put(join(root, 'comfy-runtime-prepared.json'), {
    schema: 'fabrio.comfy-runtime-prepared.v1',
    manifestSha256,
    sourceCommit: 'c0ffee',
    sharedPython: { sha256: hashFile(python).sha256 },
    candidateRoot: root,
    customNodes: { sha256: customNodesSha256 },
    imports: {
      modelsLoaded: false,
      serviceStarted: false,
      modules: { comfy: [core], comfy_aimdo: inOverlay, comfy_kitchen: inOverlay, torch: [python] },
    },
  });
});

test('a prepared ComfyUI is accepted while it is what was reviewed', async () => {
  const found = await verifyManagedRuntimeProfile(root, { requirePrepared: true });
  // Found by way of the replaced id `old`, with the path of the core that was checked.
  assert.deepEqual([found?.profile.id, found?.core], ['new', join(root, 'ComfyUI')]);
  // What ComfyUI writes is no change; what somebody else writes is.
  put(join(root, 'ComfyUI', 'models', 'a.safetensors'), 'weight');
  // Neither this file nor the weight above is hashed, as their names are skipped at the top of the
  // core. The compiled file is skipped at any depth.
  put(join(root, 'ComfyUI', 'extra_model_paths.yaml'), 'mine: 1');
  put(join(root, 'ComfyUI', 'comfy', '__pycache__', 'a.pyc'), 'compiled');
  await verifyManagedRuntimeProfile(root);
  put(join(root, 'custom_nodes_preserved', 'mine', 'more.py'), 'more');
  await assert.rejects(verifyManagedRuntimeProfile(root), /COMFY_RUNTIME_EXTENSION_CONTENT_MISMATCH/);
  // The folders are looked at before the paper that speaks for them.
  rmSync(join(root, 'comfy-runtime-prepared.json'));
  // Below the top, `models` is a folder of the core like any other, so this file changes the
  // digest.
  put(join(root, 'ComfyUI', 'comfy', 'models', 'a.py'), 'code');
  const whole = { requirePrepared: true };
  // Three things are wrong by now: the core, the custom nodes and the absent receipt. The error
  // names the core, so that is checked first.
  await assert.rejects(verifyManagedRuntimeProfile(root, whole), /COMFY_RUNTIME_CONTENT_MISMATCH/);
  // The link is refused during the walk, before there is a digest to compare.
  symlinkSync('main.py', join(root, 'ComfyUI', 'link.py'));
  await assert.rejects(verifyManagedRuntimeProfile(root), /COMFY_RUNTIME_SOURCE_LINK_FORBIDDEN/);
});

test('after an update the receipt proves what an earlier release has prepared', () => {
  assert.equal(resolveManagedRoot(root), root);
  // Adding a profile changes the manifest's digest, so it no longer equals the one in the
  // descriptor and the receipt, while the reviewed profile itself stays the same.
  const { profiles } = { profiles: [reviewedComfyProfile('new'), { id: 'newest' }] };
  put(manifest, { profiles });
  assert.equal(readManagedRuntimeProfile(root)?.profile.id, 'new');
  // The receipt holds the digest of the former `python.exe`, so it no longer proves this folder.
  put(join(root, 'python_embeded', 'python.exe'), 'another');
  assert.throws(() => readManagedRuntimeProfile(root), /COMFY_RUNTIME_PREPARATION_RECEIPT_INVALID/);
  rmSync(join(root, 'comfy-runtime-prepared.json'));
  assert.throws(() => readManagedRuntimeProfile(root), /COMFY_RUNTIME_PREPARATION_RECEIPT_REQUIRED/);
  // The same unknown profile is told in two ways: by its own code when the profile is read, and as
  // an invalid descriptor when the root is resolved.
  put(manifest, { profiles: [] });
  assert.throws(() => readManagedRuntimeProfile(root), /COMFY_RUNTIME_PROFILE_UNKNOWN/);
  assert.throws(() => resolveManagedRoot(root), /COMFY_MODEL_RUNTIME_DESCRIPTOR_INVALID/);
});

test('a pinned weight belongs to the custom nodes, others do not', async () => {
  const nodes = join(root, 'custom_nodes_preserved');
  const weight = join(nodes, 'mine', 'tiny.safetensors');
  put(weight, 'weight');
  const before = await inspectPreservedCustomNodes(nodes);
  assert.deepEqual(before.excluded, ['mine/tiny.safetensors']);
  // `hashFile` supplies the size and the digest, which makes this a complete declaration.
  const asset = { relative: 'mine/tiny.safetensors', ...hashFile(weight) };
  // The two files are `nodes.py` and the weight that was left out before.
  assert.equal((await inspectPreservedCustomNodes(nodes, [asset])).files.length, 2);
  const absent = { ...asset, relative: 'absent/tiny.safetensors' };
  // No folder `absent` exists among the custom nodes, so its pin asks for nothing.
  await inspectPreservedCustomNodes(nodes, [asset, absent]);
  // In order: another size than on disk, a file missing from a module that is there, one byte over
  // the 8 MiB allowed, and the same path twice.
  const cases: [assets: unknown, error: string][] = [
    [[{ ...asset, size: 1 }], 'COMFY_RUNTIME_EXTENSION_ASSET_INVALID:mine/tiny.safetensors'],
    [
      [{ ...asset, relative: 'mine/gone.safetensors' }],
      'COMFY_RUNTIME_EXTENSION_ASSET_MISSING:mine/gone.safetensors',
    ],
    [[{ ...asset, size: 8 * 1024 * 1024 + 1 }], 'COMFY_RUNTIME_EXTENSION_ASSET_DECLARATION_INVALID'],
    [[asset, asset], 'COMFY_RUNTIME_EXTENSION_ASSET_DECLARATION_INVALID'],
  ];
  for (const [assets, message] of cases) {
    await assert.rejects(inspectPreservedCustomNodes(nodes, assets), { message });
  }
});

test('a model package finds the ComfyUI that it names, or the one around it', () => {
  const wrapped = join(folder, 'wrapped');
  // The portable folder lies one level below the one that is asked for, and is still found.
  cpSync(join(root, 'ComfyUI'), join(wrapped, 'ComfyUI_windows_portable', 'ComfyUI'), { recursive: true });
  cpSync(join(root, 'python_embeded'), join(wrapped, 'ComfyUI_windows_portable', 'python_embeded'), {
    recursive: true,
  });
  const portable = join(wrapped, 'ComfyUI_windows_portable');
  assert.equal(resolveManagedRoot(wrapped), portable);
  const near = join(portable, 'ComfyUI', 'models', 'loras', 'x');
  // `x` lies four levels below the portable folder and finds it. From `z`, two levels deeper, the
  // search no longer reaches that far.
  assert.deepEqual(managedComfyRootsNear(near), [portable]);
  assert.deepEqual(managedComfyRootsNear(join(near, 'y', 'z')), []);

  const packaged = join(folder, 'package');
  const descriptor = join(packaged, 'fabrio-runtime.json');
  put(descriptor, { $schema, managedRoot: portable });
  // A root named by a descriptor comes back with its links resolved, which matters where the
  // temporary folder is itself behind a link.
  assert.equal(resolveManagedRoot(packaged), realpathSync(portable));
  // One file leads there by the descriptor of its package, the other by the folders around it. As
  // both name the same root, there is no conflict.
  assert.equal(modelPackageComfyRoot([join(packaged, 'a'), join(near, 'b')]), portable);
  // Files of two different ComfyUI folders, a file that belongs to none, and a list of 17 files.
  const failing: [files: string[], error: RegExp][] = [
    [[join(near, 'b'), join(root, 'c')], /AMBIGUOUS/],
    [[join(near, 'b'), '/elsewhere/d'], /MISSING/],
    [Array(17).fill(join(near, 'b')), /FILES_INVALID/],
  ];
  for (const [files, error] of failing) assert.throws(() => modelPackageComfyRoot(files), error);
  // Each of these must fail as a descriptor, rather than fall back to another folder.
  const wrong = [
    { $schema, managedRoot: 'portable' },
    { $schema, managedRoot: folder.replace('fabrio', 'other') },
    { $schema, managedRoot: portable, more: 1 },
    // A share of another computer: its Python would be run.
    { $schema, managedRoot: `/${portable}` },
    '{',
    ' '.repeat(4097),
  ];
  for (const content of wrong) {
    put(descriptor, content);
    assert.throws(() => resolveManagedRoot(packaged), /COMFY_MODEL_RUNTIME_DESCRIPTOR_INVALID/);
  }
  // Blank text names no root at all. A path without a ComfyUI of its own does resolve, but isn't
  // ready, so resolving alone doesn't show that a root can be used.
  assert.deepEqual(
    [resolveManagedRoot('  '), isManagedRootReady(resolveManagedRoot(near))],
    [undefined, false],
  );
});
