// Read-only views of a project as a whole: its size and folders, its newest writes, its open conversations, its canvas
// as a text to keep elsewhere.
import { existsSync } from 'node:fs';
import { isAbsolute } from 'node:path';
import { requireDocument } from '../../../config/canvas-model/document/document-validator.ts';
import type { CanvasNode } from '../../../config/contracts/canvas-document.ts';
import { DEFAULT_PROJECT_ID } from '../../../config/contracts/identifiers.ts';
import { isObject, type JsonObject } from '../../../config/contracts/json-values.ts';
import type { LedgerEntry } from '../../../config/contracts/project-answers.ts';
import { isInside } from '../../files/contained-path.ts';
import { unlessDamaged } from '../agents/conversation-checkpoints.ts';
import { nodeAssetId } from '../assets/asset-rows.ts';
import { readSnapshot, requireSnapshot } from '../canvases/snapshots.ts';
import { SCHEMA_VERSION } from './project-sidecar.ts';
import type { ProjectStore } from './project-store.ts';

/**
 * The keys become fields of the answer. The table names go into the SQL text, since a table can't
 * be a bound parameter, so they have to stay constants.
 */
const COUNTED_TABLES = {
  assets: 'assets',
  assetBlobs: 'asset_blobs',
  generationTasks: 'generation_tasks',
  pluginStates: 'plugin_states',
  pluginStorageScopes: 'plugin_node_storage_scopes',
  pluginStorageEntries: 'plugin_node_storage_entries',
  ledgerEntries: 'ledger',
} as const;

/**
 * Derived from the table map: a table added there becomes a required count here.
 */
export type ProjectDiagnostics = Record<keyof typeof COUNTED_TABLES, number> & {
  projectId: string;
  schemaVersion: number;
  /** 0 for a project without a first document. */
  revision: number;
  projectDirectory: string;
  assetDirectory: string;
  exportDirectory: string;
  databasePath: string;
  updatedAt?: number;
};

export function diagnostics(store: ProjectStore): ProjectDiagnostics {
  // Unlike `requireSnapshot`, this lets a project without a first document through, which then
  // gets revision 0 and no `updatedAt` field.
  const snapshot = readSnapshot(store);
  // COUNT gives one row even for an empty table, hence the `!`.
  const counts = Object.entries(COUNTED_TABLES).map(([name, table]) => [
    name,
    store.image.db.get<{ count: number }>(`SELECT COUNT(*) AS count FROM ${table}`)!.count,
  ]);
  const { projectId, projectDirectory, assetDirectory, exportDirectory, databasePath } = store;
  return {
    projectId,
    schemaVersion: SCHEMA_VERSION,
    revision: snapshot?.revision ?? 0,
    projectDirectory,
    assetDirectory,
    exportDirectory,
    databasePath,
    ...(Object.fromEntries(counts) as Record<keyof typeof COUNTED_TABLES, number>),
    ...(snapshot && { updatedAt: snapshot.updatedAt }),
  };
}

/** The newest entries first. */
export function listLedger(store: ProjectStore, limit?: unknown): LedgerEntry[] {
  // Sorted by id rather than by time, so entries written within the same millisecond keep a fixed
  // order.
  const rows = store.image.db.all<LedgerRow>(
    'SELECT id, revision, action, summary, payload_json, created_at FROM ledger ORDER BY id DESC LIMIT ?',
    clampLimit(limit, 100, 500),
  );
  return rows.map(({ id, revision, action, summary, payload_json, created_at }) => ({
    id,
    revision,
    action,
    summary,
    payload: store.payloadFiles.read(payload_json),
    createdAt: created_at,
  }));
}

/** The conversations that are not closed, the most recently changed first. */
export function listAgentConversations(store: ProjectStore, limit?: unknown): JsonObject[] {
  // A conversation without a status yields NULL, which COALESCE turns into "open". The limit
  // applies to the rows before damaged ones and those of other projects are dropped, so the answer
  // may be shorter than asked for.
  const rows = store.image.db.all<{ conversation_json: string }>(
    `SELECT conversation_json FROM agent_conversations
     WHERE COALESCE(conversation_json ->> 'status', 'open') <> 'closed' ORDER BY updated_at DESC LIMIT ?`,
    clampLimit(limit, 30, 100),
  );
  // An empty array drops the row, so one damaged conversation doesn't cost the caller the rest of
  // the list.
  return rows.flatMap((row) => {
    const conversation = unlessDamaged(
      () => store.payloadFiles.readConversation(row.conversation_json) as JsonObject,
      null,
    );
    if (!conversation) return [];
    // Conversations from before there were several projects name none; they belong to the default one.
    const owner = conversation.projectId ?? DEFAULT_PROJECT_ID;
    // The owner is written into the answer, so callers find a `projectId` also where the stored
    // text has none.
    return owner === store.projectId ? [{ ...conversation, projectId: owner }] : [];
  });
}

/** The current canvas as indented JSON. Refused while a finished medium on it lies outside the project. */
export function exportDocument(store: ProjectStore): string {
  // Throws `project_not_bootstrapped` where there is no document yet. After that the document is
  // validated, and one node that can't be exported refuses the whole export.
  const { document } = requireSnapshot(store);
  requireDocument(document);
  if (!document.nodes.every((node) => isExportable(node, store.assetDirectory))) {
    throw new Error('project_export_uncontrolled_asset');
  }
  return JSON.stringify(document, null, 2);
}

interface LedgerRow {
  id: number;
  revision: number;
  action: string;
  summary: string;
  payload_json: string;
  created_at: number;
}

/**
 * Turns whatever a caller sends into a whole number from 1 to `most`. With a fallback of 100 and a
 * most of 500, "many" is NaN and gives 100, 0 is falsy and gives 100 too, -5 gives 1, 7.9 gives 7
 * and 1000 gives 500.
 */
function clampLimit(value: unknown, fallback: number, most: number): number {
  return Math.trunc(Math.min(Math.max(Number(value) || fallback, 1), most));
}

function isExportable(node: CanvasNode, assetDirectory: string): boolean {
  const { type, data } = node;
  // Only finished media are held to the rule; an idle or failed node passes whatever its path
  // says.
  if (!['video', 'image', 'audio', 'file'].includes(type) || !isObject(data) || data.status !== 'ready')
    return true;
  const path = data.artifactPath;
  // The card of a plug-in holds no media.
  if (type === 'file' && path === undefined && !nodeAssetId(node)) return true;
  // The cheap checks of the text come first, so the disk is asked only about paths within the
  // asset folder. `existsSync` follows links, so a link whose target is gone refuses the export.
  return (
    typeof path === 'string' &&
    isAbsolute(path) &&
    path !== assetDirectory &&
    isInside(assetDirectory, path) &&
    existsSync(path)
  );
}
