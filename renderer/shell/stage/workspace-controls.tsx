/*
 * Draws two controls for how canvas and chat share the window: a button that folds one pane, and a
 * menu that picks a whole layout. Neither keeps the layout itself. The button reads it from
 * WorkspaceLayoutContext, the menu gets it as a prop, and both hand the next layout to a callback
 * and wait to be drawn again with the new state. Whether the menu is open is the one thing kept
 * here.
 */
import {
  type LucideIcon,
  MessageSquare,
  PanelLeft,
  PanelLeftClose,
  PanelRight,
  PanelRightClose,
  Workflow,
} from 'lucide-react';
import { type KeyboardEvent, useContext, useRef, useState } from 'react';
import { useTranslate } from '../../i18n/language.tsx';
import '../../ui/controls/button.css';
import { Icon } from '../../ui/controls/icon.tsx';
import { Menu } from '../../ui/surfaces/menu.tsx';
import { WorkspaceLayoutContext } from '../layout/use-workspace-layout.ts';
import {
  isPaneVisible,
  layoutAfterToggle,
  layoutOfState,
  offeredLayouts,
  WORKSPACE_LAYOUTS,
  type WorkspaceLayoutId,
  type WorkspaceLayoutState,
  type WorkspacePane,
} from '../layout/workspace-layout.ts';

const PANE_NAMES: Record<WorkspacePane, string> = { board: '画布', conversation: '聊天' };
const MENU_WIDTH = 224;
/**
 * Space left beside the menu in a narrow window: at 240 pixels wide the menu gets min(224, 212) =
 * 212, and from 252 pixels on it has its full 224.
 */
const MENU_MARGIN = 28;

/** Folds a pane away, or brings it back. */
export function WorkspacePaneToggle({ target, onToggle }: { target: WorkspacePane; onToggle?: () => void }) {
  const t = useTranslate();
  // A caller's onToggle replaces the context's onChange altogether, so such a caller must change
  // the layout on its own; state and compact still come from the context.
  const { state, compact, onChange } = useContext(WorkspaceLayoutContext);
  const visible = isPaneVisible(state.focus, target);
  // True when the target stands first in the order. For 'board-first' that is the board; for the
  // other order both comparisons give false for the conversation, and false === false makes it the
  // first. It picks the left or the right icon.
  const first = (state.order === 'board-first') === (target === 'board');
  const label = `${t(visible ? '收起' : '展开')}${t(PANE_NAMES[target])}`;
  const icon = first ? (visible ? PanelLeftClose : PanelLeft) : visible ? PanelRightClose : PanelRight;
  return (
    <button
      type="button"
      className={compact ? 'ui-button' : 'ui-icon-button'}
      data-look="quiet"
      data-size="s"
      data-action-ui-id={`shell.workspace.toggle-${target}`}
      data-hover-label={label}
      aria-label={label}
      aria-expanded={visible}
      onPointerDown={(event) => event.stopPropagation()}
      onClick={() => (onToggle ? onToggle() : onChange(layoutAfterToggle(state, target, compact)))}
    >
      <Icon icon={icon} />
      {compact && t(PANE_NAMES[target])}
    </button>
  );
}

/**
 * As a Record over the layout ids, this fails to compile when a layout is added without an icon.
 */
const LAYOUT_ICONS: Record<WorkspaceLayoutId, LucideIcon> = {
  'conversation-board': PanelLeft,
  'board-conversation': PanelRight,
  'board-only': Workflow,
  'conversation-only': MessageSquare,
};

export type WorkspaceLayoutMenuProps = {
  state: WorkspaceLayoutState;
  onChange: (layout: WorkspaceLayoutId) => void;
};

/** Chooses how canvas and chat share the window. */
export function WorkspaceLayoutMenu({ state, onChange }: WorkspaceLayoutMenuProps) {
  const t = useTranslate();
  const { compact } = useContext(WorkspaceLayoutContext);
  const trigger = useRef<HTMLButtonElement>(null);
  const [open, setOpen] = useState(false);
  const current = layoutOfState(state);
  const label = WORKSPACE_LAYOUTS.find((layout) => layout.id === current)?.label ?? '';
  const onKeyDown = (event: KeyboardEvent) => {
    if (event.key !== 'ArrowDown' && event.key !== 'ArrowUp') return;
    // Keeps the arrow from scrolling as well. Other keys return earlier, so Enter and Space still
    // click the button.
    event.preventDefault();
    setOpen(true);
  };
  return (
    <>
      <button
        ref={trigger}
        type="button"
        className="ui-icon-button"
        data-size="s"
        data-action-ui-id="workspace-layout-trigger"
        data-hover-label={t('切换工作区布局')}
        aria-label={t('工作区布局：{layout}', { layout: t(label) })}
        aria-haspopup="menu"
        aria-expanded={open}
        onClick={() => setOpen(!open)}
        onKeyDown={onKeyDown}
      >
        <Icon icon={LAYOUT_ICONS[current]} />
      </button>
      <Menu
        open={open}
        onClose={() => setOpen(false)}
        anchor={trigger}
        label="工作区布局"
        side="bottom"
        align="end"
        width={Math.min(MENU_WIDTH, window.innerWidth - MENU_MARGIN)}
        entries={offeredLayouts(compact).map((layout) => ({
          id: layout.id,
          label: layout.label,
          icon: LAYOUT_ICONS[layout.id],
          checked: layout.id === current,
          actionId: `workspace-layout-${layout.id}`,
          onSelect: () => onChange(layout.id),
        }))}
      />
    </>
  );
}
