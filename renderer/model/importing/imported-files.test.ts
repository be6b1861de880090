import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { LocalBackend } from '../../../config/contracts/local-backend-api.ts';
import { filesAt, sendFiles } from './imported-files.ts';

const basis = { projectId: 'p', canvasId: 'c', expectedRevision: 1 };

test('files of any name get ids that the store takes, and a place each', () => {
  const named = ['海边.PNG', 'wind.wav', '.gitignore'].map((name) => new File(['x'], name));
  const files = filesAt(named, { x: 0, y: 0 }, 1);
  assert.deepEqual(
    files.map(({ kind }) => kind),
    ['image', 'audio', 'file'],
  );
  for (const { assetId, nodeId } of files) {
    assert.match(assetId, /^asset:[a-zA-Z0-9]/);
    assert.match(nodeId, /^import_[\w-]+$/);
  }
  assert.equal(new Set(files.map(({ position }) => position.x)).size, 3);
});

test('what has no path is sent as bytes', async () => {
  const sent: string[] = [];
  const backend = {
    resolveSelectedFilePath: async ({ name }: File) => (name === 'made' ? '' : `/home/${name}`),
    projectImportAssets: async ({ items }: { items: { sourcePath: string }[] }) =>
      sent.push(items[0]!.sourcePath),
    projectImportAssetsBytes: async ({ items }: { items: { dataBase64: string }[] }) =>
      sent.push(items[0]!.dataBase64),
  } as unknown as LocalBackend;
  for (const name of ['picked', 'made']) {
    await sendFiles(backend, basis, filesAt([new File(['hi'], name)], { x: 0, y: 0 }));
  }
  assert.deepEqual(sent, ['/home/picked', 'aGk=']);
});
