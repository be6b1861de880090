/*
 * Holds the layout state of a workspace and the conversation share, and tells when a change of
 * focus is under way. The layout goes through a reducer and starts from the given id or the
 * initial layout. The share lives in React state and in local storage, written together. The focus
 * hook keeps the last settled pair of focus and geometry, and compares each render with it.
 */
import {
  createContext,
  type Dispatch,
  useCallback,
  useLayoutEffect,
  useReducer,
  useRef,
  useState,
} from 'react';
import { clearMotionTimeout, motionIsReduced, readCssDuration, startMotionTimeout } from '../ui/motion.ts';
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
  // Storage is read in the initializer, so only on mount and not again on each render.
  const [conversationShare, setShare] = useState(() =>
    readConversationShare(localStorage.getItem(CONVERSATION_SHARE_KEY)),
  );
  const setConversationShare = useCallback((share: number) => {
    // State and storage get the same clamped number.
    const next = clampConversationShare(share);
    setShare(next);
    localStorage.setItem(CONVERSATION_SHARE_KEY, String(next));
  }, []);
  return { state, dispatch, conversationShare, setConversationShare };
}

const FAST_MS = 180;
const SETTLE_MS = 32;

/** Whether the layout moves because the focus changed, and not because its geometry did. */
export function useFocusTransition(focus: WorkspaceFocus, geometryKey: string): boolean {
  const [settled, setSettled] = useState({ focus, geometryKey });
  const sameGeometry = settled.geometryKey === geometryKey;
  // Worked out while rendering, so the first render with a new focus already counts as moving. A
  // new geometry key or reduced motion settles without a timer.
  const moving = sameGeometry && settled.focus !== focus && !motionIsReduced();
  const timer = useRef(-1);
  useLayoutEffect(() => {
    if (!moving) {
      // Returning the former object lets React skip a needless render.
      setSettled((before) =>
        before.focus === focus && before.geometryKey === geometryKey ? before : { focus, geometryKey },
      );
      return;
    }
    const duration = readCssDuration(document.documentElement, '--motion-fast', FAST_MS) + SETTLE_MS;
    timer.current = startMotionTimeout(() => setSettled({ focus, geometryKey }), duration);
    // From a to b to c, the first timer is dropped and a stays settled until c has had its full
    // time.
    return () => clearMotionTimeout(timer.current);
  }, [moving, focus, geometryKey]);
  return moving;
}
