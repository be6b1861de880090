// Every path and id in a project's database, when the project gets another folder or id. Values are rewritten one by one:
// a text that only looks like a path of the project, such as that of a folder beside it, stays as it is.
import { isSameText, type JsonObject, parsedJson } from '../../../config/contracts/json-values.ts';
import { isAccessError } from '../../files/error-code.ts';
import { rewritePathsInJson, rewriteProjectPaths } from '../../files/project-paths.ts';
import { inlineControllerArchives } from '../agents/controllers/controller-storage.ts';
import type { ProjectPayloadFiles } from '../agents/project-payload-files.ts';
import { ACTIVE_CANVAS_KEY, storedCanvasSnapshotRows } from '../canvases/canvas-snapshots.ts';
import type { ProjectDatabase } from '../database/engine.ts';
import {
  isPayloadReference,
  type PayloadFileReference,
  type ProjectPlace,
} from '../database/payload-files.ts';

/** Where a project lay and what it was called, and where and what it will be. */
export interface ProjectRelocation {
  source: string;
  target: string;
  projectId: string;
  nextProjectId: string;
  /** Which files stand for earlier ones by now. With it, canvases that several copies of the database name are rewritten once. */
  rewritten?: Map<string, PayloadFileReference['filePayload']>;
}

const CHECKPOINTS_FOLDER = 'canvases/current/checkpoints';
const JSON_PATHS = [
  ['snapshots', 'id', 'document_json'],
  ['assets', 'asset_id', 'metadata_json'],
  ['generation_tasks', 'task_id', 'state_json'],
  ['agent_conversations', 'conversation_id', 'conversation_json'],
  ['agent_runs', 'request_id', 'run_json'],
  ['ledger', 'id', 'payload_json'],
] as const;

/** Runs inside the caller's transaction; `payloadFiles` are those of the folder in which the project lies now. */
export function rewriteProjectDatabasePaths(
  db: ProjectDatabase,
  payloadFiles: ProjectPayloadFiles,
  relocation: ProjectRelocation,
): void {
  const { projectId, nextProjectId } = relocation;
  const rewrite = rewriterOf({ rewritten: new Map(), ...relocation });
  const tables = new Set(
    db.all<{ name: string }>("SELECT name FROM sqlite_master WHERE type = 'table'").map(({ name }) => name),
  );
  if (projectId !== nextProjectId) {
    if (tables.has('project_info')) {
      db.run(
        'UPDATE project_info SET project_id = ?, updated_at = ? WHERE id = 1',
        nextProjectId,
        Date.now(),
      );
    }
    if (tables.has('canvas_previews')) {
      db.run('UPDATE canvas_previews SET canvas_id = ? WHERE canvas_id = ?', nextProjectId, projectId);
    }
  }
  if (tables.has('agent_controller_objects')) inlineControllerArchives(db, projectId);
  rewriteMeta(db, relocation);
  if (tables.has('canvas_snapshots')) {
    rewriteCanvasSnapshotsForProjectMove(db, payloadFiles, relocation, rewrite);
  }
  for (const [table, key, column] of JSON_PATHS) {
    if (!tables.has(table)) continue;
    for (const row of db.all<{ id: string | number; text: string }>(
      `SELECT ${key} AS id, ${column} AS text FROM ${table}`,
    )) {
      const text = unlessDamaged(row.text, () => rewrittenColumn(payloadFiles, table, row.text, rewrite));
      if (text !== row.text) db.run(`UPDATE ${table} SET ${column} = ? WHERE ${key} = ?`, text, row.id);
    }
  }
  if (tables.has('canvas_history')) rewriteHistory(db, rewrite);
  if (tables.has('asset_blobs')) {
    for (const { id, path } of db.all<{ id: string; path: string }>(
      'SELECT blob_id AS id, artifact_path AS path FROM asset_blobs',
    )) {
      const moved = rewrite(path);
      if (moved !== path) db.run('UPDATE asset_blobs SET artifact_path = ? WHERE blob_id = ?', moved, id);
    }
  }
  if (tables.has('plugin_node_storage_entries')) rewritePluginValues(db, rewrite);
}

