/*
 * Builds short histories around one candidate and checks which entry decides the status, and how a
 * refusal is worded.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { listeningVerdict } from './listening-verdict.ts';

test('a voice counts as heard only when a person has said so, lately and of this very sound', () => {
  const candidate = { assetId: 'a', modelId: 'm', voiceId: 'v' };
  const heard = { source: 'user', ...candidate, verdict: 'pass', reason: '' };
  const other = { ...heard, assetId: 'b' };
  const statusOf = (...history: unknown[]) => listeningVerdict(history, candidate).status;
  assert.equal(statusOf(heard, other, { ...heard, source: 'agent', verdict: 'fail' }), 'pass');
  // Sixteen later entries on another sound fill the whole window, so the pass is forgotten.
  assert.equal(statusOf(heard, ...Array(16).fill(other)), 'unknown');
  // A reason of 1001 characters is one too long: that refusal is skipped and the older pass
  // stands.
  assert.equal(statusOf(heard, { ...heard, verdict: 'fail', reason: 'x'.repeat(1001) }), 'pass');
  const refused = { ...heard, verdict: 'fail', reason: '太机械' };
  assert.equal(listeningVerdict([heard, refused], candidate).message, '用户试听未通过：太机械');
  assert.equal(listeningVerdict([heard], { ...candidate, assetId: undefined }).status, 'unknown');
});
