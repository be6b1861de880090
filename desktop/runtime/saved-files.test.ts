/*
 * Plays the browser's download events by hand through a pipe that merely records its listeners,
 * and compares the answers of `createSavedFiles`. One address is asked for before its download
 * begins, others after theirs has ended.
 */
import assert from 'node:assert/strict';
import { join } from 'node:path';
import { test } from 'node:test';
import { createSavedFiles } from './saved-files.ts';

test('who has handed out a file hears whether it was saved, and what the browser has called it, however soon he asks', async (t) => {
  t.mock.timers.enable({ apis: ['setTimeout'] });
  const heard = new Map<string, (event: object) => void>();
  const files = createSavedFiles();
  files.follow({
    on: (name: string, listener: never) => heard.set(name, listener),
    send: async () => {},
  } as never);
  const save = (guid: string, state: string, name?: string) => {
    heard.get('Browser.downloadWillBegin')!({ guid, url: `blob:${guid}` });
    heard.get('Browser.downloadProgress')!({ guid, state: 'inProgress' });
    // Without a name the key is left out altogether: the strict comparison tells a missing `name`
    // from an undefined one.
    heard.get('Browser.downloadProgress')!({ guid, state, ...(name && { filePath: join('/home', name) }) });
  };
  const early = files.fileOf('blob:a');
  const refused = files.fileOf('blob:refused');
  heard.get('Browser.downloadWillBegin')!({ guid: 'a', url: 'blob:a' });
  // Both waits run out here. The download of "blob:a" has begun, so its promise stays open;
  // nothing has begun for "blob:refused", so it is given up.
  t.mock.timers.tick(30_000);
  assert.deepEqual(await refused, { isSaved: false });
  save('a', 'completed', 'Film (1).mp4');
  save('b', 'completed', 'Film (2).mp4');
  save('c', 'canceled');
  save('d', 'completed');
  assert.deepEqual(
    await Promise.all([early, ...['b', 'c', 'd'].map((guid) => files.fileOf(`blob:${guid}`))]),
    [
      { isSaved: true, name: 'Film (1).mp4' },
      { isSaved: true, name: 'Film (2).mp4' },
      { isSaved: false },
      { isSaved: true },
    ],
  );
});
