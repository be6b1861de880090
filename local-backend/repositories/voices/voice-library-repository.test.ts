/*
 * Runs the voice library against real files in temporary folders, mostly through the repository's
 * own calls. A test writes recordings or weights, sends requests to `update`, and compares the
 * entries and folders that come back. Two set-ups in one test stand for two users, and copying the
 * library folder from one to the other stands for a library that came from elsewhere. Where an
 * older or newer database is needed, the tests rewrite the SQLite file directly and let the next
 * `list` meet it. Steps within a test build on each other, so their order matters.
 */
import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import {
  cpSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { basename, join, relative } from 'node:path';
import { type TestContext, test } from 'node:test';
import { sha256 } from '../../files/catalog-files.ts';
import { ProjectDatabase } from '../database/engine.ts';
import { createVoiceLibraryRepository } from './voice-library-repository.ts';

function setUp(t: TestContext) {
  const home = mkdtempSync(join(tmpdir(), 'fabrio-library-'));
  t.after(() => rmSync(home, { recursive: true, force: true }));
  // The content defaults to the path, so files with different paths have different hashes and stay
  // separate voices. Tests that want one voice from two places pass the same content twice.
  const voice = (path: string, content = path) => {
    const file = join(home, path);
    mkdirSync(join(file, '..'), { recursive: true });
    writeFileSync(file, content);
    return file;
  };
  return { home, voice, library: createVoiceLibraryRepository(home) };
}

test('programs are looked for in no folder that a library names which came from somebody', async (t) => {
  const [theirs, here] = [setUp(t), setUp(t)];
  const entries = [{ filePath: theirs.voice('rvc/singer.pth') }];
  await theirs.library.update({ action: 'upsert', entries });
  // This brings the rows along, but not the marks of which folders are the user's own, as the
  // empty list of roots below shows.
  cpSync(theirs.library.folder, here.library.folder, { recursive: true });
  const roots = async () => (await here.library.conversionRoots()).roots;
  assert.equal((await here.library.list()).entries.length, 1);
  assert.deepEqual(await roots(), []);
  // Naming the weight here marks its folder as this user's own. The row was there already; only
  // the mark makes the folder appear.
  await here.library.update({ action: 'upsert', entries });
  assert.deepEqual(await roots(), [join(theirs.home, 'rvc')]);
});

test('one recording from two folders is one voice, and keeps what the user has said of it', async (t) => {
  const { home, voice, library } = setUp(t);
  // Reading creates the schema in memory but writes no file, so the revision is still 0.
  assert.deepEqual(await library.list(), { entries: [], directories: [], updatedAt: 0 });
  // Equal content gives equal hashes, hence one copy in the library and one row.
  const [first, second] = [voice('a/anna.wav', 'sound'), voice('b/other.wav', 'sound')];
  const weight = voice('weights/singer.pth');
  const upsert = (...paths: string[]) =>
    library.update({ action: 'upsert', entries: paths.map((filePath) => ({ filePath })) });
  const { entries } = await upsert(first, weight);
  const [anna, singer] = entries;
  // The name comes from the file that was given, while the stored file is called after its hash.
  assert.deepEqual([anna!.name, basename(anna!.filePath)], ['anna', `${sha256('sound')}.wav`]);
  assert.deepEqual(
    [singer!.filePath, (await library.conversionRoots()).roots],
    [weight, [join(home, 'weights')]],
  );
  await library.update({ action: 'rename', id: anna!.id, name: 'Anna' });
  await library.update({ action: 'reference-text', id: anna!.id, referenceText: 'Hello.' });
  // The library has its own copy, so the voice must survive the loss of the original.
  rmSync(first);
  // Taken alone, this file would be called `other`; the stored name and text must win, and its
  // path must join the first one.
  const again = (await upsert(second)).entries.find(({ id }) => id === anna!.id)!;
  assert.deepEqual(
    [again.name, again.referenceText, again.originalPaths],
    ['Anna', 'Hello.', [first, second]],
  );

  const folder = join(home, 'b');
  const inFolder = (...names: string[]) =>
    names.map((name) => ({ filePath: voice(`b/${name}`), source: 'directory', root: folder }));
  const replace = (...names: string[]) =>
    library.update({ action: 'replace-directory', directory: folder, entries: inFolder(...names) });
  // `one.wav` stays on the disk, but the second reading of the folder doesn't list it and no other
  // folder is named, so its voice goes. Anna stays although one of her originals lies in `b`: she
  // was added as a single file.
  await replace('one.wav', 'two.flac');
  const replaced = await replace('two.flac');
  assert.deepEqual(replaced.directories, [folder]);
  assert.deepEqual(replaced.entries.map(({ name }) => name).sort(), ['Anna', 'singer', 'two']);
  // The first entry is a known voice, which an import leaves as it is and doesn't count as
  // skipped. The second has no file, so 2 entries less 1 prepared gives `skipped` 1.
  const legacy = await library.update({
    action: 'import-legacy',
    entries: [{ filePath: second, name: 'Old' }, { filePath: join(home, 'gone.wav') }],
  });
  assert.deepEqual([legacy.skipped, legacy.entries.some(({ name }) => name === 'Old')], [1, false]);

  symlinkSync(second, join(home, 'link.wav'));
  // The 5001 empty objects would each be invalid, but the count is checked before any entry is
  // looked at.
  const refused: [request: unknown, message: string][] = [
    [{ action: 'upsert', entries: [{ filePath: join(home, 'link.wav') }] }, '音色文件格式不支持。'],
    [{ action: 'upsert', entries: [{ filePath: voice('a.ogg') }] }, '音色文件格式不支持。'],
    [{ action: 'upsert', entries: Array(5001).fill({}) }, '音色库请求无效。'],
    [{ action: 'rename', id: 'nobody', name: 'x' }, '音色不存在，请刷新音色库。'],
    [{ action: 'replace-directory', directory: 'b', entries: [] }, '音色目录无效。'],
  ];
  for (const [request, message] of refused) await assert.rejects(library.update(request), { message });
});

test('a voice stays while another folder has its recording, and a folder that is too full is told so', async (t) => {
  const { home, voice, library } = setUp(t);
  const read = (folder: string, ...names: string[]) => {
    const root = join(home, folder);
    const entries = names.map((name) => ({ filePath: join(root, name), source: 'directory', root }));
    return library.update({ action: 'replace-directory', directory: root, entries });
  };
  const [first, second] = [voice('a/anna.wav', 'sound'), voice('b/anna.wav', 'sound')];
  const { id } = (await read('a', 'anna.wav')).entries[0]!;
  await library.update({ action: 'rename', id, name: 'Anna' });
  // The voice now belongs to `b`, with both original paths remembered. That memory is what lets it
  // return to `a`.
  await read('b', 'anna.wav');
  rmSync(second);
  // An empty reading of `b` would drop the voice, but `a/anna.wav` still exists in a named folder,
  // so the entry moves there with its id and name.
  const { entries } = await read('b');
  assert.deepEqual(
    entries.map((each) => [each.id, each.name, each.root]),
    [[id, 'Anna', join(home, 'a')]],
  );
  // Now neither original exists, so nothing holds the voice any longer.
  rmSync(first);
  assert.deepEqual((await read('a')).entries, []);
  // The same excess in an `upsert` is just an invalid request; for a folder it has a code of its
  // own.
  const full = Array(5001).fill({});
  await assert.rejects(library.update({ action: 'replace-directory', directory: home, entries: full }), {
    code: 'voice_folder_too_full',
  });
});

test('folders that a library names which came from somebody are not looked into', async (t) => {
  const [theirs, here] = [setUp(t), setUp(t)];
  const read = ({ library }: typeof theirs, folder: string, ...names: string[]) => {
    const root = join(theirs.home, folder);
    const entries = names.map((name) => ({ filePath: join(root, name), source: 'directory', root }));
    return library.update({ action: 'replace-directory', directory: root, entries });
  };
  // `b` is read last, so the voice has `b` as its root and `a` as the other place that could keep
  // it.
  for (const folder of ['a', 'b']) {
    theirs.voice(`${folder}/anna.wav`, 'sound');
    await read(theirs, folder, 'anna.wav');
  }
  cpSync(theirs.library.folder, here.library.folder, { recursive: true });
  // `a/anna.wav` does exist, but `a` was never named by this user, so it isn't searched and the
  // voice goes. The next line shows that its owner's library does find it there.
  assert.deepEqual((await read(here, 'b')).entries, []);
  assert.equal((await read(theirs, 'b')).entries.length, 1);
});

test('a library that was moved with its folder speaks on with its own recordings', async (t) => {
  const { home, voice, library } = setUp(t);
  const { entries } = await library.update({ action: 'upsert', entries: [{ filePath: voice('anna.wav') }] });
  const [{ id, filePath }] = entries as [(typeof entries)[number]];
  await library.update({ action: 'reference-text', id, referenceText: 'Hello.' });
  const next = join(home, 'next');
  mkdirSync(next);
  // The whole data folder moves, so the stored path of the recording now points to a place where
  // nothing is.
  renameSync(join(home, '.quillion'), join(next, '.quillion'));
  const moved = createVoiceLibraryRepository(next);
  const { source, entry } = await moved.referenceContext(id);
  assert.deepEqual([source, entry.referenceText], [join(next, relative(home, filePath)), 'Hello.']);
  assert.ok(entry.originalPaths.includes(filePath), 'nodes that name its former place find it');
  // The first reading after the move wrote the new paths and raised the revision. A fresh
  // repository finds nothing left to correct, so the number must stay the same.
  const { updatedAt } = await moved.list();
  assert.equal((await createVoiceLibraryRepository(next).list()).updatedAt, updatedAt);
});

test('what a recogniser has written counts only for the recording and the text that it has seen', async (t) => {
  const { voice, library } = setUp(t);
  const { entries } = await library.update({ action: 'upsert', entries: [{ filePath: voice('anna.wav') }] });
  const { id } = entries[0]!;
  const { sourceSha256, acquire } = await library.referenceContext(id);
  // This holds the turn for the recording, not the one for the library, so the saves below can go
  // through while it is held.
  const release = await acquire();
  const save = (referenceText: string, expectedReferenceText?: string, more: object = {}) => {
    const proof = {
      source: 'local-audio-transcription',
      sourceSha256,
      engine: 'ours',
      modelSha256: sha256('m'),
    };
    // `more` comes last so that a test can spoil one field of an otherwise valid proof.
    const referenceTranscription = { ...proof, textSha256: sha256(referenceText), ...more };
    return library.saveReferenceTranscription({
      id,
      sourceSha256,
      expectedReferenceText,
      referenceText,
      referenceTranscription,
    });
  };
  await assert.rejects(
    save('Hello.', undefined, { textSha256: 'x' }),
    /VOICE_REFERENCE_TRANSCRIPTION_INVALID/,
  );
  // Expecting no earlier text still succeeds, which shows that the refused save stored nothing.
  assert.equal((await save('Hello.')).entries[0]!.referenceTranscription?.engine, 'ours');
  release();
  // A text edited by hand loses the proof, since its hash belonged to the former words.
  const edited = await library.update({ action: 'reference-text', id, referenceText: 'Hello!' });
  assert.equal(edited.entries[0]!.referenceTranscription, undefined);
  // The stored text is `Hello!` by now, so a writer who still expects `Hello.` comes too late.
  await assert.rejects(save('Good day.', 'Hello.'), { message: 'VOICE_REFERENCE_SOURCE_CHANGED' });
});

test('two programs lose none of each other’s voices, and a newer library stays as it is', async (t) => {
  const { home, voice, library } = setUp(t);
  // With `-e` there is no script path in `argv`, so the module is at 1, the data folder at 2 and
  // the recordings from 3 on. Each is a separate update, which makes the two processes alternate.
  const program = `
    const { createVoiceLibraryRepository } = await import(process.argv[1]);
    const library = createVoiceLibraryRepository(process.argv[2]);
    for (const filePath of process.argv.slice(3)) await library.update({ action: 'upsert', entries: [{ filePath }] });`;
  const module = join(import.meta.dirname, 'voice-library-repository.ts');
  const add = (name: string) => {
    const files = Array.from({ length: 20 }, (_, index) => voice(`${name}-${index}.wav`));
    const args = ['--input-type=module', '-e', program, module, home, ...files];
    return once(spawn(process.execPath, args, { stdio: 'inherit' }), 'exit');
  };
  // Twenty different recordings from each process: a lost write would leave fewer than 40.
  await Promise.all([add('host'), add('server')]);
  assert.equal((await library.list()).entries.length, 40);

  const file = join(home, '.quillion/voices/voices.sqlite');
  const database = new ProjectDatabase(readFileSync(file));
  // One above the version the database code knows. It must refuse before it writes, hence the
  // comparison of the file's time.
  database.exec('PRAGMA user_version = 3');
  writeFileSync(file, database.serialize());
  database.close();
  const before = statSync(file).mtimeMs;
  await assert.rejects(library.list(), { message: '音色库版本较新，请更新应用后读取。' });
  assert.equal(statSync(file).mtimeMs, before);
});

test('a library from before the files of its voices is taken over, with a copy of what it was', async (t) => {
  const { home, voice, library } = setUp(t);
  const { entries } = await library.update({ action: 'upsert', entries: [{ filePath: voice('anna.wav') }] });
  const file = join(home, '.quillion/voices/voices.sqlite');
  const database = new ProjectDatabase(readFileSync(file));
  // Puts the full record into the row itself, as an older library had it, instead of a reference
  // to a file of its own.
  database.run('UPDATE voices SET entry_json = ?', JSON.stringify(entries[0]));
  database.exec('PRAGMA user_version = 1');
  const old = database.serialize();
  writeFileSync(file, old);
  database.close();
  assert.deepEqual((await library.list()).entries, entries);
  const copy = join(home, '.quillion/voices/.migration/file-payloads-v2/voices.sqlite');
  // The backup is taken from the file on the disk before the migrated database replaces it, so it
  // matches byte for byte.
  assert.ok(readFileSync(copy).equals(old));
});
