// A canvas whose file was damaged goes on from its newest step back that can still be read. The other canvases, and the
// steps before that one, stay as they are.
import { statSync } from 'node:fs';
import { join } from 'node:path';
import type { CanvasDocument } from '../../../config/contracts/canvas-document.ts';
import { noteRestored } from '../database/restored-state.ts';
import { savedWrite } from '../database/saved-write.ts';
import type { ProjectStore } from '../projects/project-store.ts';
import { trackGeneratedSourceChanges } from '../writes/generated-output-epochs.ts';
import { appendLedger } from '../writes/ledger.ts';
import { syncReadModels } from '../writes/read-models.ts';
import { canvasesDirectory, emptyCanvasDocument } from './canvas-directory.ts';
import {
  type ActiveSnapshotRow,
  currentCanvasId,
  type DamagedCanvas,
  readCanvasFile,
  readCanvasHistoryRow,
  scopedCanvasStore,
  writeCanvasHistoryRow,
  writeCanvasSnapshot,
} from './canvas-snapshots.ts';
import { storedSnapshot } from './stored-snapshot.ts';

export function restoreCanvas(
  store: ProjectStore,
  active: ActiveSnapshotRow,
  { message: reason, column }: DamagedCanvas,
): void {
  const canvasId = store.canvasScopeId ?? currentCanvasId(store);
  const view = scopedCanvasStore(store, canvasId);
  const { document, earlier, from } = newestReadableStep(view);
  const steps = readCanvasHistoryRow(view);
  // Files that were only away, as while a folder is being copied, can be found again by these names.
  const retiredSnapshot = [column, steps?.past ?? '[]', steps?.future ?? '[]'];
  const revision = active.revision + 1;
  const now = Date.now();
  // First, since the step may be of the same content and take its place.
  view.payloadFiles.setAside(column);
  savedWrite(view, () => {
    // Nobody knows what was on the canvas, so whatever was being made from it is out of date.
    const unknown = storedSnapshot(
      active.revision,
      { bytes: new Uint8Array(), document: emptyCanvasDocument() },
      now,
    );
    trackGeneratedSourceChanges(view, unknown, document, () => undefined);
    writeCanvasSnapshot(view, revision, document, now);
    writeCanvasHistoryRow(view, JSON.stringify(earlier), '[]');
    syncReadModels(view, document, now);
    const payload = { from, reason, retiredSnapshot };
    appendLedger(view, revision, 'canvas.restore', '恢复可读取的画布状态', payload);
    noteRestored(view, { canvasId, revision, from, reason });
  });
}

interface ReadableStep {
  document: CanvasDocument;
  /** The steps back that are left before it. */
  earlier: unknown[];
  /** When it was stored; nothing for the empty canvas that stands in when nothing can be read. */
  from: number | null;
}

function newestReadableStep(view: ProjectStore): ReadableStep {
  const steps: unknown[] = JSON.parse(readCanvasHistoryRow(view)?.past ?? '[]');
  for (let index = steps.length - 1; index >= 0; index -= 1) {
    const column = JSON.stringify(steps[index]);
    try {
      const { document } = view.documents.read(column);
      return { document, earlier: steps.slice(0, index), from: view.payloadFiles.storedAt(column) };
    } catch {
      // The one before it may do.
    }
  }
  return copyBesideDatabase(view) ?? { document: emptyCanvasDocument(), earlier: [], from: null };
}

/** Each canvas that was left for another one has a copy of its own from then. */
function copyBesideDatabase(view: ProjectStore): ReadableStep | undefined {
  const canvasId = view.canvasScopeId!;
  try {
    const { document } = readCanvasFile(view, canvasId);
    if (document.nodes.length === 0) return undefined;
    const file = join(canvasesDirectory(view.projectsRoot, view.projectId), `${canvasId}.json`);
    const from = Math.round(statSync(file).mtimeMs);
    return { document: { ...document, canonicalCanvasId: canvasId }, earlier: [], from };
  } catch {
    return undefined;
  }
}
