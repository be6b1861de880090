// Chats that were deleted stay deleted, also when an older copy of the database comes back.
import { randomUUID } from 'node:crypto';
import { existsSync, readFileSync } from 'node:fs';
import { isFiniteNumber, isNonEmptyText, isObject } from '../../../config/contracts/json-values.ts';
import type { ProjectDatabase } from '../database/engine.ts';
import { readMeta, writeMeta } from '../database/meta-table.ts';
import type { ProjectStore } from '../projects/project-store.ts';
import { DELETED_SESSION, DELETION_LIST } from './session-journals.ts';

const MAX_ID_LENGTH = 240;

/**
 * GLOB matches case exactly and, unlike LIKE, takes an underscore in the prefix literally. What
 * follows the prefix in the key is the chat's id.
 */
export function deletedSessionIds(db: ProjectDatabase): string[] {
  return db
    .all<{ key: string }>(`SELECT key FROM meta WHERE key GLOB '${DELETED_SESSION}*'`)
    .map(({ key }) => key.slice(DELETED_SESSION.length));
}

/**
 * Merges the list into the meta table first and then purges by the table, so a deletion known to
 * only one of the two still takes effect.
 */
export function reconcileDeletedSessions(store: ProjectStore): void {
  const { db } = store.image;
  for (const { id, at } of readDeletionList(store)) {
    // A deletion that the database already holds keeps the time recorded there.
    db.run('INSERT OR IGNORE INTO meta (key, value) VALUES (?, ?)', DELETED_SESSION + id, String(at));
  }
  const deleted = new Set(deletedSessionIds(db));
  if (!deleted.size) return;
  for (const row of db.all<{ request_id: string; run_json: string }>(
    'SELECT request_id, run_json FROM agent_runs',
  )) {
    const run: unknown = JSON.parse(row.run_json);
    // The thread key may stand at the top of a run or within its identity. A missing one leaves
    // undefined or false here, which the check for strings passes over.
    const threads = isObject(run) ? [run.threadKey, isObject(run.identity) && run.identity.threadKey] : [];
    if (threads.some((thread) => typeof thread === 'string' && deleted.has(thread))) {
      db.run('DELETE FROM agent_runs WHERE request_id = ?', row.request_id);
    }
  }
  for (const id of deleted) db.run('DELETE FROM agent_conversations WHERE conversation_id = ?', id);
  // With no entry in meta, project film defaults to chat_default_film. If that was deleted, a
  // random id replaces it, so the project doesn't open on the deleted one again.
  const current = readMeta(db, 'default_session_id') ?? `chat_default_${store.projectId}`;
  if (deleted.has(current)) writeMeta(db, 'default_session_id', `chat_default_${randomUUID()}`);
}

interface Deletion {
  id: string;
  at: number;
}

function readDeletionList(store: ProjectStore): Deletion[] {
  const path = store.payloadFiles.target(DELETION_LIST);
  if (!existsSync(path)) return [];
  const text = readFileSync(path, 'utf8');
  let list: unknown;
  try {
    list = JSON.parse(text);
  } catch {
    // Passed over below, like any other text that is no list.
  }
  // One bad entry among three has the list reported, yet the two sound ones are still returned.
  if (Array.isArray(list) && list.every(isDeletion)) return list;
  // The database knows the deletions as well, and the next save writes them anew.
  console.error('PROJECT_SESSION_DELETIONS_INVALID', store.projectId);
  return Array.isArray(list) ? list.filter(isDeletion) : [];
}

function isDeletion(entry: unknown): entry is Deletion {
  return (
    isObject(entry) &&
    isNonEmptyText(entry.id) &&
    entry.id.length <= MAX_ID_LENGTH &&
    isFiniteNumber(entry.at)
  );
}
