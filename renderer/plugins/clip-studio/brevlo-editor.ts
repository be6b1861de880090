// The clip editor's side in the workspace. The editor itself is a page of others in a frame: it gets the project of its card, tells
// what the user makes of it, and everything that it tells is stored before anybody may close it.
import { nodesById } from '../../../config/canvas-model/document/document-index.ts';
import type { Point } from '../../../config/contracts/canvas-document.ts';
import { finding } from '../../../config/contracts/failure.ts';
import { clone, objectOf } from '../../../config/contracts/json-values.ts';
import type { LocalBackend } from '../../../config/contracts/local-backend-api.ts';
import type { Language } from '../../../config/contracts/messages/message-table.ts';
import {
  BREVLO_MESSAGE_CHANNEL,
  type HostMessageBody,
  isBrevloEditorMessage,
} from '../../../config/contracts/plugins/clip-editor-messages.ts';
import { checkViewAck } from '../../../config/contracts/plugins/clip-preview.ts';
import {
  defaultClipState,
  type TimelineMediaEntry,
} from '../../../config/contracts/plugins/clip-project/clip-timeline.ts';
import { pause } from '../../persistence/pause.ts';
import { registerExitGuard } from '../../persistence/persistence-registry.ts';
import { showToast } from '../../ui/notices/toasts.ts';
import type { EditorCanvas } from '../editing/editor-canvas.ts';
import { createQueue } from '../editing/queue.ts';
import type { SurfaceCall } from '../editor-surface-host.ts';
import type { SurfaceAcknowledgement } from '../surface-acknowledgement.ts';
import {
  type BrevloEditorConnection,
  bootBrevloEditorConnection,
  brevloEditorAddress,
  brevloFailureText,
  clearEditorLeftovers,
} from './editor-connection.ts';
import { createEditorStatus, STATE } from './editor-status.ts';
import { createExportExchange } from './export-exchange.ts';
import { createKeptProject, RELAYED_EDITS } from './kept-project.ts';
import { createMediaDelivery } from './media-delivery.ts';
import { type EditorAsset, type ImportedMedia, importBrevloEditorAsset } from './media-exchange.ts';
import { createMethodRelay, createPreviewView, ownParams } from './method-relay.ts';
import { createPersistenceExchange } from './persistence-exchange.ts';
import { snapshotTimeline } from './timeline-snapshot.ts';
import { wordsSaid } from './words-said.ts';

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

/** Then the page has something else to say. */
const LONGEST_ARRIVAL_MS = 15_000;
/** A frame without an origin says so. */
const NO_ORIGIN = 'null';

