/*
 * Calls keepingReplaced around small pieces of work on real files, and checks where the former
 * content can be found afterwards. The first test goes through ways of changing a file and expects
 * a copy in the project only if the content was lost. The second blocks the trash, so that the
 * copies have to stay in the machine's folder. The third looks at that folder after a call and
 * expects it empty, so the second must clear up what it leaves there.
 */
import assert from 'node:assert/strict';
import {
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  symlinkSync,
  unlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { machineFolder } from '../files/machine-folder.ts';
import { keepingReplaced } from './replaced-files.ts';

const folder = mkdtempSync(join(tmpdir(), 'fabrio-replaced-'));
after(() => rmSync(folder, { recursive: true }));
// What lies there doesn't count as kept.
process.env.TMPDIR = join(folder, 'tidied');

test('what a tool of others writes over or takes away stands in the trash of the project', async () => {
  const [root, notes] = [join(folder, 'project'), join(folder, 'notes')];
  for (const each of [root, notes]) mkdirSync(each);
  const place = (name: string) => join(notes, name);
  // Each row holds a description, the values of the call, the work, and the name under which the
  // old diary must be kept, or undefined if nothing was lost.
  const calls: [string, object, () => void, string | undefined][] = [
    ['written over', { path: place('diary.md') }, () => writeFileSync(place('diary.md'), ''), 'diary.md'],
    ['taken away', { file: 'diary.md' }, () => unlinkSync(place('diary.md')), 'diary.md'],
    [
      'buried by another one',
      { from: place('list.md'), to: place('diary.md') },
      () => renameSync(place('list.md'), place('diary.md')),
      'diary.md',
    ],
    [
      'given another name',
      { from: 'diary.md', to: 'old.md' },
      () => renameSync(place('diary.md'), place('old.md')),
      undefined,
    ],
    [
      'given another name, and emptied there',
      { from: 'diary.md', to: 'old.md' },
      () => {
        renameSync(place('diary.md'), place('old.md'));
        // The file still exists under its new name, but 'Ten years' is gone from it, so a copy is
        // due, unlike in the plain renaming above.
        writeFileSync(place('old.md'), '');
      },
      'diary.md',
    ],
    [
      'put into a folder',
      { file: 'diary.md', into: '.' },
      () => renameSync(place('diary.md'), join(root, 'diary.md')),
      undefined,
    ],
    ['only read', { path: place('diary.md') }, () => readFileSync(place('diary.md')), undefined],
    ['new', { path: place('new.md') }, () => writeFileSync(place('new.md'), 'Eggs'), undefined],
  ];
  for (const [what, values, work, kept] of calls) {
    // Both are written anew for each row, because the one before may have moved, emptied or
    // deleted them.
    writeFileSync(place('diary.md'), 'Ten years');
    writeFileSync(place('list.md'), 'Milk');
    // A bare 'diary.md' is found only through the folder in `words`, as `folder` is the project.
    // The content goes along as a value that is no path.
    const call = { values: { ...values, content: 'Ten years\nof it' }, words: [notes], folder: root };
    const { keptAt } = await keepingReplaced(root, call, async () => work());
    const text = kept && readFileSync(join(root, keptAt ?? '', kept), 'utf8');
    assert.deepEqual([keptAt !== undefined, text], [kept !== undefined, kept && 'Ten years'], what);
  }
});

test('what can’t be put into the trash stays where it was copied to, and the work counts as done', async () => {
  const root = join(folder, 'of-somebody');
  mkdirSync(root);
  // With a link for its trash the project can't take the copies: a new folder in there is refused.
  symlinkSync(folder, join(root, 'trash'));
  const diary = join(root, 'diary.md');
  for (const error of [undefined, new Error('Broken off')]) {
    writeFileSync(diary, 'Ten years');
    const call = { values: { path: diary }, words: [], folder: root };
    const done = keepingReplaced(root, call, async () => {
      writeFileSync(diary, '');
      if (error) throw error;
      return 'done';
    });
    // The caller gets the very error of the work, not one about the trash.
    if (error) await assert.rejects(done, error);
    else assert.equal((await done).answer, 'done');
  }
  const copies = readdirSync(join(machineFolder(), 'replaced')).map((name) =>
    join(machineFolder(), 'replaced', name),
  );
  assert.deepEqual(
    copies.map((place) => [
      readFileSync(join(place, '0'), 'utf8'),
      JSON.parse(readFileSync(join(place, 'recovery.json'), 'utf8')),
    ]),
    copies.map(() => ['Ten years', { 0: diary }]),
  );
  // The comparison above would also hold for an empty list, so the count proves that both calls,
  // the finished and the broken one, left a copy.
  assert.equal(copies.length, 2);
  for (const place of copies) rmSync(place, { recursive: true });
});

test('copies that were left by a killed process go with the next call', async () => {
  const left = join(machineFolder(), 'replaced', 'a'.repeat(32));
  mkdirSync(left, { recursive: true });
  writeFileSync(join(left, '0'), 'A film');
  const before = Date.now() / 1000 - 2 * 24 * 60 * 60;
  // The times are set last, since writing the file has just renewed that of the folder. Both now
  // look two days old.
  for (const path of [join(left, '0'), left]) utimesSync(path, before, before);
  const film = join(folder, 'film.mp4');
  writeFileSync(film, 'A film');
  // The work changes nothing, so this call's own copy has to go as well as the old one.
  await keepingReplaced(folder, { values: { film }, words: [], folder }, async () => {});
  assert.deepEqual(readdirSync(join(machineFolder(), 'replaced')), []);
});
