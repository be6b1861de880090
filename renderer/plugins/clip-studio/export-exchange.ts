// Makes what the clip editor exports, and puts it on the canvas beside the editor's card. Its user goes on cutting meanwhile, or
// closes the editor.

import { placeDerived } from '../../../config/canvas-model/geometry/node-placement.ts';
import { shownNodeTitle } from '../../../config/canvas-model/kinds/shown-title.ts';
import { clipEditorState } from '../../../config/canvas-model/story/clip-editor-state.ts';
import type { CanvasNode } from '../../../config/contracts/canvas-document.ts';
import { failure, failureOf, finding } from '../../../config/contracts/failure.ts';
import type { JsonObject } from '../../../config/contracts/json-values.ts';
import type { LocalBackend } from '../../../config/contracts/local-backend-api.ts';
import type { ClipExportResult, ClipRenderedReceipt } from '../../../config/contracts/media/clip-export.ts';
import { messageFor } from '../../../config/contracts/messages/message-for.ts';
import type { Language } from '../../../config/contracts/messages/message-table.ts';
import type { Said } from '../../../config/contracts/messages/said.ts';
import { dataOf } from '../../../config/contracts/node-data/node-data.ts';
import type {
  BrevloEditorMessage,
  HostMessageBody,
} from '../../../config/contracts/plugins/clip-editor-messages.ts';
import { filmFileName } from '../../../config/contracts/plugins/clip-project/film-name.ts';
import { randomUUID } from '../../../config/contracts/values/random-uuid.ts';
import { translateHere } from '../../i18n/translate.ts';
import { saveFile } from '../../media/save-file.ts';
import { readProjectMedia } from '../../media/use-project-media-stream.ts';
import {
  clearMediaOperation,
  publishMediaOperation,
} from '../../media-generation/operations/media-operations.ts';
import type { StoredWrite } from '../../model/canvas-editing.ts';
import { chosenNameOf } from '../../model/project/project-title.ts';
import { registerExitGuard } from '../../persistence/persistence-registry.ts';
import { announceTaskCompletion } from '../../settings/completion-notices.ts';
import type { EditorCanvas } from '../editing/editor-canvas.ts';
import { createQueue } from '../editing/queue.ts';

type EditorExport = Extract<BrevloEditorMessage, { type: 'editor.export' }>;

interface ExportHost {
  canvas: EditorCanvas;
  backend: LocalBackend;
  /** Once the store has all that was cut until now. */
  stored(): Promise<void>;
  /** In which the editor shows why an export failed. */
  language: Language;
  /** The card of the editor, while it is there. */
  node(): CanvasNode | undefined;
  send(message: HostMessageBody): boolean;
  tell(text: Said): void;
  /** Its user still sees the editor. */
  isShown(): boolean;
  failed(error: unknown): void;
}

/** What an export has put on the canvas. */
interface Placed {
  readonly assetId: string;
  readonly nodeId: string;
  readonly label: string;
}

const LOOK_MS = 700;
/**
 * A format that isn't listed here is placed as a plain `file`.
 */
const KINDS: Readonly<Record<string, 'video' | 'audio'>> = { mp4: 'video', wav: 'audio' };

/**
 * `take` queues an export, `open` holds it by its request until it has settled, and `done`
 * remembers what was placed, so that `save` can still find it afterwards. Each export has its own
 * controller, through which `cancel` reaches it whether it waits or runs.
 */
