/*
 * Runs a table of sticker lists through requireStickers, with 'node' as the one node id that
 * exists, and checks the end of the thrown message.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { requireStickers } from './stickers.ts';

test('the first rule that a sticker breaks decides the code', () => {
  const sticker = { id: 'a', x: 0, y: 0, emoji: '✨' };
  // 501 stickers is one over MAX_STICKERS. Of two faults in one sticker the earlier check wins: a
  // null rotation comes before the missing target, the missing target before a bad offset.
  const cases: [string, unknown][] = [
    ['ok', undefined],
    ['ok', [{ ...sticker, id: 'node', targetId: 'node', rotation: 5, brandId: 'asset:a' }]],
    ['invalid', null],
    ['invalid', Array.from({ length: 501 }, (_, index) => ({ ...sticker, id: `s${index}` }))],
    ['invalid', [sticker, sticker]],
    ['invalid', [{ ...sticker, emoji: '  ' }]],
    ['invalid', [{ ...sticker, targetId: 'gone', rotation: null }]],
    ['target_invalid', [{ ...sticker, targetId: 'gone', targetOffset: 5 }]],
    ['invalid', [{ ...sticker, targetId: 'node', targetOffset: { x: 1 } }]],
  ];
  for (const [code, stickers] of cases) {
    const check = () => requireStickers({ stickers }, new Set(['node']));
    if (code === 'ok') check();
    else assert.throws(check, { message: `project_document_stickers_${code}` });
  }
});
