/*
 * Checks drafts from the bytes of their archive up to an installed folder. The archive writer is
 * measured against the zip format and read back by Python, a reader that shares no code with it.
 * The names of projects and media are checked on the package in memory, and the last test sends
 * one timeline through both ways out, the archive and the installation. Everything is written to
 * temporary folders that go when their test ends.
 */
import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import {
  closeSync,
  mkdtempSync,
  openSync,
  readdirSync,
  readFileSync,
  rmSync,
  truncateSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { exportJianyingDraft, installJianyingDraft } from './draft-export.ts';
import { buildJianyingDraft, safeName } from './editing-draft.ts';
import { planStoredZip, type StoredZipEntry, writeStoredZip } from './stored-zip.ts';
import { testTimeline } from './test-timeline.ts';

function folderFor(t: TestContext): string {
  const folder = mkdtempSync(join(tmpdir(), 'fabrio-drafts-'));
  t.after(() => rmSync(folder, { recursive: true }));
  return folder;
}

/**
 * Plans and writes in two steps, with room for a test to change a source in between, after its
 * size has been taken.
 */
async function zipped(folder: string, entries: StoredZipEntry[], between = () => {}): Promise<Buffer> {
  const path = join(folder, 'out.zip');
  const plan = await planStoredZip(entries);
  between();
  const file = openSync(path, 'w');
  try {
    await writeStoredZip(file, plan);
  } finally {
    closeSync(file);
  }
  return readFileSync(path);
}

test('an archive is what its format says, to the byte', async (t) => {
  const folder = folderFor(t);
  // An empty archive is nothing but the end record, which has 22 bytes.
  assert.equal((await zipped(folder, [])).length, 22);
  const small = await zipped(folder, [{ name: 'a.txt', data: 'abc' }]);
  // The local header takes 30 + 5 bytes with its name, the data 3, the central entry 46 + 5 and
  // the end record 22, together 111. At offset 14 stands the CRC-32 of the data.
  assert.deepEqual([small.length, small.readUInt32LE(14)], [111, 0x352441c2]);
  // The data follow the local header and its name at 35, and at 38 the central directory begins
  // with its signature.
  assert.deepEqual([small.toString('latin1', 35, 38), small.readUInt32LE(38)], ['abc', 0x02014b50]);

  // Longer than a block, and no multiple of one.
  const source = join(folder, 'media.bin');
  const content = Buffer.alloc(600_001, 'media');
  writeFileSync(source, content);
  // A name that ends in a slash is a folder. The backslashes have to arrive as slashes, or the
  // extracted file wouldn't be found below.
  const entries = [{ name: '片\\空/' }, { name: '片\\media.bin', sourcePath: source }];
  await zipped(folder, entries);
  const archive = join(folder, 'out.zip');
  // testzip reads every entry and compares its checksum; None means that all of them match.
  execFileSync('python3', [
    '-c',
    'import sys, zipfile as z; assert z.ZipFile(sys.argv[1]).testzip() is None',
    archive,
  ]);
  execFileSync('python3', ['-m', 'zipfile', '-e', archive, folder]);
  assert.deepEqual(readFileSync(join(folder, '片/media.bin')), content);

  // The order matters: this leaves 10 bytes in the source, and the next case needs that short file
  // when it plans, so that writing the content back makes it grow.
  const shrinks = zipped(folder, entries, () => truncateSync(source, 10));
  await assert.rejects(shrinks, { message: 'clip_draft_source_size_changed' });
  const grows = zipped(folder, entries, () => writeFileSync(source, content));
  await assert.rejects(grows, { message: 'clip_draft_source_size_changed' });
  await assert.rejects(planStoredZip([{ name: 'a', sourcePath: folder }]), {
    message: 'clip_draft_source_not_file',
  });
  // Lengthens the file to 3 GiB without writing any content. One such entry stays below the 4 GiB
  // that plain zip can address, two don't, and that has to come out while planning, before a byte
  // is written.
  truncateSync(source, 3 * 1024 ** 3);
  const large = planStoredZip([entries[1]!, { ...entries[1]!, name: 'b' }]);
  await assert.rejects(large, { message: 'clip_draft_zip32_limit' });
});

test('no name of a project leads out of the draft', () => {
  // Dots alone fall back on the default name, while dots in the middle may stay, as no separator
  // is left around them.
  const names = ['..', 'a/b:c.mp4', ' film. ', '', 'x\\..\\..\\y', '...', 'draft v1.2'];
  assert.deepEqual(names.map(safeName), [
    'Quillion Export',
    'a_b_c.mp4',
    'film',
    'Quillion Export',
    'x_.._.._y',
    'Quillion Export',
    'draft v1.2',
  ]);
});

test('no file of a draft runs at a double click, whatever somebody has called it', () => {
  const names = ['IMG_2032.jpg.bat', 'desktop.ini', 'Beach.js', 'Rome.mp4'];
  const mediaLibrary = names.map((name) => ({ id: name, assetId: name, name, type: 'image' }));
  const v1 = names.map((mediaId, startTime) => ({ mediaId, startTime, duration: 1 }));
  // The stored files all end in .js, so what a name says and what its file is called disagree in
  // most cases.
  const assetPaths = new Map(names.map((name) => [name, '/projects/rome/assets/asset_1.js']));
  const { entryNames } = buildJianyingDraft(
    testTimeline({ v1 }, { mediaLibrary, title: 'Rome' }),
    assetPaths,
  );
  // The 15 characters cut off are "Rome/Resources/".
  const media = entryNames.filter((name) => name.startsWith('Rome/Resources/')).map((name) => name.slice(15));
  assert.deepEqual(media, ['IMG_2032.jpg.bat.txt', 'desktop.ini.js.txt', 'Beach.js.txt', 'Rome.mp4']);
});

test('a draft holds its media once, under names that no system confuses', async (t) => {
  const folder = folderFor(t);
  const source = join(folder, 'source.mp4');
  writeFileSync(source, 'film');
  // Three names that are the same but for upper and lower case, and one made of dots alone.
  const mediaLibrary = ['clip.mp4', 'Clip.MP4', 'clip.mp4', '..'].map((name, index) => ({
    id: `m${index}`,
    assetId: `asset:${index}`,
    name,
    type: index === 3 ? 'audio' : 'video',
  }));
  const clips = mediaLibrary.slice(0, 3).map(({ id }, index) => ({
    mediaId: id,
    startTime: index * 5,
    duration: 5,
    cropStart: 2,
  }));
  // The first clip appears twice, which has to give a fourth segment but no fourth media. The
  // empty text track has to leave no trace.
  const tracks = {
    v1: [...clips, { ...clips[0], startTime: 15 }],
    a1: [{ mediaId: 'm3', duration: 1 }],
    t1: [],
  };
  const timeline = testTimeline(tracks, { mediaLibrary, title: '..', height: 1440 });
  const assetPaths = new Map(mediaLibrary.map(({ assetId }) => [assetId, source]));

  // Asks for an installation, but CapCut drafts are only ever packed, so an archive has to come
  // out.
  const { output, entryNames, draftContent } = await exportJianyingDraft({
    timeline,
    assetPaths,
    exportRoot: join(folder, 'exports'),
    flavor: 'capcut',
    installLocally: true,
  });
  assert.match(output, /clip-[0-9a-f-]{36}\.capcut-draft\.zip$/);
  // Only the archive is left, as the temporary file has been renamed to it.
  assert.equal(readdirSync(join(folder, 'exports')).length, 1);
  const resources = ['clip.mp4', 'Clip_2.MP4', 'clip_3.mp4', 'Quillion Export'];
  // The 14 entries before are seven JSON files, the settings and six empty folders.
  assert.deepEqual(entryNames.slice(14), [
    ...resources.map((name) => `Quillion Export/Resources/${name}`),
    'README.txt',
  ]);
  // biome-ignore lint/suspicious/noExplicitAny: the editor's own form
  const { tracks: written, materials } = draftContent as any;
  assert.deepEqual([written[0].segments.length, written[0].type, written[1].type], [4, 'video', 'audio']);
  assert.equal(written[0].segments[0].material_id, written[0].segments[3].material_id);
  // Without a cropEnd the duration of 5 s counts as the end in the source, and the cropStart of 2
  // s leaves 3 s.
  assert.deepEqual(written[0].segments[0].source_timerange, { start: 2_000_000, duration: 3_000_000 });
  assert.deepEqual([materials.videos.length, materials.audios[0].type], [3, 'extract_music']);

  const draftRoot = folderFor(t);
  // The root must be given here, as it puts absolute paths into the draft and sets the folder to
  // install to.
  const draft = buildJianyingDraft(timeline, assetPaths, 'jianying', undefined, draftRoot);
  const installed = await installJianyingDraft(draft, draftRoot);
  assert.deepEqual(readdirSync(draftRoot), [`Fabrio-${draft.draftId}`]);
  const content = JSON.parse(readFileSync(installed.output, 'utf8'));
  assert.equal(readFileSync(content.materials.videos[1].path, 'utf8'), 'film');
  // The name passes the check for the prefix but resolves to a place beside the folder being put
  // together.
  const escaping = { ...draft, entries: [{ name: `${draft.prefix}../out`, data: '' }] };
  await assert.rejects(installJianyingDraft(escaping, draftRoot), {
    message: 'clip_draft_entry_outside_stage',
  });
  // The refused draft leaves neither a folder nor its stage behind.
  assert.equal(readdirSync(draftRoot).length, 1);
});
