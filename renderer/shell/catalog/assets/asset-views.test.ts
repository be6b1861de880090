/*
 * Pins down the rules of the asset views and forms with small hand-made assets, ledgers and files.
 * Each test calls the pure functions directly, so no project or page is needed, and the id test
 * passes in a fixed time to get a fixed result.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  assetsOfView,
  collageKeeper,
  newFolderId,
  promotionCounts,
  subjectFileFault,
  tagsOfText,
} from './asset-views.ts';

test('each asset is in the view where one looks for it', () => {
  const assets = [
    { assetId: 'asset:file', createdAt: 1 },
    { assetId: 'asset:saved', classification: 'saved', createdAt: 2 },
    { assetId: 'asset:hero', classification: 'character' },
    { assetId: 'asset:old', classification: 'character', hidden: true },
    { assetId: 'asset:gone', tombstoned: true },
    { assetId: 'asset:empty-card', lifecycle: 'projection' as const },
    { assetId: 'asset:idea', provenance: { source: 'agent.suggestion' } },
    { assetId: 'asset:taken', provenance: { source: 'agent.suggestion' }, promotedNodeId: 'n' },
  ];
  // Cuts off the six characters of "asset:" to keep the expected lists short.
  const ids = (view: Parameters<typeof assetsOfView>[1]) =>
    assetsOfView(assets, view).map(({ assetId }) => assetId.slice(6));
  // Newest first: 2, then 1, then the two without a time, which count as 0 and keep their given
  // order. A suggestion is listed here as well as in its own view.
  assert.deepEqual(ids('files'), ['saved', 'file', 'idea', 'taken']);
  assert.deepEqual(ids('subjects'), ['hero']);
  // The other suggestion has a promotedNodeId and so no longer counts as one.
  assert.deepEqual(ids('suggested'), ['idea']);
  // A hidden subject leaves its own view. The tombstoned asset and the projection appear in none
  // of the four.
  assert.deepEqual(ids('trash'), ['old']);
});

test('a new collage takes the place of the one that the project shows', () => {
  const film = { assetId: 'asset:film', kind: 'video' };
  const [first, second] = [
    { assetId: 'asset:1', kind: 'image' },
    { assetId: 'asset:2', kind: 'image' },
  ];
  // The film is chosen first but is no picture, so the first chosen picture is taken.
  assert.equal(collageKeeper([film, first, second], [film, second]), second);
  const shown = { ...first, coverCollage: ['asset:1', 'asset:2'] };
  // The asset that already has a collage of two wins, though it is not among those chosen.
  assert.equal(collageKeeper([film, shown, second], [second, film]), shown);
  // With no picture chosen there is no keeper, even where a collage exists.
  assert.equal(collageKeeper([film, shown], [film]), undefined);
});

test('folders get ids that a project takes, whatever they are called', () => {
  const time = Date.UTC(2026, 0, 1);
  // The ampersand and the blanks around it become one hyphen.
  assert.equal(newFolderId('Storyboards & Props', time), `folder:storyboards-props-${time.toString(36)}`);
  // Nothing of this name survives the filter, so "folder" serves as the stem.
  assert.equal(newFolderId('分镜', time), `folder:folder-${time.toString(36)}`);
});

test('only promotions with an asset count', () => {
  const entry = (action: string, assetId: unknown) => ({ action, payload: { assetId } });
  // The first two count despite their different case; the third has an id that is no string, and
  // the fourth is no promotion.
  const ledger = [
    entry('asset.Promote', 'a'),
    entry('asset.promote', 'a'),
    entry('promote', 1),
    entry('x', 'a'),
  ];
  assert.deepEqual([...promotionCounts(ledger as never)], [['a', 2]]);
});

test('a subject takes files up to 200 MiB that can be looked at', () => {
  // The limit itself still passes; one byte more does not.
  const largest = 200 * 1024 * 1024;
  // Where the type is empty the ending of the name decides, in either case of letters.
  for (const [name, type, size, fault] of [
    ['a.png', 'image/png', largest, ''],
    ['a.png', 'image/png', largest + 1, 'subject_file_too_large'],
    ['A.MD', '', 1, ''],
    ['a.mkv', '', 1, 'subject_file_unsupported'],
  ] as const) {
    assert.equal(subjectFileFault({ name, type, size }), fault, name);
  }
  assert.deepEqual(tagsOfText('a, b，c,,d'), ['a', 'b', 'c', 'd']);
});

test('files that came in together stand in their order, the newest arrival first', () => {
  // The import time goes before the creation time: the two imported at 4 tie and keep their order,
  // although one was created at 9.
  const assets = [
    { assetId: 'asset:old', createdAt: 1 },
    { assetId: 'asset:1', createdAt: 5, importedAt: 4 },
    { assetId: 'asset:2', createdAt: 9, importedAt: 4 },
  ];
  assert.deepEqual(
    assetsOfView(assets, 'files').map(({ assetId }) => assetId),
    ['asset:1', 'asset:2', 'asset:old'],
  );
});
