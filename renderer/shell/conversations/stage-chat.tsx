import type { AgentThreads } from '../../agent/agentService.ts';
import { AgentChatPanel } from '../../agent-chat/agent-chat-panel.tsx';
import { ChatPlace } from '../stage/chat-place.tsx';

export interface StageChatProps {
  /** Of the open canvas. */
  threads: AgentThreads;
  /** Of the room that canvas and chat have together. */
  share: number;
  /** Gives its room to what is open beside it. */
  onMinimize: (() => void) | undefined;
}

/** The conversations beside the canvas. */
export function StageChat({ threads, share, onMinimize }: StageChatProps) {
  return (
    <ChatPlace share={share}>
      <AgentChatPanel threads={threads} onMinimize={onMinimize} />
    </ChatPlace>
  );
}
