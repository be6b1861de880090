// Rows that the database derives from canvas documents, kept in step inside every write of one.
import type { CanvasDocument } from '../../config/contracts/canvas-document.ts';
import { syncAssetRows } from './asset-rows.ts';
import { otherCanvasNodeIds } from './canvas-snapshots.ts';
import { syncNodeTasks } from './node-tasks.ts';
import { reconcilePluginStorageScopes } from './plugin-node-storage.ts';
import type { ProjectStore } from './project-store.ts';

export function syncReadModels(store: ProjectStore, document: CanvasDocument, now: number): void {
  const { db } = store.image;
  const nodesElsewhere = otherCanvasNodeIds(store, document);
  reconcilePluginStorageScopes(db, document, nodesElsewhere);
  syncAssetRows(db, document, now);
  syncNodeTasks(db, document, nodesElsewhere, now);
}