/** The canvases' own rows. What they referred to stays on disk, for the copies of the database that still name it. */
function rewriteCanvasSnapshotsForProjectMove(
  db: ProjectDatabase,
  payloadFiles: ProjectPayloadFiles,
  { projectId, nextProjectId }: ProjectRelocation,
  rewrite: Rewrite,
): void {
  if (projectId !== nextProjectId) {
    const isTaken = db.get('SELECT 1 FROM canvas_snapshots WHERE canvas_id = ?', nextProjectId);
    if (isTaken) throw new Error('canvas_id_conflicts_with_project');
    // A canvas of this name may have been deleted once; the project's own never is.
    db.run('DELETE FROM meta WHERE key = ?', `deleted_canvas:${nextProjectId}`);
  }
  for (const { canvasId, document, past, future } of storedCanvasSnapshotRows(db)) {
    db.run(
      `UPDATE canvas_snapshots SET canvas_id = ?, document_json = ?, past_json = ?, future_json = ?
       WHERE canvas_id = ?`,
      canvasId === projectId ? nextProjectId : canvasId,
      unlessDamaged(document, () => rewrittenPayload(payloadFiles, document, rewrite, CHECKPOINTS_FOLDER)),
      rewrittenEntries(past, rewrite),
      rewrittenEntries(future, rewrite),
      canvasId,
    );
  }
  db.run(
    `UPDATE meta SET value = ? WHERE key = '${ACTIVE_CANVAS_KEY}' AND value = ?`,
    nextProjectId,
    projectId,
  );
  db.run('UPDATE canvas_ledger_scopes SET canvas_id = ? WHERE canvas_id = ?', nextProjectId, projectId);
}

interface Rewrite {
  <Value>(value: Value): Value;
  former: ProjectPlace;
  json(bytes: Buffer): Buffer;
  rewritten: ProjectRelocation['rewritten'];
}

function rewriterOf({ source, target, projectId, nextProjectId, rewritten }: ProjectRelocation): Rewrite {
  const places = [source, target, projectId, nextProjectId] as const;
  return Object.assign(<Value>(value: Value) => rewriteProjectPaths(value, ...places), {
    json: (bytes: Buffer) => rewritePathsInJson(bytes, ...places),
    rewritten,
    former: { directory: source, projectId },
  });
}

function rewrittenColumn(
  payloadFiles: ProjectPayloadFiles,
  table: (typeof JSON_PATHS)[number][0],
  text: string,
  rewrite: Rewrite,
): string {
  if (table !== 'agent_conversations' && table !== 'agent_runs') {
    return rewrittenPayload(payloadFiles, text, rewrite);
  }
  const isConversation = table === 'agent_conversations';
  const value = (
    isConversation ? payloadFiles.readConversation(text) : payloadFiles.read(text)
  ) as JsonObject;
  const moved = rewrite(value);
  if (isSameText(moved, value)) return text;
  if (!isPayloadReference(JSON.parse(text))) return JSON.stringify(moved);
  return isConversation ? payloadFiles.putConversation(moved) : payloadFiles.putRun(moved);
}

/** What can't be read any more, such as an old step of undo, stays as it is: the rest goes without it. */
function unlessDamaged(text: string, rewritten: () => string): string {
  try {
    return rewritten();
  } catch (error) {
    if (isAccessError(error)) throw error;
    return text;
  }
}

