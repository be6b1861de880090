/*
 * Builds the frame of the application: a sidebar as full column, rail or drawer, the stage with
 * the canvas, and the pages and dialogs around them. The view and an open project detail together
 * decide what is visible, and the stage is hidden rather than removed while something else is
 * shown. Choosing a canvas, by event or through the workspace's store, leads back to the stage.
 * The sidebar's form follows from the window's layout mode and the user's fold, and its expansion
 * state is held here for both column and drawer.
 */
import { PanelLeft, PanelLeftClose, Plus, Search, Settings } from 'lucide-react';
import { type CSSProperties, type KeyboardEvent, Suspense, useEffect, useRef, useState } from 'react';
import { useTranslate } from '../i18n/language.tsx';
import { requestBackup } from '../persistence/backup-request.ts';
import type { AppearanceStore } from '../settings/appearance-store.ts';
import { IconButton } from '../ui/controls/icon-button.tsx';
import { focusQuietly, useFocusTrap, useRestoreFocus, useSurface } from '../ui/surfaces/focus.ts';
import { PartBoundary } from '../ui/surfaces/part-boundary.tsx';
import { usePresence } from '../ui/surfaces/presence.ts';
import './app-shell.css';
import { useCanvasAppearancePreferences } from './appearance/use-canvas-appearance.ts';
import { BrandMark } from './brand-mark.tsx';
import { WorkspaceBrowserImport } from './browser-import/workspace-browser-import.tsx';
import { FeedbackDialog, useFeedbackRequest } from './feedback-dialog.tsx';
import { clampSidebarWidth, SIDEBAR_MAX, SIDEBAR_MIN } from './layout/responsive-layout.ts';
import { useCompletionNotices } from './layout/use-completion-notices.ts';
import { useSettingsDialogRouter } from './layout/use-settings-dialog-router.ts';
import { useShellShortcuts } from './layout/use-shell-shortcuts.ts';
import { NAVIGATE_EVENT, useShellView } from './layout/use-shell-view.ts';
import type { ProjectDetailTarget } from './layout/views.ts';
import { ModelFilesDoor } from './model-files/model-files-door.tsx';
import { HomePage, ProjectDetailPage, SourceCatalogPages, WorkspaceSettings } from './pages-door.tsx';
import { PhonePairing, PhonePairingButton } from './phone/phone-pairing-button.tsx';
import { beginCreation } from './projects/begin-creation.ts';
import { CANVAS_OPEN_EVENT } from './projects/canvas-directory.ts';
import { goToNode } from './projects/go-to-node.ts';
import { ProjectFileInputs, projectFileEntries } from './projects/project-file-menu.tsx';
import type { ProjectFiles } from './projects/project-files.ts';
import { GlobalSearchDialog, useGlobalSearch } from './search/global-search-dialog.tsx';
import { type Expansion, Sidebar } from './sidebar/sidebar.tsx';
import type { SidebarOperations } from './sidebar/sidebar-operations.ts';
import { SidebarPages } from './sidebar/sidebar-pages.tsx';
import {
  type NavigationPreferences,
  useNavigationPreferences,
} from './sidebar/use-navigation-preferences.ts';
import { WorkspaceStage } from './stage/workspace-stage.tsx';
import { useProjectCatalog } from './use-workspace.ts';
import type { Workspace } from './workspace.ts';

export interface AppShellProps {
  workspace: Workspace;
  operations: SidebarOperations;
  appearance: AppearanceStore;
  files: ProjectFiles;
  /** Something else stands in its place now. */
  onCanvasLeft(): void;
}

