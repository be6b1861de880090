import assert from 'node:assert/strict';
import { join } from 'node:path';
import { test } from 'node:test';
import { createSavedFiles } from './saved-files.ts';

test('who has handed out a file hears what the browser has called it, however soon he asks', async () => {
  const heard = new Map<string, (event: object) => void>();
  const files = createSavedFiles();
  files.follow({
    on: (name: string, listener: never) => heard.set(name, listener),
    send: async () => {},
  } as never);
  const save = (guid: string, state: string, name?: string) => {
    heard.get('Browser.downloadWillBegin')!({ guid, url: `blob:${guid}` });
    heard.get('Browser.downloadProgress')!({ guid, state: 'inProgress' });
    heard.get('Browser.downloadProgress')!({ guid, state, ...(name && { filePath: join('/home', name) }) });
  };
  const early = files.nameOf('blob:a');
  save('a', 'completed', 'Film (1).mp4');
  save('b', 'completed', 'Film (2).mp4');
  save('c', 'canceled');
  save('d', 'completed');
  const names = await Promise.all([early, ...['b', 'c', 'd'].map((guid) => files.nameOf(`blob:${guid}`))]);
  assert.deepEqual(names, ['Film (1).mp4', 'Film (2).mp4', null, null]);
});
