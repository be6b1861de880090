// Opens the canvas that some part of the page asked for, first switching the project when it stands in another one.
import type { CanvasDocument } from '../../../config/contracts/canvas-document.ts';
import { UNGROUPED_PROJECT_ID } from '../../../config/contracts/identifiers.ts';
import type { LocalBackend } from '../../../config/contracts/local-backend-api.ts';
import type { ProjectSummary } from '../../../config/contracts/project-answers.ts';
import type { CanvasEditIntent } from '../../model/canvas-editing.ts';
import { PROJECT_MEMORY_ACTIVATE_EVENT } from '../../model/project/project-memory.ts';
import {
  isPersistencePreparing,
  registerPersistenceParticipant,
} from '../../persistence/persistence-registry.ts';
import { openShellView } from '../layout/use-shell-view.ts';
import { CANVAS_OPEN_EVENT } from './canvas-directory.ts';
import { resolveProjectSwitch } from './project-switch.ts';

export interface CanvasOpenHost {
  backend(): LocalBackend;
  activeProjectId(): string;
  setActiveProjectId(projectId: string): void;
  shownCanvasId(): string;
  projects(): readonly ProjectSummary[];
  /** The canvas store holds the active project, saved or not. */
  isProjectReady(): boolean;
  loadDocument(document: CanvasDocument, intent: CanvasEditIntent, revision?: number): void;
  /** Answers false when the user leaves what could not be saved, and fails when they stay with it. */
  saveBeforeLeaving(): Promise<boolean>;
  notifyError(error: unknown): void;
}

export interface CanvasOpenRequests {
  /** The canvas that a project is switched to for. */
  wantedIn(projectId: string): string | undefined;
  /** To be called whenever the active project or its readiness changed. */
  resume(): void;
  dispose(): void;
}

interface CanvasRequest {
  projectId: string;
  canvasId: string;
  /** The canvas that is to be left. Who asked for another one before goes there. */
  instead?: string;
}

/**
 * A request within the active project is opened directly if the project is ready. One for another
 * project is kept in `waiting` while `switchTo` changes the active project, and `resume` opens it
 * once that project is ready. Saving and loading run strictly one after the other on `chain`.
 */
export function createCanvasOpenRequests(host: CanvasOpenHost): CanvasOpenRequests {
  // Holds one request at most; a later one that has to wait replaces it. Steps compare by identity
  // and so notice when theirs was overtaken.
  let waiting: CanvasRequest | null = null;
  let chain: Promise<void> = Promise.resolve();

  function queue(from: string, work: () => Promise<void>): void {
    // The catch is part of the chain, so a failed step doesn't keep later ones from running. Its
    // error is reported only while the project it belongs to is still active.
    chain = chain.then(work).catch((error) => {
      if (host.activeProjectId() === from) host.notifyError(error);
    });
  }

  function activateAgain(projectId: string): void {
    window.dispatchEvent(new CustomEvent(PROJECT_MEMORY_ACTIVATE_EVENT, { detail: { projectId } }));
  }

  function switchTo(request: CanvasRequest): void {
    const from = host.activeProjectId();
    const isCurrent = () => waiting === request && host.activeProjectId() === from;
    waiting = request;
    queue(from, async () => {
      try {
        // Checked on both sides of the save, as the request or the project may change while it
        // runs. The answer isn't needed: leaving without saving is allowed, and staying arrives as
        // an error that ends the switch.
        if (isCurrent()) await host.saveBeforeLeaving();
        // `waiting` stays set after the switch, because `resume` and `wantedIn` take the canvas
        // from it. If the project changed in another way it is cleared, or the blocker below would
        // go on reporting it.
        if (isCurrent()) host.setActiveProjectId(request.projectId);
        else if (waiting === request) waiting = null;
      } catch (error) {
        if (waiting === request) waiting = null;
        throw error;
      }
    });
  }

  function open({ projectId, canvasId, instead }: CanvasRequest): void {
    const isCurrent = () => host.activeProjectId() === projectId;
    queue(projectId, async () => {
      // Judged when the turn comes and not when queued, because earlier work may have changed the
      // project or the canvas in sight. With `instead` A-deleted and A-c2 already shown, nothing
      // happens.
      if (!isCurrent() || (instead && instead !== host.shownCanvasId())) return;
      const isSaved = await host.saveBeforeLeaving();
      const answer = await host.backend().projectCanvasOpen({ projectId, canvasId, activate: true });
      // What was written meanwhile belongs to the canvas that is left.
      if (isSaved && isCurrent()) await host.saveBeforeLeaving();
      // The project may have changed during the waits, and the document must not be loaded into
      // another project's canvas store.
      if (!isCurrent()) return;
      if (Array.isArray(answer?.document?.nodes)) {
        const { canvasRevision, revision, document } = answer;
        const payload = Number.isSafeInteger(canvasRevision)
          ? { expectedCanvasRevision: canvasRevision }
          : {};
        // The requested id comes last in the copy, so it wins over one that the document brings
        // along.
        const named = { ...document, canonicalCanvasId: canvasId };
        host.loadDocument(named, { action: 'canvas.open', summary: '打开画布', payload }, revision);
      }
      openShellView('workspace');
    });
  }

  function onRequest(event: Event): void {
    // A request that names no project means the active one.
    const { canvasId, projectId = host.activeProjectId(), instead } = (event as CustomEvent).detail ?? {};
    if (isPersistencePreparing() || typeof canvasId !== 'string' || !canvasId) return;
    const request = { projectId, canvasId, instead };
    if (projectId !== host.activeProjectId()) {
      const isOpenable =
        projectId === UNGROUPED_PROJECT_ID ||
        resolveProjectSwitch(host.projects(), host.activeProjectId(), projectId).ok;
      if (isOpenable) switchTo(request);
    } else if (host.isProjectReady()) open(request);
    else {
      // The project is active but the canvas store doesn't hold it yet. The request is kept for
      // `resume`, and the project is asked to activate again.
      waiting = request;
      activateAgain(projectId);
    }
  }

  window.addEventListener(CANVAS_OPEN_EVENT, onRequest);
  const unregister = registerPersistenceParticipant({
    scope: { projectId: '' },
    // Covers the time between the switch and `resume` too, when `chain` may already be idle.
    blocker: () => (waiting ? 'window_canvas_changing' : undefined),
    async flush() {
      // Work queued during the wait makes `chain` a new promise, so the loop ends only when it is
      // the same after a wait as before.
      for (let last: Promise<void> | undefined; last !== chain; ) {
        last = chain;
        await last;
      }
    },
  });
  return Object.freeze<CanvasOpenRequests>({
    wantedIn: (projectId) => (waiting?.projectId === projectId ? waiting.canvasId : undefined),
    resume() {
      // With nothing waiting the left side is undefined, which ends the call here as well.
      if (waiting?.projectId !== host.activeProjectId()) return;
      const request = waiting;
      if (host.isProjectReady()) {
        // Cleared before opening, so that another `resume` can't open the same request again.
        waiting = null;
        open(request);
      } else activateAgain(request.projectId);
    },
    dispose() {
      // Stops new requests only; work that is already on `chain` still runs.
      window.removeEventListener(CANVAS_OPEN_EVENT, onRequest);
      unregister();
    },
  });
}
