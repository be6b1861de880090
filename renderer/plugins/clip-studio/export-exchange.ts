// Makes what the clip editor exports, and puts it on the canvas beside the editor's card.
import { clipEditorState } from '../../../config/canvas-model/story/clip-editor-state.ts';
import type { CanvasNode } from '../../../config/contracts/canvas-document.ts';
import { callerText, failure, failureOf } from '../../../config/contracts/failure.ts';
import type { JsonObject } from '../../../config/contracts/json-values.ts';
import type { LocalBackend } from '../../../config/contracts/local-backend-api.ts';
import type { ClipExportResult, ClipRenderedReceipt } from '../../../config/contracts/media/clip-export.ts';
import type { BrevloEditorMessage } from '../../../config/contracts/plugins/clip-editor-messages.ts';
import { filmName } from '../../../config/contracts/plugins/clip-project/clip-timeline.ts';
import { randomUUID } from '../../../config/contracts/values/random-uuid.ts';
import type { StoredWrite } from '../../model/canvas-editing.ts';
import type { EditorCanvas } from '../editing/editor-canvas.ts';

export type EditorExport = Extract<BrevloEditorMessage, { type: 'editor.export' }>;

const DISTANCE = 80;
const KINDS: Readonly<Record<string, 'video' | 'audio'>> = { mp4: 'video', wav: 'audio' };

export async function exportBrevloTimeline(
  { requestId, request }: EditorExport,
  signal: AbortSignal,
  canvas: EditorCanvas,
  backend: LocalBackend | undefined,
  node: CanvasNode,
): Promise<JsonObject & { duration: number }> {
  signal.throwIfAborted();
  const { projectId } = canvas;
  const { format, renderedBlob, width, height, fps } = request;
  if (!backend?.clipExport || !backend.projectImportAsset) throw failure('clip_editor_export_missing');
  const nodeId = node.id;
  const made = (
    renderedBlob
      ? await backend.clipFinalizeRendered!({
          projectId,
          nodeId,
          requestId,
          format,
          blob: renderedBlob,
          signal,
        })
      : await backend.clipExport({ projectId, nodeId, format, width, height, fps })
  ) as ClipExportResult | ClipRenderedReceipt;
  signal.throwIfAborted();
  const { outputPath, sha256, size, probe } = made;
  const renderMode = 'renderMode' in made ? made.renderMode : 'project-interchange';
  const placed = {
    assetId: `asset:export:${randomUUID()}`,
    nodeId: `export_${randomUUID()}`,
    kind: KINDS[format] ?? ('file' as const),
    sourcePath: outputPath,
    label: `${filmName(clipEditorState(node) ?? {})}${/\.\w+$/.exec(outputPath)?.[0] ?? ''}`,
    sourceNodeId: nodeId,
    position: { x: node.position.x + (node.size?.width ?? 0) + DISTANCE, y: node.position.y },
    metadata: { exportFormat: format, sha256, renderMode, probe, duration: probe.duration },
  };
  try {
    await canvas.writeInStore(
      async (basis) => (await backend.projectImportAsset!({ ...basis, ...placed })) as StoredWrite,
    );
  } catch (error) {
    throw failure('clip_editor_export_not_placed', { reason: failureOf(error) }, { cause: error });
  }
  return { format, outputPath, sha256, size, probe, duration: probe.duration };
}

/** For the editor, which shows it as it is. */
export const exportFault = (error: unknown): string => callerText(failureOf(error));
