// Rows that the database derives from canvas documents, kept in step inside every write of one.
import type { CanvasDocument } from '../../../config/contracts/canvas-document.ts';
import { equalJson } from '../../../config/contracts/json-values.ts';
import { mirroredAsset, syncAssetRows } from '../assets/asset-rows.ts';
import { otherCanvasNodeIds } from '../canvases/canvas-snapshots.ts';
import type { ProjectDatabase } from '../database/engine.ts';
import { mirroredTask, syncNodeTasks } from '../generations/node-tasks.ts';
import { reconcilePluginStorageScopes } from '../plugins/plugin-node-storage.ts';
import type { ProjectStore } from '../projects/project-store.ts';

interface RowsInStep {
  document: CanvasDocument;
  nodesElsewhere: ReadonlySet<string>;
  changes: string;
}

// Most edits move nodes or write text, which no row shows: then thousands of rows need not be read.
const rowsInStep = new WeakMap<ProjectDatabase, RowsInStep>();

export function syncReadModels(store: ProjectStore, document: CanvasDocument, now: number): void {
  const { db } = store.image;
  const nodesElsewhere = otherCanvasNodeIds(store, document);
  reconcilePluginStorageScopes(db, document, nodesElsewhere);
  const known = rowsInStep.get(db);
  const isInStep =
    known?.changes === changesOfRows(db) &&
    known.nodesElsewhere === nodesElsewhere &&
    rowsShowTheSame(known.document, document);
  if (isInStep) return;
  syncAssetRows(db, document, now);
  syncNodeTasks(db, document, nodesElsewhere, now);
  rowsInStep.set(db, { document, nodesElsewhere, changes: changesOfRows(db) });
}

function changesOfRows(db: ProjectDatabase): string {
  return `${db.changesTo('assets')}:${db.changesTo('generation_tasks')}`;
}

/** Two versions of a canvas share the nodes that were not edited. */
function rowsShowTheSame(before: CanvasDocument, after: CanvasDocument): boolean {
  return (
    before.nodes.length === after.nodes.length &&
    equalJson(before.hiddenAssetIds, after.hiddenAssetIds) &&
    before.nodes.every((node, index) => {
      const next = after.nodes[index]!;
      return (
        node === next ||
        (node.id === next.id &&
          equalJson(mirroredAsset(node), mirroredAsset(next)) &&
          equalJson(mirroredTask(node), mirroredTask(next)))
      );
    })
  );
}
