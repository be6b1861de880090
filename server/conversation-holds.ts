// Which conversations a page is at work on. The hold ends with its socket, and so with its page, however that ends.
import type { WebSocket } from 'ws';
import { HELD_ELSEWHERE } from '../config/contracts/agents/conversation-holds.ts';

export type HoldConversation = (projectId: string, conversationId: string, socket: WebSocket) => void;

export function createConversationHolds(): HoldConversation {
  const held = new Set<string>();
  return (projectId, conversationId, socket) => {
    const key = JSON.stringify([projectId, conversationId]);
    if (held.has(key)) return socket.close(HELD_ELSEWHERE);
    held.add(key);
    socket.once('close', () => held.delete(key));
    socket.on('error', () => {});
    socket.send(JSON.stringify({ type: 'conversation.held', projectId, conversationId }));
  };
}
