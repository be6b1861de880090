// The clip editor's side in the workspace. The editor itself is a page of others in a frame: it gets the project of its card, tells
// what the user makes of it, and everything that it tells is stored before anybody may close it.
import { createStore, type StoreApi } from 'zustand/vanilla';
import { nodesById } from '../../../config/canvas-model/document/document-index.ts';
import { readPluginNodeState } from '../../../config/canvas-model/plugins/plugin-node-state.ts';
import type { Point } from '../../../config/contracts/canvas-document.ts';
import { failure, failureOf, finding, thrown } from '../../../config/contracts/failure.ts';
import {
  clone,
  equalJson,
  isObject,
  type JsonObject,
  listOf,
  objectOf,
} from '../../../config/contracts/json-values.ts';
import type { LocalBackend } from '../../../config/contracts/local-backend-api.ts';
import { hasMessage } from '../../../config/contracts/messages/message-for.ts';
import type { Language } from '../../../config/contracts/messages/message-table.ts';
import type { Said } from '../../../config/contracts/messages/said.ts';
import { onNewest } from '../../../config/contracts/on-newest.ts';
import {
  BREVLO_MESSAGE_CHANNEL,
  type BrevloEditorMessage,
  type HostMessageBody,
  isBrevloEditorMessage,
} from '../../../config/contracts/plugins/clip-editor-messages.ts';
import { checkViewAck } from '../../../config/contracts/plugins/clip-preview.ts';
import {
  BREVLO_SCHEMA,
  clipStateFromBrevloProject,
} from '../../../config/contracts/plugins/clip-project/clip-state-from-project.ts';
import {
  defaultClipState,
  type TimelineMediaEntry,
} from '../../../config/contracts/plugins/clip-project/clip-timeline.ts';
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
import { canvasLockedMessage, isCanvasLocked } from '../../canvas-engine/edits/canvas-lock.ts';
import { currentPersistenceToken, registerExitGuard } from '../../persistence/persistence-registry.ts';
import { showToast } from '../../ui/notices/toasts.ts';
import { commitPluginSurfaceState, type PluginStateCommitted } from '../editing/commit-plugin-state.ts';
import type { EditorCanvas } from '../editing/editor-canvas.ts';
import { createQueue } from '../editing/queue.ts';
import type { SurfaceCall } from '../editor-surface-host.ts';
import type { SurfaceAcknowledgement } from '../surface-acknowledgement.ts';
import { isSameProject } from './align-project.ts';
import { createAgreement } from './contested-clips.ts';
import {
  type BrevloEditorConnection,
  bootBrevloEditorConnection,
  brevloEditorAddress,
  brevloFailureText,
  clearEditorLeftovers,
} from './editor-connection.ts';
import { createExportExchange } from './export-exchange.ts';
import { createMediaDelivery } from './media-delivery.ts';
import {
  type EditorAsset,
  type ImportedMedia,
  importBrevloEditorAsset,
  withImportedMedia,
} from './media-exchange.ts';
import { createMethodRelay, createPreviewView, ownParams } from './method-relay.ts';
import { createPersistenceExchange } from './persistence-exchange.ts';
import { snapshotTimeline } from './timeline-snapshot.ts';
import { wordsSaid } from './words-said.ts';

export interface BrevloEditorState {
  readonly boot: 'loading' | 'ready' | 'error';
  readonly save: 'idle' | 'saving' | 'saved' | 'error';
  readonly text: Said;
  /** Of the page in the frame. */
  readonly address: string | null;
  /** Its page puts in what is chosen beside it. */
  readonly takesMedia: boolean;
  /** There are changes that the store doesn't have. */
  readonly isUnsaved: boolean;
}

interface BrevloEditorHost {
  canvas: EditorCanvas;
  backend: LocalBackend;
  nodeId: string;
  editSessionId: string;
  language: Language;
  /** What the workspace looks like. */
  look(): Readonly<Record<string, string>>;
  /** The window of the frame, while there is one. */
  frame(): Window | null;
  /** Asks the workspace to save, as its own keys do. */
  requestSave(): void;
  /** The card has got its first project. */
  onPrepared(): void;
}

