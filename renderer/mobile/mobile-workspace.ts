// The project that the phone follows: its open canvas, its other canvases, and what works for it.
import { createStore, type StoreApi } from 'zustand/vanilla';
import { type Failure, failure, failureOf } from '../../config/contracts/failure.ts';
import { DEFAULT_PROJECT_ID } from '../../config/contracts/identifiers.ts';
import { isObject, isWholeNumber } from '../../config/contracts/json-values.ts';
import type {
  CanvasDirectoryEntry,
  ProjectSnapshot,
  ProjectSummary,
} from '../../config/contracts/project-answers.ts';
import { type LocalBackend, withOperations } from '../backend/local-backend.ts';
import { recall, remember } from '../backend/stored-text.ts';
import { type CanvasStore, createCanvasStore } from '../model/canvas-store.ts';
import { followProjectEvents } from '../model/project/project-events.ts';
import { type MobileTask, readMobileTasks } from './mobile-tasks.ts';

export interface MobileState {
  /** Nothing until the computer has answered. */
  projects: readonly ProjectSummary[] | null;
  canvases: readonly CanvasDirectoryEntry[];
  tasks: readonly MobileTask[];
  /** The card in the user's hand. */
  focusedNodeId: string | null;
  isBusy: boolean;
  problem: Failure | null;
}

export interface MobileWorkspace {
  readonly state: StoreApi<MobileState>;
  readonly open: StoreApi<{ canvas: CanvasStore }>;
  /** Reads what there is, and opens what was open last. */
  start(): Promise<void>;
  /**
   * `mayFallBack` allows the project's own choice of canvas when the one asked for no longer
   * exists.
   */
  openMobileProjectCanvas(projectId: string, canvasId?: string, mayFallBack?: boolean): Promise<void>;
  refreshMobileTaskMonitor(): Promise<void>;
  focus(nodeId: string | null): void;
  dispose(): void;
}

export interface MobileWorkspaceHost {
  backend(): LocalBackend;
  refreshConversations(projectId: string): Promise<void>;
}

const LAST_PLACE_KEY = 'fabrio-mobile-place';
/** Several edits of the desktop in a row are read once. */
const GATHER_MS = 100;

/**
 * Keeps one canvas store in `open` and what is shown about its project in `state`. An opening
 * first lets `follow` swap store and subscription, then loads the canvas, then starts the side
 * readings. Answers that come late are dropped in two ways: openings compare their number with
 * `newest`, readings compare their project with the open one.
 */
