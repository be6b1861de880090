import { createContext, useContext } from 'react';

/** True in a window with a chat, which takes what cards hand to it: nodes, and requests for the agent. */
export const ChatPresenceContext = createContext(false);

/** What hands something to the agent is offered only there. */
export const useHasChat = (): boolean => useContext(ChatPresenceContext);

export const ADD_TO_CHAT_EVENT = 'canvas:add-to-chat';

/** Hands the node to the chat as a reference; nothing where no chat would take it. */
export function useAddToChat(nodeId: string): (() => void) | undefined {
  const hasChat = useHasChat();
  if (!hasChat) return undefined;
  return () => void window.dispatchEvent(new CustomEvent(ADD_TO_CHAT_EVENT, { detail: { nodeId } }));
}
