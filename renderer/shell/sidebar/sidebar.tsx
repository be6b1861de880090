/*
 * Puts together the whole sidebar: the head, the page buttons, the tree of pinned, grouped and
 * ungrouped entries, the foot, and the menu and dialogs that rows open. Projects come from the
 * catalog and canvas lists from the directory, which is asked for a list when its row is expanded.
 * A memoized context carries the shared state and the menu entries to the rows, and their clicks
 * come back as state changes or operations. One menu serves all rows, so opening it for another
 * row replaces its contents.
 */
import {
  Archive,
  FolderInput,
  FolderOpen,
  FolderPlus,
  House,
  IdCard,
  Megaphone,
  PackageMinus,
  PanelsTopLeft,
  Pencil,
  Pin,
  PinOff,
  Plus,
  Search,
  Settings,
  Trash2,
} from 'lucide-react';
import {
  type Dispatch,
  Fragment,
  type ReactNode,
  type SetStateAction,
  useEffect,
  useMemo,
  useRef,
  useState,
} from 'react';
import { useStore } from 'zustand';
import { useShallow } from 'zustand/react/shallow';
import type { ProjectSummary } from '../../../config/contracts/project-answers.ts';
import { useTranslate } from '../../i18n/language.tsx';
import { Button } from '../../ui/controls/button.tsx';
import { IconButton } from '../../ui/controls/icon-button.tsx';
import { askText, confirmAction } from '../../ui/notices/alerts.ts';
import { Menu, pointAnchor } from '../../ui/surfaces/menu.tsx';
import { BrandMark } from '../brand-mark.tsx';
import type { ProjectDetailTarget } from '../layout/views.ts';
import { PhonePairingButton } from '../phone/phone-pairing-button.tsx';
import { BatchProjectDeleteDialog } from '../projects/batch-project-delete-dialog.tsx';
import { ProjectGroupDialog } from '../projects/project-group-dialog.tsx';
import { shownCanvasName } from '../projects/project-names.ts';
import './sidebar.css';
import { openShellView } from '../layout/use-shell-view.ts';
import { CATALOG_VIEWS, type ShellView } from '../layout/views.ts';
import { useStoredIds } from '../stored-ids.ts';
import { useOpenCanvas, useProjectCatalog } from '../use-workspace.ts';
import type { Workspace } from '../workspace.ts';
import {
  type RenameTarget,
  SidebarContext,
  type SidebarMenu,
  type SidebarRowsContext,
} from './sidebar-context.ts';
import type { SidebarOperations } from './sidebar-operations.ts';
import { SidebarPages } from './sidebar-pages.tsx';
import { childrenId, renderSidebarRow, UNGROUPED_PROJECT } from './sidebar-rows.tsx';
import { useKnownOrder } from './use-known-order.ts';
import { useRowFocus } from './use-row-focus.ts';

export interface SidebarProps {
  workspace: Workspace;
  operations: SidebarOperations;
  /** Beside the name at the top: folds the sidebar away. */
  foldControl: ReactNode;
  onOpenSettings: () => void;
  onSearch: () => void;
  onShowDetail: (target: ProjectDetailTarget) => void;
  /** What stands beside it. */
  view: ShellView;
  /** Which projects show their canvases. Outlives the sidebar, which may be folded away. */
  expansion: Expansion;
  /**
   * Used with updater functions, so that two changes in one turn build on each other instead of
   * one overwriting the other.
   */
  setExpansion: Dispatch<SetStateAction<Expansion>>;
}

/**
 * A missing id counts as folded, like false.
 */
export type Expansion = Readonly<Record<string, boolean>>;

/**
 * Gives the Menu something valid to render before any has been opened.
 */
const NO_MENU: SidebarMenu = { label: '', entries: [], anchor: pointAnchor(0, 0) };
const UNGROUPED = UNGROUPED_PROJECT.projectId;

