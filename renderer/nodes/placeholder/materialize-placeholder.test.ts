/*
 * Checks how a finished placeholder turns into a real node, using the pure step alone, so no
 * canvas is stored. One test settles what survives the change, the other which error code each
 * refusal gives.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { CanvasNode } from '../../../config/contracts/canvas-document.ts';
import { placeholderReplacement } from './materialize-placeholder.ts';

/**
 * The cast allows data that the node types wouldn't, which the refusals below need.
 */
const placeholder = (data: Record<string, unknown>, type = 'placeholder') =>
  ({
    id: 'p',
    type,
    position: { x: 1, y: 2 },
    size: { width: 350, height: 460 },
    parentId: 'group',
    data,
  }) as CanvasNode;

test('a result keeps everything of its placeholder but kind and data', () => {
  const targetData = { title: 'A', text: 'b' };
  const node = placeholder({ status: 'ready', targetType: 'text', targetData });
  assert.deepEqual(placeholderReplacement(node), { ...node, type: 'text', data: targetData });
  const canvasTags = [{ name: '定稿', kind: 'keyword', color: 'ivory' }];
  // Marks sit in the placeholder's data, beside the result, and must be carried over into data
  // that doesn't mention them.
  const marks = { canvasTags, ofOthers: true };
  const marked = { ...node, data: { ...node.data, ...marks } };
  assert.deepEqual(placeholderReplacement(marked).data, { ...targetData, ...marks });
  // A result that denies the mark is overruled by the placeholder.
  const denied = { ...marked, data: { ...marked.data, targetData: { ...targetData, ofOthers: false } } };
  assert.equal(placeholderReplacement(denied).data.ofOthers, true);
});

test('what is not ready, or no kind of node, is refused', () => {
  // The third row lacks only its targetData. The name constructor is there because a plain object
  // lookup would find it on the prototype and take it for a kind.
  const cases: [CanvasNode, string][] = [
    [placeholder({}, 'text'), 'PLACEHOLDER_IDENTITY_REQUIRED'],
    [placeholder({ status: 'generating' }), 'PLACEHOLDER_REPLACEMENT_NOT_READY'],
    [placeholder({ status: 'ready', targetType: 'text' }), 'PLACEHOLDER_REPLACEMENT_NOT_READY'],
    ...['placeholder', 'constructor'].map((targetType): [CanvasNode, string] => [
      placeholder({ status: 'ready', targetType, targetData: {} }),
      'PLACEHOLDER_TARGET_UNSUPPORTED',
    ]),
  ];
  for (const [node, message] of cases) assert.throws(() => placeholderReplacement(node), { message });
});
