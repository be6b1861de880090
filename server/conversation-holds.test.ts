/*
 * Plays two pages that want the same conversation, with sockets made of plain emitters and a
 * mocked clock, to show that a holder who keeps speaking keeps it and one who falls silent loses
 * it.
 */
import assert from 'node:assert/strict';
import { EventEmitter } from 'node:events';
import { test } from 'node:test';
import type { WebSocket } from 'ws';
import {
  HELD_ELSEWHERE,
  HOLDER_SILENCE_MS,
  HOLDER_WORD_MS,
} from '../config/contracts/agents/conversation-holds.ts';
import { createConversationHolds } from './conversation-holds.ts';

test('a page that sleeps holds nobody up', ({ mock }) => {
  mock.timers.enable({ apis: ['setTimeout'] });
  const hold = createConversationHolds();
  const open = (holder: string) => {
    const closed: unknown[] = [];
    const line = Object.assign(new EventEmitter(), {
      send: () => {},
      close: (code: number) => line.emit('close', code),
      terminate: () => line.emit('close', 1006),
    });
    // Listens before `hold` is called, because a refusal closes the line during that call.
    line.on('close', (code) => closed.push(code));
    hold({ projectId: 'film', conversationId: 'one', holder }, line as unknown as WebSocket);
    return { line, closed };
  };
  const phone = open('phone');
  for (let spoken = 0; spoken < 10; spoken += 1) {
    mock.timers.tick(HOLDER_WORD_MS);
    phone.line.emit('message', '');
  }
  assert.deepEqual(open('desktop').closed, [HELD_ELSEWHERE]);
  // Nothing is said for the whole silence, so the phone's line is terminated with 1006 and the
  // desktop gets in.
  mock.timers.tick(HOLDER_SILENCE_MS);
  assert.deepEqual([phone.closed, open('desktop').closed], [[1006], []]);
});
