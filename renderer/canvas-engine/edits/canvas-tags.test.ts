/*
 * Checks the tag edits and the placing of a new sticker on small documents built in memory. The
 * tag tests pass the document returned by one edit into the next, since edits answer a new
 * document and leave the old one alone. Nodes that carry a tag are read back through the same
 * listing that gathers a canvas's tags.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { CanvasDocument } from '../../../config/contracts/canvas-document.ts';
import { newSticker } from './canvas-stickers.ts';
import { canvasTags, keywordTag, renameTag, tagNameFault, tagNodes } from './canvas-tags.ts';

const node = (id: string) => ({
  id,
  type: 'text',
  position: { x: 0, y: 0 },
  size: { width: 100, height: 100 },
  data: {},
});
const blank = { version: 1, title: '', nodes: [node('a'), node('b')], edges: [] } as CanvasDocument;
/**
 * Answers undefined when no tag of that name is listed.
 */
const carriers = (document: CanvasDocument, name: string) =>
  canvasTags(document).find(({ tag }) => tag.name === name)?.nodeIds;

test('a tag is laid on nodes, renamed everywhere, and taken off', () => {
  const draft = keywordTag(' draft ');
  const tagged = tagNodes(blank, ['a', 'b'], draft, true);
  assert.deepEqual(carriers(tagged, 'draft'), ['a', 'b']);
  // Strict equality: laying a tag on a node that has it must return the same object.
  assert.equal(tagNodes(tagged, ['a'], draft, true), tagged);
  const renamed = renameTag(tagged, draft, '定稿');
  assert.deepEqual(carriers(renamed, '定稿'), ['a', 'b']);
  assert.deepEqual(carriers(tagNodes(renamed, ['a'], keywordTag('定稿'), false), '定稿'), ['b']);
});

test('a name is short, and of one tag only', () => {
  const draft = keywordTag('Draft');
  const tagged = tagNodes(blank, ['a'], draft, true);
  // Six Chinese letters at two each make exactly 12, which still passes; seven make 14.
  assert.equal(tagNameFault(tagged, '一二三四五六'), undefined);
  assert.match(tagNameFault(tagged, '一二三四五六七')!, /12/);
  // Six emoji, some joined from several code points, count as 12 as well.
  assert.equal(tagNameFault(tagged, '👩‍🚀❤️⭐✅🎬👍🏽'), undefined);
  assert.match(tagNameFault(tagged, '⭐⭐⭐⭐⭐⭐⭐')!, /12/);
  assert.equal(tagNameFault(tagged, 'dRAFT'), '标签名称已存在');
  // The tag being renamed doesn't collide with itself, even in other letter case.
  assert.equal(tagNameFault(tagged, 'dRAFT', draft), undefined);
  assert.equal(tagNameFault(tagged, '  '), '请输入标签名称');
});

test('a sticker lies in the middle of what one sees', () => {
  // At zoom 2 the middle (500, 400) is canvas point (250, 200); half a sticker less, 28, gives
  // (222, 172).
  const { x, y, rotation } = newSticker('🎬', { x: 0, y: 0, zoom: 2 }, { width: 1000, height: 800 }, () => 1);
  assert.deepEqual([x, y, rotation], [222, 172, 12]);
});
