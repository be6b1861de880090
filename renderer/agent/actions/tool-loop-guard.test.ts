/*
 * Pins down when the guard refuses a repeated call, and which spellings of a call count as one.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { callFingerprint, createToolLoopGuard } from './tool-loop-guard.ts';

test('the fourth of the same calls is refused, until others or a change came in between', () => {
  const guard = createToolLoopGuard();
  const read = (scope?: string) => guard.check('canvas.get', { nodeIds: ['a'] }, scope).ok;
  assert.deepEqual([read(), read(), read(), read()], [true, true, true, false]);
  assert.ok(read('stage:attempt-2'), 'another attempt counts by itself');
  // Three reads, one of the other scope and eight edits fill the window of twelve, so the fourth
  // read is still refused. One more edit pushes the first read out and leaves two.
  for (let other = 0; other < 8; other += 1) guard.check('canvas.edit', { other });
  assert.equal(read(), false);
  guard.check('canvas.edit', { other: 'last' });
  assert.ok(read());
  guard.noteStateChange(['canvas.get']);
  assert.ok(guard.snapshot().every((call) => call.includes('|canvas.edit:')));
  // The number and the object are dropped first; of the 80 texts the last 50 stay, beginning with
  // the one numbered 30.
  guard.restore([...Array.from({ length: 80 }, (_, at) => `request|x:${at}`), 7, {}]);
  assert.deepEqual([guard.snapshot().length, guard.snapshot()[0]], [50, 'request|x:30']);
});

test('the same wish is the same call, however it is written', () => {
  const written = callFingerprint('video.generate', { prompt: 'A fox, 5 seconds!', size: { x: 1, y: 2 } });
  assert.equal(callFingerprint('video.generate', { size: { y: 2, x: 1 }, prompt: 'a  FOX – 5s' }), written);
  assert.notEqual(
    callFingerprint('video.edit', { prompt: 'A fox, 5 seconds!', size: { x: 1, y: 2 } }),
    written,
  );
  // Names of members are sorted, but the order of a list is part of what is asked.
  assert.notEqual(callFingerprint('x', { ids: ['a', 'b'] }), callFingerprint('x', { ids: ['b', 'a'] }));
});
