// Which conversations a page is at work on. The hold ends with its socket, and so with its page, however that ends; or when
// the page has fallen asleep.
import type { WebSocket } from 'ws';
import { HELD_ELSEWHERE, HOLDER_SILENCE_MS } from '../config/contracts/agents/conversation-holds.ts';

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
    let asleep: NodeJS.Timeout | undefined;
    const listen = () => {
      clearTimeout(asleep);
      asleep = setTimeout(() => socket.terminate(), HOLDER_SILENCE_MS).unref();
    };
    listen();
    socket.on('message', listen);
    socket.once('close', () => {
      clearTimeout(asleep);
      if (held.get(key)?.socket === socket) held.delete(key);
    });
    socket.on('error', () => {});
    socket.send(JSON.stringify({ type: 'conversation.held', projectId, conversationId }));
  };
}
