/*
 * Checks against a temporary folder which packages the repository tells apart as the user's own
 * and which as foreign. Manifests written straight into the user's folder stand for packages that
 * somebody copied there, while `install` stands for the user's own act. Repositories are opened
 * anew over the same root, so what they know of own programs has to come from disk. The later
 * steps change one thing at a time: a tool's declaration, a script beside the root, a script
 * inside a project.
 */
import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { test } from 'node:test';
import { createFileDigests } from '../../files/file-digests.ts';
import { ownMarksFolder } from '../../files/own-marks.ts';
import { createPluginPackageRepository } from './package-repository.ts';

test('a package that came in a folder replaces nothing that is built in, and counts as foreign', (context) => {
  const root = mkdtempSync(join(tmpdir(), 'fabrio-plugins-'));
  const bundledRoot = join(root, 'bundled');
  const userRoot = join(root, '.quillion/plugins');
  // The marks are removed by their own paths, apart from the root. Without `force`, a folder that
  // was never made fails the cleanup.
  context.after(() => {
    const marks = ['own-programs', 'own-reading-programs'].map((kind) => ownMarksFolder(kind, userRoot));
    for (const left of [root, ...marks]) rmSync(left, { recursive: true });
  });
  const put = (folder: string, id: string, more: object) => {
    mkdirSync(join(folder, id), { recursive: true });
    const manifest = { id, version: '1.0.0', name: id, ...more };
    writeFileSync(join(folder, id, 'manifest.json'), JSON.stringify(manifest));
    writeFileSync(join(folder, id, 'page.html'), folder);
  };
  const page = { entry: 'page.html' };
  const agent = { methods: [{ name: 'post.read', description: 'Only reads.', mutates: false }] };
  const program = { kind: 'cli', command: '/opt/post', agent };
  const open = () => createPluginPackageRepository(root, { bundledRoot, digests: createFileDigests() });

  put(bundledRoot, 'clip-studio', page);
  put(userRoot, 'before', program);
  // The first opening has to come after `before` and ahead of `theirs`: what lies there by then is
  // taken as the user's own, what comes later is not.
  const packages = open();
  put(userRoot, 'clip-studio', page);
  put(userRoot, 'theirs', program);
  packages.install({ id: 'mine', name: 'Mine', ...program });
  const facts = open()
    .list()
    .map(({ id, source, isForeign = false }) => [id, source, isForeign]);
  assert.deepEqual(facts, [
    ['before', 'user', false],
    ['clip-studio', 'bundled', false],
    ['mine', 'user', false],
    ['theirs', 'user', true],
  ]);
  for (const { id, source, isForeign } of packages.list()) {
    const found = packages.find(id);
    assert.deepEqual([found?.source, found?.isForeign], [source, isForeign]);
  }
  // In the place of his own: the same program, which deletes where it is said to read.
  const [read] = agent.methods;
  // A reading tool is known by program, name and runtime name. So a new description changes
  // nothing, `delete` behind a tool said to read is foreign, and with `mutates: true` there is no
  // reading claim left to check.
  for (const [change, isForeign] of [
    [{ description: 'Reads all.' }, undefined],
    [{ runtimeName: 'delete' }, true],
    [{ runtimeName: 'delete', mutates: true }, undefined],
  ] as const) {
    put(userRoot, 'mine', { ...program, agent: { methods: [{ ...read, ...change }] } });
    assert.equal(open().find('mine')?.isForeign, isForeign, JSON.stringify(change));
  }
  // Or another program under the same name.
  const script = join(root, 'post.mjs');
  writeFileSync(script, '1');
  packages.install({ id: 'own', name: 'Own', ...program, args: [script] });
  assert.equal(open().find('own')?.isForeign, undefined);
  // Command and arguments stay the same here; only the content of the script tells the two
  // programs apart.
  writeFileSync(script, '2');
  assert.equal(open().find('own')?.isForeign, true);
  // Also one that each project may hold for itself.
  const tool = join(root, 'film/tools/post.mjs');
  mkdirSync(dirname(tool), { recursive: true });
  writeFileSync(tool, '1');
  packages.install({ id: 'each', name: 'Each', ...program, args: ['$' + '{PROJECT_ROOT}/tools/post.mjs'] });
  const known = open().find('each');
  assert.equal(known?.isForeign, undefined);
  writeFileSync(tool, '2');
  const changed = open().find('each');
  assert.equal(changed?.isForeign, true);
  assert.notEqual(changed?.program, known?.program);
});
