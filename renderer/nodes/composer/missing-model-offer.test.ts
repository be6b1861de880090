/*
 * Takes canFetchMissingFiles through its answers against a faked local backend: true, two kinds of
 * false, and a rejection while a download runs. The steps share one list of downloads and one list
 * of offered files, so their order counts: once the download has started, the product can't get a
 * plain answer any more.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { type Download, downloadAgainst } from '../../../config/contracts/downloads/download-offer.ts';
import { failureOf } from '../../../config/contracts/failure.ts';
import type { LocalBackend } from '../../../config/contracts/local-backend-api.ts';
import { currentDownloads } from '../../downloads/use-downloads.ts';
import { canFetchMissingFiles } from './missing-model-offer.ts';

const product = {
  id: 'small',
  primary: { role: 'primary', artifactId: 'weight', status: 'missing', modelIds: [] },
  dependencies: [],
} as const;

test('missing files are offered where they can be fetched, and waited for while they come', async (context) => {
  // Starting a download adds to the same list that the fake reports, so it is seen as running
  // afterwards.
  const downloads: Partial<Download>[] = [];
  // One empty object is enough, as only the number of offered files is looked at.
  let files: object[] = [{}];
  const localBackend = {
    downloads: async () => ({ downloads: [...downloads] }),
    downloadStart: async ({ id }: { id: string }) => void downloads.push({ id, state: 'running' }),
    downloadOffer: async () => ({ files }),
  } as unknown as LocalBackend;
  Object.assign(globalThis, { window: { localBackend } });
  context.after(() => Reflect.deleteProperty(globalThis, 'window'));

  assert.equal(await canFetchMissingFiles(product), true);
  assert.equal(
    await canFetchMissingFiles({ ...product, primary: { ...product.primary, status: 'indexed' } }),
    false,
  );
  // The product still says that its file is missing, so this false can come only from the empty
  // offer.
  files = [];
  assert.equal(await canFetchMissingFiles(product), false, 'they have come since the models were listed');
  await currentDownloads()!.start('model:small');
  // The offer is still empty here, which alone would give false; the rejection shows that a
  // running download is looked for first.
  await assert.rejects(canFetchMissingFiles(product), (error) => {
    assert.equal(downloadAgainst(failureOf(error)), 'model:small', 'its end takes the notice away');
    return true;
  });
});
