/*
 * Restores one archive twice, first untouched and then altered, and compares the endings of the
 * unpacked media. The user's own batch file must keep its name the first time. After its content
 * is exchanged and further files are added, all of them must end in `.txt`, and the catalogue must
 * point to the renamed file.
 */
import assert from 'node:assert/strict';
import { hash } from 'node:crypto';
import { existsSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import type { ProjectAsset } from '../../../config/contracts/project-asset.ts';
import { canvas } from '../database/test-project.ts';
import { openTestManager } from '../manager/test-film.ts';

test('nothing of an archive from somebody runs at a double click, and what its user has brought himself stays', async (t) => {
  const { root, manager } = openTestManager(t);
  await manager.createProject('film', canvas());
  const { revision: expectedRevision } = await manager.openProject('film');
  const sourcePath = join(root, 'start.bat');
  writeFileSync(sourcePath, 'echo mine');
  const items = [{ kind: 'file', nodeId: 'start', sourcePath }];
  const request = { items, canvasId: 'film', expectedRevision };
  await manager.importAssets('film', request as Parameters<typeof manager.importAssets>[1]);
  // Generated names differ from run to run, so they are cut down to what follows the first dot.
  // Sorting puts capitals before small letters.
  const endings = (id: string) =>
    readdirSync(join(root, id, 'assets'))
      .map((name) => name.replace(/^asset_[^.]*/, ''))
      .toSorted();
  const { archivePath } = await manager.archiveProject('film');
  await manager.restoreArchive(archivePath, 'own');
  assert.deepEqual(endings('own'), ['.bat']);

  const archive = JSON.parse(readFileSync(archivePath, 'utf8'));
  const entry = (path: string, text: string) => {
    const data = Buffer.from(text);
    return { path, size: data.length, sha256: hash('sha256', data), data: data.toString('base64') };
  };
  const start = archive.files.find(({ path }: { path: string }) => path.endsWith('.bat'));
  // The path stays, while size and digest fit the new text: the archive is intact in itself, and
  // only the project's database still records the old digest.
  Object.assign(start, entry(start.path, 'echo else'));
  archive.files.push(
    ...['Photo.jpg.js', 'desktop.ini', 'page.js'].map((name) => entry(`assets/${name}`, name)),
  );
  writeFileSync(archivePath, JSON.stringify(archive));
  await manager.restoreArchive(archivePath, 'theirs');
  assert.deepEqual(endings('theirs'), ['.bat.txt', 'Photo.jpg.js.txt', 'desktop.ini.txt', 'page.js.txt']);
  const assets = (await manager.listAssets('theirs')) as unknown as ProjectAsset[];
  const paths = assets.map(({ artifactPath }) => String(artifactPath));
  // The three added files have no row in the catalogue, so only the batch file is listed.
  assert.equal(paths.length, 1);
  assert.ok(paths.every((path) => path.endsWith('.bat.txt') && existsSync(path)));
});