/** The frame around the work: the sidebar in the form that the window has room for, and the stage. */
export function AppShell({ workspace, operations, appearance, files, onCanvasLeft }: AppShellProps) {
  const navigation = useNavigationPreferences();
  const { responsiveLayout, sidebarCollapsed, setSidebarCollapsed } = navigation;
  const { mode } = responsiveLayout;
  // Folding matters in full mode alone: full and folded gives the rail, while any other mode is
  // its own shape, folded or not.
  const shape = mode === 'full' && sidebarCollapsed ? 'rail' : mode;
  // Counts outside full mode only; in full mode the drawer stays closed whatever this says.
  const [isDrawerOpen, setDrawerOpen] = useState(false);
  // The settings are mounted at their first opening and stay mounted after closing, with open set
  // to false.
  const settingsDialog = useSettingsDialogRouter();
  // The document is fetched through a function, so the notices can look at the canvas that is open
  // at that moment.
  useCompletionNotices(
    (place) => void goToNode(workspace, operations, place),
    () => workspace.open.getState().canvas.getDocument(),
  );
  const { feedbackRequest, setFeedbackRequest } = useFeedbackRequest();
  const canvasLook = useCanvasAppearancePreferences(false, ignoreLock);
  const [detail, setDetail] = useState<ProjectDetailTarget | null>(null);
  // Needed for the title of the detail page, which falls back to the project's id when there is no
  // title.
  const { projects } = useProjectCatalog(workspace);
  const [view, showView] = useShellView();
  const isHome = view === 'home';
  // A detail covers whichever view is set, so the canvas can be hidden although the view is still
  // 'workspace'.
  const isCanvasHidden = detail !== null || view !== 'workspace';
  // Also runs after the first render, so starting on another view counts as having left the
  // canvas.
  useEffect(() => {
    if (isCanvasHidden) onCanvasLeft();
  }, [isCanvasHidden, onCanvasLeft]);
  const showCanvas = () => showView('workspace');
  // What was written there is still there when one comes back.
  const wasHome = useRef(false);
  // Once true it stays true: the home page is mounted at the first visit and merely hidden
  // afterwards, which keeps its state. A ref is enough, because the change of view has already
  // caused this render.
  wasHome.current ||= isHome;
  useEffect(() => {
    // Whoever opens a canvas wants to see it.
    const leave = () => {
      setDetail(null);
      showView('workspace');
    };
    // Navigation closes the detail but leaves the view alone here, unlike leave, which also
    // returns to the canvas.
    const leaveDetail = () => setDetail(null);
    window.addEventListener(CANVAS_OPEN_EVENT, leave);
    window.addEventListener(NAVIGATE_EVENT, leaveDetail);
    // Catches changes of the open project that come without the event.
    const unsubscribe = workspace.open.subscribe(leave);
    return () => {
      window.removeEventListener(CANVAS_OPEN_EVENT, leave);
      window.removeEventListener(NAVIGATE_EVENT, leaveDetail);
      unsubscribe();
    };
  }, [workspace, showView]);
  const [isSearchOpen, setSearchOpen] = useGlobalSearch();
  const openSettings = () => settingsDialog.openSettings();
  const openSearch = () => setSearchOpen(true);
  const backend = workspace.backend();
  // Commands that the host doesn't offer are passed as undefined, so no handler stands behind
  // them.
  useShellShortcuts({
    'save-project': () => requestSave(workspace),
    'start-creation': () => void operations.handleCreateProject(),
    'open-settings': openSettings,
    'new-window': backend.offers('newWorkspaceWindow') ? () => void operations.handleNewWindow() : undefined,
    'close-window': backend.offers('closeWorkspaceWindow') ? backend.closeWorkspaceWindow : undefined,
    'reload-window': backend.offers('reloadWorkspaceWindow') ? backend.reloadWorkspaceWindow : undefined,
  });

  // Leaves the detail alone, as the pages that call this are hidden or unmounted while one is
  // open.
  const openProject = (projectId: string) => {
    showCanvas();
    workspace.selectProject(projectId);
  };
  // Full mode has room to unfold the sidebar in place; the other modes open the drawer above the
  // stage.
  const expand = () => (mode === 'full' ? fold(false) : setDrawerOpen(true));
  // Kept here and not in the sidebar, because column and drawer are separate instances and folding
  // unmounts the column. What was expanded is so still expanded in the next form.
  const [expansion, setExpansion] = useState<Expansion>({});
  const sidebar = {
    workspace,
    operations,
    onOpenSettings: openSettings,
    onSearch: openSearch,
    onShowDetail: setDetail,
    view,
    expansion,
    setExpansion,
  };
  const frame = useRef<HTMLDivElement>(null);
  const fold = (isFolded: boolean) => {
    setSidebarCollapsed(isFolded);
    // The pressed button goes with the form that the sidebar had.
    requestAnimationFrame(() => focusQuietly(frame.current?.querySelector(FOLD_CONTROL)));
  };
  // Used twice: in the rail, and in the stage when the window shows the canvas alone.
  const expandControl = (
    <IconButton icon={PanelLeft} label="展开侧栏" actionId="shell.sidebar.expand" onClick={expand} />
  );
  return (
    <div
      ref={frame}
      className="app-shell shell-body"
      data-layout={shape}
      style={{ '--sidebar-size': `${responsiveLayout.sidebarWidth}px` } as CSSProperties}
    >
      {shape === 'full' && (
        <aside className="sidebar">
          <PartBoundary>
            <Sidebar
              {...sidebar}
              foldControl={
                <IconButton
                  icon={PanelLeftClose}
                  label="收起侧栏"
                  actionId="shell.sidebar.fold"
                  onClick={() => fold(true)}
                />
              }
            />
          </PartBoundary>
        </aside>
      )}
      {shape === 'rail' && (
        <aside className="sidebar-rail">
          <BrandMark />
          {expandControl}
          <IconButton
            icon={Plus}
            label="新建项目"
            tooltipSide="right"
            // A double click asks for one.
            onClick={(event) => event.detail < 2 && void operations.handleCreateProject()}
          />
          <IconButton icon={Search} label="搜索" tooltipSide="right" onClick={openSearch} />
          <SidebarPages view={view} isRail />
          <IconButton icon={Settings} label="设置" tooltipSide="right" onClick={openSettings} />
          <PhonePairingButton tooltipSide="right" />
        </aside>
      )}
      {mode === 'full' && <SidebarEdge navigation={navigation} />}
      {wasHome.current && (
        <Suspense fallback={isHome && !detail && <div className="catalog-loading" />}>
          <HomePage
            hidden={!isHome || detail !== null}
            workspace={workspace}
            onOpenProject={openProject}
            onStartCreation={async (start) => {
              // The canvas is shown after the creation has begun; if that fails, the home page
              // stays.
              await beginCreation(workspace, start);
              showCanvas();
            }}
          />
        </Suspense>
      )}
      {view !== 'workspace' && !isHome && !detail && (
        <Suspense fallback={<div className="catalog-loading" />}>
          <SourceCatalogPages
            view={view}
            workspace={workspace}
            onOpenProject={openProject}
            onOpenDraft={showCanvas}
          />
        </Suspense>
      )}
      {detail && (
        <Suspense fallback={<div className="catalog-loading" />}>
          <ProjectDetailPage
            target={detail}
            projectTitle={
              projects.find(({ projectId }) => projectId === detail.projectId)?.title || detail.projectId
            }
            onBack={() => setDetail(null)}
            onBackToProject={() => {
              // Closes the detail at once, without waiting for the canvas. The next line still has
              // its ids, since this render's detail doesn't change.
              setDetail(null);
              void operations.handleOpenCanvas({ projectId: detail.projectId }, detail.canvasId);
            }}
          />
        </Suspense>
      )}
      <WorkspaceStage
        hidden={isCanvasHidden}
        homeVisible={isHome}
        openHome={() => showView('home')}
        workspace={workspace}
        operations={operations}
        navigationControl={shape === 'canvas-only' && expandControl}
        onOpenSettings={openSettings}
        fileEntries={projectFileEntries({
          operations,
          files,
          onSave: () => requestSave(workspace),
          // Read at the time of the call, so a menu entry acts on the project that is open then.
          projectId: () => workspace.open.getState().canvas.projectId,
        })}
        canvasLook={canvasLook}
        exportJianying={files.exportJianying}
      />
      <ProjectFileInputs files={files} operations={operations} />
      <SidebarDrawer
        {...sidebar}
        open={isDrawerOpen && mode !== 'full'}
        onClose={() => setDrawerOpen(false)}
      />
      {settingsDialog.wasOpened && (
        <Suspense fallback={<LoadingSettings />}>
          <WorkspaceSettings
            open={settingsDialog.isOpen}
            opening={settingsDialog.opening}
            onClose={settingsDialog.closeSettings}
            workspace={workspace}
            appearance={appearance}
            canvasLook={canvasLook}
          />
        </Suspense>
      )}
      <ModelFilesDoor />
      <PartBoundary onClose={() => setSearchOpen(false)} shown={isSearchOpen}>
        <GlobalSearchDialog
          open={isSearchOpen}
          workspace={workspace}
          operations={operations}
          onClose={() => setSearchOpen(false)}
        />
      </PartBoundary>
      <WorkspaceBrowserImport workspace={workspace} />
      <PhonePairing />
      <FeedbackDialog request={feedbackRequest} onClose={() => setFeedbackRequest(null)} />
    </div>
  );
}