export function createMobileWorkspace({
  backend,
  refreshConversations,
}: MobileWorkspaceHost): MobileWorkspace {
  const state = createStore<MobileState>(() => ({
    projects: null,
    canvases: [],
    tasks: [],
    focusedNodeId: null,
    isBusy: false,
    problem: null,
  }));
  const createCanvas = (projectId: string) =>
    createCanvasStore({ projectId, backend: gathered(withCheckedOpening(backend())) });
  // A canvas store exists before any project is known, so readers of `open` have no empty case to
  // handle.
  const open = createStore<{ canvas: CanvasStore }>(() => ({ canvas: createCanvas(DEFAULT_PROJECT_ID) }));
  const canvas = () => open.getState().canvas;
  // Number of the latest opening. If opening 3 answers after opening 4 has begun, 3 is no longer
  // the newest and its result is ignored.
  let newest = 0;
  // Starts undefined although a canvas for the default project exists already: opening that
  // project must still subscribe to its events.
  let followed: string | undefined;
  let unfollow = () => {};

  // The canvas selection moves together with the focus, and null clears both.
  const focus = (focusedNodeId: string | null) => {
    state.setState({ focusedNodeId });
    canvas().setSelection(focusedNodeId ? [focusedNodeId] : []);
  };

  async function refreshMobileTaskMonitor(): Promise<void> {
    const { projectId } = canvas();
    const tasks = await readMobileTasks(backend(), projectId);
    // The project may have changed during the request; its tasks must not appear under another
    // one.
    if (canvas().projectId === projectId) state.setState({ tasks });
  }

  async function readCanvases(projectId: string): Promise<void> {
    try {
      // An empty answer or a failure leaves the list that was there.
      const list = await backend().projectCanvasList({ projectId });
      if (list && canvas().projectId === projectId) state.setState({ canvases: list.canvases });
    } catch {
      state.setState({ problem: { code: 'mobile_canvas_list_unread', values: {} } });
    }
  }

  function subscribeMobileProjectChanges(projectId: string): () => void {
    const onVisible = () => {
      if (document.visibilityState === 'visible') void refreshConversations(projectId).catch(() => {});
    };
    document.addEventListener('visibilitychange', onVisible);
    const leave = followProjectEvents(backend(), {
      projectId,
      // Passed as functions because a change of canvas within the project keeps this subscription,
      // so each event has to look up the canvas of that moment.
      canvasId: () => canvas().canvasId,
      nodes: () => canvas().getDocument().nodes,
      // Only the first node of the event is focused, and an empty list takes the focus away.
      onFocusNodes: ([first]) => focus(first ?? null),
      onRunCounts: () => void refreshMobileTaskMonitor(),
      refreshConversations,
    });
    return () => {
      document.removeEventListener('visibilitychange', onVisible);
      leave();
    };
  }

  function follow(projectId: string): void {
    // Another canvas of the same project keeps both the store and the subscription.
    if (followed === projectId) return;
    followed = projectId;
    // The old subscription ends before its canvas is disposed of, and the new one starts after the
    // new canvas is in `open`, because its callbacks look there.
    unfollow();
    if (canvas().projectId !== projectId) {
      canvas().dispose();
      open.setState({ canvas: createCanvas(projectId) });
      state.setState({ canvases: [], tasks: [] });
    }
    unfollow = subscribeMobileProjectChanges(projectId);
  }

  async function openMobileProjectCanvas(
    projectId: string,
    canvasId?: string,
    mayFallBack = false,
  ): Promise<void> {
    newest += 1;
    const own = newest;
    follow(projectId);
    focus(null);
    state.setState({ isBusy: true, problem: null });
    // Held for this opening, since `canvas()` may give another store by the time the answer comes.
    const opened = canvas();
    try {
      await opened.open(canvasId).catch((error) => {
        const isGone = failureOf(error).code === 'canvas_not_found';
        // A second try without an id is made only by the newest opening, with leave to fall back,
        // for a named canvas that is gone. Other failures go on to the catch below.
        if (own !== newest || !mayFallBack || !canvasId || !isGone) throw error;
        return opened.open();
      });
      if (own !== newest) return;
      // Takes the id from the store and not from the argument, which may be missing or have been
      // replaced by the fallback.
      remember(LAST_PLACE_KEY, JSON.stringify({ projectId, canvasId: opened.canvasId }));
      // Neither reading is awaited, so the canvas can be used while they run.
      void readCanvases(projectId);
      void refreshMobileTaskMonitor();
    } catch (error) {
      if (own !== newest) return;
      const reason = failureOf(error);
      state.setState({ problem: { code: 'mobile_canvas_not_opened', values: { reason } } });
    } finally {
      // An outdated opening leaves the flag alone, because the newer one may still be busy.
      if (own === newest) state.setState({ isBusy: false });
    }
  }

  return Object.freeze<MobileWorkspace>({
    state,
    open,
    async start() {
      const projects = (await backend().projectList()) ?? [];
      state.setState({ projects });
      const last = lastPlace();
      // The last project if it still exists, otherwise the first. With no projects nothing is
      // opened.
      const known = projects.find(({ projectId }) => projectId === last?.projectId) ?? projects[0];
      if (known) {
        // A remembered canvas belongs to its own project and is not asked of the one that stands
        // in for it.
        const canvasId = known.projectId === last?.projectId ? last.canvasId : undefined;
        await openMobileProjectCanvas(known.projectId, canvasId, true);
      }
    },
    openMobileProjectCanvas,
    refreshMobileTaskMonitor,
    focus,
    dispose() {
      // Outdates an opening still under way, so that its answer no longer touches the state.
      newest += 1;
      unfollow();
      canvas().dispose();
    },
  });
}

function lastPlace(): { projectId: string; canvasId: string } | undefined {
  try {
    const place: unknown = JSON.parse(recall(LAST_PLACE_KEY) ?? '');
    // Only the outer shape is checked. An unknown project id is caught by the lookup in `start`,
    // and a canvas that is gone by the fallback.
    return isObject(place) ? (place as { projectId: string; canvasId: string }) : undefined;
  } catch {
    return undefined;
  }
}

/** Nothing is shown as the canvas that was asked for but that one. */
function withCheckedOpening(backend: LocalBackend): LocalBackend {
  return withOperations(backend, {
    async projectOpen(asked) {
      const snapshot = (await backend.projectOpen(asked)) as Partial<ProjectSnapshot>;
      // An answer that leaves out its project is taken to be for the one that was asked.
      const { document, revision, projectId = asked.projectId } = snapshot;
      if (!document || !isWholeNumber(revision)) throw failure('mobile_canvas_unreadable');
      const answered = document.canonicalCanvasId ?? asked.canvasId;
      // Without a requested canvas whichever one comes is accepted. Asked for `a`, an answer with
      // `b` is refused, while a document without an id passes as `a`.
      const isOther = asked.canvasId !== undefined && answered !== asked.canvasId;
      if (projectId !== asked.projectId || isOther) throw failure('mobile_canvas_mismatch');
      return snapshot as ProjectSnapshot;
    },
  });
}

/** What the desktop writes is told without the canvas: news that come close together are worth one reading. */
function gathered(backend: LocalBackend): LocalBackend {
  return withOperations(backend, {
    onProjectChanged(listener, projectId) {
      // One timer per canvas, so news of one does not delay or swallow that of another.
      const waiting = new Map<string, ReturnType<typeof setTimeout>>();
      const leave = backend.onProjectChanged((event) => {
        const { canvasId, document } = event;
        // An event that brings its document needs no further reading and passes at once, as does
        // one that names no canvas.
        if (document || !canvasId) return listener(event);
        // Each new event restarts the wait, and the last one is passed on: news at 0, 60 and 120
        // ms give one call at about 220 ms.
        clearTimeout(waiting.get(canvasId));
        waiting.set(
          canvasId,
          setTimeout(() => listener(event), GATHER_MS),
        );
      }, projectId);
      return () => {
        // Without this a waiting event would still reach the listener after it has left.
        for (const timer of waiting.values()) clearTimeout(timer);
        leave();
      };
    },
  });
}
