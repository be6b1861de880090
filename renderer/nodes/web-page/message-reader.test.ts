/*
 * Drives the message reader with a clock moved by hand, both between messages and while data is
 * read, and counts how many messages get through before the reader shuts.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createMessageReader } from './message-reader.ts';

test('a frame is heard until its messages take all the time there is', () => {
  let time = 0;
  const messages = (count: number, { everyMs = 0, readingMs = 0 }) => {
    const reader = createMessageReader(() => time);
    const heard = Array.from({ length: count }, () => {
      time += everyMs;
      return reader.read({
        get data() {
          time += readingMs;
          return 'heard';
        },
      });
    }).filter(Boolean);
    return [heard.length, reader.isFlooded()];
  };
  assert.deepEqual(messages(5000, { everyMs: 4 }), [5000, false]);
  // Two periods of 1001 messages are full; in the third, the 501st exceeds 500 ms, so 2002 + 500
  // are heard.
  assert.deepEqual(messages(5000, { everyMs: 1 }), [2502, true]);
  assert.deepEqual(messages(99, { readingMs: 200 }), [14, true]);
  assert.deepEqual(messages(2, { readingMs: 5000 }), [2, false]);
  assert.deepEqual(messages(9, { everyMs: 900, readingMs: 200 }), [9, false]);
});