function LoadingSettings() {
  const t = useTranslate();
  return (
    <p className="global-dialog-loading" role="status">
      {t('正在加载设置…')}
    </p>
  );
}

/**
 * Matches the button of either form, since folding swaps one for the other. The drawer's own fold
 * button has no such id and isn't found by it.
 */
const FOLD_CONTROL =
  ':is([data-action-ui-id="shell.sidebar.fold"], [data-action-ui-id="shell.sidebar.expand"])';

/** Each canvas keeps its own lock. */
const ignoreLock = (): void => {};

/** Without backups the canvas is saved. */
function requestSave({ open, save }: Workspace): void {
  // When the request is taken up, no save is started here, so one command doesn't do both.
  if (!requestBackup(open.getState().canvas.projectId)) void save();
}

/**
 * In pixels, for one press of an arrow key.
 */
const KEY_STEP = 16;

/** The edge between sidebar and stage; drags and arrow keys move it. */
function SidebarEdge({ navigation }: { navigation: NavigationPreferences }) {
  const t = useTranslate();
  const { sidebarWidth, setSidebarWidth, sidebarCollapsed, setSidebarCollapsed } = navigation;
  const onKeyDown = (event: KeyboardEvent) => {
    // From a width of 240, the left arrow asks for 224 and the right one for 256. These are
    // wishes; the limits are applied when the width is set.
    const widths: Record<string, number> = {
      ArrowLeft: sidebarWidth - KEY_STEP,
      ArrowRight: sidebarWidth + KEY_STEP,
      Home: SIDEBAR_MIN,
      End: SIDEBAR_MAX,
    };
    const width = widths[event.key];
    // Other keys, such as Tab, keep their usual effect, because the default is prevented only
    // after this.
    if (width === undefined) return;
    event.preventDefault();
    // The edge is there beside the rail too. On a folded sidebar the first key press just unfolds
    // it at the width it had, and the next one changes the width.
    if (sidebarCollapsed) setSidebarCollapsed(false);
    else setSidebarWidth(clampSidebarWidth(width));
  };
  return (
    // biome-ignore lint/a11y/useSemanticElements: a rule can't be dragged
    <div
      className="sidebar-edge"
      role="separator"
      tabIndex={0}
      aria-orientation="vertical"
      aria-label={t('调整侧栏宽度')}
      aria-valuemin={SIDEBAR_MIN}
      aria-valuemax={SIDEBAR_MAX}
      aria-valuenow={Math.round(sidebarWidth)}
      onPointerDown={navigation.beginSidebarResize}
      onKeyDown={onKeyDown}
    />
  );
}

