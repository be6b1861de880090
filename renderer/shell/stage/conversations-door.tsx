// The agent comes after the canvas: at once where its chat is in sight, or something is asked of it, otherwise when the window has
// nothing else to do.
import { Suspense, useCallback, useEffect, useRef, useState } from 'react';
import { showConversation } from '../../chat/open-conversations.ts';
import type { DrawingAnimationEditorHostProps } from '../../drawing/editor/drawing-animation-editor-host.tsx';
import { lazyPart } from '../../ui/surfaces/lazy-part.ts';
import { onApplicationReady } from '../application-readiness.ts';
import type { StageConversationsProps } from '../conversations/stage-conversations.tsx';
import { CANVAS_OPEN_EVENT } from '../projects/canvas-directory.ts';
import { ChatPlace } from './chat-place.tsx';
import { holdAgentRequests } from './held-requests.ts';

const StageConversations = lazyPart(async () => ({
  default: (await import('../conversations/stage-conversations.tsx')).StageConversations,
}));

/** How long the window is left to its user first. */
const REST_MS = 1000;

export function ConversationsDoor(props: StageConversationsProps) {
  const { workspace, isOpen, isOpening, isChatShown, share } = props;
  const [isWanted, setWanted] = useState(false);
  if (isOpen && isChatShown && !isWanted) setWanted(true);
  const passOn = useRef<() => void>(undefined);
  useEffect(() => {
    const held = holdAgentRequests(window, () => setWanted(true));
    passOn.current = held.passOn;
    return held.stop;
  }, []);
  const onListening = useCallback(() => passOn.current?.(), []);
  useEffect(() => onApplicationReady(() => void idle().then(() => setWanted(true))), []);
  useEffect(() => {
    // Whoever opens a canvas may name the conversation that he wants to see there.
    const onOpen = (event: Event) => {
      const {
        projectId = workspace.open.getState().canvas.projectId,
        canvasId,
        threadId,
      } = (event as CustomEvent).detail ?? {};
      if (threadId) void showConversation(projectId, canvasId, threadId);
    };
    window.addEventListener(CANVAS_OPEN_EVENT, onOpen);
    return () => window.removeEventListener(CANVAS_OPEN_EVENT, onOpen);
  }, [workspace]);
  const place = isChatShown && (isOpen || isOpening) && <ChatPlace share={share} />;
  if (!isWanted) return place;
  return (
    <Suspense fallback={place}>
      <StageConversations {...props} onListening={onListening} />
    </Suspense>
  );
}

export const continueWithAgent: DrawingAnimationEditorHostProps['continueWithAgent'] = async (card, scene) =>
  (await import('../../agent/skills/motion-agent-handoff.ts')).continueEditedMotionScene(card, scene);

async function idle(): Promise<void> {
  await new Promise((resolve) => setTimeout(resolve, REST_MS));
  // Not every phone can tell.
  if (!('requestIdleCallback' in globalThis)) return;
  await new Promise((resolve) => requestIdleCallback(resolve, { timeout: REST_MS }));
}
