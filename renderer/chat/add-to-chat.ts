import { createContext, useContext } from 'react';

/** True in a window with a chat, which listens for the nodes that cards hand to it. */
export const ChatPresenceContext = createContext(false);

/** Hands the node to the chat as a reference; nothing where no chat would take it. */
export function useAddToChat(nodeId: string): (() => void) | undefined {
  const hasChat = useContext(ChatPresenceContext);
  if (!hasChat) return undefined;
  return () => void window.dispatchEvent(new CustomEvent('canvas:add-to-chat', { detail: { nodeId } }));
}
