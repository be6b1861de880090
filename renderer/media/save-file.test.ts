/*
 * Checks which name and type `saveFile` gives to the download, and which notice its user then
 * reads. A fake link catches the download, and the notice is the last one in the list of toasts.
 */
import assert from 'node:assert/strict';
import { resolveObjectURL } from 'node:buffer';
import { test } from 'node:test';
import { finding } from '../../config/contracts/failure.ts';
import { pageToasts } from '../ui/notices/toasts.ts';
import { saveFile } from './save-file.ts';

test('a picture is saved with an ending, whatever dots its title has, and its user reads where it is', async (context) => {
  // The object URL is revoked by a timer. With the timer held back, it can still be resolved at
  // the end.
  context.mock.timers.enable({ apis: ['setTimeout'] });
  const link = { href: '', download: '', click() {} };
  Object.assign(globalThis, { document: { createElement: () => link } });
  // The `.2` of the title is no ending, so `.png` is added from the type.
  await saveFile(new Blob([], { type: 'image/png' }), '镜头 1.2');
  assert.equal(link.download, '镜头 1.2.png');
  const text = pageToasts.list().at(-1)?.text;
  assert.deepEqual(text, finding('project_exported', { name: '镜头 1.2.png' }));
  // By this type the browser would call it a script.
  await saveFile(new Blob(['x'], { type: 'text/javascript' }), 'Photos of Rome');
  assert.equal(resolveObjectURL(link.href)?.type, 'application/octet-stream');
});

test('who takes a file out reads what it is called where it lies, or that it isn’t there', async (context) => {
  context.mock.timers.enable({ apis: ['setTimeout'] });
  const told = [];
  // The host's answer decides: its own name for the file is the one told, and `isSaved: false`
  // turns success into an error that names the file asked for.
  for (const saved of [{ isSaved: true, name: 'Film (1).mp4' }, { isSaved: false }]) {
    const localBackend = { savedFile: async () => saved };
    const document = { createElement: () => ({ click() {} }) };
    Object.assign(globalThis, { document, window: { localBackend } });
    await saveFile(new Blob(['x']), 'Film.mp4');
    told.push(pageToasts.list().at(-1)?.text);
  }
  assert.deepEqual(told, [
    finding('project_exported', { name: 'Film (1).mp4' }),
    finding('file_not_saved', { name: 'Film.mp4' }),
  ]);
});
