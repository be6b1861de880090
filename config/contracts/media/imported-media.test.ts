/*
 * Walks small chains of provenance through isImportedMedia and collects the pictures that count as
 * made here. The table serves as the store: a reader looks up ancestors in it by id, just as the
 * check asks for them.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { ProjectAsset } from '../project-asset.ts';
import { isImportedMedia } from './imported-media.ts';

test('a picture is from elsewhere as long as anything of it is, whatever was done to it here', async () => {
  const provenances: Record<string, object | undefined> = {
    photo: undefined,
    clipping: { source: 'browser-extension' },
    relinked: { source: 'local-file' },
    suggested: { source: 'agent.suggestion' },
    cropped: { source: 'local-media-transform', sourceAssetId: 'photo' },
    'cropped twice': { source: 'local-media-transform', sourceAssetId: 'cropped' },
    repainted: { source: 'comfyui', sourceReferences: [{ assetId: 'drawn' }, { assetId: 'photo' }] },
    'of one that is gone': { source: 'local-media-transform', sourceAssetId: 'gone' },
    drawn: { source: 'provider-direct' },
    'drawn and suggested': { source: 'agent.suggestion', originalSource: 'provider-direct' },
    'drawn and cropped': { source: 'local-media-transform', sourceAssetId: 'drawn' },
    circle: { source: 'local-media-transform', sourceAssetId: 'circle' },
  };
  // Tells "photo", which exists without provenance, from "gone", which doesn't exist; both end up
  // as imported.
  const read = async (assetId: string): Promise<ProjectAsset | undefined> =>
    assetId in provenances ? { assetId, provenance: provenances[assetId] } : undefined;
  const own = [];
  for (const id of Object.keys(provenances)) {
    if (!(await isImportedMedia((await read(id))!, read))) own.push(id);
  }
  // "circle" names itself as its source: it isn't read again, and nothing foreign is found. In
  // "drawn and suggested" the original source outweighs the later one.
  assert.deepEqual(own, ['drawn', 'drawn and suggested', 'drawn and cropped', 'circle']);
});
