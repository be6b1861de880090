/*
 * Runs the storage against real folders below one temporary base, and checks both what it hands
 * back and what it leaves on disk. The project "film" is shared by most tests, which run in order:
 * later ones use the assets folder and the file "private" made by earlier ones. Its staging folder
 * has to be empty again after each test that stages there, since the checks for leftovers list all
 * of it.
 */
import assert from 'node:assert/strict';
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  truncateSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { MAX_UPLOAD_BYTES } from '../../config/contracts/limits.ts';
import {
  createBrowserImportStaging,
  isBrowserImportStagedFile,
  stageBrowserImportBlob,
} from './browser-import-staging.ts';
import { createProjectFileStorage } from './project-file-storage.ts';
import { resolveProjectsRoot } from './projects-root.ts';
import { safeName } from './safe-file-name.ts';
import { mountDisk } from './test-disk.ts';

const base = mkdtempSync(join(tmpdir(), 'fabrio-storage-'));
after(() => rmSync(base, { recursive: true, force: true }));
const projectsRoot = join(base, 'projects');
const files = createProjectFileStorage(undefined, { projectsRoot });
const { project, assets, staging } = files.roots('film');
// roots() only works out paths. Without this folder every staging would end in project_not_found.
mkdirSync(project, { recursive: true });

const throws = (message: string, run: () => unknown) => assert.throws(run, { message });

test('the projects root is an absolute folder of its own', () => {
  assert.equal(resolveProjectsRoot(base, ''), join(base, '.quillion', 'projects'));
  assert.equal(resolveProjectsRoot(base, join(base, 'x', '..', 'y')), join(base, 'y'));
  throws('project_root_invalid', () => resolveProjectsRoot(' '));
  throws('projects_root_invalid', () => resolveProjectsRoot(base, '/'));
  throws('projects_root_invalid', () => resolveProjectsRoot(base, ' '));
  throws('projects_root_must_be_absolute', () => resolveProjectsRoot(base, 'films'));
});

test('a file name is one that every system can store', () => {
  // A reserved name stays reserved in small letters and with an ending, so "con.txt" is changed
  // but "console.txt" isn't. Dots at the front become one "_", while dots and spaces at the end
  // go.
  for (const [given, stored] of [
    ['a/b\\c:d?.png', 'a_b_c_d_.png'],
    ['...a..b', '_a..b'],
    [' 长 镜头.mp4 ', '长 镜头.mp4'],
    ['..', '_'],
    ['NUL', '_NUL'],
    ['con.txt', '_con.txt'],
    ['console.txt', 'console.txt'],
    ['a. .', 'a'],
  ]) {
    assert.equal(safeName(given), stored);
  }
  // A space makes the difference between ".." above, which is stored as "_", and " .." here, which
  // is refused. The last name has 81 characters but takes 243 bytes in UTF-8.
  for (const given of [undefined, '', ' ..', ' ', '画'.repeat(81)]) {
    throws('file_name_invalid', () => safeName(given));
  }
});

test('an upload for which there is no room leaves nothing behind', (t) => {
  const disk = mountDisk(t);
  if (!disk) return t.skip('no disk can be mounted here');
  const storage = createProjectFileStorage(undefined, { projectsRoot: disk.root });
  mkdirSync(storage.roots('film').project);
  // The size is checked before anything is written, so 30 MiB must be within the upload limit for
  // the disk to be what refuses it. The error of the system comes through unchanged, after the
  // partial file and its folder are removed.
  assert.throws(() => storage.stage('film', 'a.bin', Buffer.alloc(30 * 1024 ** 2)), { code: 'ENOSPC' });
  assert.deepEqual(readdirSync(storage.roots('film').staging), []);
});

test('what is staged can be found by its path until it is removed', () => {
  const staged = files.stage('film', 'a b.png', Buffer.from('abc'));
  assert.equal(staged.sha256, 'ba7816bf8f01cfea414140de5dae2223b00361a396177a9cb410ff61f20015ad');
  assert.equal(files.resolveStaging('film', staged.path.replace('/', '\\')), staged.absolutePath);
  assert.equal(readFileSync(staged.absolutePath, 'utf8'), 'abc');
  // Any ".." is refused, even where the path would lead back into staging. Backslashes are turned
  // into slashes first, so the last one can't hide its two.
  for (const path of ['', '/etc/passwd', `../staging/${staged.path}`, 'a/..\\..\\b']) {
    throws('file_relative_path_invalid', () => files.resolveStaging('film', path));
  }
  // Grows the file to one byte over the limit for uploads. The same file passes below as generated
  // output, whose limit is 100 MiB.
  truncateSync(staged.absolutePath, MAX_UPLOAD_BYTES + 1);
  throws('upload_staging_file_invalid', () => files.resolveStaging('film', staged.path));
  assert.ok(files.resolveStaging('film', staged.path, { generatedOutput: true }));
  files.removeStaging('film', staged.path);
  // Removing twice is no error, so a caller may clean up without knowing whether that was done
  // before.
  files.removeStaging('film', staged.path);
  throws('upload_staging_file_invalid', () => files.resolveStaging('film', staged.path));
  assert.deepEqual(readdirSync(staging), []);
  // The size is checked before the project is looked for: this one doesn't exist, yet the error is
  // about the size, and no folder appears.
  throws('upload_size_invalid', () => files.stage('empty', 'a', new Uint8Array()));
  throws('upload_size_invalid', () => files.stage('empty', 'a', new Uint8Array(MAX_UPLOAD_BYTES + 1)));
  assert.ok(!existsSync(files.roots('empty').project));
});

