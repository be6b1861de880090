// The open canvas of a project in this window: edited at once, stored in the background, and kept together with what
// other windows, agents and generations do to it.

import { sameOrder } from '../../config/canvas-model/document/canvas-values.ts';
import { settledCanvas } from '../../config/canvas-model/document/settled-canvas.ts';
import { withoutLooseEnds } from '../../config/canvas-model/edits/loose-ends.ts';
import { groupSelection } from '../../config/canvas-model/groups/groups.ts';
import { mergeKeepingLocal } from '../../config/canvas-model/merge/document-merge.ts';
import { migrateLegacyPluginNodes } from '../../config/canvas-model/plugins/legacy-plugin-nodes.ts';
import {
  isSoundSuccessor,
  validateCanvasDocument,
} from '../../config/canvas-model/validity/canvas-validation.ts';
import { PLUGIN_CARDS_UPDATED } from '../../config/contracts/audit-actions.ts';
import type { CanvasDocument } from '../../config/contracts/canvas-document.ts';
import { type Failure, failure as failed, failureOf, thrown } from '../../config/contracts/failure.ts';
import { equalJson } from '../../config/contracts/json-values.ts';
import type { LocalBackend } from '../../config/contracts/local-backend-api.ts';
import { randomUUID } from '../../config/contracts/values/random-uuid.ts';
import { onPageLeaving } from '../backend/page-leaving.ts';
import { registerPersistenceParticipant } from '../persistence/persistence-registry.ts';
import type { CanvasEditIntent, CanvasEditing } from './canvas-editing.ts';
import { type CanvasState, createCanvasCopies, retryableSaveError } from './canvas-state.ts';
import { createIncomingChanges, type IncomingChange } from './project/incoming-changes.ts';
import { watchProjectMemory } from './project/project-memory.ts';
import { createCanvasSaveParticipant } from './saving/canvas-save-participant.ts';
import { createCanvasWrites } from './saving/canvas-writes.ts';
import { LONGEST_REST, saveLeftEdits } from './saving/left-edits.ts';
import { createStoreWrites } from './saving/store-writes.ts';
import { BLANK_VIEWPORT } from './viewport/canvas-camera.ts';
import { ensureCanvasViewport, setCanvasViewport } from './viewport/viewport-registry.ts';

export interface CanvasStoreOptions {
  projectId: string;
  /** Without a canvas scope of its own: the store names its canvas in each call. */
  backend: LocalBackend;
  /** Whether the window shows this project now. */
  isActive?(): boolean;
  /** How long a failed write rests before it is tried again. */
  retryAfterMs?: number;
  /** The canvas was left before all was stored, and the last try to store the rest has failed. */
  onEditsLost?(reason: Failure): void;
}

export interface CanvasStore extends CanvasEditing {
  getState(): CanvasState;
  /** Reads a canvas of the project, the active one when none is named. */
  open(canvasId?: string): Promise<void>;
  /** Shows a canvas that was just opened, and tells the store so. */
  loadDocument(document: CanvasDocument, intent: CanvasEditIntent, revision?: number): void;
  /** Resolves when the document is stored; false when no service takes it. */
  commitCanonicalDocument(document: CanvasDocument, intent: CanvasEditIntent): Promise<boolean>;
  /** The one entrance for changes made elsewhere, whichever way they come. */
  applyProjectChange(change: IncomingChange): void;
  /** What this window has ordered is told when it is there, not as news of others. Ends with a call of the answer. */
  expectResults(): () => void;
  /** Resolves when everything on the screen is stored. */
  flushPendingChanges(persist?: boolean): Promise<void>;
  /** Local edits win where others changed the same; with `overwrite` they replace the stored canvas. */
  retryCanvasSave(overwrite?: boolean): Promise<void>;
  dispose(): void;
}

const RETRY_AFTER_MS = 5000;

const PLUGIN_CARDS: CanvasEditIntent = { action: PLUGIN_CARDS_UPDATED, summary: '更新插件节点' };
const RETRY_INTENT: CanvasEditIntent = { action: 'canvas.transaction', summary: '重试保存画布' };

