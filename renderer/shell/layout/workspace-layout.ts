/**
 * Describes a workspace of two panes by their order and by which of them has the focus. The order
 * is kept while one pane stands alone, so a state knows more than the id of its layout;
 * stateOfLayout and layoutOfState lead from one to the other. The reducer makes new states without
 * changing the old, and layoutAfterToggle names the layout that a toggle asks for. Stored text
 * passes through the two readers, which refuse what they don't know.
 */
export type WorkspacePane = 'board' | 'conversation';
export type WorkspaceFocus = 'both' | WorkspacePane;
export type WorkspaceLayoutState = { order: 'board-first' | 'conversation-first'; focus: WorkspaceFocus };

/**
 * WorkspaceLayoutId is drawn from this list. The ids of single panes must stay the pane's name
 * with '-only' after it, because layoutOfState and layoutAfterToggle build them that way.
 */
export const WORKSPACE_LAYOUTS = [
  {
    id: 'conversation-board',
    label: '聊天在左，画布在右',
    state: { order: 'conversation-first', focus: 'both' },
  },
  { id: 'board-conversation', label: '画布在左，聊天在右', state: { order: 'board-first', focus: 'both' } },
  { id: 'board-only', label: '仅显示画布', state: { order: 'board-first', focus: 'board' } },
  {
    id: 'conversation-only',
    label: '仅显示聊天',
    state: { order: 'conversation-first', focus: 'conversation' },
  },
] as const satisfies readonly { id: string; label: string; state: WorkspaceLayoutState }[];
export type WorkspaceLayoutId = (typeof WORKSPACE_LAYOUTS)[number]['id'];

export type WorkspaceLayoutAction =
  | { type: 'order/flip' }
  | { type: 'layout/set'; layout: WorkspaceLayoutId }
  | { type: `focus/${WorkspaceFocus}` };

export const INITIAL_LAYOUT: WorkspaceLayoutState = { order: 'board-first', focus: 'both' };
export const LAYOUT_KEY = 'quillion.workspace.layout.v1';
export const CONVERSATION_SHARE_KEY = 'quillion.workspace.conversation-share.v1';

const SHARE_MAX = 0.72;
const SHARE_DEFAULT = 0.3;

/**
 * Text that is no known id, or null, gives undefined, which leaves the fallback to the caller.
 */
export const readLayout = (stored: string | null): WorkspaceLayoutId | undefined =>
  WORKSPACE_LAYOUTS.find(({ id }) => id === stored)?.id;

export function stateOfLayout(id?: WorkspaceLayoutId): WorkspaceLayoutState {
  return WORKSPACE_LAYOUTS.find((layout) => layout.id === id)?.state ?? INITIAL_LAYOUT;
}

export function layoutOfState({ order, focus }: WorkspaceLayoutState): WorkspaceLayoutId {
  if (focus !== 'both') return `${focus}-only`;
  return order === 'conversation-first' ? 'conversation-board' : 'board-conversation';
}

/** Two panes side by side need room. */
export function offeredLayouts(compact: boolean) {
  return WORKSPACE_LAYOUTS.filter((layout) => !compact || layout.state.focus !== 'both');
}

export function reduceWorkspaceLayout(
  state: WorkspaceLayoutState,
  action: WorkspaceLayoutAction,
): WorkspaceLayoutState {
  switch (action.type) {
    case 'order/flip':
      // Works with one pane alone too; the new order then shows when both are back.
      return { ...state, order: state.order === 'board-first' ? 'conversation-first' : 'board-first' };
    case 'layout/set': {
      const next = stateOfLayout(action.layout);
      // One pane alone keeps the order, for when the other comes back.
      return next.focus === 'both' ? next : { ...state, focus: next.focus };
    }
    case 'focus/both':
      return { ...state, focus: 'both' };
    case 'focus/board':
      return { ...state, focus: 'board' };
    case 'focus/conversation':
      return { ...state, focus: 'conversation' };
  }
}

export function isPaneVisible(focus: WorkspaceFocus, pane: WorkspacePane): boolean {
  return focus === 'both' || focus === pane;
}

/** The layout that a press on a pane's toggle leads to. */
export function layoutAfterToggle(
  state: WorkspaceLayoutState,
  pane: WorkspacePane,
  compact: boolean,
): WorkspaceLayoutId {
  // The toggle of a visible pane hides it and leaves the other alone, so one pane is always left.
  if (isPaneVisible(state.focus, pane)) return pane === 'board' ? 'conversation-only' : 'board-only';
  // A hidden pane comes back beside the other in the remembered order; in a compact window it
  // takes the other's place.
  return compact ? `${pane}-only` : layoutOfState({ ...state, focus: 'both' });
}

export function clampConversationShare(share: number): number {
  return Math.min(SHARE_MAX, Math.max(0, share));
}

export function readConversationShare(stored: string | null): number {
  const share = Number(stored ?? Number.NaN);
  // Zero and less count as not stored and give the default, where clamping alone would give 0.
  // Number.isFinite also has to come first, since NaN would pass through the clamp as NaN.
  return Number.isFinite(share) && share > 0 ? clampConversationShare(share) : SHARE_DEFAULT;
}