export function createExportExchange(host: ExportHost) {
  const { canvas, backend, stored, language, node, send, tell, failed } = host;
  const open = new Map<string, AbortController>();
  const done = new Map<string, Placed>();
  // Of their own: an export takes minutes, and edits are stored at once.
  const exports = createQueue();
  // Progress and cancelling are addressed by project and card; the request id isn't passed to the
  // backend there.
  const place = (nodeId: string) => ({ projectId: canvas.projectId, nodeId });

  /** Tells how far the export is, until it is stopped. */
  function follow({ requestId, request }: EditorExport, nodeId: string): () => void {
    const format = request.format.toUpperCase();
    tell(finding('clip_editor_exporting', { format }));
    // Among the tasks, for whoever closes the editor.
    const list = (part: { progress: number; indeterminate: boolean }) =>
      publishMediaOperation(nodeId, canvas.projectId, {
        canvasId: canvas.canvasId,
        operationId: requestId,
        status: 'running',
        stage: 'exporting',
        cancelable: false,
        ...part,
      });
    // Without a share until the backend has told one for the first time.
    list({ progress: 0, indeterminate: true });
    const leave = () => clearMediaOperation(nodeId, requestId);
    if (!backend.offers('clipExportProgress')) return leave;
    let isOver = false;
    const look = async () => {
      // A look that fails counts as an unknown share: what is shown stays, and the next look
      // follows as usual.
      const { done } = await backend.clipExportProgress(place(nodeId)).catch(() => ({ done: null }));
      // The answer may come after the export has ended. Going on would list the finished task
      // again and set a timer that nobody clears.
      if (isOver) return;
      if (done !== null) {
        const percent = Math.floor(done * 100);
        list({ progress: percent, indeterminate: false });
        send({ type: 'host.export-progress', requestId, done });
        // Whoever has closed the editor is told of the end only.
        if (host.isShown()) {
          tell(finding('clip_editor_exporting_part', { format, percent }));
        }
      }
      // Set only after the answer, so a slow backend never has two looks of one export at the same
      // time.
      timer = setTimeout(look, LOOK_MS);
    };
    let timer = setTimeout(look, LOOK_MS);
    return () => {
      isOver = true;
      clearTimeout(timer);
      leave();
    };
  }

  return Object.freeze({
    take(message: EditorExport): void {
      const { requestId } = message;
      // A request that comes again while it waits or runs is taken once.
      if (open.has(requestId)) return;
      const controller = new AbortController();
      open.set(requestId, controller);
      void exports
        .enqueue(async () => {
          // Waited for when its turn comes, not when it is asked for, so the film also has what
          // was cut while it stood in the queue.
          await stored();
          // Read after that wait, during which the card may have been deleted.
          const source = node();
          if (!source) throw failure('plugin_node_gone');
          const unfollow = follow(message, source.id);
          const release = registerExitGuard('window_work_under_way');
          const stop = () => void backend.clipExportCancel(place(source.id)).catch(() => {});
          // A cancel before this point sends nothing to the backend; `throwIfAborted` then ends
          // the export before anything is made.
          controller.signal.addEventListener('abort', stop);
          const made = await exportBrevloTimeline(
            message,
            controller.signal,
            canvas,
            backend,
            source,
          ).finally(() => {
            // Runs after a failure or a cancel too, so neither the guard nor the listed task
            // outlives the export.
            release();
            unfollow();
            controller.signal.removeEventListener('abort', stop);
          });
          const { duration, placed, ...result } = made;
          // Noted before the editor hears of the result, so a `save` that answers it finds the
          // film.
          done.set(requestId, placed);
          send({ type: 'host.export-result', requestId, ok: true, result });
          if (host.isShown()) {
            // To a tenth of a second: 12.34 becomes 12.3.
            tell(finding('clip_editor_exported', { seconds: Math.round(duration * 10) / 10 }));
          } else {
            // Who has closed the editor may be anywhere by now, and is led to the film.
            const { projectId, canvasId } = canvas;
            const film = { canvasId, nodeId: placed.nodeId };
            void announceTaskCompletion({ kind: 'media', projectId, taskId: requestId, result: film });
          }
        })
        .catch((error) => {
          // `cancel` has already told of it, so neither the editor nor the status gets an error
          // for an export that was called off.
          if (controller.signal.aborted) return;
          const told = messageFor(error, language);
          send({ type: 'host.export-result', requestId, ok: false, error: told });
          failed(error);
        })
        .finally(() => {
          if (open.get(requestId) === controller) open.delete(requestId);
        });
    },
    cancel(requestId: string): void {
      // One that still waits isn't taken out of the queue; it ends when its turn comes.
      open.get(requestId)?.abort(new DOMException('Export cancelled', 'AbortError'));
      tell('导出已取消');
    },
    /** Out of the program, among the downloads. */
    save(requestId: string): void {
      const file = done.get(requestId);
      if (!file) return;
      const name = shownNodeTitle(file.label, 'video', translateHere);
      readProjectMedia(canvas.projectId, file.assetId)
        .then((content) => saveFile(content, name))
        .catch(failed);
    },
  });
}

/**
 * Makes the film, then imports it as a new card beside the editor's. What it returns describes the
 * file for the editor, together with `placed` for the exchange itself.
 */
async function exportBrevloTimeline(
  { requestId, request }: EditorExport,
  signal: AbortSignal,
  canvas: EditorCanvas,
  backend: LocalBackend,
  node: CanvasNode,
): Promise<JsonObject & { duration: number; placed: Placed }> {
  signal.throwIfAborted();
  const { projectId } = canvas;
  const { format, renderedBlob, width, height, fps } = request;
  // Both are asked for beforehand, so that no film is made that couldn't be imported afterwards.
  if (!backend.offers('clipExport', 'projectImportAsset')) throw failure('clip_editor_export_missing');
  const nodeId = node.id;
  // Either the editor has rendered the film and hands it over as a blob, or the backend makes it
  // in the given size and rate. Only the first call takes the signal; the second is stopped
  // through the abort listener in `take`.
  const made = (
    renderedBlob
      ? await backend.clipFinalizeRendered({
          projectId,
          nodeId,
          requestId,
          format,
          blob: renderedBlob,
          signal,
        })
      : await backend.clipExport({ projectId, nodeId, format, width, height, fps })
  ) as ClipExportResult | ClipRenderedReceipt;
  // The last look at the signal: a cancel after this no longer keeps the film off the canvas.
  signal.throwIfAborted();
  const { outputPath, sha256, size, probe } = made;
  const renderMode = 'renderMode' in made ? made.renderMode : 'project-interchange';
  const titles = canvas.getDocument().nodes.map((card) => dataOf(card).title);
  // The name is an extra; if it can't be read, the film is placed without it.
  const named = await chosenNameOf(canvas, backend).catch(() => undefined);
  // With its dot, as in `.mp4` for `/film.mp4`; empty where the path ends without one.
  const extension = /\.\w+$/.exec(outputPath)?.[0] ?? '';
  const placed = {
    assetId: `asset:export:${randomUUID()}`,
    nodeId: `export_${randomUUID()}`,
    kind: KINDS[format] ?? ('file' as const),
    sourcePath: outputPath,
    label: filmFileName(clipEditorState(node) ?? {}, extension, titles, named),
    sourceNodeId: nodeId,
    position: placeDerived(canvas.getDocument(), node),
    metadata: { exportFormat: format, sha256, renderMode, probe, duration: probe.duration },
  };
  try {
    await canvas.writeInStore(
      async (basis) => (await backend.projectImportAsset({ ...basis, ...placed })) as StoredWrite,
    );
  } catch (error) {
    // The file exists by now and only its card is missing, so this gets a failure of its own,
    // which carries the first one as reason and cause.
    throw failure('clip_editor_export_not_placed', { reason: failureOf(error) }, { cause: error });
  }
  return { format, outputPath, sha256, size, probe, duration: probe.duration, placed };
}
