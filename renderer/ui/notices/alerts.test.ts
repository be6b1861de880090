/*
 * Tests the queue of `createAlerts` without a page, calling `settle` in place of the dialog.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createAlerts } from './alerts.ts';

test('messages wait for their answer, one after the other', async () => {
  const alerts = createAlerts();
  const first = alerts.confirmAction({ title: 'a', text: 'delete?' });
  // Waits behind the first: `current` gives only the head of the queue.
  const second = alerts.showAlert('done');
  assert.equal(alerts.current()?.text, 'delete?');
  alerts.current()?.settle(true);
  assert.equal(await first, true);
  assert.equal(alerts.current()?.text, 'done');
  alerts.current()?.settle(false);
  await second;
  assert.equal(alerts.current(), null);
});

test('of what others have written, nothing stands out of sight of who agrees to it', () => {
  const alerts = createAlerts();
  void alerts.confirmAction({ title: 'a', text: 'run?', quoted: `resize()${'\n'.repeat(300)}remove()` });
  // Of the 300 line feeds one stays and the other 299 become a count, so `remove()` isn't pushed
  // far below.
  assert.equal(alerts.current()?.quoted, 'resize()\n⋮ ×299\nremove()');
});
