import assert from 'node:assert/strict';
import { test } from 'node:test';
import { availabilityReasonLabel, translateText } from './translate.ts';

test('a text without an English entry stays Chinese', () => {
  assert.equal(translateText('en', '取消'), 'Cancel');
  assert.equal(translateText('en', '没有译文'), '没有译文');
  assert.equal(translateText('en', 'constructor'), 'constructor');
  assert.equal(translateText('zh', '取消'), '取消');
  const reasons = [' disabled ', ' unknown ', '', 3, null].map((reason) => availabilityReasonLabel(reason));
  assert.deepEqual(reasons, ['已停用', '当前不可用', '当前不可用', '当前不可用', '当前不可用']);
});