export type BrevloEditor = ReturnType<typeof createBrevloEditor>;

const PLUGIN = 'clip-studio';
/** A frame without an origin says so. */
const NO_ORIGIN = 'null';
const STATE = 'state';
/** How long an answer of the editor stands for "there is nothing new". */
const FRESH_MS = 1500;
const FROM_HOST = /^host\./;
/** The host stores what came of these itself, since the caller waits for it. */
const RELAYED_EDITS: readonly string[] = ['host.call:project.edit', 'host.call:project.history'];

export function createBrevloEditor(host: BrevloEditorHost) {
  const { canvas, backend, nodeId, editSessionId } = host;
  const { projectId } = canvas;
  const key = `${projectId}:${nodeId}`;
  const state: StoreApi<BrevloEditorState> = createStore<BrevloEditorState>(() => ({
    boot: 'loading',
    save: 'idle',
    text: '正在启动剪辑台…',
    address: null,
    takesMedia: false,
    isUnsaved: false,
  }));
  const queue = createQueue();
  const pending = new Set<string>();
  const imported = new Map<string, ImportedMedia>();
  let connection: BrevloEditorConnection | null = null;
  let isInitialised = false;
  let isDisposed = false;
  let basis: EditorBasis = { project: {}, state: {}, isBehind: false };
  let lastProject: JsonObject | null = null;
  let confirmedAt = Number.NEGATIVE_INFINITY;
  let deferredLoad: (() => void) | null = null;
  let loads = 0;
  let lastReport: number | undefined;

  const node = () => nodesById(canvas.getDocument()).get(nodeId);
  const nodeState = (): JsonObject => readPluginNodeState(node(), PLUGIN) ?? {};
  const tell = (next: Partial<BrevloEditorState>) => {
    if (!isDisposed) state.setState({ ...next, isUnsaved: pending.size > 0 });
  };
  const mark = (id: string) => {
    pending.add(id);
    tell({});
  };
  const unmark = (id: string) => {
    pending.delete(id);
    tell({});
  };

  function send(message: HostMessageBody): boolean {
    const frame = host.frame();
    if (!frame) return false;
    // A page without an origin can't be named; the frame itself is the address.
    frame.postMessage({ channel: BREVLO_MESSAGE_CHANNEL, sessionId: editSessionId, ...message }, '*');
    return true;
  }
  const media = createMediaDelivery(projectId, send, (assetId) => wordsSaid(canvas.getDocument(), assetId));
  const { delivered } = media;
  const persistence = createPersistenceExchange(send);
  const relay = createMethodRelay(send);

  const failed = (step: Parameters<typeof brevloFailureText>[0], error: unknown) => {
    console.error(`[clip-editor] ${step} failed`, error);
    tell({ text: brevloFailureText(step) });
  };
  const failedSync = (error: unknown) => {
    failed('sync', error);
    tell({ save: 'error' });
  };

  const exports = createExportExchange({
    canvas,
    backend,
    stored: queue.flush,
    node,
    send,
    // Its user may have closed the editor meanwhile.
    tell: (text) => (isDisposed ? void showToast(text) : tell({ text })),
    isShown: () => !isDisposed,
    language: host.language,
    failed: (error) => {
      failed('export', error);
      const text = hasMessage(failureOf(error)) ? failureOf(error) : brevloFailureText('export');
      if (isDisposed) showToast(text, { tone: 'error' });
      else tell({ text });
    },
  });

  /** Opens the editor's page. What it says then begins the rest. */
  async function start(): Promise<void> {
    const release = registerExitGuard('clip_editor_starting');
    try {
      await clearEditorLeftovers().catch(() => tell({ text: '正在刷新剪辑台资源…' }));
      if (isDisposed) return;
      connection = bootBrevloEditorConnection(backend, () => brevloEditorAddress(backend));
      tell({ address: await connection.ready });
    } catch (error) {
      if (isDisposed) return;
      console.error('[clip-editor] start failed', error);
      tell({ boot: 'error', text: '剪辑台暂时无法打开，请重试' });
    } finally {
      release();
    }
  }

  function initialise(project: JsonObject, held: JsonObject, report = lastReport): void {
    const load = () => {
      isInitialised = true;
      basis = { project, state: held, isBehind: false };
      lastProject = project;
      const readOnly = isCanvasLocked(canvas.getDocument().canvasLocked);
      loads += 1;
      const about = { load: loads, language: host.language, look: host.look() };
      send({ type: 'host.init', project, readOnly, ...about, ...(report && { report }) });
      media.deliverAll(held).catch((error) => failed('asset-read', error));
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
      const edited = withEditorStep(current, clipStateFromBrevloProject(merged, current));
      const answer = await commit(current, edited, payload);
      if (answer.ok) {
        const isLatest = lastProject === reported;
        basis = { project: reported, state: answer.data, isBehind: merged !== reported };
        if (basis.isBehind && isLatest) initialise(merged, answer.data);
        if (isLatest) unmark(STATE);
        tell({ text: '剪辑工程已保存', save: pending.size > 0 ? 'saving' : 'saved' });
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
      unmark(STATE);
      tell({ text: FROM_HOST.test(reason) ? state.getState().text : '剪辑工程已保存' });
      return;
    }
    if (RELAYED_EDITS.includes(reason)) {
      mark(STATE);
      tell({ text: '正在保存剪辑更改…' });
      return;
    }
    mark(STATE);
    // Only the newest state is worth a write.
    void queue
      .enqueue(async () => {
        if (lastProject !== project) return;
        if (isStored(project)) unmark(STATE);
        else await saveBrevloProject(project);
      })
      .catch(failedSync);
  }

  function isStored(project: JsonObject): boolean {
    const stored = nodeState().brevloProject;
    return isObject(stored) && isSameProject(stored, withImportedMedia(project, imported), delivered);
  }

  function takeAsset(message: EditorAsset): void {
    const { mediaId, name } = message;
    const source = node();
    if (imported.has(mediaId) || !source) return;
    mark(mediaId);
    void queue
      .enqueue(async () => {
        if (imported.has(mediaId)) return;
        const { assetId, path } = await importBrevloEditorAsset(message, canvas, backend, source);
        imported.set(mediaId, { assetId, path });
        media.note({ id: mediaId, assetId, name }, message.blob.size);
        unmark(mediaId);
        tell({ text: finding('clip_editor_asset_added', { name }) });
        // What the editor reported meanwhile names no file for it.
        if (lastProject) await saveBrevloProject(lastProject);
      })
      .catch((error) => failed('asset-save', error));
  }

  /** Only from the page in our frame, and from this opening of it. */
  function handleMessage({ source, origin, data }: Pick<MessageEvent, 'source' | 'origin' | 'data'>): void {
    if (isDisposed || source === null || source !== host.frame() || origin !== NO_ORIGIN) return;
    if (!isBrevloEditorMessage(data)) return;
    if (data.type === 'editor.ready') {
      const { takes = [] } = data;
      media.begin(takes.includes('addresses'));
      tell({ save: 'idle', takesMedia: takes.includes('media') });
      void queue.enqueue(loadBrevloProject).catch((error) => {
        mark(STATE);
        failedSync(error);
      });
      return;
    }
    if (data.type === 'editor.bootstrap-error') {
      tell({ boot: 'error', text: brevloFailureText('start') });
      return;
    }
    if (data.type === 'editor.asset-result') {
      if (!data.ok) failed('asset-load', data.mediaId);
      return;
    }
    if (data.sessionId !== editSessionId) return;
    if (data.type === 'editor.save-request') host.requestSave();
    else if (data.type === 'editor.persistence-ready')
      persistence.confirmed(data.requestId, data.ok, data.error);
    else if (data.type === 'editor.asset') takeAsset(data);
    else if (data.type === 'editor.export') exports.take(data);
    else if (data.type === 'editor.export-cancel') exports.cancel(data.requestId);
    else if (data.type === 'editor.result') relay.settle(data);
    // As it will be stored: members without a value would look like a change each time.
    else takeState({ ...data, project: clone(data.project) });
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
    if (!isInitialised && pending.size === 0) return;
    await persistence.free();
    const isFirst = !persistence.isOpen();
    try {
      await persistence.request();
      await queue.flush();
      // A save that was refused is tried again with what stands now.
      if (pending.has(STATE) && lastProject) await queue.enqueue(() => saveBrevloProject(lastProject!));
      if (pending.size > 0) throw failure('clip_editor_unsaved');
      confirmedAt = performance.now();
    } finally {
      // A window that began to close meanwhile goes on with this answer, and ends the request itself.
      if (isFirst && currentPersistenceToken() === null) cancelPersistence();
    }
  }

  /** For agents. What the editor has changed for them is stored before they are told. */
  async function execute({ method, params, signal }: SurfaceCall): Promise<SurfaceAcknowledgement> {
    if (method === 'project.snapshot') {
      await flush();
      const state = { ...defaultClipState(), ...nodeState() };
      const place = { projectId, canvasId: canvas.canvasId, nodeId };
      const view = createPreviewView(relay.call);
      const wanted = { backend, place, state, params: ownParams(params), signal, view };
      return { ok: true, data: await snapshotTimeline(wanted) };
    }
    const answer = await relay.call(method, params, signal);
    if (!answer.ok) return answer;
    if (method === 'project.view') return { ok: true, data: checkViewAck(params, answer.data) };
    const isEdit = RELAYED_EDITS.includes(`host.call:${method}`) && params.validateOnly !== true;
    if (!isEdit || !pending.has(STATE)) return answer;
    const { __agentActionId: actionId } = params;
    const payload = { method, ...(typeof actionId === 'string' && { actionId }) };
    const { revision, ledgerId } = await queue.enqueue(() => saveBrevloProject(lastProject!, payload));
    const evidence = {
      revision,
      canonicalRevision: revision,
      ledgerId,
      historyRef: `project-ledger:${ledgerId}`,
    };
    return { ok: true, data: { ...objectOf(answer.data), ...evidence } };
  }

  /** What its user has done since it told of it would be gone with the project that the editor shows. */
  async function catchUp(): Promise<void> {
    const isAsked = persistence.isOpen();
    const { project: before } = basis;
    const told = await persistence.ask().catch((error) => {
      console.warn('[clip-editor] it told nothing before it was given another project', error);
    });
    if (isDisposed) return;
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
    if (isSameProject(lastProject, shown, delivered)) unmark(STATE);
  }

  /** Others have changed the card, and all that the editor has told is stored: it shows what stands now. */
  function follow(): void {
    const held = nodeState();
    if (!isInitialised || isDisposed || pending.size > 0 || !queue.isIdle()) return;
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
    state,
    start,
    handleMessage,
    execute,
    flush,
    cancelPersistence,
    isDirty: () => pending.size > 0 || (isInitialised && performance.now() - confirmedAt > FRESH_MS),
    /** Into the film, where its user is, or at a point of the page. */
    async insert(medium: TimelineMediaEntry, point?: Point): Promise<void> {
      try {
        await media.deliver(medium);
        send({ type: 'host.insert', medium, ...(point && { point }) });
      } catch (error) {
        failed('asset-read', error);
      }
    },
    /** The frame begins anew. */
    retry() {
      void connection?.close().catch(() => {});
      isInitialised = false;
      tell({ boot: 'loading', address: null, text: '正在启动剪辑台…' });
      void start();
    },
    dispose() {
      isDisposed = true;
      unfollow();
      relay.dispose();
      media.dispose();
      void connection?.close().catch(() => {});
    },
  });
}