/** The tree of projects and their canvases. */
export function Sidebar(props: SidebarProps) {
  const { workspace, operations, foldControl, onOpenSettings, onSearch, onShowDetail } = props;
  const { expansion, setExpansion } = props;
  const t = useTranslate();
  const { directory } = workspace;
  // The catalog's own order. What is drawn below uses the list returned by useKnownOrder instead.
  const { projects: newestFirst, projectCatalogState } = useProjectCatalog(workspace);
  const projects = useKnownOrder(newestFirst);
  const { projectId: openProject, canvasId: openCanvas } = useOpenCanvas(workspace);
  // The first value is the set of pinned ids, the second the functions that change it. Ids with no
  // project in the catalog simply show nothing.
  const [pinned, pins] = useStoredIds('quillion.shell.pinned-projects.v1');
  // One target for the whole tree, so starting to rename one row ends the renaming of another.
  const [renaming, rename] = useState<RenameTarget | null>(null);
  const [menu, showMenu] = useState<SidebarMenu | null>(null);
  const [grouping, setGrouping] = useState<ProjectSummary | null>(null);
  const [isDeletingMany, setDeletingMany] = useState(false);
  // Holds the last menu after the state has gone back to null. Menu keeps its entries and place
  // while it closes, and chooseTarget can still read the anchor.
  const lastMenu = useRef(NO_MENU);
  if (menu) lastMenu.current = menu;

  // Stays open when another project becomes the active one: rows must not move under the pointer.
  useEffect(
    () => setExpansion((before) => ({ ...before, [openProject]: true })),
    [openProject, setExpansion],
  );
  // Ids left in expansion by projects that are gone drop out here, so no list is requested for
  // them.
  const expandedIds = [UNGROUPED, ...projects.map(({ projectId }) => projectId)].filter(
    (id) => expansion[id],
  );
  // A string rather than an array, so that the effect below compares it by value and doesn't run
  // on each render. It is split at spaces again there, which needs ids without spaces. With film
  // and letters expanded it ends in film letters. The ungrouped list is included even while
  // folded, since its section appears only once canvases are known.
  const wanted = [UNGROUPED, ...expandedIds].join(' ');
  // A search reads those of all projects, and each would redraw hundreds of rows that don't show it.
  const lists = useStore(
    directory.state,
    useShallow((state) =>
      Object.fromEntries([openProject, UNGROUPED, ...expandedIds].map((id) => [id, state.lists[id]])),
    ),
  );
  useEffect(() => {
    // A failed request is ignored here; the list then stays as it is in the store, and the rest of
    // the tree is unaffected.
    for (const projectId of wanted.split(' ')) void directory.request(projectId).catch(() => {});
  }, [directory, wanted]);

  const tree = useRef<HTMLElement>(null);
  // Turns true when the open project's list arrives. The scrolling effect depends on it, because
  // the row may not exist yet when the canvas changes.
  const isListed = lists[openProject] !== undefined;
  // biome-ignore lint/correctness/useExhaustiveDependencies: whenever another canvas is open, or its row comes
  useEffect(() => {
    // Takes the first match in the tree, which for a pinned project is the row in the upper
    // section.
    const row = tree.current?.querySelector('[aria-current="page"]');
    // A row that is already fully visible is left alone, so clicking one doesn't make the tree
    // jump.
    if (row && !isInView(row, tree.current!)) row.scrollIntoView({ block: 'center' });
  }, [openProject, openCanvas, isListed]);

  const onTreeKey = useRowFocus(tree);

  // Only what one sees is marked: a page in place of the canvas has a mark of its own.
  const isCanvasShown = !CATALOG_VIEWS.has(props.view);
  // Memoized because each row reads this value from context: a new object on every render of the
  // sidebar would redraw them all. What the functions below capture must stand in the dependency
  // list, or the rows would act on old state.
  const rows = useMemo<SidebarRowsContext>(() => {
    // Falls back to the id for an empty title as well as a missing one.
    const titleOf = ({ title, projectId }: ProjectSummary) => title || projectId;
    const deleteProject = async (project: ProjectSummary) => {
      const confirmed = await confirmAction({
        title: '删除项目',
        text: `${titleOf(project)}\n\n${t('永久删除项目及其创作页、聊天和项目内资产。删除后无法恢复。')}`,
        confirmLabel: '删除项目',
        danger: true,
      });
      // Nothing is deleted unless the question was confirmed; the operation itself doesn't ask.
      if (confirmed) await operations.handleDeleteProject(project.projectId);
    };
    const changeId = async (project: ProjectSummary) => {
      const next = await askText({
        title: '更改项目标识',
        text: '标识也是项目文件夹的名称。',
        label: '项目标识',
        value: project.projectId,
      });
      // An empty or cancelled entry stops here. The pin is moved to the new id only after the
      // project has moved, so a refused change leaves it on the id that still exists.
      if (next && (await operations.handleMoveProject(project.projectId, next))) {
        pins.rename(project.projectId, next);
      }
    };
    const moveOut = async (project: ProjectSummary) => {
      const confirmed = await confirmAction({
        title: '移出项目库',
        text: `${titleOf(project)}\n\n${t('无法读取的项目不再显示，其文件原样保留。')}`,
        confirmLabel: '移出',
      });
      // Offered just for unavailable projects, and moves the project out of the library rather
      // than deleting it.
      if (confirmed) await operations.handleQuarantineProject(project.projectId);
    };
    const showDetail = async (project: ProjectSummary) => {
      const { projectId } = project;
      // The project may never have been expanded, so its list is requested first. If that fails,
      // whatever the store already holds is used.
      await directory.request(projectId).catch(() => {});
      const canvases = directory.state.getState().lists[projectId]?.canvases ?? [];
      // Prefers the default canvas, then the first. With neither, the detail opens under the
      // project's own id and title.
      const canvas = canvases.find(({ isDefault }) => isDefault) ?? canvases[0];
      const title = canvas ? shownCanvasName(canvas.displayName, t) : titleOf(project);
      onShowDetail({ projectId, canvasId: canvas?.canvasId ?? projectId, title });
    };
    /** A second menu in place of the first, once that has closed. */
    const chooseTarget = (project: ProjectSummary, canvasId: string) => {
      // Read straight away, so the second menu appears where the first one was even if another
      // row's menu is opened before the next frame.
      const { anchor } = lastMenu.current;
      // Leaves out the project the canvas is in and those that can't be opened. For an ungrouped
      // canvas no listed project carries its id, so the available ones all remain.
      const entries = projects
        .filter(({ projectId, unavailable }) => projectId !== project.projectId && !unavailable)
        .map((target) => ({
          id: target.projectId,
          label: titleOf(target),
          onSelect: () => void operations.handleMoveCanvas(project, canvasId, target),
        }));
      // Waits a frame because Menu's onClose sets the same state to null; set in the same turn,
      // the new menu could be cleared by the closing of the old one.
      requestAnimationFrame(() => showMenu({ label: '移动到项目…', entries, anchor }));
    };
    return {
      operations,
      titleOf,
      isExpanded: (rowId) => expansion[rowId] === true,
      toggle: (rowId) => setExpansion((before) => ({ ...before, [rowId]: !before[rowId] })),
      // False for every row while a catalog page is shown in place of the canvas, even though a
      // canvas is still open behind it.
      isOpen: (projectId, canvasId) => isCanvasShown && projectId === openProject && canvasId === openCanvas,
      // Compares by content, since rows build a new target on each render. Both sides need their
      // keys in the same order, and a null state matches no target.
      isRenaming: (target) => JSON.stringify(target) === JSON.stringify(renaming),
      rename,
      pinProject: pins.put,
      showMenu,
      // For an unavailable project the entries that need its contents are disabled, while pinning,
      // showing the folder and deleting stay possible. Moving it out of the library is listed only
      // then.
      projectEntries(project, target) {
        const { projectId, unavailable, groupName } = project;
        const isPinned = pinned.has(projectId);
        // Asked each time a menu opens, since the entry makes no sense where the backend can't
        // open folders.
        const canReveal = workspace.backend().offers('revealPath');
        return [
          {
            id: 'new',
            label: '新建创作页',
            icon: Plus,
            disabled: unavailable,
            onSelect: () => void operations.handleCreateCanvas(project),
          },
          {
            id: 'detail',
            label: '进入项目详情',
            icon: PanelsTopLeft,
            disabled: unavailable,
            onSelect: () => void showDetail(project),
          },
          {
            id: 'rename',
            label: '重命名',
            icon: Pencil,
            disabled: unavailable,
            onSelect: () => rename(target),
          },
          {
            id: 'pin',
            label: isPinned ? '取消置顶' : '置顶',
            icon: isPinned ? PinOff : Pin,
            // Uses the pinned state from when the menu was built, the one its label shows, so the
            // click does what the label says.
            onSelect: () => pins.put(projectId, !isPinned),
          },
          {
            id: 'group',
            label: '移入项目组…',
            icon: FolderPlus,
            disabled: unavailable,
            // Only opens the dialog, by setting the project it is for; the change happens when a
            // group is chosen there.
            onSelect: () => setGrouping(project),
          },
          ...(groupName
            ? [
                {
                  id: 'ungroup',
                  label: '移出项目组',
                  // The empty name means no group. The entry is listed only for a project that has
                  // one.
                  onSelect: () => void operations.handleSetProjectGroup(projectId, ''),
                },
              ]
            : []),
          ...(canReveal
            ? [
                {
                  id: 'reveal',
                  label: '打开所在文件夹',
                  icon: FolderOpen,
                  onSelect: () => void operations.handleRevealProjectFolder(projectId),
                },
              ]
            : []),
          '-',
          {
            id: 'archive',
            label: '归档项目',
            icon: Archive,
            disabled: unavailable,
            onSelect: () => void operations.handleArchiveProject(projectId),
          },
          {
            id: 'id',
            label: '更改项目标识…',
            icon: IdCard,
            disabled: unavailable,
            onSelect: () => void changeId(project),
          },
          ...(unavailable
            ? [
                {
                  id: 'quarantine',
                  label: '移出项目库…',
                  icon: PackageMinus,
                  onSelect: () => void moveOut(project),
                },
              ]
            : []),
          {
            id: 'delete',
            label: '删除项目',
            icon: Trash2,
            danger: true,
            onSelect: () => void deleteProject(project),
          },
        ];
      },
      // A project's default canvas can be renamed but not pinned, moved or deleted on its own.
      canvasEntries: (project, canvas, target) => [
        { id: 'rename', label: '重命名', icon: Pencil, onSelect: () => rename(target) },
        {
          id: 'pin',
          label: canvas.pinned ? '取消置顶' : '置顶',
          icon: canvas.pinned ? PinOff : Pin,
          disabled: canvas.isDefault,
          onSelect: () => void operations.handlePinCanvas(project.projectId, canvas.canvasId, !canvas.pinned),
        },
        {
          id: 'move',
          label: '移动到项目…',
          icon: FolderInput,
          disabled: canvas.isDefault || projects.length < 2,
          // Doesn't move anything yet: it opens the second menu, whose entries carry out the move.
          onSelect: () => chooseTarget(project, canvas.canvasId),
        },
        '-',
        {
          id: 'delete',
          label: '删除创作页',
          icon: Trash2,
          danger: true,
          disabled: canvas.isDefault,
          async onSelect() {
            const confirmed = await confirmAction({
              title: '删除创作页',
              text: `${shownCanvasName(canvas.displayName, t)}\n\n${t('删除这张创作页和其中的全部内容。删除后无法恢复。')}`,
              confirmLabel: '删除创作页',
              danger: true,
            });
            // Opening another canvas in place of the deleted one is left to the operation, which
            // knows whether it is still the open one.
            if (confirmed) await operations.handleDeleteCanvas(project, canvas.canvasId);
          },
        },
      ],
    };
  }, [
    workspace,
    operations,
    expansion,
    setExpansion,
    openProject,
    openCanvas,
    isCanvasShown,
    renaming,
    pinned,
    pins,
    directory,
    projects,
    onShowDetail,
    t,
  ]);

  // Called twice for a pinned project, once for each section. The flag goes on to the rows and the
  // list id, which keeps the ids and rename targets of the two copies apart.
  const renderProject = (project: ProjectSummary, inPinned: boolean) => {
    const { projectId } = project;
    // Undefined until the list has been read, and then an expanded project shows no list at all.
    // The line for no canvases appears only for a list that was read and is empty.
    const canvases = lists[projectId]?.canvases;
    return (
      <li key={projectId}>
        {renderSidebarRow({ kind: 'project', project }, true, inPinned)}
        {expansion[projectId] && canvases && (
          <ul id={childrenId(projectId, inPinned)}>
            {canvases.length === 0 && <li>{renderSidebarRow({ kind: 'empty' }, true, inPinned)}</li>}
            {canvases.map((canvas) => (
              <li key={canvas.canvasId}>
                {renderSidebarRow({ kind: 'canvas', project, canvas }, true, inPinned)}
              </li>
            ))}
          </ul>
        )}
      </li>
    );
  };

  // A filter and not a split: these projects also stay in the section below, under their group.
  const pinnedProjects = projects.filter(({ projectId }) => pinned.has(projectId));
  // An empty or unread list hides the whole ungrouped section, its heading included.
  const ungroupedCanvases = lists[UNGROUPED]?.canvases ?? [];
  // The Menu stays mounted and is closed through open, with its last contents kept. The group
  // dialog is given the names of the existing groups; flatMap drops the unnamed one, because an
  // empty name is replaced by an empty array. The ungrouped rows are drawn with the full canvas
  // row, so they have a menu here too.
  return (
    <SidebarContext value={rows}>
      <header className="sidebar-head">
        <BrandMark />
        <strong>Fabrio</strong>
        {foldControl}
      </header>
      <div className="sidebar-new">
        <Button
          icon={Plus}
          actionId="shell.sidebar.new-project"
          // A double click asks for one.
          onClick={(event) => event.detail < 2 && void operations.handleCreateProject()}
        >
          {t('新建项目')}
        </Button>
        <IconButton
          icon={House}
          label="首页"
          size="m"
          actionId="shell.sidebar.home"
          aria-current={props.view === 'home' ? 'page' : undefined}
          onClick={() => openShellView('home')}
        />
        <IconButton
          icon={Search}
          label="搜索 (Ctrl+K)"
          size="m"
          actionId="shell.sidebar.search"
          onClick={onSearch}
        />
      </div>
      <SidebarPages view={props.view} />
      <nav ref={tree} className="sidebar-tree" aria-label={t('项目')} onKeyDown={onTreeKey}>
        {pinnedProjects.length > 0 && (
          <section>
            <h2>{t('置顶')}</h2>
            <ul>{pinnedProjects.map((project) => renderProject(project, true))}</ul>
          </section>
        )}
        <section>
          <h2>
            {t('项目')}
            {projects.length > 1 && (
              <IconButton icon={Trash2} label="批量删除项目" onClick={() => setDeletingMany(true)} />
            )}
          </h2>
          {projectCatalogState === 'error' && <p className="sidebar-empty">{t('项目列表暂时无法读取')}</p>}
          {groupsOf(projects).map(([group, members]) => (
            <Fragment key={group}>
              {group && <h3>{group}</h3>}
              <ul>{members.map((project) => renderProject(project, false))}</ul>
            </Fragment>
          ))}
        </section>
        {ungroupedCanvases.length > 0 && (
          <section>
            {renderSidebarRow({ kind: 'ungrouped' }, true, false)}
            {expansion[UNGROUPED] && (
              <ul id={childrenId(UNGROUPED, false)}>
                {ungroupedCanvases.map((canvas) => (
                  <li key={canvas.canvasId}>
                    {renderSidebarRow({ kind: 'ungrouped-canvas', canvas }, true, false)}
                  </li>
                ))}
              </ul>
            )}
          </section>
        )}
      </nav>
      <footer className="sidebar-foot">
        <Button look="quiet" icon={Settings} actionId="shell.sidebar.settings" onClick={onOpenSettings}>
          {t('设置')}
        </Button>
        <PhonePairingButton />
        <IconButton
          icon={Megaphone}
          label="更新日志"
          size="m"
          actionId="shell.sidebar.changelog"
          onClick={() => openShellView('changelog')}
        />
      </footer>
      <Menu {...(menu ?? lastMenu.current)} open={menu !== null} onClose={() => showMenu(null)} />
      <ProjectGroupDialog
        project={grouping}
        groups={groupsOf(projects).flatMap(([group]) => group || [])}
        onChoose={(projectId, group) => operations.handleSetProjectGroup(projectId, group)}
        onClose={() => setGrouping(null)}
      />
      <BatchProjectDeleteDialog
        open={isDeletingMany}
        projects={projects}
        idPrefix="shell.sidebar"
        onDeleteProjects={operations.handleDeleteProjects}
        onCompleted={() => {}}
        onClose={() => setDeletingMany(false)}
      />
    </SidebarContext>
  );
}

/** Projects without a group first, then the groups in the order of their newest project. */
function groupsOf(projects: readonly ProjectSummary[]): [group: string, members: ProjectSummary[]][] {
  // The unnamed group is entered first so that it leads even if the first project has a group. It
  // remains when empty, which draws a list without heading or rows.
  const groups = new Map<string, ProjectSummary[]>([['', []]]);
  for (const project of projects) {
    const group = project.groupName ?? '';
    // Setting a key that exists keeps its place in a Map, so groups stand in the order they were
    // first met. Projects with groups B, none, A, B give the unnamed group, then B with two
    // members, then A.
    groups.set(group, [...(groups.get(group) ?? []), project]);
  }
  return [...groups];
}

/**
 * Looks at the vertical edges only and wants the whole row inside. In a frame from 0 to 400, a row
 * from 380 to 410 counts as out of view, because 410 is past 400.
 */
function isInView(row: Element, frame: Element): boolean {
  // Both rectangles are measured against the viewport, so they can be compared without adding the
  // scroll position.
  const [inner, outer] = [row.getBoundingClientRect(), frame.getBoundingClientRect()];
  return inner.top >= outer.top && inner.bottom <= outer.bottom;
}
