// The records of the project's generations, as rows.
import type { JsonObject } from '../../../config/contracts/json-values.ts';
import type { ProjectDatabase } from '../database/engine.ts';

/**
 * Undefined when there is no such row. Text that isn't JSON throws.
 */
export function readTask(db: ProjectDatabase, taskId: string): JsonObject | undefined {
  const row = db.get<{ text: string }>(
    'SELECT state_json AS text FROM generation_tasks WHERE task_id = ?',
    taskId,
  );
  return row && (JSON.parse(row.text) as JsonObject);
}

/**
 * Replaces the whole state of an existing row and merges nothing, so callers must hand over every
 * field that is to stay. The time goes into its own column, not into the state.
 */
export function writeTask(db: ProjectDatabase, taskId: string, state: object, now: number): void {
  db.run(
    `INSERT INTO generation_tasks (task_id, state_json, updated_at) VALUES (?, ?, ?)
     ON CONFLICT (task_id) DO UPDATE SET state_json = excluded.state_json, updated_at = excluded.updated_at`,
    taskId,
    JSON.stringify(state),
    now,
  );
}
