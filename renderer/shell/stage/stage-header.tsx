/*
 * Draws the bar above the canvas, from the project switcher and the canvas name to the file menu
 * and the window controls. Names come from the workspace hooks, while the open panels and their
 * toggles come from the props, so the parent holds that state. The save state combines the
 * persistence status with the unsaved drafts of the active project: plain text while the status is
 * ready or booting, otherwise a button that saves through the workspace. The header also writes
 * the title of the window.
 */
import {
  AppWindow,
  Check,
  CloudOff,
  ListTodo,
  MessageSquare,
  PencilLine,
  Settings,
  TriangleAlert,
} from 'lucide-react';
import { type ReactNode, useEffect } from 'react';
import { APPLICATION_MENU } from '../../chat/application-menu.ts';
import { useTranslate } from '../../i18n/language.tsx';
import type { CanvasPersistenceStatus } from '../../model/canvas-state.ts';
import { useHasUnsavedDrafts } from '../../persistence/unsaved-drafts.ts';
import { Button } from '../../ui/controls/button.tsx';
import { EditableTitle } from '../../ui/controls/editable-title.tsx';
import { Icon } from '../../ui/controls/icon.tsx';
import { IconButton } from '../../ui/controls/icon-button.tsx';
import { MenuButton, type MenuEntry } from '../../ui/surfaces/menu.tsx';
import { projectAuthorityPresentation } from '../projects/project-authority.ts';
import { ProjectSwitcher } from '../projects/project-switcher.tsx';
import type { SidebarOperations } from '../sidebar/sidebar-operations.ts';
import './stage-header.css';
import { useActiveProject, useCanvasTitle, useProjectCatalog } from '../use-workspace.ts';
import { WindowControls } from '../window-controls.tsx';
import type { Workspace } from '../workspace.ts';

export interface StageHeaderProps {
  workspace: Workspace;
  operations: SidebarOperations;
  status: CanvasPersistenceStatus;
  /**
   * Goes with the status to projectAuthorityPresentation, which chooses the words by both.
   */
  nodeCount: number;
  /**
   * Stands at the very start of the bar, before the project switcher.
   */
  navigationControl?: ReactNode;
  onOpenSettings: () => void;
  /**
   * They come first in the file menu, before the entries for a new window and the settings.
   */
  fileEntries: readonly MenuEntry[];
  isContextOpen: boolean;
  onToggleContext: () => void;
  /** What else shows the open canvas. */
  viewSwitch?: ReactNode;
  /**
   * Sets only the pressed look of the button; a click calls onToggleChat, and the parent has to
   * pass the new value back.
   */
  isChatShown: boolean;
  onToggleChat: () => void;
}

/** Where one is, whether the work is safe, and the commands of the whole project. */
export function StageHeader(props: StageHeaderProps) {
  const { workspace, operations, status, nodeCount, navigationControl, onOpenSettings } = props;
  const { canvasId, canvasTitle, renameCanvas } = useCanvasTitle(workspace);
  const { activeProjectId } = useActiveProject(workspace);
  // Asked by project and not by canvas, so the label is not limited to drafts of the canvas that
  // is shown.
  const hasDrafts = useHasUnsavedDrafts(activeProjectId);
  const { projects } = useProjectCatalog(workspace);
  // Undefined while the catalogue does not list the project; the window title then leaves this
  // part out.
  const projectTitle = projects.find(({ projectId }) => projectId === activeProjectId)?.title;
  // Canvas 'Opening' in project 'Film' gives 'Opening – Film – Fabrio'. An empty or missing name
  // drops out together with its dash, down to 'Fabrio' alone.
  useEffect(() => {
    // What tells one window from another in the system's list.
    document.title = [canvasTitle, projectTitle, 'Fabrio'].filter(Boolean).join(' – ');
  }, [canvasTitle, projectTitle]);
  // The entry for a new window appears only where the backend offers that command.
  const opensWindows = workspace.backend().offers('newWorkspaceWindow');
  const entries: MenuEntry[] = [
    ...props.fileEntries,
    ...(opensWindows
      ? [
          {
            id: 'window',
            label: '新建窗口',
            icon: AppWindow,
            shortcut: 'Ctrl+Shift+N',
            onSelect: () => void operations.handleNewWindow(),
          },
        ]
      : []),
    '-',
    { id: 'settings', label: '设置', icon: Settings, shortcut: 'Ctrl+,', onSelect: onOpenSettings },
  ];
  return (
    <header className="stage-header">
      {navigationControl}
      <ProjectSwitcher workspace={workspace} operations={operations} />
      <span className="stage-header-slash" aria-hidden="true">
        /
      </span>
      {/* A name that is being written, or could not be saved, is not for the next canvas. */}
      <EditableTitle
        key={canvasId}
        className="stage-header-canvas"
        title={canvasTitle}
        editLabel="创作页名称"
        renameLabel="重命名创作页"
        actionId="shell.canvas-title"
        onTitleChange={renameCanvas}
      />
      <ProjectAuthorityStatusLabel
        status={status}
        nodeCount={nodeCount}
        hasDrafts={hasDrafts}
        onSave={() => void workspace.save()}
      />
      <span className="stage-header-space" />
      {props.viewSwitch}
      <IconButton
        icon={MessageSquare}
        label="聊天"
        pressed={props.isChatShown}
        actionId="shell.workspace.toggle-conversation"
        onClick={props.onToggleChat}
      />
      <IconButton
        icon={ListTodo}
        label="任务、输出与诊断"
        pressed={props.isContextOpen}
        actionId="shell.context.toggle"
        onClick={props.onToggleContext}
      />
      <MenuButton
        label="文件"
        spokenLabel={APPLICATION_MENU}
        look="quiet"
        size="s"
        align="end"
        entries={entries}
        actionId="shell.file"
      />
      <WindowControls />
    </header>
  );
}

/** One word while all is well; where it is not, also the way to try again. */
export function ProjectAuthorityStatusLabel({
  status,
  nodeCount,
  hasDrafts,
  onSave,
}: Pick<StageHeaderProps, 'status' | 'nodeCount'> & { hasDrafts: boolean; onSave: () => void }) {
  const t = useTranslate();
  const { titleStatus } = projectAuthorityPresentation(status, nodeCount);
  // These two states ask nothing of the user and get plain text; any other status becomes a
  // button.
  if (status === 'ready' || status === 'booting') {
    // Drafts count only once the status is ready: the pencil then replaces the check mark, and
    // data-storage says 'draft'. While booting, both icons are hidden and the words of the status
    // stay, whether there are drafts or not.
    const isDraft = status === 'ready' && hasDrafts;
    return (
      <span className="storage-status" data-storage={isDraft ? 'draft' : status}>
        {/* An element that leaves the page would end what a text field takes back in one go. */}
        <span className="storage-status-icon" hidden={!isDraft}>
          <Icon icon={PencilLine} size="menu" />
        </span>
        <span className="storage-status-icon" hidden={isDraft || status !== 'ready'}>
          <Icon icon={Check} size="menu" />
        </span>
        {t(isDraft ? '尚未保存' : titleStatus)}
      </span>
    );
  }
  // Only 'unavailable' offers to connect again; the other states left here offer to save again.
  // Both labels lead to the same onSave.
  const isOffline = status === 'unavailable';
  return (
    <Button
      size="s"
      look="quiet"
      className="storage-status"
      icon={isOffline ? CloudOff : TriangleAlert}
      data-storage={status}
      data-hover-label={t(isOffline ? '重新连接' : '再次保存')}
      onClick={onSave}
    >
      {t(titleStatus)}
    </Button>
  );
}
