/*
 * Checks how the copies of an asset's address, status and facts inside canvas nodes are brought in
 * line with its current record. No store is opened: a test builds a node or a bare record, passes
 * it through the recovery functions and looks at what comes back. The shared record stands for a
 * usable file under the id 'A', and tests that need another one spread it into a new object.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { textNode } from '../database/test-project.ts';
import { recoverAssetNode, recoverReferencedValue } from './asset-recovery.ts';

/**
 * Has no duration, width or height. A fact that is left out leaves the node's own value alone,
 * whereas null would reset it.
 */
const asset = {
  label: 'Take 1',
  available: true,
  status: 'ready',
  url: 'file:///new.mp4',
  artifactPath: '/new.mp4',
  mimeType: 'video/mp4',
  size: 9,
  contentVersion: 3,
  sha256: 'abc',
};

/**
 * The pairs in others join 'A' in the map of known assets, which decides whether the node's
 * further references are missing.
 */
function recovered(
  type: string,
  data: Record<string, unknown>,
  others: [string, Record<string, unknown>][] = [],
) {
  const node = { ...textNode('n', data), type };
  return recoverAssetNode(node, 'A', asset, new Map([['A', asset], ...others])).data;
}

test('a node whose missing media came back shows it again', () => {
  // The title is the user's and stays, but the blank name takes the asset's label. The first slot
  // failed and names the missing asset, so it becomes 'ready'; the second was queued and keeps its
  // status.
  const data = recovered('video', {
    assetId: 'A',
    title: 'my own name',
    name: ' ',
    assetMissing: true,
    assetMissingIds: ['A'],
    status: 'error',
    errorMessage: 'gone',
    slots: [
      { id: '1', assetId: 'A', status: 'error', available: false },
      { id: '2', assetId: 'A', status: 'queued' },
    ],
  });
  assert.deepEqual(
    [
      data.status,
      data.assetMissing,
      data.assetMissingIds,
      data.available,
      data.url,
      data.videoUrl,
      data.title,
      data.name,
    ],
    ['ready', false, [], true, asset.url, asset.url, 'my own name', 'Take 1'],
  );
  // The field has to be removed, since one set to undefined would still be found by in.
  assert.equal('errorMessage' in data, false);
  assert.deepEqual(
    (data.slots as { status: string }[]).map(({ status }) => status),
    ['ready', 'queued'],
  );
});

test('a picture that has no results to show can be linked to a file all the same', () => {
  // With no slots 'ready' would not be valid data for a picture, so the status is that of a new
  // one, 'idle', while the address is filled in.
  const data = { assetId: 'A', status: 'error', slots: [], assetMissing: true, assetMissingIds: ['A'] };
  assert.deepEqual([recovered('image', data).status, recovered('image', data).url], ['idle', asset.url]);
});

test('a generation that failed is not taken up again because its reference was found', () => {
  // The found reference clears the missing mark, but the status stays: that of a new card would
  // make the generation seem to run.
  const data = { status: 'error', progress: 0, referenceAssetIds: ['A'], assetMissing: true };
  assert.equal(recovered('placeholder', data).status, 'error');
});

test('a sound of unknown length has the length of a new one, since a card needs one', () => {
  const node = { ...textNode('n', { assetId: 'A', status: 'ready', duration: 10 }), type: 'audio' };
  // Null says that the length isn't known any more, so the 10 of the earlier file must not
  // survive.
  const unknown = { ...asset, duration: null };
  assert.equal(recoverAssetNode(node, 'A', unknown, new Map([['A', unknown]])).data.duration, 0);
});

test('a drawing with a picture of the project stays a card without a file of its own', () => {
  // The layer alone makes the node refer to 'A'. It gives the card no file, and 'missing' is the
  // status of a file card without one.
  const layers = [{ id: 'l', name: 'Sky', type: 'image', x: 0, y: 0, width: 10, height: 10, assetId: 'A' }];
  const data = { status: 'missing', customNodeTypeId: 'drawing', drawingScene: { layers } };
  assert.equal(recovered('file', data).status, 'missing');
});

