// What is left of a deleted conversation after its rows have gone: in the copies that stand by for the database, and among the
// parts of agents' tasks. Whatever anything else still names stays.
import { hash, randomUUID } from 'node:crypto';
import { existsSync, lstatSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import {
  isDigest,
  isObject,
  type JsonObject,
  objectOf,
  parsedJson,
} from '../../../config/contracts/json-values.ts';
import { discardFile, renameSyncWithSharingRetry, writeFlushedFileSync } from '../../files/atomic-file.ts';
import { isAccessError } from '../../files/error-code.ts';
import { optionalNames } from '../../files/optional-file.ts';
import { DATABASE_NAME, openProjectDatabase, persist, recoveryCopies } from '../database/database-image.ts';
import type { ProjectDatabase } from '../database/engine.ts';
import { readMeta, writeMeta } from '../database/meta-table.ts';
import type { PayloadFiles } from '../database/payload-files.ts';
import type { ProjectStore } from '../projects/project-store.ts';
import { OBJECTS_FOLDER } from './controllers/controller-objects.ts';
import { DELETED_SESSION } from './session-journals.ts';

const OBJECT_FILE = /^([0-9a-f]{64})\.json$/;
const SESSION_FAMILIES = ['sessions/active', 'sessions/archived'];
const MIGRATION_COPY = join('.migration', 'file-payloads-v1', 'project.sqlite');

interface Deletion {
  conversationId: string;
  deletedAt: string;
  /** Of the project as it is now. */
  defaultSessionId: string;
}

/** Begins anew each time, so that a deletion that is repeated finishes one that was cut short. */
export function cleanupDeletedSession(
  store: ProjectStore,
  conversationId: string,
  defaultSessionId: string,
): void {
  const { payloadFiles, projectDirectory } = store;
  const deletedAt = readMeta(store.image.db, DELETED_SESSION + conversationId) ?? String(Date.now());
  const roots = journalRoots(payloadFiles, conversationId);
  const migrated = join(projectDirectory, MIGRATION_COPY);
  const images = [...recoveryCopies(projectDirectory), ...(existsSync(migrated) ? [migrated] : [])];
  for (const image of images) {
    if (lstatSync(image).isSymbolicLink()) throw new Error('project_payload_symlink_forbidden');
    const db = openSoundImage(readFileSync(image));
    if (!db) {
      // Nobody could open the project with it, but its words could still be read.
      discardFile(image);
      continue;
    }
    try {
      removeSessionRows(db, { conversationId, deletedAt, defaultSessionId });
      for (const digest of keepReachable(db, payloadFiles, roots)) roots.add(digest);
      db.exec('VACUUM');
      replaceImage(image, db.serialize());
    } finally {
      db.close();
    }
  }
  // Of saves that were killed: whoever deletes holds the project's lock, so none is under way.
  for (const name of optionalNames(projectDirectory)) {
    if (name.startsWith(`${DATABASE_NAME}.tmp-`)) discardFile(join(projectDirectory, name));
  }
  const reachable = keepReachable(store.image.db, payloadFiles, roots);
  // What it was called before may stand in pages that are free.
  store.image.db.exec('VACUUM');
  persist(store);
  // Last, when no database names them any more.
  const folder = payloadFiles.folder(OBJECTS_FOLDER);
  for (const name of optionalNames(folder)) {
    const digest = OBJECT_FILE.exec(name)?.[1];
    if (digest && !reachable.has(digest)) rmSync(join(folder, name), { force: true });
  }
}

function openSoundImage(bytes: Uint8Array): ProjectDatabase | undefined {
  let db: ProjectDatabase | undefined;
  try {
    db = openProjectDatabase(bytes);
    const [verdict] = Object.values(db.get('PRAGMA integrity_check(1)') ?? {});
    if (verdict === 'ok') return db;
  } catch {
    // It is no database any more.
  }
  db?.close();
  return undefined;
}

function replaceImage(image: string, bytes: Uint8Array): void {
  const next = `${image}.delete-${randomUUID()}`;
  try {
    writeFlushedFileSync(next, bytes, 'wx');
    renameSyncWithSharingRetry(next, image);
  } catch (error) {
    discardFile(next);
    throw error;
  }
}

const tablesOf = (db: ProjectDatabase): Set<string> =>
  new Set(
    db.all<{ name: string }>("SELECT name FROM sqlite_master WHERE type = 'table'").map(({ name }) => name),
  );

/** Also in an image that is older than today's tables. */
export function removeSessionRows(
  db: ProjectDatabase,
  { conversationId, deletedAt, defaultSessionId }: Deletion,
): void {
  const tables = tablesOf(db);
  if (tables.has('agent_runs')) {
    const runs = db.all<{ request_id: string }>(
      `SELECT request_id FROM agent_runs
       WHERE json_extract(run_json, '$.threadKey') = ?1 OR json_extract(run_json, '$.identity.threadKey') = ?1`,
      conversationId,
    );
    const own = ['agent_controller_events', 'agent_controller_tools', 'agent_runs'].filter((name) =>
      tables.has(name),
    );
    for (const { request_id } of runs) {
      for (const table of own) db.run(`DELETE FROM ${table} WHERE request_id = ?`, request_id);
    }
  }
  if (tables.has('agent_conversations')) {
    db.run('DELETE FROM agent_conversations WHERE conversation_id = ?', conversationId);
  }
  if (!tables.has('meta')) return;
  writeMeta(db, DELETED_SESSION + conversationId, deletedAt);
  const known = readMeta(db, 'default_session_id');
  if (known === undefined || known === conversationId) writeMeta(db, 'default_session_id', defaultSessionId);
}

/** Removes the rows of parts that nothing names, and answers those that are named. */
function keepReachable(
  db: ProjectDatabase,
  payloadFiles: PayloadFiles,
  journals: ReadonlySet<string>,
): Set<string> {
  const tables = tablesOf(db);
  if (!tables.has('agent_controller_objects')) return new Set();
  const reached = reachableObjects(db, payloadFiles, [...journals, ...controllerRoots(db, tables)]);
  const rows = db.all<{ hash: string }>('SELECT hash FROM agent_controller_objects');
  for (const row of rows) {
    if (!reached.has(row.hash)) db.run('DELETE FROM agent_controller_objects WHERE hash = ?', row.hash);
  }
  return reached;
}

const stateHashOf = (run: unknown): unknown => objectOf(objectOf(run).controllerStorage).stateHash;

function controllerRoots(db: ProjectDatabase, tables: ReadonlySet<string>): string[] {
  const runs = tables.has('agent_runs')
    ? db.all<{ run_json: string }>('SELECT run_json FROM agent_runs')
    : [];
  const states = runs.map(({ run_json }) => stateHashOf(parsedJson(run_json))).filter(isDigest);
  const steps = ['agent_controller_events', 'agent_controller_tools']
    .filter((table) => tables.has(table))
    .flatMap((table) => db.all<{ object_hash: string }>(`SELECT object_hash FROM ${table}`));
  return [...states, ...steps.map(({ object_hash }) => object_hash)];
}

function reachableObjects(
  db: ProjectDatabase,
  payloadFiles: PayloadFiles,
  roots: readonly string[],
): Set<string> {
  const reached = new Set<string>();
  const waiting = [...roots];
  for (let digest = waiting.pop(); digest !== undefined; digest = waiting.pop()) {
    if (reached.has(digest)) continue;
    if (!isDigest(digest)) throw new Error('agent_controller_archive_invalid');
    reached.add(digest);
    waiting.push(...referencesIn(parsedJson(textOfObject(db, payloadFiles, digest))));
  }
  return reached;
}

/** Empty for a part that is damaged or gone: its run can't be read any more, and holds up no other conversation. */
function textOfObject(db: ProjectDatabase, payloadFiles: PayloadFiles, digest: string): string {
  const row = db.get<{ payload_json: string }>(
    'SELECT payload_json FROM agent_controller_objects WHERE hash = ?',
    digest,
  );
  try {
    const text = row
      ? payloadFiles.readText(row.payload_json)
      : readFileSync(payloadFiles.target(`${OBJECTS_FOLDER}/${digest}.json`), 'utf8');
    if (hash('sha256', text) === digest) return text;
  } catch (error) {
    if (isAccessError(error)) throw error;
  }
  console.warn('[projects] a part of what an agent did can no longer be read', digest);
  return '';
}

/** Of a part as it is stored: its kind, and what it holds. */
function referencesIn(node: unknown): string[] {
  if (!Array.isArray(node)) return [];
  const [kind, body] = node as [unknown, unknown];
  if (kind === 'ref') return [String(body)];
  if (!Array.isArray(body) || (kind !== 'array' && kind !== 'object')) return [];
  return body.flatMap((member) => referencesIn(kind === 'array' ? member : (member as unknown[])[1]));
}

/** What the journals of the other conversations still tell of. */
function journalRoots(payloadFiles: PayloadFiles, conversationId: string): Set<string> {
  const left = `s-${hash('sha256', conversationId)}`;
  const roots = new Set<string>();
  const walk = (folder: string) => {
    for (const entry of readdirSync(folder, { withFileTypes: true })) {
      const path = join(folder, entry.name);
      if (entry.isSymbolicLink()) throw new Error('project_payload_symlink_forbidden');
      if (entry.isDirectory()) walk(path);
      else if (entry.name.endsWith('.jsonl')) {
        for (const root of rootsIn(readFileSync(path, 'utf8'), payloadFiles)) roots.add(root);
      }
    }
  };
  for (const family of SESSION_FAMILIES) {
    const folder = payloadFiles.folder(family);
    for (const name of optionalNames(folder)) {
      if (name !== left && lstatSync(join(folder, name)).isDirectory()) walk(join(folder, name));
    }
  }
  return roots;
}

/** A line that was torn by a crash names whatever it seems to name: too much is kept, nothing is lost. */
function* rootsIn(text: string, payloadFiles: PayloadFiles): Generator<string> {
  for (const line of text.split('\n').filter((each) => each !== '')) {
    const event = parsedJson(line);
    if (isObject(event)) {
      const state = stateHashOf((event as JsonObject).checkpoint);
      if (isDigest(state)) yield state;
      continue;
    }
    for (const [digest] of line.matchAll(/[0-9a-f]{64}/g)) {
      if (existsSync(payloadFiles.target(`${OBJECTS_FOLDER}/${digest}.json`))) yield digest;
    }
  }
}
