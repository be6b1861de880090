/*
 * Checks the choice of a cover from a table of cases, with a scan over plain arrays in place of a
 * database. That scan ignores the wanted ids and visits everything on both passes, so the
 * selection itself has to skip what a collage does not name.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { selectCoverAssets } from './cover-assets.ts';

const image = { kind: 'image' };
/**
 * Without the missing id the order is a, b, c, a, d; the repeated a counts twice, and the limit of
 * four cuts d off.
 */
const collage = { kind: 'image', coverCollage: ['a', 'none', 'b', 'c', 'a', 'd'] };

/**
 * The assets stand in the order in which the scan visits them.
 */
const CASES: [name: string, assets: [id: string, metadata: object][], cover: string[]][] = [
  [
    'the first image',
    [
      ['v', { kind: 'video' }],
      ['x', image],
      ['y', image],
    ],
    ['x'],
  ],
  [
    'ids that are numbers come first, by value',
    [
      ['x', image],
      ['10', image],
      ['2', image],
    ],
    ['2'],
  ],
  [
    'a number with a leading zero is an ordinary id',
    [
      ['x', image],
      ['02', image],
    ],
    ['x'],
  ],
  [
    'no deleted image',
    [
      ['x', { ...image, tombstoned: true }],
      ['y', image],
    ],
    ['y'],
  ],
  [
    'the images of a collage, in its order, whatever they are',
    [
      ['x', image],
      ['d', image],
      ['c', { kind: 'video' }],
      ['b', { tombstoned: true }],
      ['a', image],
      ['o', collage],
    ],
    ['a', 'b', 'c', 'a'],
  ],
  [
    'nothing for a collage of missing images',
    [
      ['x', image],
      ['o', collage],
    ],
    [],
  ],
  [
    'no collage of one',
    [
      ['x', { ...image, coverCollage: ['y'] }],
      ['y', image],
    ],
    ['x'],
  ],
];

for (const [name, assets, cover] of CASES) {
  test(`a cover shows ${name}`, () => {
    const chosen = selectCoverAssets((visit) => {
      for (const [id, metadata] of assets) visit(id, JSON.stringify(metadata));
    });
    assert.deepEqual(
      chosen.map(({ assetId }) => assetId),
      cover,
    );
  });
}
