// Nodes that show the progress of a generation have a row among the tasks, so that lists of tasks name them too.
import { nodeKind } from '../../../config/canvas-model/kinds/kinds.ts';
import type { CanvasDocument, CanvasNode } from '../../../config/contracts/canvas-document.ts';
import type { ProjectDatabase } from '../database/engine.ts';
import { writeTask } from './task-rows.ts';

export const showsGenerations = (node: CanvasNode): boolean => nodeKind(node.type)?.showsGenerations === true;

const member = (name: string) => `CASE WHEN json_valid(state_json) THEN state_json ->> '$.${name}' END`;

/** Writes the rows of the document's nodes and removes those of nodes that no canvas shows any more. */
export function syncNodeTasks(
  db: ProjectDatabase,
  document: CanvasDocument,
  nodesElsewhere: ReadonlySet<string>,
  now: number,
): void {
  const tasks = db.all<{ taskId: string; lifecycle: unknown; nodeId: string | null }>(
    `SELECT task_id AS taskId, ${member('lifecycle')} AS lifecycle, ${member('sourceNodeId')} AS nodeId
     FROM generation_tasks`,
  );
  const tasksOf = (lifecycle: string) => tasks.filter((task) => task.lifecycle === lifecycle);
  const deleteTask = (taskId: string) => db.run('DELETE FROM generation_tasks WHERE task_id = ?', taskId);
  const independent = tasksOf('independent');
  const independentIds = new Set(independent.map(({ taskId }) => taskId));
  const generatedNodes = new Set(independent.map(({ nodeId }) => nodeId));
  const projections = new Map(tasksOf('projection').map(({ taskId, nodeId }) => [taskId, nodeId]));
  const stored = new Map(
    db
      .all<{ id: string; text: string }>(
        "SELECT task_id AS id, state_json AS text FROM generation_tasks WHERE task_id >= 'node:' AND task_id < 'node;'",
      )
      .map(({ id, text }) => [id, text]),
  );

  const present = new Set(document.nodes.map(({ id }) => id));
  for (const [taskId, nodeId] of projections) {
    if (nodeId === null || !(present.has(nodeId) || nodesElsewhere.has(nodeId))) deleteTask(taskId);
  }
  for (const node of document.nodes) {
    const taskId = `node:${node.id}`;
    const isShown = showsGenerations(node);
    if (isShown && independentIds.has(taskId)) adoptTask(db, taskId, node.id, now);
    else if (isShown && !generatedNodes.has(node.id)) {
      writeProjection(db, projectionOf(node, taskId), stored.get(taskId), now);
    } else if (isShown ? stored.has(taskId) : projections.has(taskId)) deleteTask(taskId);
  }
}

/** What of a node the rows depend on. */
export function mirroredTask(node: CanvasNode): unknown {
  return showsGenerations(node) && projectionOf(node, '');
}

/** A real generation that has the id of a node's own row keeps what it says and belongs to the node. */
function adoptTask(db: ProjectDatabase, taskId: string, nodeId: string, now: number): void {
  db.run(
    `UPDATE generation_tasks
     SET state_json = json_set(state_json, '$.sourceNodeId', ?, '$.updatedAt', ?), updated_at = ? WHERE task_id = ?`,
    nodeId,
    now,
    now,
    taskId,
  );
}

/** Leaves a row alone that would only get a later time. */
function writeProjection(
  db: ProjectDatabase,
  task: ReturnType<typeof projectionOf>,
  stored: string | undefined,
  now: number,
): void {
  const start = `${JSON.stringify(task).slice(0, -1)},"updatedAt":`;
  if (stored?.startsWith(start)) return;
  writeTask(db, task.taskId, { ...task, updatedAt: now }, now);
}

function projectionOf(node: CanvasNode, taskId: string) {
  const data = node.data ?? {};
  const addresses = [data.finalVideoUrl, data.videoUrl, data.previewImageUrl, data.url];
  return {
    taskId,
    sourceNodeId: node.id,
    nodeId: node.id,
    status: typeof data.status === 'string' ? data.status : 'ready',
    progress: Number(data.progress) || 0,
    outputUrl: addresses.find((address) => typeof address === 'string'),
    lifecycle: 'projection',
  };
}
