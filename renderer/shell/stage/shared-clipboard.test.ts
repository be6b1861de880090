/*
 * Opens several clipboards in one process, which share a broadcast channel as windows would, and
 * checks that the last copy arrives in each of them.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createSharedClipboard } from './shared-clipboard.ts';

test('What was copied last reaches every window, also one that opened since', async (context) => {
  const open = () => {
    const clipboard = createSharedClipboard();
    context.after(clipboard.close);
    return clipboard;
  };
  const holds = async (clipboard: { current: { projectId: string } | null }, projectId: string) => {
    // Messages arrive asynchronously, so the value is polled every 5 ms, and the assertion gives
    // up after 500 waits.
    for (let waits = 0; clipboard.current?.projectId !== projectId; waits += 1) {
      assert.ok(waits < 500, `never had ${projectId}`);
      await new Promise((resolve) => setTimeout(resolve, 5));
    }
  };
  const copied = { nodes: [], edges: [] };
  const [first, second] = [open(), open()];
  first.current = { projectId: 'one', copied };
  await holds(second, 'one');
  second.current = { projectId: 'two', copied };
  await holds(first, 'two');
  // Opened after both copies, it can get 'two' only as the answer to its opening question.
  await holds(open(), 'two');
});
