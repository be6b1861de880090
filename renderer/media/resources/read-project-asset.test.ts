/*
 * Checks that reading an asset to take it along first waits for a pending write to the same text
 * file.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { registerPersistenceParticipant } from '../../persistence/persistence-registry.ts';
import { textFileResource } from '../text-files/text-file.ts';
import { readWrittenAssetBlob } from './read-project-asset.ts';

test('a file is taken along with what was written in it just before', async () => {
  let stored = 'old';
  const localBackend = {
    runtimeKind: 'web-local-backend',
    projectReadWebFile: async () => new Blob([stored]),
  };
  Object.assign(globalThis, { window: { localBackend } });
  // The flush reaches this participant through its scope, so project and resource must be those of
  // the request below.
  const unregister = registerPersistenceParticipant({
    scope: { projectId: 'p', resource: textFileResource('asset:words') },
    async flush() {
      // The write ends a turn later, so a read that didn't wait for it would still find 'old'.
      await new Promise((resolve) => setImmediate(resolve));
      stored = 'new';
    },
  });
  const file = await readWrittenAssetBlob({ projectId: 'p', assetKey: 'asset:words' });
  unregister();
  assert.equal(await file.text(), 'new');
});
