import assert from 'node:assert/strict';
import { test } from 'node:test';
import { audioDialogueDataIssue } from './dialogue-data.ts';

test('an agent writes scripts into sounds only, and no receipts', () => {
  const audioDialogueDraft = { modelId: '', roles: [{ id: 'a', name: 'A', voiceId: '' }], lines: [] };
  assert.equal(audioDialogueDataIssue('audio', { audioDialogueDraft }), undefined);
  assert.equal(audioDialogueDataIssue('text', { text: 'a' }), undefined);
  assert.match(
    audioDialogueDataIssue('group', { audioDialogueDraft })!,
    /^audioDialogueDraft 需用于音频节点/,
  );
  const broken = { audioDialogueDraft: { ...audioDialogueDraft, roles: [] } };
  assert.match(audioDialogueDataIssue('audio', broken)!, /角色或轨道引用必须存在$/);
  assert.match(
    audioDialogueDataIssue('audio', { audioDialogueMix: undefined })!,
    /^audioDialogueMix 是生成回执/,
  );
});