/** The sidebar above the stage, for windows that have no room beside it. */
function SidebarDrawer({
  open,
  onClose,
  ...sidebar
}: Omit<Parameters<typeof Sidebar>[0], 'foldControl'> & { open: boolean; onClose: () => void }) {
  const t = useTranslate();
  const panel = useRef<HTMLElement>(null);
  // Presence outlasts open, so the drawer can play its closing motion. It is inert meanwhile and
  // takes no clicks or focus.
  const { present, phase } = usePresence(open);
  useRestoreFocus(open, panel);
  useFocusTrap(open, panel);
  useSurface(open, { onEscape: onClose });
  // The shell passes a new onClose at each render. Through the ref the effect below calls the
  // latest one without subscribing anew each time.
  const close = useRef(onClose);
  close.current = onClose;
  // Renamed, because open already says whether the drawer is shown.
  const { open: openCanvas } = sidebar.workspace;
  useEffect(() => {
    // A closed drawer listens to nothing, so choices made elsewhere don't call onClose.
    if (!open) return;
    // Whoever chose a canvas, or began a project, wants to see it.
    const onChoice = () => close.current();
    window.addEventListener(CANVAS_OPEN_EVENT, onChoice);
    const unsubscribe = openCanvas.subscribe(onChoice);
    return () => {
      window.removeEventListener(CANVAS_OPEN_EVENT, onChoice);
      unsubscribe();
    };
  }, [open, openCanvas]);
  // Has to come after the hooks, which React needs in the same order at every render.
  if (!present) return null;
  // A press closes the drawer when it hits the backdrop itself. One inside the panel bubbles up
  // with another target and is ignored.
  return (
    <div
      className="sidebar-drawer"
      data-motion-state={phase}
      inert={!open}
      onPointerDown={(event) => event.target === event.currentTarget && onClose()}
    >
      <aside ref={panel} className="sidebar" role="dialog" aria-modal="true" aria-label={t('项目')}>
        <PartBoundary>
          <Sidebar
            {...sidebar}
            foldControl={<IconButton icon={PanelLeftClose} label="收起侧栏" onClick={onClose} />}
          />
        </PartBoundary>
      </aside>
    </div>
  );
}
