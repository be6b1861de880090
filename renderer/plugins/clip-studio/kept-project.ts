// The project of an open clip editor: the editor is given it, tells what its user makes of it, and all of that is stored, together
// with what others do to the card meanwhile.
import { readPluginNodeState } from '../../../config/canvas-model/plugins/plugin-node-state.ts';
import { withSourceCards } from '../../../config/canvas-model/story/newest-media.ts';
import type { CanvasNode } from '../../../config/contracts/canvas-document.ts';
import { failure, thrown } from '../../../config/contracts/failure.ts';
import {
  equalJson,
  isObject,
  type JsonObject,
  listOf,
  objectOf,
} from '../../../config/contracts/json-values.ts';
import type { LocalBackend } from '../../../config/contracts/local-backend-api.ts';
import type { Language } from '../../../config/contracts/messages/message-table.ts';
import { onNewest } from '../../../config/contracts/on-newest.ts';
import type {
  BrevloEditorMessage,
  HostMessageBody,
} from '../../../config/contracts/plugins/clip-editor-messages.ts';
import {
  BREVLO_SCHEMA,
  clipStateFromBrevloProject,
} from '../../../config/contracts/plugins/clip-project/clip-state-from-project.ts';
import { defaultClipState } from '../../../config/contracts/plugins/clip-project/clip-timeline.ts';
import {
  agreedProject,
  type EditorBasis,
  joinedProject,
} from '../../../config/contracts/plugins/clip-project/merged-projects.ts';
import {
  brevloProjectFromState,
  shownBrevloProject,
} from '../../../config/contracts/plugins/clip-project/project-from-clip-state.ts';
import { withEditorStep } from '../../../config/contracts/plugins/clip-project/timeline-history.ts';
import { editorTracksOf } from '../../../config/contracts/plugins/clip-project/track-identity.ts';
import { canvasLockedMessage, isCanvasLocked } from '../../canvas-engine/edits/canvas-lock.ts';
import { currentPersistenceToken } from '../../persistence/persistence-registry.ts';
import { commitPluginSurfaceState, type PluginStateCommitted } from '../editing/commit-plugin-state.ts';
import type { EditorCanvas } from '../editing/editor-canvas.ts';
import type { Queue } from '../editing/queue.ts';
import { isSameProject } from './align-project.ts';
import { createAgreement } from './contested-clips.ts';
import { type EditorStatus, STATE } from './editor-status.ts';
import type { MediaDelivery } from './media-delivery.ts';
import { type ImportedMedia, withImportedMedia } from './media-exchange.ts';
import type { PersistenceExchange } from './persistence-exchange.ts';

interface ProjectHost {
  canvas: EditorCanvas;
  backend: LocalBackend;
  nodeId: string;
  language: Language;
  look(): Readonly<Record<string, string>>;
  onPrepared(): void;
  node(): CanvasNode | undefined;
  send(message: HostMessageBody): boolean;
  readonly status: EditorStatus;
  readonly queue: Queue;
  readonly media: MediaDelivery;
  readonly persistence: PersistenceExchange;
  /** What the editor has brought in, by its own names. */
  readonly imported: ReadonlyMap<string, ImportedMedia>;
}

const PLUGIN = 'clip-studio';
/** How long an answer of the editor stands for "there is nothing new". */
const FRESH_MS = 1500;
const FROM_HOST = /^host\./;
/** The host stores what came of these itself, since the caller waits for it. */
export const RELAYED_EDITS: readonly string[] = ['host.call:project.edit', 'host.call:project.history'];