export function createBrevloEditor(host: BrevloEditorHost) {
  const { canvas, backend, nodeId, editSessionId } = host;
  const { projectId } = canvas;
  const status = createEditorStatus();
  const { tell, mark, unmark, failed, isDisposed } = status;
  const queue = createQueue();
  const imported = new Map<string, ImportedMedia>();
  /** Files that could not come onto the canvas: they are tried again whenever all is to be stored. */
  const refused = new Map<string, EditorAsset>();
  /** The page has them, and can't play them. */
  const unplayable = new Set<string>();
  let offered: readonly TimelineMediaEntry[] = [];
  /** Told once the page shows what it was given. */
  const arrivals = new Set<() => void>();
  const arrive = () => {
    for (const tellArrival of arrivals) tellArrival();
    arrivals.clear();
  };
  let connection: BrevloEditorConnection | null = null;

  const node = () => nodesById(canvas.getDocument()).get(nodeId);

  function send(message: HostMessageBody): boolean {
    const frame = host.frame();
    if (!frame) return false;
    // A page without an origin can't be named; the frame itself is the address.
    frame.postMessage({ channel: BREVLO_MESSAGE_CHANNEL, sessionId: editSessionId, ...message }, '*');
    return true;
  }
  const media = createMediaDelivery(projectId, send, (assetId) => wordsSaid(canvas.getDocument(), assetId));
  const persistence = createPersistenceExchange(send);
  const project = createKeptProject({ ...host, node, send, status, queue, media, persistence, imported });
  const relay = createMethodRelay(send);

  const exports = createExportExchange({
    canvas,
    backend,
    async stored() {
      await queue.flush();
      // The last save was refused: the film would lack those cuts.
      if (status.isPending(STATE)) await queue.enqueue(() => project.saveLast());
    },
    node,
    send,
    // Its user may have closed the editor meanwhile.
    tell: (text) => (isDisposed() ? void showToast(text) : tell({ text })),
    isShown: () => !isDisposed(),
    language: host.language,
    failed: (error) => {
      failed('export', error);
      const text = status.reasonOf('export', error);
      if (isDisposed()) showToast(text, { tone: 'error' });
      else tell({ text });
    },
  });

  /** Opens the editor's page. What it says then begins the rest. */
  async function start(): Promise<void> {
    const release = registerExitGuard('clip_editor_starting');
    try {
      await clearEditorLeftovers().catch(() => tell({ text: '正在刷新剪辑台资源…' }));
      if (isDisposed()) return;
      connection = bootBrevloEditorConnection(backend, () => brevloEditorAddress(backend));
      tell({ address: await connection.ready });
    } catch (error) {
      if (isDisposed()) return;
      console.error('[clip-editor] start failed', error);
      tell({ boot: 'error', text: '剪辑台暂时无法打开，请重试' });
    } finally {
      release();
    }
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
        await project.saveLast();
      })
      .catch((error) => {
        refused.set(mediaId, message);
        failed('asset-save', error);
      });
  }

  function flush(): Promise<void> {
    const again = [...refused.values()];
    refused.clear();
    for (const message of again) {
      if (project.shows(message.mediaId)) takeAsset(message);
      else unmark(message.mediaId);
    }
    return project.flush();
  }

  /** Only from the page in our frame, and from this opening of it. */
  function handleMessage({ source, origin, data }: Pick<MessageEvent, 'source' | 'origin' | 'data'>): void {
    if (isDisposed() || source === null || source !== host.frame() || origin !== NO_ORIGIN) return;
    if (!isBrevloEditorMessage(data)) return;
    if (data.type === 'editor.ready') {
      const { takes = [] } = data;
      media.begin(takes.includes('addresses'));
      unplayable.clear();
      tell({ save: 'idle', takesMedia: takes.includes('media') });
      void queue.enqueue(project.load).catch((error) => {
        mark(STATE);
        status.failedSync(error);
      });
      return;
    }
    if (data.type === 'editor.bootstrap-error') {
      tell({ boot: 'error', text: brevloFailureText('start') });
      return;
    }
    if (data.type === 'editor.asset-result') {
      if (data.ok) return void unplayable.delete(data.mediaId);
      unplayable.add(data.mediaId);
      arrive();
      failed('asset-load', data.mediaId);
      return;
    }
    if (data.sessionId !== editSessionId) return;
    if (data.type === 'editor.save-request') host.requestSave();
    else if (data.type === 'editor.medium-request') {
      const medium = offered.find(({ id }) => id === data.mediaId);
      if (medium) void insert(medium, { replaces: data.clipId });
    } else if (data.type === 'editor.persistence-ready')
      persistence.confirmed(data.requestId, data.ok, data.error);
    else if (data.type === 'editor.asset') takeAsset(data);
    else if (data.type === 'editor.export') exports.take(data);
    else if (data.type === 'editor.export-cancel') exports.cancel(data.requestId);
    else if (data.type === 'editor.export-save') exports.save(data.requestId);
    else if (data.type === 'editor.result') relay.settle(data);
    // As it will be stored: members without a value would look like a change each time.
    else {
      if (data.reason === 'user.edit') arrive();
      project.takeState({ ...data, project: clone(data.project) });
    }
  }

  /** Into the film, where its user is, at a point of the page, or in the place of what a clip shows. Ends when it can be seen there. */
  async function insert(
    medium: TimelineMediaEntry,
    place: { point?: Point; replaces?: string } = {},
  ): Promise<void> {
    const { id, assetId } = medium;
    const isThere = media.delivered.get(id)?.assetId === assetId;
    if (isThere && unplayable.has(id)) return failed('asset-load', id);
    try {
      await media.deliver(medium);
      const seen = new Promise<void>((resolve) => arrivals.add(resolve));
      if (!send({ type: 'host.insert', medium, ...place })) return;
      await Promise.race([seen, pause(LONGEST_ARRIVAL_MS)]);
    } catch (error) {
      failed('asset-read', error);
    }
  }

  /** For agents. What the editor has changed for them is stored before they are told. */
  async function execute({ method, params, signal }: SurfaceCall): Promise<SurfaceAcknowledgement> {
    if (method === 'project.snapshot') {
      await project.flush();
      const state = { ...defaultClipState(), ...project.nodeState() };
      const place = { projectId, canvasId: canvas.canvasId, nodeId };
      const view = createPreviewView(relay.call);
      const wanted = { backend, place, state, params: ownParams(params), signal, view };
      return { ok: true, data: await snapshotTimeline(wanted) };
    }
    const answer = await relay.call(method, params, signal);
    if (!answer.ok) return answer;
    if (method === 'project.view') return { ok: true, data: checkViewAck(params, answer.data) };
    const isEdit = RELAYED_EDITS.includes(`host.call:${method}`) && params.validateOnly !== true;
    if (!isEdit || !status.isPending(STATE)) return answer;
    const { __agentActionId: actionId } = params;
    const payload = { method, ...(typeof actionId === 'string' && { actionId }) };
    const { revision, ledgerId } = (await queue.enqueue(() => project.saveLast(payload)))!;
    const evidence = {
      revision,
      canonicalRevision: revision,
      ledgerId,
      historyRef: `project-ledger:${ledgerId}`,
    };
    return { ok: true, data: { ...objectOf(answer.data), ...evidence } };
  }

  return Object.freeze({
    state: status.state,
    start,
    handleMessage,
    execute,
    flush,
    cancelPersistence: project.cancelPersistence,
    isDirty: project.isDirty,
    insert,
    /** What the canvas has, for who looks for something there. */
    offer(media: readonly TimelineMediaEntry[]): void {
      offered = media;
      send({ type: 'host.media', media });
    },
    /** The frame begins anew. */
    retry() {
      void connection?.close().catch(() => {});
      project.forget();
      tell({ boot: 'loading', address: null, text: '正在启动剪辑台…' });
      void start();
    },
    dispose() {
      status.dispose();
      project.dispose();
      relay.dispose();
      media.dispose();
      void connection?.close().catch(() => {});
    },
  });
}
