/*
 * Draws the lines of the project tree, choosing a component by the kind of item. The rows keep no
 * state of their own: what is open, expanded or being renamed comes from SidebarContext, and
 * clicks go back through it to the operations or to the tree's state. They must therefore be
 * rendered inside its provider. Right-click and the menu button share one hook that builds the
 * entries when the menu is opened.
 */
import { ChevronRight, Ellipsis, Pin, PinOff, Plus } from 'lucide-react';
import { type MouseEvent, type ReactNode, use } from 'react';
import { UNGROUPED_PROJECT_ID } from '../../../config/contracts/identifiers.ts';
import type { CanvasDirectoryEntry, ProjectSummary } from '../../../config/contracts/project-answers.ts';
import { useTranslate } from '../../i18n/language.tsx';
import { Icon } from '../../ui/controls/icon.tsx';
import { IconButton } from '../../ui/controls/icon-button.tsx';
import { type MenuEntry, pointAnchor } from '../../ui/surfaces/menu.tsx';
import { openingTrouble } from '../projects/project-failure.ts';
import { shownCanvasName } from '../projects/project-names.ts';
import { RenameField } from './rename-field.tsx';
import { type RenameTarget, SidebarContext } from './sidebar-context.ts';

/**
 * The kind decides which fields are present, so the switch below can read project or canvas
 * without further checks.
 */
export type SidebarRowItem =
  | { kind: 'project'; project: ProjectSummary }
  | { kind: 'canvas'; project: ProjectSummary; canvas: CanvasDirectoryEntry }
  | { kind: 'empty' }
  | { kind: 'ungrouped' }
  | { kind: 'ungrouped-canvas'; canvas: CanvasDirectoryEntry };

/**
 * Not a project from the catalog but a holder for canvases without one, so that they can be opened
 * and drawn through the same calls. Its title is translated where it is shown.
 */
export const UNGROUPED_PROJECT: ProjectSummary = { projectId: UNGROUPED_PROJECT_ID, title: '未分组' };

/** One line of the tree. A project that is pinned stands in two sections and has a list of its own in each. */
export function renderSidebarRow(
  item: SidebarRowItem,
  fullCanvasRows: boolean,
  inPinned: boolean,
): ReactNode {
  switch (item.kind) {
    case 'project':
      return <ProjectRow project={item.project} inPinned={inPinned} />;
    case 'canvas':
      return <CanvasRow project={item.project} canvas={item.canvas} inPinned={inPinned} />;
    case 'empty':
      return <EmptyRow />;
    case 'ungrouped':
      return <UngroupedHead />;
    case 'ungrouped-canvas':
      // The full row has a menu, renaming and a pin mark; the plain one can only be opened.
      return fullCanvasRows ? (
        <CanvasRow project={UNGROUPED_PROJECT} canvas={item.canvas} inPinned={inPinned} />
      ) : (
        <PlainCanvasRow canvas={item.canvas} />
      );
  }
}

/**
 * The toggle names this id in aria-controls and the tree puts it on the list, so both have to pass
 * the same inPinned. For film it gives sidebar-canvases-pinned-film in the pinned section and
 * sidebar-canvases-film below, which keeps the ids distinct when both are on the page.
 */
export const childrenId = (rowId: string, inPinned: boolean): string =>
  `sidebar-canvases-${inPinned ? 'pinned-' : ''}${rowId}`;

function ProjectRow({ project, inPinned }: { project: ProjectSummary; inPinned: boolean }) {
  const t = useTranslate();
  const sidebar = use(SidebarContext)!;
  const { projectId, unavailable, error } = project;
  const title = sidebar.titleOf(project);
  // Includes the section, so renaming a pinned project turns one of its two rows into a field, not
  // both.
  const target: RenameTarget = { projectId, inPinned };
  // Called before the early return below, because hooks have to run in the same order on each
  // render.
  const menu = useRowMenu('项目操作', () => sidebar.projectEntries(project, target));
  if (sidebar.isRenaming(target)) {
    return (
      <div className="sidebar-row" data-row="project">
        <RenameField
          title={title}
          label="项目名称"
          onRename={(name) => sidebar.operations.handleRenameProject(projectId, name)}
          onClose={() => sidebar.rename(null)}
        />
      </div>
    );
  }
  // An unavailable project can't be clicked by name, and its tooltip gives the reason where one is
  // known. Its menu stays, since that is the way to remove it. A double click on the name toggles
  // twice, leaving the expansion as it was, and then starts the renaming. The plus button looks at
  // the click count: 1 for a single click and 0 from the keyboard pass, the second click of a pair
  // does not.
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the button within opens the same menu
    <div className="sidebar-row" data-row="project" onContextMenu={menu.openAtPointer}>
      <RowToggle rowId={projectId} title={title} inPinned={inPinned} />
      <button
        type="button"
        className="sidebar-row-name"
        disabled={unavailable}
        title={unavailable ? t((error && openingTrouble(error)) || '项目不可用') : title}
        onClick={() => sidebar.toggle(projectId)}
        onDoubleClick={() => sidebar.rename(target)}
      >
        {title}
      </button>
      <span className="sidebar-row-actions">
        {inPinned && (
          <IconButton icon={PinOff} label="取消置顶" onClick={() => sidebar.pinProject(projectId, false)} />
        )}
        <IconButton icon={Ellipsis} label="项目操作" aria-haspopup="menu" onClick={menu.openAtButton} />
        {!unavailable && (
          <IconButton
            icon={Plus}
            label="新建创作页"
            // A double click asks for one.
            onClick={(event) => event.detail < 2 && void sidebar.operations.handleCreateCanvas(project)}
          />
        )}
      </span>
    </div>
  );
}

