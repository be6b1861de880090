// What one window works with: the active project, its open canvas, and the lists around them. Built once; the views
// only read it and call it.
import { createStore, type StoreApi } from 'zustand/vanilla';
import { createDefaultCanvasDocument } from '../../config/canvas-model/document/default-canvas-document.ts';
import { failureOf } from '../../config/contracts/failure.ts';
import { DEFAULT_PROJECT_ID } from '../../config/contracts/identifiers.ts';
import { readBridgeSessionToken } from '../backend/bridge-session.ts';
import { forgetConversations } from '../backend/forget-conversations.ts';
import { type LocalBackend, withOperations } from '../backend/local-backend.ts';
import { type CanvasStore, createCanvasStore } from '../model/canvas-store.ts';
import { FIRST_PROJECT_TITLE, UNTITLED_PROJECT } from '../model/project/project-title.ts';
import { announceSaveFailure, SAVE_RECEIPT_EVENT } from '../model/saving/save-notices.ts';
import { flushPersistenceScope } from '../persistence/persistence-registry.ts';
import {
  type CanvasDirectory,
  createCanvasDirectory,
  requestCanvasOpen,
} from './projects/canvas-directory.ts';
import { createCanvasOpenRequests } from './projects/canvas-open-requests.ts';
import { createGoneCanvasWatch } from './projects/gone-canvas-watch.ts';
import { firstProject, rememberProject, SPARE_PROJECT_ID } from './projects/last-project.ts';
import { createOlderStateWatch } from './projects/older-states.ts';
import { createProjectCatalog, type ProjectCatalog } from './projects/project-catalog.ts';
import { projectFailure } from './projects/project-failure.ts';
import { type ActiveProject, createActiveProject, readWorkspaceQuery } from './projects/project-switch.ts';
import { createSaveBeforeLeaving } from './projects/save-before-leaving.ts';

export interface WorkspaceHost {
  page: Window;
  backend(): LocalBackend;
  /** A point in time, as the user reads it. */
  timeText(time: number): string;
  notifyError(error: unknown): void;
  /** Nobody can work in the window until the answer is called. */
  holdInput(): () => void;
  confirmLeavingEditor(): Promise<boolean>;
  /** The open canvas can't be saved; the user may leave it all the same. */
  confirmLeavingUnsaved(error: unknown): Promise<boolean>;
}

export interface Workspace {
  backend(): LocalBackend;
  readonly active: ActiveProject;
  readonly catalog: ProjectCatalog;
  readonly directory: CanvasDirectory;
  /** The canvas store of the active project. */
  readonly open: StoreApi<{ canvas: CanvasStore }>;
  selectProject(projectId: string): void;
  /** With `instead`, only if that canvas is still the one in sight when it comes to it. */
  openCanvas(projectId: string, canvasId: string, instead?: string): Promise<void>;
  /** To another project. When it is open here, the window follows it there. */
  moveCanvas(projectId: string, canvasId: string, targetProjectId: string): Promise<void>;
  /** Reads the lists again that somebody else has changed. */
  refreshLists(change: ListChange): void;
  /** Saves the open canvas, or connects it again, and tells the user how that went. */
  save(): Promise<void>;
  /** Follows everything until the answer is called. */
  start(): () => void;
}

/** The part of a project's news that its lists need. */
interface ListChange {
  kind?: string;
  projectId?: string;
}

const RECONNECT_MS = 3000;

