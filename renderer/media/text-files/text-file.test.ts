/*
 * Runs a text file against hosts that keep the stored text in a variable, and checks what becomes
 * of the draft when writes and reads are slow, fail or meet a change from elsewhere. Several hosts
 * use the content itself as its sha256, so a write passes only if it expects exactly what is
 * stored. Whether a host throws before or after it stores decides what a failed save has left
 * behind.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { failureOf } from '../../../config/contracts/failure.ts';
import { createTextFile, type TextFileHost } from './text-file.ts';

/** Unless a test says more, its writes are answered and change nothing. */
const textFileOn = (host: Pick<TextFileHost, 'read'> & Partial<TextFileHost>) =>
  createTextFile({ write: async () => {}, isReadOnly: () => false, failureText: failureOf, ...host });

test('what is written faster than it is stored goes out in turn, and of what waits only the newest', async () => {
  const written: string[] = [];
  let isFull = false;
  const file = textFileOn({
    read: async () => ({ content: written.at(-1) ?? '', sha256: String(written.length) }),
    write: async (content, expectedSha256) => {
      if (isFull) throw new Error('ENOSPC');
      // The identity is the number of writes so far: 'a' must expect 0 and 'c' 1. A write sent
      // before the one ahead of it is confirmed would carry an old number.
      assert.equal(expectedSha256, String(written.length));
      written.push(content);
    },
  });
  await file.open();
  for (const text of ['a', 'b', 'c']) {
    file.write(text);
    void file.keepUp();
  }
  await file.settle();
  assert.deepEqual([written, file.isUnsettled()], [['a', 'c'], false]);

  isFull = true;
  file.write('d');
  // keepUp doesn't reject when the disk is full; settle does, and the draft outlives both.
  await file.keepUp();
  await assert.rejects(file.settle(), /ENOSPC/);
  assert.equal(file.state.getState().draft, 'd');
  isFull = false;
  await file.settle();
  assert.deepEqual(written, ['a', 'c', 'd']);
});

test('a file that is read again while it is being written shows what was written', async () => {
  let stored = 'old';
  const file = textFileOn({
    read: async () => ({ content: stored, sha256: stored }),
    async write(content) {
      await new Promise((resolve) => setImmediate(resolve));
      stored = content;
    },
  });
  await file.open();
  file.write('mine');
  void file.save();
  // The write needs another turn before it stores, so reading without waiting for it would bring
  // back 'old'.
  await file.open(() => assert.fail('nothing is to be put aside'));
  assert.deepEqual([file.state.getState().draft, file.isUnsettled()], ['mine', false]);
});

test('what is typed while the file is looked at again stays', async () => {
  let stored = 'old';
  const read = () => new Promise<string>((resolve) => setImmediate(() => resolve(stored)));
  const file = textFileOn({
    read: async () => {
      const content = await read();
      return { content, sha256: content };
    },
  });
  await file.open();
  stored = 'theirs';
  const followed = file.follow();
  // A read of the test's own lets the one of follow get under way before anything is typed.
  await read();
  file.write('typed');
  await followed;
  assert.equal(file.state.getState().draft, 'typed');
});

test('who takes back the own words sees what the file holds by now', async () => {
  let stored = 'old';
  const file = textFileOn({ read: async () => ({ content: stored, sha256: stored }) });
  await file.open();
  file.write('old and more');
  stored = 'theirs';
  await file.follow();
  // The draft is back at the text that was read first, so nothing of one's own is left to keep.
  // The write of this host stores nothing, so 'theirs' can only come from a read.
  file.write('old');
  await file.settle();
  assert.equal(file.state.getState().draft, 'theirs');
});

test('a file whose writing was not answered is nobody else’s change', async () => {
  let stored = 'old';
  let isAnswered = false;
  const file = textFileOn({
    read: async () => ({ content: stored, sha256: stored }),
    async write(content, expectedSha256) {
      if (expectedSha256 !== stored) throw new Error('file_content_changed');
      stored = content;
      // The text is stored before the error, as when only the answer gets lost. The next save must
      // therefore expect 'mine', not 'old', or the check above refuses it.
      if (!isAnswered) throw new Error('ECONNRESET');
    },
  });
  await file.open();
  file.write('mine');
  assert.equal(await file.save(), false);
  file.write('mine, and more');
  isAnswered = true;
  assert.equal(await file.save(), true);
  assert.equal(stored, 'mine, and more');
  // Neither is it saved to go back to the text before.
  isAnswered = false;
  file.write('a mistake');
  assert.equal(await file.save(), false);
  // This equals the last confirmed text, yet the store holds 'a mistake', so it has to be written
  // once more.
  file.write('mine, and more');
  isAnswered = true;
  await file.settle();
  assert.equal(stored, 'mine, and more');
  // What somebody else writes meanwhile stays theirs.
  isAnswered = false;
  file.write('again');
  assert.equal(await file.save(), false);
  stored = 'theirs';
  // The check comes before the storing: a write that expects 'again' is refused, while one that
  // took over the identity of 'theirs' would overwrite it.
  assert.equal(await file.save(), false);
  assert.equal(stored, 'theirs');
});

test('a file that is looked at while it is saved never shows the text before', async () => {
  let stored = 'old';
  let reading = Promise.resolve();
  const file = textFileOn({
    async read() {
      const content = stored;
      await reading;
      return { content, sha256: content };
    },
    write: async (content) => {
      stored = content;
    },
  });
  await file.open();
  const { promise, resolve } = Promise.withResolvers<void>();
  reading = promise;
  const followed = file.follow();
  await new Promise(setImmediate);
  // The read of follow has taken 'old' and still waits for the first promise; later reads are let
  // through at once. It is released only after the save has had its turn, so its old text arrives
  // last and must not replace 'mine'.
  reading = Promise.resolve();
  file.write('mine');
  const saved = file.save();
  await new Promise(setImmediate);
  resolve();
  await Promise.all([followed, saved]);
  assert.deepEqual([file.state.getState().draft, stored], ['mine', 'mine']);
});

test('a write that could not be read back is known again', async () => {
  let stored = 'old';
  let isOffline = false;
  const file = textFileOn({
    async read() {
      if (isOffline) throw new Error('ECONNRESET');
      return { content: stored, sha256: stored };
    },
    async write(content, expectedSha256) {
      if (expectedSha256 !== stored) throw new Error('file_content_changed');
      stored = content;
    },
  });
  await file.open();
  file.write('mine');
  isOffline = true;
  // The write got through, but a save counts only once the text was read back.
  assert.equal(await file.save(), false);
  isOffline = false;
  file.write('mine, and more');
  assert.equal(await file.save(), true);
  assert.equal(stored, 'mine, and more');
});

test('a step that is taken back before its write is confirmed stays taken back where the file is followed at once', async () => {
  for (const followsAtOnce of [true, false]) {
    let stored = 'old';
    const file = textFileOn({
      read: async () => ({ content: stored, sha256: stored }),
      // Whoever undoes it is faster than the answer.
      write: async () => {},
      followsAtOnce,
    });
    await file.open();
    file.write('mine');
    // The store still holds 'old' after the write. Followed at once, the file takes that as the
    // newer state and the save is done; otherwise the save fails and 'mine' stays as an unsettled
    // draft, even when 'theirs' comes.
    assert.equal(await file.save(), followsAtOnce);
    assert.deepEqual(
      [file.state.getState().draft, file.isUnsettled()],
      followsAtOnce ? ['old', false] : ['mine', true],
    );
    stored = 'theirs';
    await file.follow();
    assert.equal(file.state.getState().draft, followsAtOnce ? 'theirs' : 'mine');
  }
});