function CanvasRow({
  project,
  canvas,
  inPinned,
}: {
  project: ProjectSummary;
  canvas: CanvasDirectoryEntry;
  inPinned: boolean;
}) {
  const t = useTranslate();
  const sidebar = use(SidebarContext)!;
  const { projectId } = project;
  const { canvasId, pinned } = canvas;
  // The shown name, not the stored one, also fills the rename field.
  const displayName = shownCanvasName(canvas.displayName, t);
  // The canvas id sets this target apart from that of the project's own row. Key order matters
  // too, because the sidebar compares targets as JSON text.
  const target: RenameTarget = { projectId, canvasId, inPinned };
  const menu = useRowMenu('创作页操作', () => sidebar.canvasEntries(project, canvas, target));
  if (sidebar.isRenaming(target)) {
    return (
      <div className="sidebar-row" data-row="canvas">
        <RenameField
          title={displayName}
          label="创作页名称"
          onRename={(name) => sidebar.operations.handleRenameCanvas(projectId, canvasId, name)}
          onClose={() => sidebar.rename(null)}
        />
      </div>
    );
  }
  // The current canvas is marked twice: data-current on the row, and aria-current on the button,
  // which the sidebar also searches for when it scrolls the open canvas into view. Passing
  // undefined removes the attribute altogether.
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the button within opens the same menu
    <div
      className="sidebar-row"
      data-row="canvas"
      data-current={sidebar.isOpen(projectId, canvasId) || undefined}
      onContextMenu={menu.openAtPointer}
    >
      <button
        type="button"
        className="sidebar-row-name"
        title={displayName}
        aria-current={sidebar.isOpen(projectId, canvasId) ? 'page' : undefined}
        data-action-ui-id={`shell.sidebar.canvas.${canvasId}`}
        onClick={() => void sidebar.operations.handleOpenCanvas(project, canvasId)}
        onDoubleClick={() => sidebar.rename(target)}
      >
        {displayName}
      </button>
      {pinned && <Icon icon={Pin} size="menu" />}
      <span className="sidebar-row-actions">
        <IconButton icon={Ellipsis} label="创作页操作" aria-haspopup="menu" onClick={menu.openAtButton} />
      </span>
    </div>
  );
}

function PlainCanvasRow({ canvas: { canvasId, displayName } }: { canvas: CanvasDirectoryEntry }) {
  const t = useTranslate();
  const sidebar = use(SidebarContext)!;
  // Compared under the ungrouped id, the same one that is passed when the row is clicked.
  const isOpen = sidebar.isOpen(UNGROUPED_PROJECT.projectId, canvasId);
  return (
    <div className="sidebar-row" data-row="canvas" data-current={isOpen || undefined}>
      <button
        type="button"
        className="sidebar-row-name"
        aria-current={isOpen ? 'page' : undefined}
        onClick={() => void sidebar.operations.handleOpenCanvas(UNGROUPED_PROJECT, canvasId)}
      >
        {shownCanvasName(displayName, t)}
      </button>
    </div>
  );
}

function EmptyRow() {
  const t = useTranslate();
  return <p className="sidebar-empty">{t('无创作页')}</p>;
}

function UngroupedHead() {
  const t = useTranslate();
  const { projectId, title } = UNGROUPED_PROJECT;
  // The name is plain text, since this heading can be folded but not renamed, pinned or opened.
  return (
    <div className="sidebar-row" data-row="project">
      <RowToggle rowId={projectId} title={t(title!)} inPinned={false} />
      <span className="sidebar-row-name">{t(title!)}</span>
    </div>
  );
}

/**
 * The expansion is looked up by row id alone, without the section, so a pinned project opens and
 * closes in both places at once.
 */
function RowToggle({ rowId, title, inPinned }: { rowId: string; title: string; inPinned: boolean }) {
  const t = useTranslate();
  const sidebar = use(SidebarContext)!;
  const isExpanded = sidebar.isExpanded(rowId);
  return (
    <button
      type="button"
      className="sidebar-row-toggle"
      aria-label={`${t(isExpanded ? '收起' : '展开')}${title}`}
      aria-expanded={isExpanded}
      aria-controls={childrenId(rowId, inPinned)}
      onClick={() => sidebar.toggle(rowId)}
    >
      <Icon icon={ChevronRight} size="menu" />
    </button>
  );
}

/**
 * Takes a function for the entries, so they are built when the menu opens and reflect the state of
 * that moment; closed rows cost nothing.
 */
function useRowMenu(label: string, entries: () => MenuEntry[]) {
  const { showMenu } = use(SidebarContext)!;
  return {
    openAtPointer(event: MouseEvent) {
      // Keeps the browser's own context menu from appearing as well.
      event.preventDefault();
      showMenu({ label, entries: entries(), anchor: pointAnchor(event.clientX, event.clientY) });
    },
    // Wraps the button in an object with a current field, the shape of a ref. The element is taken
    // out during the event, because React clears currentTarget afterwards.
    openAtButton: ({ currentTarget }: MouseEvent<HTMLElement>) =>
      showMenu({ label, entries: entries(), anchor: { current: currentTarget } }),
  };
}