export function createWorkspace(host: WorkspaceHost): Workspace {
  const { page, backend, notifyError } = host;
  const watchOlderStates = createOlderStateWatch({ notify: notifyError, timeText: host.timeText });
  const { workspaceRequested } = readWorkspaceQuery(page.location.search);
  const active = createActiveProject(firstProject(page), notifyError, workspaceRequested);
  const activeId = () => active.state.getState().activeProjectId;
  const createCanvas = (projectId: string) =>
    createCanvasStore({
      projectId,
      backend: watchOlderStates(withDefaultProject(backend())),
      isActive: () => activeId() === projectId,
      onEditsLost: () => notifyError(new Error('canvas_edits_lost')),
    });
  const open = createStore<{ canvas: CanvasStore }>(() => ({ canvas: createCanvas(activeId()) }));
  const canvas = () => open.getState().canvas;
  const status = () => canvas().getState().status;

  /** There is a canvas, which may hold edits. */
  const isOpen = () => status() !== 'booting' && status() !== 'unavailable';

  async function flushPendingChanges(): Promise<void> {
    if (!isOpen()) return;
    const flushed = canvas();
    await flushPersistenceScope({ projectId: flushed.projectId }, { checkpointDrafts: true });
    // A text that was written just now changed its node as well.
    await flushed.flushPendingChanges();
  }
  let holds = 0;
  function holdInput(): () => void {
    const release = host.holdInput();
    holds += 1;
    return () => {
      holds -= 1;
      release();
    };
  }
  const saveBeforeLeaving = createSaveBeforeLeaving(flushPendingChanges, host.confirmLeavingUnsaved);

  const catalog = createProjectCatalog({
    backend,
    active,
    authorityStatus: status,
    projectRevision: () => canvas().getState().projectRevision,
    flushPendingChanges,
    saveBeforeLeaving,
    holdInput,
    forgetConversations: (projectId) => forgetConversations({ projectId }),
    confirmLeavingEditor: host.confirmLeavingEditor,
  });
  const directory = createCanvasDirectory({ backend });

  async function save(): Promise<void> {
    const saved = canvas();
    const { projectId, canvasId } = saved;
    if (status() === 'booting') return;
    try {
      if (status() === 'unavailable') await saved.open();
      else await flushPendingChanges();
      page.dispatchEvent(new CustomEvent(SAVE_RECEIPT_EVENT, { detail: { projectId, canvasId } }));
    } catch (error) {
      announceSaveFailure({ projectId, canvasId, message: projectFailure(error) });
    }
  }

  function refreshLists({ kind, projectId = activeId() }: ListChange): void {
    // After a break, nobody knows what was missed.
    const isAnything = kind === 'resume-reset';
    if (isAnything || kind === 'canvas-directory') void directory.request(projectId, true).catch(() => {});
    if (isAnything || kind === 'project.metadata') catalog.reloadProjectCatalog();
  }

  /** Projects other than the open one send no news: who comes back to the window finds the lists as they are now. */
  function readLists(): void {
    catalog.reloadProjectCatalog();
    for (const projectId of Object.keys(directory.state.getState().lists)) {
      void directory.request(projectId, true).catch(() => {});
    }
  }

  function start(): () => void {
    const requests = createCanvasOpenRequests({
      backend: () => watchOlderStates(backend()),
      activeProjectId: activeId,
      setActiveProjectId: active.setActiveProjectId,
      shownCanvasId: () => canvas().canvasId,
      projects: () => catalog.state.getState().projects,
      isProjectReady: isOpen,
      loadDocument: (...opened) => canvas().loadDocument(...opened),
      saveBeforeLeaving,
      notifyError,
    });
    const connect = async () => {
      const opened = canvas();
      const wanted = requests.wantedIn(opened.projectId);
      // A canvas that is gone must not keep its project shut.
      await opened
        .open(wanted)
        .catch(() => (wanted ? opened.open() : undefined))
        .catch(() => {});
    };
    /** An empty canvas connects by itself; one that holds something waits for the user. */
    const reconnect = () => {
      if (status() === 'unavailable' && canvas().getDocument().nodes.length === 0) void connect();
    };
    const gone = createGoneCanvasWatch({
      backend,
      settledCanvas() {
        const { projectId, canvasId } = canvas();
        return status() === 'ready' && holds === 0 ? { projectId, canvasId } : undefined;
      },
      leave(reason) {
        notifyError(new Error(reason));
        if (reason === 'canvas_not_found') requestCanvasOpen(activeId(), activeId(), canvas().canvasId);
        else void connect();
      },
    });
    const watchLists = () => {
      const { projectId, canvasId } = canvas();
      const { projects, projectCatalogState } = catalog.state.getState();
      const canvases = directory.state.getState().lists[projectId]?.canvases;
      const isProjectListed =
        projectCatalogState !== 'ready' || projects.some((project) => project.projectId === projectId);
      const isCanvasListed = !canvases || canvases.some((listed) => listed.canvasId === canvasId);
      if (!isProjectListed || !isCanvasListed) gone.check();
    };
    let unfollow = () => {};
    const followCanvas = () => {
      unfollow();
      const onStatus = onChange(status, () => {
        void catalog.load();
        if (status() !== 'booting') requests.resume();
        const { projectId } = canvas();
        if (status() === 'ready') rememberProject(page, projectId, () => activeId() === projectId);
      });
      const unsubscribe = canvas().subscribe(onStatus);
      const news = backend().onProjectChanged(refreshLists, activeId());
      unfollow = () => {
        unsubscribe();
        news();
      };
    };
    const releases = [
      gone.dispose,
      catalog.state.subscribe(watchLists),
      directory.state.subscribe(watchLists),
      active.state.subscribe(
        onChange(activeId, () => {
          canvas().dispose();
          open.setState({ canvas: createCanvas(activeId()) });
          followCanvas();
          void connect();
          void catalog.load();
        }),
      ),
      catalog.state.subscribe(
        onChange(
          () => catalog.state.getState().reloads,
          () => void catalog.load(),
        ),
      ),
    ];
    const timer = setInterval(reconnect, RECONNECT_MS);
    // A server that started anew has a new session address; opened in this tab, it only changes the fragment.
    const takeSession = async () => {
      readBridgeSessionToken();
      if (status() === 'ready') return;
      // A try that is under way may have gone out with the former session, and fail for it.
      if (isOpen())
        await canvas()
          .flushPendingChanges()
          .catch(() => {});
      await save();
    };
    page.addEventListener('hashchange', takeSession);
    page.addEventListener('focus', readLists);
    followCanvas();
    // The names first: they take a moment, and would move the frame around a canvas that is there already.
    void catalog.load();
    void directory.request(activeId()).catch(() => {});
    void connect();
    return () => {
      clearInterval(timer);
      page.removeEventListener('hashchange', takeSession);
      page.removeEventListener('focus', readLists);
      for (const release of releases) release();
      unfollow();
      requests.dispose();
      canvas().dispose();
    };
  }

  return Object.freeze<Workspace>({
    backend,
    active,
    catalog,
    directory,
    open,
    selectProject(projectId) {
      const { projects } = catalog.state.getState();
      active.selectProject(projectId, projects, catalog.confirmProjectTransition, saveBeforeLeaving);
    },
    async openCanvas(projectId, canvasId, instead) {
      if (projectId !== activeId() && !(await catalog.confirmProjectTransition())) return;
      requestCanvasOpen(projectId, canvasId, instead);
      // The request waits for the project.
      if (projectId === activeId() && status() === 'unavailable') await save();
    },
    async moveCanvas(projectId, canvasId, targetProjectId) {
      const isShown = canvas().projectId === projectId && canvas().canvasId === canvasId;
      if (!isShown) return directory.moveCanvas(projectId, canvasId, targetProjectId);
      if (!(await catalog.confirmProjectTransition())) throw new Error('PROJECT_MOVE_CANCELLED');
      // What is written while the canvas moves would find it gone.
      const release = holdInput();
      try {
        await flushPendingChanges();
        await directory.moveCanvas(projectId, canvasId, targetProjectId);
        requestCanvasOpen(targetProjectId, canvasId);
      } finally {
        release();
      }
    },
    refreshLists,
    save,
    start,
  });
}

/** The default project comes into being when it is first opened, and so does the one in its place. */
function withDefaultProject(backend: LocalBackend): LocalBackend {
  const { offers, projectOpen: open, projectBootstrap, projectCreate } = backend;
  if (!offers('projectBootstrap')) return backend;
  const firstOnes = new Map([
    [DEFAULT_PROJECT_ID, { title: FIRST_PROJECT_TITLE, begin: projectBootstrap }],
    [SPARE_PROJECT_ID, { title: UNTITLED_PROJECT, begin: projectCreate }],
  ]);
  return withOperations(backend, {
    projectOpen: (payload) =>
      open(payload).catch(async (error: Error) => {
        const { projectId = '' } = payload;
        const first = firstOnes.get(projectId);
        if (!first || failureOf(error).code !== 'project_not_found') throw error;
        await first.begin({ projectId, initialDocument: createDefaultCanvasDocument(first.title) });
        return open(payload);
      }),
  });
}

/** Calls back when what it reads is another value than before. */
function onChange<Value>(read: () => Value, changed: () => void): () => void {
  let last = read();
  return () => {
    const value = read();
    if (Object.is(value, last)) return;
    last = value;
    changed();
  };
}
