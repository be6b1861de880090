import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { ToolReceipt } from '../actions/tool-receipt.ts';
import { toolResultEntry } from './provider-results.ts';

const heard = (members: object) => {
  const receipt = { actionId: 'a', callId: 'c', method: 'image.generate', status: 'succeeded', ...members };
  return JSON.parse(String(toolResultEntry(receipt as ToolReceipt, receipt).content));
};

test('a model hears where media can be seen, whether it has seen them, and what not to do again', () => {
  const made = heard({ data: { assetId: 'asset:boat', projectId: 'film' } });
  assert.match(made.result.previewReferences[0].href, /asset%3Aboat|asset:boat/);

  const read = heard({
    method: 'workspace.read',
    data: { content: 'const apiKey = "k-123"; // mask-refine' },
  });
  assert.equal(read.result.content, 'const apiKey = "[redacted]"; // mask-refine');

  const inspected = heard({ method: 'media.inspect', data: { ok: true } });
  assert.partialDeepStrictEqual(inspected.imageEvidence, { attachedImageBlocks: 0, basis: 'metadata-only' });

  const data = { retryGeneration: false, recoveryInstruction: 'Look for the order.' };
  const error = { code: 'AUDIT', message: 'x' };
  const open = { status: 'outcome-unknown', error };
  assert.match(heard({ ...open, data }).recovery, /Look for the order/);
  assert.equal('recovery' in heard({ ...open, data: {} }), false);
  // Nobody has said why.
  const { code, message } = heard({ status: 'failed' }).error;
  assert.deepEqual([code, message !== ''], ['failed', true]);
});
