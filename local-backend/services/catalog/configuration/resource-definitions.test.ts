import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createConfigurationResourceService } from './configuration-resources.ts';

test('products that somebody changed in the last moment are not written over', async () => {
  const written: unknown[] = [];
  let looks = 0;
  const productConfiguration = async () => {
    looks += 1;
    // The service reads for its caller, then once more before it writes; the change comes right after that.
    const revision = looks > 2 ? 2 : 1;
    return {
      revision,
      sourceDigest: `digest-${revision}`,
      overrides: {},
      configuration: { schemaVersion: 2, revision, disabledProductIds: [] },
    };
  };
  const service = createConfigurationResourceService({
    models: {
      productConfiguration,
      configureProducts: (request: unknown) => ({ ok: written.push(request) > 0 }),
    },
  } as never);
  const { snapshotRef } = (await service.read({ resource: 'products' })) as { snapshotRef: string };
  const changes = [{ op: 'set', path: '/bundledFragments', value: [] }];
  const answer = (await service.update({ resource: 'products', snapshotRef, changes })) as object;
  assert.deepEqual(written, []);
  // Saved is false and not null, because a code with 'changed' in it counts as a conflict.
  assert.partialDeepStrictEqual(answer, {
    ok: false,
    saved: false,
    unknown: false,
    rereadRequired: true,
    error: 'CONFIGURATION_RESOURCE_CHANGED',
  });
});
