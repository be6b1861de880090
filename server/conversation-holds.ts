// Which conversations a page is at work on. The hold ends with its socket, and so with its page, however that ends.
import type { WebSocket } from 'ws';
import { HELD_ELSEWHERE } from '../config/contracts/agents/conversation-holds.ts';

export interface ConversationHold {
  readonly projectId: string;
  readonly conversationId: string;
  readonly holder: string;
}

export function createConversationHolds(): (hold: ConversationHold, socket: WebSocket) => void {
  const held = new Map<string, { holder: string; socket: WebSocket }>();
  return ({ projectId, conversationId, holder }, socket) => {
    const key = JSON.stringify([projectId, conversationId]);
    const known = held.get(key);
    if (known && known.holder !== holder) return socket.close(HELD_ELSEWHERE);
    held.set(key, { holder, socket });
    socket.once('close', () => {
      if (held.get(key)?.socket === socket) held.delete(key);
    });
    socket.on('error', () => {});
    socket.send(JSON.stringify({ type: 'conversation.held', projectId, conversationId }));
  };
}