test('a stream is staged whole, or nothing of it stays', async () => {
  const chunks = [Buffer.alloc(30, 1), Buffer.alloc(20, 2)];
  const staged = await files.stageStream('film', 'a.bin', chunks, { maxBytes: 50 });
  // Exactly 50 bytes pass a limit of 50. The header is the first 32 bytes across pieces: 30 from
  // the first and 2 from the second, so the byte at 31 is a 2.
  assert.deepEqual([staged.size, staged.header.length, staged.header[31]], [50, 32, 2]);
  assert.equal(files.hashFile(staged.absolutePath).sha256, staged.sha256);
  files.removeStaging('film', staged.path);
  async function* broken() {
    yield Buffer.alloc(5);
    throw new Error('source_gone');
  }
  const stage = (source: Parameters<typeof files.stageStream>[2], maxBytes = 49) =>
    files.stageStream('film', 'a.bin', source, { maxBytes });
  await assert.rejects(stage(chunks), { message: 'upload_size_invalid' });
  // That a source is empty shows only after it was copied, so here a file already made has to be
  // removed again.
  await assert.rejects(stage([]), { message: 'upload_size_invalid' });
  await assert.rejects(stage(broken()), { message: 'source_gone' });
  await assert.rejects(stage('text' as never), { message: 'upload_source_invalid' });
  await assert.rejects(files.stageStream('film', 'a.bin', chunks, { signal: AbortSignal.abort() }), {
    name: 'AbortError',
  });
  assert.deepEqual(readdirSync(staging), []);
});

test("a stored path leads to a real file of the project's assets or to nothing", () => {
  mkdirSync(assets, { recursive: true });
  writeFileSync(join(assets, 'a.png'), 'a');
  writeFileSync(join(base, 'private'), 'secret');
  symlinkSync(join(base, 'private'), join(assets, 'link.png'));
  assert.equal(files.resolveAsset('film', 'a.png'), join(assets, 'a.png'));
  assert.equal(files.resolveAsset('film', join(assets, 'a.png')), join(assets, 'a.png'));
  // A link is refused for being one, although it lies in the assets. The last path is the assets
  // folder itself, which exists but is no file.
  for (const [path, code] of [
    [join(base, 'private'), 'file_path_outside_project'],
    ['../x', 'file_relative_path_invalid'],
    ['link.png', 'file_reparse_point_denied'],
    ['missing.png', 'asset_file_unavailable'],
    ['a.png/b', 'asset_file_unavailable'],
    ['.', 'asset_file_unavailable'],
  ] as const) {
    throws(code, () => files.resolveAsset('film', path));
  }
  assert.deepEqual(files.assetFileState('film', 'missing.png'), {
    path: join(assets, 'missing.png'),
    present: false,
  });
  // The link leads to a folder within the projects root, and is refused all the same.
  symlinkSync(assets, join(projectsRoot, 'linked'));
  throws('file_reparse_point_denied', () => files.roots('linked'));
  throws('project_id_invalid', () => files.roots('../film'));
});

test('text is written beside its file, which the caller replaces', () => {
  const target = join(assets, 'note.txt');
  writeFileSync(target, 'old');
  // The target keeps its old text until the caller renames the temporary over it.
  const { temporary } = files.replaceText(target, '新');
  assert.deepEqual([files.readText(target), files.readText(temporary)], ['old', '新']);
  throws('file_text_size_invalid', () => files.replaceText(target, 'a'.repeat(2 * 1024 ** 2 + 1)));
  throws('file_text_size_invalid', () => files.readText(assets));
  writeFileSync(target, '\uFEFF新');
  assert.equal(files.readText(target), '\uFEFF新');
  // Not valid UTF-8: 0xc4 needs a byte from 0x80 to 0xbf after it, and 0xe3 is none. A lenient
  // decoder would put replacement characters there, and writing the text back would destroy the
  // original.
  const gbk = Buffer.from([0xc4, 0xe3, 0xba, 0xc3]);
  writeFileSync(target, gbk);
  throws('file_text_encoding_invalid', () => files.readText(target));
  assert.deepEqual(readFileSync(target), gbk);
});

test('only a file that lies in the folder of a browser import counts as downloaded by one', () => {
  const job = createBrowserImportStaging(projectsRoot);
  const staged = join(job, 'page.html');
  writeFileSync(staged, 'x');
  mkdirSync(join(job, 'deeper'));
  writeFileSync(join(job, 'deeper', 'page.html'), 'x');
  symlinkSync(join(base, 'private'), join(job, 'link'));
  // The root may be reached through a link, unlike the staged file itself.
  symlinkSync(projectsRoot, join(base, 'other-way'));
  assert.ok(isBrowserImportStagedFile(projectsRoot, staged));
  assert.ok(isBrowserImportStagedFile(join(base, 'other-way'), staged));
  for (const path of ['deeper/page.html', 'link', 'missing']) {
    assert.ok(!isBrowserImportStagedFile(projectsRoot, join(job, path)), path);
  }
  stageBrowserImportBlob(staged, join(base, 'blob'));
  assert.equal(readFileSync(join(base, 'blob'), 'utf8'), 'x');

  const [killed, running] = [
    createBrowserImportStaging(projectsRoot),
    createBrowserImportStaging(projectsRoot),
  ];
  writeFileSync(join(running, 'download.part'), 'x');
  // Comes after the download is written, since a new file in a folder would set the folder's time
  // to now again. Both folders now look equally old, and only the fresh file tells them apart.
  for (const folder of [killed, running]) utimesSync(folder, 0, 0);
  // Called for what it does to older folders: the empty one goes, the one with the fresh download
  // stays.
  createBrowserImportStaging(projectsRoot);
  assert.deepEqual([killed, running].map(existsSync), [false, true]);
});