/** The very text when nothing in it changes; what lay in a file gets a new one in the same folder. */
function rewrittenPayload(
  payloadFiles: ProjectPayloadFiles,
  text: string,
  rewrite: Rewrite,
  folder?: string,
): string {
  const stored: unknown = JSON.parse(text);
  if (!isPayloadReference(stored)) {
    const moved = rewrite(stored);
    return isSameText(moved, stored) ? text : JSON.stringify(moved);
  }
  const { filePayload, ...copied } = stored as PayloadFileReference;
  const movedFields = rewrite(copied);
  const nextFolder = folder ?? filePayload.path.replace(/\/[^/]+$/, '');
  const file = `${nextFolder} ${filePayload.path}`;
  const known = rewrite.rewritten?.get(file);
  if (known) return payloadFiles.referAgain(known, movedFields);
  const bytes = payloadFiles.readBytes(text)!;
  const moved = rewrite.json(bytes);
  if (moved === bytes && isSameText(movedFields, copied)) return text;
  const column = payloadFiles.putBytes(moved, nextFolder, movedFields);
  rewrite.rewritten?.set(file, (JSON.parse(column) as PayloadFileReference).filePayload);
  return column;
}

/**
 * Steps of undo. There may be hundreds of a large canvas, and hardly any is ever taken: so only their references say where they
 * were written, and a step is rewritten when somebody reads it.
 */
function rewrittenEntries(list: string, rewrite: Rewrite): string {
  const entries = JSON.parse(list) as unknown[];
  return JSON.stringify(
    entries.map((entry) => {
      if (!isPayloadReference(entry)) return rewrite(entry);
      const { filePayload, ...copied } = entry as PayloadFileReference;
      return { ...rewrite(copied), filePayload: { writtenAt: rewrite.former, ...filePayload } };
    }),
  );
}

function rewriteHistory(db: ProjectDatabase, rewrite: Rewrite): void {
  const row = db.get<{ past: string; future: string }>(
    'SELECT past_json AS past, future_json AS future FROM canvas_history WHERE id = 1',
  );
  if (!row) return;
  db.run(
    'UPDATE canvas_history SET past_json = ?, future_json = ? WHERE id = 1',
    rewrittenEntries(row.past, rewrite),
    rewrittenEntries(row.future, rewrite),
  );
}

function rewritePluginValues(db: ProjectDatabase, rewrite: Rewrite): void {
  for (const { nodeId, key, text } of db.all<{ nodeId: string; key: string; text: string }>(
    'SELECT node_id AS nodeId, storage_key AS key, value_json AS text FROM plugin_node_storage_entries',
  )) {
    const moved = JSON.stringify(rewrite(JSON.parse(text)));
    if (moved === text) continue;
    db.run(
      `UPDATE plugin_node_storage_entries SET value_json = ?, value_bytes = ?
       WHERE node_id = ? AND storage_key = ?`,
      moved,
      Buffer.byteLength(moved),
      nodeId,
      key,
    );
  }
}

/** Some of the project's own notes are kept by canvas, as "note:canvas" or `note:["canvas",…]`, and some hold paths. */
function rewriteMeta(db: ProjectDatabase, relocation: ProjectRelocation): void {
  const rewrite = rewriterOf(relocation);
  const { projectId, nextProjectId } = relocation;
  for (const { key, value } of db.all<{ key: string; value: string }>('SELECT key, value FROM meta')) {
    const [note = '', ...rest] = key.split(':');
    const subject = rest.join(':');
    const list = parsedJson(subject);
    let movedKey = key;
    if (subject === projectId) movedKey = `${note}:${nextProjectId}`;
    else if (Array.isArray(list) && list[0] === projectId) {
      movedKey = `${note}:${JSON.stringify([nextProjectId, ...list.slice(1)])}`;
    }
    const content = parsedJson(value);
    const isList = typeof content === 'object' && content !== null;
    const movedValue = isList ? JSON.stringify(rewrite(content)) : value;
    if (movedKey !== key || movedValue !== value) {
      db.run('UPDATE meta SET key = ?, value = ? WHERE key = ?', movedKey, movedValue, key);
    }
  }
}
