import { useEffect } from 'react';
import type { CardHostOperations } from '../../canvas-view/cards/canvas-cards.ts';
import type { CanvasStore } from '../../model/canvas-store.ts';
import { ChatPlace } from '../stage/chat-place.tsx';
import type { Workspace } from '../workspace.ts';
import { useStageAgents } from './stage-agents.ts';
import { StageChat } from './stage-chat.tsx';
import { useChatDoors } from './use-chat-doors.ts';
import { useModelAutoAdaptation } from './use-model-auto-adaptation.ts';

export interface StageConversationsProps {
  workspace: Workspace;
  cardHost: CardHostOperations;
  canvas: CanvasStore;
  canvasId: string;
  /** The canvas can be worked on. */
  isOpen: boolean;
  /** It is on its way: the chat keeps its place meanwhile. */
  isOpening: boolean;
  isChatShown: boolean;
  /** Of the room that canvas and chat have together. */
  share: number;
  /** Gives its room to what is open beside it. */
  onMinimize: (() => void) | undefined;
  showChat(): void;
}

/** The agent of the window, which works whether or not its chat is in sight. `onListening` is called once it takes requests. */
export function StageConversations(props: StageConversationsProps & { onListening: () => void }) {
  const { workspace, cardHost, canvas, canvasId, isOpen, showChat, onListening } = props;
  const { projectId } = canvas;
  const threads = useStageAgents(workspace, cardHost)(projectId, canvasId);
  useChatDoors({ threads, canvas, canvasId, isOpen, showChat });
  useModelAutoAdaptation({ projectId, canvasId, threads });
  useEffect(onListening, [onListening]);
  if (!props.isChatShown) return null;
  if (!isOpen) return props.isOpening && <ChatPlace share={props.share} />;
  return (
    <StageChat
      key={`${projectId}:${canvasId}`}
      threads={threads}
      share={props.share}
      onMinimize={props.onMinimize}
    />
  );
}
