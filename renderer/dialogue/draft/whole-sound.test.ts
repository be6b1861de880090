/*
 * Checks which audio node counts as the whole sound of a dialogue when the group also holds a copy
 * of it. Both nodes name the line 'a' in their takes, so only the `cloneOf` mark tells them apart.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { CanvasNode } from '../../../config/contracts/canvas-document.ts';
import { newDialogueDraft, newLine } from './script-edits.ts';
import { wholeSoundOf } from './whole-sound.ts';

test('the whole sound of a dialogue is never its copy, wherever that stands', () => {
  const draft = { ...newDialogueDraft('local:voice'), lines: [newLine({ id: 'a', text: '你好。' })] };
  const sound = (id: string, meta = {}): CanvasNode => ({
    id,
    type: 'audio',
    position: { x: 0, y: 0 },
    size: { width: 320, height: 180 },
    assetId: 'asset:s',
    meta,
    data: { assetId: 'asset:s', audioDialogueMix: { assetId: 'asset:s', takes: [{ id: 'a' }] } },
  });
  // The copy comes first, so picking the first match would fail.
  const copy = sound('copy', { cloneOf: 'whole' });
  assert.equal(wholeSoundOf([copy, sound('whole')], [draft])!.id, 'whole');
  // With its whole group.
  assert.equal(wholeSoundOf([copy], [draft])!.id, 'copy');
});
