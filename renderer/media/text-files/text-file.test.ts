import assert from 'node:assert/strict';
import { test } from 'node:test';
import { failureOf } from '../../../config/contracts/failure.ts';
import { createTextFile } from './text-file.ts';

test('what is written faster than it is stored goes out in turn, and of what waits only the newest', async () => {
  const written: string[] = [];
  let isFull = false;
  const file = createTextFile({
    read: async () => ({ content: written.at(-1) ?? '', sha256: String(written.length) }),
    write: async (content, expectedSha256) => {
      if (isFull) throw new Error('ENOSPC');
      assert.equal(expectedSha256, String(written.length));
      written.push(content);
    },
    isReadOnly: () => false,
    failureText: failureOf,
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
  await file.keepUp();
  await assert.rejects(file.settle(), /ENOSPC/);
  assert.equal(file.state.getState().draft, 'd');
  isFull = false;
  await file.settle();
  assert.deepEqual(written, ['a', 'c', 'd']);
});
