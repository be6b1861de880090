/*
 * Checks how receipts of tool calls become the results a model reads, and what is recorded for
 * calls of a batch that never ran. The receipts are built by hand and matched to their calls by
 * callId.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { ToolReceipt } from '../actions/tool-receipt.ts';
import { batchToolResultEntries, providerToolResults, toolResultEntry } from './provider-results.ts';
import { deferSerialBatchRemainder } from './tool-results.ts';

const call = (callId: string) => ({ callId, method: 'canvas.edit' });
const receipt = (
  callId: string,
  status: ToolReceipt['status'],
  more: Partial<ToolReceipt> = {},
): ToolReceipt => ({
  ...{ actionId: 'a', callId, method: 'canvas.edit', status },
  ...more,
});
/**
 * Reads the content back from JSON, for a call that has the id 'one'.
 */
const contentOf = (given: ToolReceipt | undefined) =>
  JSON.parse(String(toolResultEntry(given, call('one')).content));

test('a call that went wrong says why, and one that never ran is no failure', () => {
  // Longer than what is passed on: of the 2000 characters 1200 are left.
  const error = { code: 'CANVAS_LOCKED', message: 'x'.repeat(2000) };
  const failed = contentOf(receipt('one', 'failed', { error }));
  assert.deepEqual(
    [failed.ok, failed.error.code, failed.error.message.length],
    [false, 'CANVAS_LOCKED', 1200],
  );
  // Without an error of its own, the receipt's status serves as code and message. Without any
  // receipt the error is a plain text.
  assert.deepEqual(contentOf(receipt('one', 'cancelled')).error, { code: 'cancelled', message: 'cancelled' });
  assert.match(contentOf(undefined).error, /^deferred after an earlier tool/);
});

test('what comes after a failure in a batch is written down as never run', async () => {
  const calls = ['one', 'two', 'three', 'four'].map(call);
  const recorded: string[] = [];
  // The missing receipts are added to the array that was passed in, which is why it is what gets
  // returned.
  const rest = async (...receipts: ToolReceipt[]) => {
    recorded.length = 0;
    await deferSerialBatchRemainder(calls, receipts, async ({ callId }) => void recorded.push(callId));
    return receipts;
  };
  const after = await rest(receipt('one', 'succeeded'), receipt('two', 'failed'));
  assert.deepEqual(recorded, ['three', 'four']);
  const { status, data } = after[3]!;
  assert.deepEqual([status, (data as { priorCallId: string }).priorCallId], ['not-executed', 'two']);
  // Waiting for approval isn't a failure, so the three later calls are not written off.
  await rest(receipt('one', 'awaiting-approval'));
  assert.deepEqual(recorded, []);
});

test('results stand in their own places, or in the words with only their pictures beside them', () => {
  const contentItems = [{ type: 'inputImage', imageUrl: 'data:image/png;base64,AAAA' }] as const;
  const calls = [call('one'), call('two')];
  const receipts = [receipt('one', 'succeeded', { contentItems }), receipt('two', 'succeeded')];
  // With the last argument true, only the receipt with a picture gets an entry; without it, as
  // below, both calls do.
  assert.deepEqual(
    batchToolResultEntries(calls, receipts, true).map(({ callId, compatibilityContext }) => [
      callId,
      compatibilityContext,
    ]),
    [['one', true]],
  );
  assert.deepEqual(batchToolResultEntries(calls, [receipts[1]!], true), []);
  assert.equal(batchToolResultEntries(calls, receipts).length, 2);
  const [native] = providerToolResults(calls, receipts, true);
  assert.deepEqual(native, {
    ...{ callId: 'one', method: 'canvas.edit', status: 'succeeded', receiptLocation: 'native-tool-slot' },
  });
});
