import { createContext, type Dispatch, useCallback, useLayoutEffect, useReducer, useState } from 'react';
import { recall, remember } from '../../backend/stored-text.ts';
import {
  clearMotionTimeout,
  motionIsReduced,
  readCssDuration,
  startMotionTimeout,
} from '../../ui/surfaces/motion.ts';
import {
  CONVERSATION_SHARE_KEY,
  clampConversationShare,
  INITIAL_LAYOUT,
  readConversationShare,
  reduceWorkspaceLayout,
  stateOfLayout,
  type WorkspaceFocus,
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
  const [state, dispatch] = useReducer(
    reduceWorkspaceLayout,
    initial ? stateOfLayout(initial) : INITIAL_LAYOUT,
  );
  const [conversationShare, setShare] = useState(() => readConversationShare(recall(CONVERSATION_SHARE_KEY)));
  const setConversationShare = useCallback((share: number) => {
    const next = clampConversationShare(share);
    setShare(next);
    remember(CONVERSATION_SHARE_KEY, String(next));
  }, []);
  return { state, dispatch, conversationShare, setConversationShare };
}

const FAST_MS = 180;
const SETTLE_MS = 32;

/** Whether the layout moves because the focus changed, and not because its geometry did. */
export function useFocusTransition(focus: WorkspaceFocus, geometryKey: string): boolean {
  const [layout, setLayout] = useState({ focus, geometryKey, moving: false });
  let current = layout;
  if (layout.geometryKey !== geometryKey) current = { focus, geometryKey, moving: false };
  else if (layout.focus !== focus) current = { focus, geometryKey, moving: !motionIsReduced() };
  if (current !== layout) setLayout(current);
  useLayoutEffect(() => {
    if (!current.moving) return;
    const duration = readCssDuration(document.documentElement, '--motion-fast', FAST_MS) + SETTLE_MS;
    const timer = startMotionTimeout(() => setLayout({ ...current, moving: false }), duration);
    return () => clearMotionTimeout(timer);
  }, [current]);
  return current.moving;
}
