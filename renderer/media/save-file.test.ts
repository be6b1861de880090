import assert from 'node:assert/strict';
import { test } from 'node:test';
import { saveFile } from './save-file.ts';

test('a picture is saved with an ending, whatever dots its title has', (context) => {
  context.mock.timers.enable({ apis: ['setTimeout'] });
  const link = { href: '', download: '', click() {} };
  Object.assign(globalThis, { document: { createElement: () => link } });
  saveFile(new Blob([], { type: 'image/png' }), '镜头 1.2');
  assert.equal(link.download, '镜头 1.2.png');
});
