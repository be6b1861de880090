import assert from 'node:assert/strict';
import { test } from 'node:test';
import { damagedPictures } from '../../model/importing/media-sizes.ts';
import { hasExitGuard } from '../../persistence/persistence-registry.ts';
import { pageToasts } from '../../ui/notices/toasts.ts';
import { tellImport } from './tell-import.ts';

test('a window doesn’t close on files that were dropped and are still being looked at', async () => {
  const { promise, resolve } = Promise.withResolvers<void>();
  const told = tellImport(1, async () => {
    await promise;
    return { placements: [], refused: [] };
  });
  assert.ok(hasExitGuard());
  resolve();
  await told;
  assert.ok(!hasExitGuard());
});

test('who brings a phone’s photo that can’t be shown reads what to do about it', async () => {
  const placement = { nodeId: 'import_1', assetId: 'asset:1', sha256: 'a1', size: 1, reused: false };
  await tellImport(
    1,
    async () => ({ placements: [placement], refused: [] }),
    () => damagedPictures([new File(['…'], 'IMG_2040.HEIC')], [undefined]),
  );
  await new Promise(setImmediate);
  const told = pageToasts.list().at(-1)?.text;
  assert.deepEqual(told, { code: 'photos_not_shown', values: { names: 'IMG_2040.HEIC' } });
});