test('a node stays marked as long as any of its media is missing', () => {
  // Kinds of nodes have their own status for missing media. Here 'A' is back but 'B' is
  // tombstoned, so that status applies and just 'B' is listed.
  const cases = { image: 'error', audio: 'idle', file: 'missing', output: 'failed' };
  for (const [type, status] of Object.entries(cases)) {
    const data = recovered(type, { assetId: 'A', referenceAssetIds: ['B'], assetMissing: true }, [
      ['B', { tombstoned: true }],
    ]);
    assert.deepEqual([data.status, data.assetMissingIds], [status, ['B']], type);
  }
});

test('of several results, the file of the shown one tells how long a film is', () => {
  const slots = ['A', 'B'].map((assetId) => ({ id: assetId, assetId, status: 'ready' }));
  // Slot index 1 shows 'B', although the node's own assetId still says 'A'. Recovering 'A'
  // therefore keeps the length 3, and recovering 'B' sets 9.
  const data = { assetId: 'B', slots, currentSlotIndex: 1, duration: 3 };
  const node = { ...textNode('n', data), type: 'video', assetId: 'A' };
  const lengthAfter = (assetId: string) =>
    recoverAssetNode(node, assetId, { ...asset, duration: 9 }, new Map()).data.duration;
  assert.deepEqual(['A', 'B'].map(lengthAfter), [3, 9]);
});

test('a node of other media is the very same node', () => {
  const node = { ...textNode('n', { assetId: 'B' }), type: 'image' };
  // The strict equal compares identity, so an equal copy would fail.
  assert.equal(recoverAssetNode(node, 'A', asset, new Map()), node);
});

test('copies of an address follow the asset; recipes, lore views and running work stay', () => {
  // Pairs of a record and what must be in it afterwards. With round but no status, 'ready' is
  // added; 'running' is kept. Of the assetUrlFields, title doesn't end like an address and is
  // passed over, stillPath gets the path and stillUrl the address. The record with a view takes on
  // the content facts but keeps its old address.
  const cases: [Record<string, unknown>, Record<string, unknown>][] = [
    [
      { assetId: 'A', status: 'running', src: 'old', isPlaceholder: false },
      { status: 'running', src: asset.url, url: asset.url },
    ],
    [{ assetId: 'A', round: 2 }, { status: 'ready' }],
    [
      { assetId: 'A', assetUrlFields: ['title', 'stillPath', 'stillUrl'], title: 't' },
      { title: 't', stillPath: '/new.mp4', stillUrl: asset.url },
    ],
    [{ canvasAssetId: 'A' }, { canvasPath: '/new.mp4' }],
    [
      { assetId: 'A', view: 'front', url: 'old' },
      { url: 'old', sha256: 'abc', contentVersion: 3 },
    ],
    [{ generationRecipe: { assetId: 'A', url: 'old' } }, { generationRecipe: { assetId: 'A', url: 'old' } }],
  ];
  for (const [record, expected] of cases) {
    // The comparison is partial, because recovered records gain further fields such as available.
    // The wrapping object and list show that nested records are reached.
    assert.partialDeepStrictEqual(recoverReferencedValue({ deep: [record] }, 'A', asset), {
      deep: [expected],
    });
  }
});

test('facts about the mask file leave the stored settings of an image edit', () => {
  // What belongs to the settings; the url and available added below are facts about the file and
  // must go.
  const binding = { version: 1, sourceAssetId: 'asset:1', strokes: [] };
  const stored = { foregroundCorrections: { ...binding, url: 'x', available: true }, prompt: 'p' };
  const data = recovered('image', {
    assetId: 'A',
    editorRecipeActionId: 'image.remove-bg',
    editorSettings: stored,
  });
  assert.deepEqual(data.editorSettings, { foregroundCorrections: binding, prompt: 'p' });
});

test('a shot is not called as the file of its film', () => {
  // The clipTitle blocks the label for both names: the empty title stays empty and no name is
  // added.
  const data = recovered('clip', { assetId: 'A', title: '', clipTitle: '镜头 3: 雨' });
  assert.deepEqual([data.title, data.name, data.clipTitle], ['', undefined, '镜头 3: 雨']);
});
