/*
 * Checks what a model gets to read of a tool receipt: each case builds one, has toolResultEntry
 * turn it into a message and parses the content back. Looked at are what is left out, what is
 * blotted out and what is added.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { ToolReceipt } from '../actions/tool-receipt.ts';
import { toolResultEntry } from './provider-results.ts';

const heard = (members: object) => {
  const receipt = { actionId: 'a', callId: 'c', method: 'image.generate', status: 'succeeded', ...members };
  return JSON.parse(String(toolResultEntry(receipt as ToolReceipt, receipt).content));
};

test('a model hears which card was made, whether it has seen it, and what not to do again', () => {
  // Bookkeeping of the project, which the exact comparison below shows to be kept from the model.
  const proof = { projectId: 'film', ledgerId: 3, historyRef: 'project-ledger:3', canonicalRevision: 4 };
  const card = { nodeId: 'card', assetId: 'asset:boat', name: 'Boat' };
  const made = heard({ data: { ok: true, status: 'succeeded', placedOnCanvas: true, ...card, ...proof } });
  assert.deepEqual(made.result, { ok: true, ...card });

  const read = heard({
    method: 'workspace.read',
    data: { content: 'const apiKey = "k-123"; // mask-refine' },
  });
  // Only the value of the key is replaced; "mask-refine" stays, though it has "sk-" within it.
  assert.equal(read.result.content, 'const apiKey = "[redacted]"; // mask-refine');

  const inspected = heard({ method: 'media.inspect', data: { ok: true } });
  assert.partialDeepStrictEqual(inspected.imageEvidence, { attachedImageBlocks: 0, basis: 'metadata-only' });

  const data = { retryGeneration: false, recoveryInstruction: 'Look for the order.' };
  const error = { code: 'AUDIT', message: 'x' };
  const open = { status: 'outcome-unknown', error };
  assert.match(heard({ ...open, data }).recovery, /Look for the order/);
  // With the same error but no instruction in the data, no recovery is made up.
  assert.equal('recovery' in heard({ ...open, data: {} }), false);
  assert.equal(heard(open).status, 'outcome-unknown');
  // Nobody has said why.
  const { code, message } = heard({ status: 'failed' }).error;
  // The status steps in as the code, and some message is still given.
  assert.deepEqual([code, message !== ''], ['failed', true]);
});
