/*
 * Holds the layout of the two panes and the share of the conversation. Both start from stored
 * text, and changes are written back. The layout changes through the reducer's actions, the share
 * through its own setter.
 */
import { createContext, type Dispatch, useCallback, useEffect, useReducer, useState } from 'react';
import { recall, remember } from '../../backend/stored-text.ts';
import {
  CONVERSATION_SHARE_KEY,
  clampConversationShare,
  INITIAL_LAYOUT,
  LAYOUT_KEY,
  layoutOfState,
  readConversationShare,
  readLayout,
  reduceWorkspaceLayout,
  stateOfLayout,
  type WorkspaceLayoutAction,
  type WorkspaceLayoutId,
  type WorkspaceLayoutState,
} from './workspace-layout.ts';

/** Shared by the controls that change the layout. */
export const WorkspaceLayoutContext = createContext<{
  state: WorkspaceLayoutState;
  compact: boolean;
  onChange: (layout: WorkspaceLayoutId) => void;
}>({ state: INITIAL_LAYOUT, compact: false, onChange: () => undefined });

export function useWorkspaceLayout(initial?: WorkspaceLayoutId): {
  state: WorkspaceLayoutState;
  dispatch: Dispatch<WorkspaceLayoutAction>;
  conversationShare: number;
  setConversationShare: (share: number) => void;
} {
  // A stored layout wins over initial; with neither, stateOfLayout falls back to INITIAL_LAYOUT.
  const [state, dispatch] = useReducer(reduceWorkspaceLayout, undefined, () =>
    stateOfLayout(readLayout(recall(LAYOUT_KEY)) ?? initial),
  );
  // Only the id is stored, so the order behind a single pane isn't: 'board-only' is read back as
  // board-first.
  useEffect(() => remember(LAYOUT_KEY, layoutOfState(state)), [state]);
  const [conversationShare, setShare] = useState(() => readConversationShare(recall(CONVERSATION_SHARE_KEY)));
  const setConversationShare = useCallback((share: number) => {
    // Clamped once for both, so the state and the stored text agree.
    const next = clampConversationShare(share);
    setShare(next);
    remember(CONVERSATION_SHARE_KEY, String(next));
  }, []);
  return { state, dispatch, conversationShare, setConversationShare };
}
