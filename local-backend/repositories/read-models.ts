// Rows that the database derives from canvas documents, kept in step inside every write of one.
import type { CanvasDocument, CanvasNode } from '../../config/contracts/canvas-document.ts';
import { syncAssetRows } from './asset-rows.ts';
import { otherCanvasNodeIds } from './canvas-snapshots.ts';
import type { ProjectDatabase } from './engine.ts';
import { reconcilePluginStorageScopes } from './plugin-node-storage.ts';
import type { ProjectStore } from './project-store.ts';

/** The kinds of node that show the progress of a generation, and so have a task row of their own. */
export const GENERATION_NODE_TYPES: ReadonlySet<string> = new Set([
  'image',
  'clip',
  'audio',
  'video',
  'output',
  'placeholder',
  'comfyui',
]);

export function syncReadModels(store: ProjectStore, document: CanvasDocument, now: number): void {
  const { db } = store.image;
  const nodesElsewhere = otherCanvasNodeIds(store, document);
  reconcilePluginStorageScopes(db, document, nodesElsewhere);
  syncAssetRows(db, document, now);
  syncNodeTasks(db, document, nodesElsewhere, now);
}

interface TaskRow {
  taskId: string;
  lifecycle: unknown;
  sourceNodeId: unknown;
}

function syncNodeTasks(
  db: ProjectDatabase,
  document: CanvasDocument,
  nodesElsewhere: ReadonlySet<string>,
  now: number,
): void {
  const rows = db.all<TaskRow>(
    `SELECT task_id AS taskId, state_json ->> '$.lifecycle' AS lifecycle, state_json ->> '$.sourceNodeId' AS sourceNodeId
     FROM generation_tasks WHERE json_valid(state_json)`,
  );
  const lifecycles = new Map(rows.map((row) => [row.taskId, row.lifecycle]));
  const generatedFor = new Set(
    rows.filter((row) => row.lifecycle === 'independent').map((row) => row.sourceNodeId),
  );
  const deleteTask = (taskId: string) => db.run('DELETE FROM generation_tasks WHERE task_id = ?', taskId);

  for (const node of document.nodes) {
    const taskId = `node:${node.id}`;
    const lifecycle = lifecycles.get(taskId);
    if (!GENERATION_NODE_TYPES.has(node.type)) {
      if (lifecycle === 'projection') deleteTask(taskId);
    } else if (lifecycle === 'independent') {
      db.run(
        `UPDATE generation_tasks SET state_json = json_set(state_json, '$.sourceNodeId', ?, '$.updatedAt', ?), updated_at = ?
         WHERE task_id = ?`,
        node.id,
        now,
        now,
        taskId,
      );
    } else if (generatedFor.has(node.id)) {
      deleteTask(taskId);
    } else {
      db.run(
        `INSERT INTO generation_tasks (task_id, state_json, updated_at) VALUES (?, ?, ?)
         ON CONFLICT (task_id) DO UPDATE SET state_json = excluded.state_json, updated_at = excluded.updated_at`,
        taskId,
        JSON.stringify(projectionTask(node, taskId, now)),
        now,
      );
    }
  }

  const present = new Set(document.nodes.map((node) => node.id));
  for (const { taskId, lifecycle, sourceNodeId } of rows) {
    if (lifecycle !== 'projection') continue;
    const isAlive =
      typeof sourceNodeId === 'string' && (present.has(sourceNodeId) || nodesElsewhere.has(sourceNodeId));
    if (!isAlive) deleteTask(taskId);
  }
}

function projectionTask(node: CanvasNode, taskId: string, now: number) {
  const data = node.data ?? {};
  return {
    taskId,
    sourceNodeId: node.id,
    nodeId: node.id,
    status: typeof data.status === 'string' ? data.status : 'ready',
    progress: Number(data.progress) || 0,
    outputUrl: [data.finalVideoUrl, data.videoUrl, data.previewImageUrl, data.url].find(
      (url) => typeof url === 'string',
    ),
    lifecycle: 'projection',
    updatedAt: now,
  };
}