export function createCanvasStore(
  options: CanvasStoreOptions,
  copies = createCanvasCopies(options.projectId, options.projectId),
): CanvasStore {
  const { projectId, backend, isActive = () => true, retryAfterMs = RETRY_AFTER_MS } = options;
  const { state } = copies;
  const incoming = createIncomingChanges(copies, () => void readAgain());
  let gesture: { intent: CanvasEditIntent | null } | null = null;
  let retrying: Promise<void> | null = null;
  let retryTimer: ReturnType<typeof setTimeout> | undefined;
  let failures = 0;
  let isOutdated = false;
  let isReading = false;
  let isDisposed = false;
  let isReleased = false;

  const writes = createCanvasWrites({
    copies,
    incoming,
    backend,
    onIdle() {
      if (state.getState().status === 'ready') failures = 0;
      saveWhatIsAhead();
    },
    onFailure: scheduleRetry,
  });
  const { participant, flushPendingChanges, isSaved } = createCanvasSaveParticipant({
    copies,
    writes,
    isActive,
    isInGesture: () => gesture !== null,
    persistLatest,
    retryFailedWrite: () => retryCanvasSave(),
  });
  const releases = [
    registerPersistenceParticipant(participant),
    onPageLeaving(writes.leave),
    backend.onProjectChanged((event) => applyProjectChange(event), projectId),
    watchProjectMemory(
      projectId,
      { isNeeded: () => isActive() || gesture !== null || !isSaved() },
      () => isReleased && open(state.getState().canvasId).catch(() => {}),
      release,
    ),
  ];

  function persistLatest(): Promise<void> {
    if (isSaved()) return writes.readPending();
    const { failure } = state.getState();
    // What others changed came to light meanwhile, and isn't in the working copy.
    if (failure?.conflictBase) return Promise.reject(thrown(failure.reason));
    return writes.record(state.getState().document, writes.takeFailedIntent() ?? RETRY_INTENT);
  }

  /** A merge may leave edits in the working copy that no waiting write holds. */
  function saveWhatIsAhead(): void {
    const isAhead = state.getState().status === 'ready' && copies.steps.length === 0 && !isSaved();
    if (isAhead && !gesture) void persistLatest().catch(() => {});
  }

  function scheduleRetry(): void {
    clearTimeout(retryTimer);
    if (isDisposed) return;
    const rest = Math.min(2 ** failures, LONGEST_REST) * retryAfterMs;
    failures += 1;
    retryTimer = setTimeout(() => {
      if (state.getState().status === 'error') retryCanvasSave().catch(() => gesture && scheduleRetry());
    }, rest);
  }

  function show(canvasId: string, document: CanvasDocument, revision: number): void {
    const named = { ...document, canonicalCanvasId: canvasId };
    const viewport = ensureCanvasViewport(projectId, document.viewport ?? BLANK_VIEWPORT);
    gesture = null;
    isReleased = false;
    copies.steps = [];
    copies.stored = { document: named, revision };
    state.setState(({ epoch, projectRevision }) => ({
      canvasId,
      epoch: epoch + 1,
      document: { ...named, viewport },
      projectRevision: Math.max(projectRevision, revision),
      status: 'ready',
      failure: null,
      openFailure: null,
      selection: [],
    }));
  }

  /** Cards of earlier versions become those of today. */
  function updatePluginCards(): void {
    updateCanvas(
      (shown) => (shown.canvasLocked === true ? shown : migrateLegacyPluginNodes(shown).document),
      PLUGIN_CARDS,
    );
  }

  async function open(canvasId?: string): Promise<void> {
    if (!backend.offers('projectOpen')) {
      state.setState({ status: 'unavailable' });
      return;
    }
    if (!isSaved()) await flushPendingChanges();
    const epoch = state.getState().epoch + 1;
    state.setState({ epoch, status: 'booting' });
    await incoming.during(async () => {
      try {
        const snapshot = await backend.projectOpen({ projectId, ...(canvasId && { canvasId }) });
        if (state.getState().epoch !== epoch) return;
        const { document, revision, currentCanvasId } = snapshot;
        show(canvasId ?? document.canonicalCanvasId ?? currentCanvasId ?? projectId, document, revision);
        updatePluginCards();
      } catch (error) {
        const openFailure = failureOf(error);
        // The window tries again every few seconds.
        if (!equalJson(openFailure, state.getState().openFailure))
          console.error('PROJECT_OPEN_FAILED', error);
        if (state.getState().epoch === epoch) state.setState({ status: 'unavailable', openFailure });
        throw error;
      }
    });
  }

  /** Lets go of the documents, until the window shows the project again. */
  function release(): void {
    isReleased = true;
    copies.stored = null;
    copies.steps = [];
    state.setState(({ epoch, document }) => ({
      epoch: epoch + 1,
      status: 'booting',
      document: { ...document, nodes: [], edges: [] },
    }));
  }

  function applyProjectChange(change: IncomingChange): void {
    if (isDisposed) return;
    incoming.receive(change);
    saveWhatIsAhead();
    if (failures > 1 && state.getState().status === 'error') {
      // Whoever sends news can be reached again.
      failures = 0;
      scheduleRetry();
    }
  }

  /** For news without the canvas. One reading at a time: the next one covers all that came meanwhile. */
  async function readAgain(): Promise<void> {
    isOutdated = true;
    if (isReading) return;
    isReading = true;
    try {
      while (isOutdated && !isDisposed) {
        isOutdated = false;
        const { canvasId } = state.getState();
        const snapshot = await backend.projectOpen({ projectId, canvasId }).catch(() => undefined);
        if (snapshot) applyProjectChange({ ...snapshot, canvasId, kind: 'document' });
      }
    } finally {
      isReading = false;
    }
  }

  /** An edit of a group may wait for the end of a gesture; any other is written at once. */
  function edit(document: CanvasDocument, intent: CanvasEditIntent, group?: string): Promise<void> | null {
    state.setState({ document });
    const { status, failure } = state.getState();
    if (status === 'unavailable' || !copies.stored) return null;
    if (gesture && group !== undefined) {
      gesture.intent = intent;
      return null;
    }
    // The edits of a conflict wait until the person saves again.
    return failure?.conflictBase ? null : writes.record(document, intent, group);
  }

  function updateCanvas(updater: (document: CanvasDocument) => CanvasDocument, intent: CanvasEditIntent) {
    const { document, status } = state.getState();
    if (status === 'booting') return false;
    const updated = updater(document);
    if (updated === document) return false;
    const next = inStoredForm(updated, document);
    if (!isSoundSuccessor(next, document)) {
      // No edit of ours should come to this, and whoever made it sees nothing happen.
      console.error('CANVAS_EDIT_REFUSED', intent.action, validateCanvasDocument(next).errors);
      return false;
    }
    void edit(next, intent, JSON.stringify([intent.action, intent.payload]))?.catch(() => {});
    if (document.canvasLocked === true && next.canvasLocked !== true) updatePluginCards();
    return true;
  }

  async function retryCanvasSave(overwrite = false): Promise<void> {
    const { status } = state.getState();
    if (isDisposed || status === 'booting' || !copies.stored || gesture) {
      throw new Error('canvas_not_ready');
    }
    retrying ??= saveAgain(overwrite).finally(() => {
      retrying = null;
    });
    return retrying;
  }

  async function saveAgain(overwrite: boolean): Promise<void> {
    // What is under way may still bring news of the contradiction that is settled here.
    await writes.readPending().catch(() => {});
    const { failure, document, epoch } = state.getState();
    const stored = copies.stored!;
    if (!failure?.activation && isSaved()) {
      copies.steps = [];
      state.setState({ failure: null, status: 'ready' });
      return;
    }
    if (!failure) throw new Error('canvas_state_unconfirmed');
    if (!retryableSaveError(state.getState())) throw new Error('canvas_state_changed');
    const { conflictBase, activation, ...rest } = failure;
    if (conflictBase) {
      const settled = overwrite ? document : mergeKeepingLocal(conflictBase, document, stored.document);
      state.setState(({ version }) => ({
        document: settled,
        version: version + 1,
        failure: { ...rest, ...(activation && { activation }) },
      }));
    }
    // What was sent may be stored although no answer came; it must not count as the work of others then.
    copies.steps = copies.steps.filter(({ sent, after }) => sent && after !== document);
    if (activation) await writes.activate(activation).catch(() => {});
    if (!isSaved()) await persistLatest().catch(() => {});
    const after = state.getState();
    if (after.epoch !== epoch) throw new Error('canvas_was_left');
    if (!after.failure) return;
    throw failed('canvas_still_unsaved', { reason: after.failure.reason });
  }

  const saveLeft = () =>
    void saveLeftEdits(copies, {
      ...options,
      retryAfterMs,
      openStore: (left) => createCanvasStore({ ...options, isActive: () => false }, left),
    });

  const step = (action: 'undo' | 'redo') => async (): Promise<boolean> =>
    copies.stored !== null && !gesture && writes.historyStep(action);

  return Object.freeze<CanvasStore>({
    projectId,
    get canvasId() {
      return state.getState().canvasId;
    },
    getState: state.getState,
    subscribe: (listener) => state.subscribe(listener),
    getDocument: () => state.getState().document,
    getSelection: () => state.getState().selection,
    setSelection(ids) {
      const { selection } = state.getState();
      const isSame = ids.length === selection.length && ids.every((id, index) => id === selection[index]);
      if (!isSame) state.setState({ selection: [...ids] });
    },
    setViewport(viewport) {
      const kept = setCanvasViewport(projectId, viewport);
      const { document } = state.getState();
      if (document.viewport !== kept) state.setState({ document: { ...document, viewport: kept } });
    },
    open,
    loadDocument(document, intent, revision) {
      const canvasId = document.canonicalCanvasId ?? projectId;
      const { status, canvasId: shown, projectRevision } = state.getState();
      if (status !== 'ready' || shown !== canvasId) {
        if (!isSaved()) saveLeft();
        show(canvasId, document, revision ?? projectRevision);
      } else {
        // Who works on it already goes on: the document was read before their last edits. It may still hold what others
        // did and no news has told yet, and the write below names the canvas as this window knows it.
        const canvasRevision = intent.payload?.expectedCanvasRevision as number | undefined;
        applyProjectChange({ canvasId, revision, canvasRevision, document, kind: 'document' });
      }
      void writes.activate(intent).catch(() => {});
      updatePluginCards();
    },
    expectResults: incoming.expect,
    updateCanvas,
    ...createStoreWrites({ copies, incoming, writes, backend, flushPendingChanges }),
    async commitCanonicalDocument(document, intent) {
      const { status } = state.getState();
      if (!backend.offers('projectCanonicalPatch') || status === 'booting' || status === 'unavailable')
        return false;
      const next = inStoredForm(document, state.getState().document);
      const written = edit(next, intent);
      const { failure } = state.getState();
      if (!written && failure) throw thrown(failure.reason);
      await written;
      return true;
    },
    beginGesture() {
      gesture ??= { intent: null };
    },
    endGesture() {
      const intent = gesture?.intent;
      gesture = null;
      if (intent) void edit(state.getState().document, intent)?.catch(() => {});
    },
    undo: step('undo'),
    redo: step('redo'),
    groupSelectedNodes() {
      const { selection, document } = state.getState();
      if (selection.length < 2) return;
      const newGroupId = randomUUID();
      const chosen = new Set(selection);
      const target = document.nodes.find(({ id, type }) => type === 'group' && chosen.has(id));
      const isGrouped = updateCanvas((before) => groupSelection(before, selection, newGroupId), {
        action: 'canvas.nodes.group',
        summary: '画布节点分组',
        payload: { nodeIds: [...selection] },
      });
      if (isGrouped) state.setState({ selection: [target?.id ?? newGroupId] });
    },
    applyProjectChange,
    flushPendingChanges,
    retryCanvasSave,
    dispose() {
      if (isDisposed) return;
      isDisposed = true;
      clearTimeout(retryTimer);
      for (const release of releases) release();
      if (isSaved()) return;
      saveLeft();
      state.setState(({ epoch }) => ({ epoch: epoch + 1 }));
    },
  });
}

/** As the store keeps it, with nothing that refers to a node that is gone. */
function inStoredForm(next: CanvasDocument, before: CanvasDocument): CanvasDocument {
  if (next.nodes === before.nodes && next.edges === before.edges) return next;
  return settledCanvas(sameOrder(next.nodes, before.nodes) ? next : withoutLooseEnds(next), before);
}
