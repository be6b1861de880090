// The tables of what an agent's run did, step by step. Each body is stored once, under its digest.
import type { ProjectDatabase } from '../database/engine.ts';

/** Needs the table of runs, with which the steps go. */
export function createAgentControllerSchema(db: ProjectDatabase): void {
  db.exec(`
    CREATE TABLE IF NOT EXISTS agent_controller_objects (hash TEXT PRIMARY KEY, payload_json TEXT NOT NULL);
    CREATE TABLE IF NOT EXISTS agent_controller_events (
      request_id TEXT NOT NULL REFERENCES agent_runs (request_id) ON DELETE CASCADE,
      sequence INTEGER NOT NULL,
      object_hash TEXT NOT NULL,
      PRIMARY KEY (request_id, sequence)
    );
    CREATE TABLE IF NOT EXISTS agent_controller_tools (
      request_id TEXT NOT NULL REFERENCES agent_runs (request_id) ON DELETE CASCADE,
      result_index INTEGER NOT NULL,
      object_hash TEXT NOT NULL,
      PRIMARY KEY (request_id, result_index)
    );`);
}