export function createKeptProject(host: ProjectHost) {
  const { canvas, backend, nodeId, node, send, status, queue, media, persistence, imported } = host;
  const { tell, mark, unmark, isPending, isAnyPending, failedSync } = status;
  const { delivered } = media;
  const key = `${canvas.projectId}:${nodeId}`;
  let isInitialised = false;
  let basis: EditorBasis = { project: {}, state: {}, isBehind: false };
  let lastProject: JsonObject | null = null;
  let confirmedAt = Number.NEGATIVE_INFINITY;
  let deferredLoad: (() => void) | null = null;
  let loads = 0;
  let lastReport: number | undefined;

  /** The store has all that the editor has told. */
  function noteStored(): void {
    unmark(STATE);
    tell({ text: '剪辑工程已保存', save: isAnyPending() ? 'saving' : 'saved' });
  }

  const nodeState = (): JsonObject => readPluginNodeState(node(), PLUGIN) ?? {};

  function initialise(project: JsonObject, held: JsonObject, report = lastReport): void {
    const load = () => {
      isInitialised = true;
      basis = { project, state: held, isBehind: false };
      lastProject = project;
      const readOnly = isCanvasLocked(canvas.getDocument().canvasLocked);
      loads += 1;
      const about = { load: loads, language: host.language, look: host.look() };
      send({ type: 'host.init', project, readOnly, ...about, ...(report && { report }) });
      media.deliverAll(held).catch((error) => status.failed('asset-read', error));
    };
    // The editor is telling its state: it must not be replaced under that.
    if (persistence.isOpen()) deferredLoad = load;
    else load();
  }

  async function loadBrevloProject(): Promise<void> {
    let held = nodeState();
    const hasMedia =
      listOf(held.mediaLibrary).length > 0 ||
      Object.values(objectOf(held.tracks)).some((clips) => listOf(clips).length);
    const isLocked = isCanvasLocked(canvas.getDocument().canvasLocked);
    if (!isObject(held.brevloProject) && hasMedia && !isLocked) {
      mark(STATE);
      tell({ save: 'saving' });
      const project = brevloProjectFromState(held, key);
      const committed = await commit(held, clipStateFromBrevloProject(project, held));
      if (!committed.ok) throw failure('clip_editor_first_save_refused');
      held = committed.data;
      unmark(STATE);
      tell({ save: 'saved' });
      host.onPrepared();
    }
    initialise(shownBrevloProject({ ...defaultClipState(), ...held }, key), held);
    tell({ boot: 'ready', text: '剪辑台已就绪', save: isObject(held.brevloProject) ? 'saved' : 'idle' });
  }

  const commit = (based: JsonObject, next: JsonObject, payload?: JsonObject): Promise<PluginStateCommitted> =>
    commitPluginSurfaceState({
      canvas,
      backend,
      nodeId,
      pluginId: PLUGIN,
      based,
      state: next,
      ...(payload && { payload }),
    });

  /** Brings what the editor reported together with what others did to the card, and stores both. */
  async function saveBrevloProject(
    reported: JsonObject,
    payload?: JsonObject,
  ): Promise<Extract<PluginStateCommitted, { ok: true }>> {
    const agree = createAgreement();
    const committed = await onNewest(nodeState, async (current) => {
      if (isCanvasLocked(canvas.getDocument().canvasLocked)) throw thrown(canvasLockedMessage('save-clips'));
      tell({ save: 'saving' });
      const own = withImportedMedia(reported, imported);
      const merged = await agree(own, (holder) => joinedProject(own, basis, current, key, holder));
      const state = withSourceCards(canvas.getDocument(), clipStateFromBrevloProject(merged, current));
      const edited = withEditorStep(current, state);
      const answer = await commit(current, edited, payload);
      if (answer.ok) {
        const isLatest = lastProject === reported;
        basis = { project: reported, state: answer.data, isBehind: merged !== reported };
        if (basis.isBehind && isLatest) initialise(merged, answer.data);
        if (isLatest) unmark(STATE);
        const text = isPending(STATE) ? '正在保存剪辑更改…' : '剪辑工程已保存';
        tell({ text, save: isAnyPending() ? 'saving' : 'saved' });
      }
      return answer;
    });
    if (!committed.ok) throw thrown(committed.failure);
    return committed;
  }

  function takeState(message: Extract<BrevloEditorMessage, { type: 'editor.state' }>) {
    const { project, reason, requestId, load = loads, report } = message;
    // It was given another project at the same moment, and tells of its edit anew, on that one.
    if (load < loads) return;
    lastReport = report;
    if (persistence.sawState(requestId, project)) return;
    if (reason === 'host.init' || reason === 'host.asset') {
      if (reason === 'host.init') lastProject = project;
      tell({ text: '剪辑工程已载入' });
      return;
    }
    if (!isInitialised) return;
    lastProject = project;
    confirmedAt = Number.NEGATIVE_INFINITY;
    // What is being saved will stand where this is compared with what was.
    if (queue.isIdle() && isStored(project)) {
      if (FROM_HOST.test(reason)) unmark(STATE);
      else noteStored();
      return;
    }
    mark(STATE);
    tell({ text: '正在保存剪辑更改…' });
    if (RELAYED_EDITS.includes(reason)) return;
    // Only the newest state is worth a write.
    void queue
      .enqueue(async () => {
        if (lastProject !== project) return;
        if (isStored(project)) noteStored();
        else await saveBrevloProject(project);
      })
      .catch(failedSync);
  }

  function isStored(project: JsonObject): boolean {
    const stored = nodeState().brevloProject;
    return isObject(stored) && isSameProject(stored, withImportedMedia(project, imported), delivered);
  }

  /** It may go on, with what it has got by now. */
  function cancelPersistence(): void {
    const load = deferredLoad;
    deferredLoad = null;
    load?.();
    persistence.cancel();
  }

  /** Asks the editor for its newest state and waits until all of it is stored. */
  async function flush(): Promise<void> {
    if (!isInitialised && !isAnyPending()) return;
    await persistence.free();
    const isFirst = !persistence.isOpen();
    try {
      await persistence.request();
      await queue.flush();
      // A save that was refused is tried again with what stands now.
      if (isPending(STATE) && lastProject) await queue.enqueue(() => saveBrevloProject(lastProject!));
      if (isAnyPending()) throw failure('clip_editor_unsaved');
      confirmedAt = performance.now();
    } finally {
      // A window that began to close meanwhile goes on with this answer, and ends the request itself.
      if (isFirst && currentPersistenceToken() === null) cancelPersistence();
    }
  }

  /** What its user has done since it told of it would be gone with the project that the editor shows. */
  async function catchUp(): Promise<void> {
    const isAsked = persistence.isOpen();
    const { project: before } = basis;
    const told = await persistence.ask().catch((error) => {
      console.warn('[clip-editor] it told nothing before it was given another project', error);
    });
    if (status.isDisposed()) return;
    const report = lastReport;
    const unsaid = told && !isSameProject(before, told, delivered) ? told : undefined;
    const held = nodeState();
    const next = shownBrevloProject(held, key);
    const shown = unsaid
      ? await createAgreement()(unsaid, (holder) => agreedProject(before, unsaid, next, holder))
      : next;
    initialise(shown, held, report);
    if (!isAsked) cancelPersistence();
    unmark(STATE);
    if (!unsaid) return;
    mark(STATE);
    basis = { project: shown, state: held, isBehind: false };
    lastProject = shown;
    await saveBrevloProject(shown);
    if (isSameProject(lastProject, shown, delivered)) noteStored();
  }

  /** Others have changed the card, and all that the editor has told is stored: it shows what stands now. */
  function follow(): void {
    const held = nodeState();
    if (!isInitialised || status.isDisposed() || isAnyPending() || !queue.isIdle()) return;
    const isShown = !basis.isBehind && (held === basis.state || equalJson(held, basis.state));
    if (isShown || !node()) return;
    if (held.brevloSchema !== undefined && held.brevloSchema !== BREVLO_SCHEMA) return;
    void queue
      .enqueue(catchUp)
      .catch(failedSync)
      .then(() => {
        if (nodeState() !== held) follow();
      });
  }
  const unfollow = canvas.subscribe(follow);

  return Object.freeze({
    nodeState,
    load: loadBrevloProject,
    takeState,
    flush,
    cancelPersistence,
    /** Stores what the editor has told last; nothing before it has told anything. */
    saveLast: async (payload?: JsonObject) => lastProject && saveBrevloProject(lastProject, payload),
    /** A clip of the film is made of it. */
    shows: (mediaId: string): boolean =>
      editorTracksOf(lastProject ?? {}).some(({ clips }) =>
        listOf(clips).some((clip) => objectOf(clip).mediaId === mediaId),
      ),
    isDirty: () => isAnyPending() || (isInitialised && performance.now() - confirmedAt > FRESH_MS),
    /** Another page begins. */
    forget(): void {
      isInitialised = false;
    },
    dispose: unfollow,
  });
}
