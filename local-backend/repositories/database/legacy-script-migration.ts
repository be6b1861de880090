// Script nodes of older projects become text nodes: once for the stored canvas, with a full copy taken first, and at
// every door through which a document of an older version may still come in.
import { existsSync, mkdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { portableProjectDocumentWithReport } from '../../../config/canvas-model/document/canonical-document.ts';
import type {
  LegacyScriptConflict,
  LegacyScriptEvidence,
} from '../../../config/canvas-model/document/legacy-script.ts';
import { withCurrentIdentities } from '../../../config/canvas-model/document/node-identity.ts';
import { failure } from '../../../config/contracts/failure.ts';
import type { JsonObject } from '../../../config/contracts/json-values.ts';
import { discardFile, renameSyncWithSharingRetry, writeFlushedFileSync } from '../../files/atomic-file.ts';
import { sha256 } from '../../files/catalog-files.ts';
import { snapshotPayload } from '../canvases/stored-snapshot.ts';
import type { ProjectStore } from '../projects/project-store.ts';
import { appendLedger } from '../writes/ledger.ts';
import { restoreDatabase } from './database-image.ts';

/**
 * Measured as string length, not bytes. A body of exactly 65,536 is still copied into the ledger
 * entry; a longer one leaves its length and hash there.
 */
export const LEGACY_SCRIPT_AUDIT_BODY_LIMIT = 65_536;
/**
 * Raised when both backup names are taken by files with other bytes; the code below it when a copy
 * just written does not read back as the same bytes.
 */
const INVALID_BACKUP = 'project_legacy_script_migration_backup_invalid';
const UNREADABLE_BACKUP = 'project_legacy_script_migration_backup_unreadable';

/**
 * Names the first conflict alone and adds the number only when there are more: three conflicts
 * give ":count=3", one gives an empty count. An empty list would put the word "undefined" into
 * both fields, so the caller checks the length first.
 */
export function legacyScriptConflictError(conflicts: readonly LegacyScriptConflict[]): Error {
  const [first] = conflicts;
  const count = conflicts.length > 1 ? `:count=${conflicts.length}` : '';
  return failure('legacy_script_node_conflict', {
    nodeId: `${first?.nodeId}`,
    reason: `${first?.reason}`,
    count,
  });
}

/** The text document that stands behind a script node; the caller compares its owner with the node. */
export function readLegacyScriptBackingText(
  store: ProjectStore,
  documentId: unknown,
  nodeId: unknown,
): { nodeId: string; text: string } | undefined {
  // The node id must be there but takes no part in the query, so the row found may belong to
  // another node.
  if (typeof documentId !== 'string' || !documentId || typeof nodeId !== 'string' || !nodeId)
    return undefined;
  return store.image.db.get<{ nodeId: string; text: string }>(
    'SELECT node_id AS nodeId, text_content AS text FROM text_documents WHERE document_id = ?',
    documentId,
  );
}

/** The step from schema 10 to 11. A document with a conflict is refused before anything is written. */
export function migrateLegacyScriptNodes(store: ProjectStore): void {
  const { db } = store.image;
  // Shared by all three ways out. Where script nodes were converted it runs inside the
  // transaction, so the version can't move to 11 without the new document.
  const finish = () => db.run("UPDATE meta SET value = '11' WHERE key = 'schema_version'");
  const row = db.get<{ revision: number; document_json: string }>(
    'SELECT revision, document_json FROM snapshots WHERE id = 1',
  );
  if (!row) {
    finish();
    return;
  }
  // Kept as text because its hash goes into the ledger; parsing and writing it again could give
  // another hash for the same document.
  const originalText = store.payloadFiles.readText(row.document_json);
  const { document, scriptMigration } = portableProjectDocumentWithReport(
    withCurrentIdentities(parseSource(originalText)),
    {
      readBackingText: (documentId, nodeId) => readLegacyScriptBackingText(store, documentId, nodeId),
    },
  );
  // Thrown before `finish`, so the schema version stays where it was and the next opening meets
  // the same conflict.
  if (scriptMigration.conflicts.length) throw legacyScriptConflictError(scriptMigration.conflicts);
  // No script node means no backup and no ledger entry. The document worked out above is dropped;
  // the stored one stays as it is.
  if (!scriptMigration.migratedNodeIds.length) {
    finish();
    return;
  }
  // Put together while `row` still holds the old column, which the update below replaces.
  const payload = {
    contract: 'legacy-script-text-v1',
    sourceSchemaVersion: 10,
    originalDocumentPayload: referenceIn(row.document_json),
    originalDocumentSha256: sha256(originalText),
    migrated: scriptMigration.evidence.map(legacyScriptAuditEvidence),
    migratedEdges: scriptMigration.migratedEdges,
  };
  // One image serves twice: as the backup on disk and as the state to return to when the
  // transaction fails. It has to be taken before the first write.
  const before = db.serialize();
  assertOrWriteLegacyScriptMigrationBackup(store, before);
  try {
    db.transaction(() => {
      const reference = snapshotPayload(store, document);
      // What the new reference yields must equal the converted document, or the throw rolls
      // everything back before the row points to it.
      if (store.payloadFiles.readText(reference) !== JSON.stringify(document)) {
        throw new Error('project_legacy_script_migration_readback_failed');
      }
      db.run('UPDATE snapshots SET document_json = ? WHERE id = 1', reference);
      const summary = '旧script节点按唯一Text语义迁移';
      // Entered under the revision the snapshot already has; the migration does not raise it.
      appendLedger(store, row.revision, 'project.migrate.legacy-script', summary, payload);
      finish();
    });
  } catch (error) {
    restoreDatabase(store, before);
    throw error;
  }
}

function parseSource(text: string): JsonObject {
  try {
    return JSON.parse(text);
  } catch (cause) {
    throw new Error('project_legacy_script_migration_source_invalid', { cause });
  }
}

/**
 * A column that holds the document itself gives null, and the ledger then identifies the original
 * by its hash alone.
 */
function referenceIn(column: string): unknown {
  const value: unknown = JSON.parse(column);
  return typeof value === 'object' && value !== null && 'filePayload' in value ? value : null;
}

function legacyScriptAuditEvidence(evidence: LegacyScriptEvidence) {
  // The hash is taken of the body in any case, even when the body is too long to be copied.
  // Spreading `false` adds no field.
  const { body, ...rest } = evidence;
  return {
    nodeId: rest.nodeId,
    ...(typeof body === 'string' && body.length <= LEGACY_SCRIPT_AUDIT_BODY_LIMIT && { body }),
    bodyLength: rest.bodyLength,
    bodySha256: sha256(body),
    title: rest.title,
    hadRawScript: rest.hadRawScript,
    hadText: rest.hadText,
    backingDocumentId: rest.backingDocumentId,
    generationModeMarked: rest.generationModeMarked,
    sourceMarkerAdded: rest.sourceMarkerAdded,
    metaMarker: rest.metaMarker,
  };
}

/**
 * Makes sure that a copy of the image as it stands lies beside the project. A copy that an earlier attempt left of
 * another image is kept; the new one gets a name of its own, or the project could never be opened again.
 */
export function assertOrWriteLegacyScriptMigrationBackup(
  store: ProjectStore,
  image: Uint8Array,
): { reused: boolean; path: string } {
  const folder = join(store.projectDirectory, '.migration', 'legacy-script-v1');
  // The second name is made from the image's own hash, so a further attempt with the same image
  // finds its earlier copy instead of writing another.
  const names = ['project.sqlite', `project-${sha256(image).slice(0, 16)}.sqlite`];
  for (const name of names) {
    const path = join(folder, name);
    if (!existsSync(path)) {
      mkdirSync(folder, { recursive: true });
      writeBackup(path, image);
      return { reused: false, path };
    }
    if (holds(path, image)) return { reused: true, path };
  }
  throw failure(INVALID_BACKUP, { reason: 'source_image_mismatch' });
}

/**
 * A file that can't be read counts as a different one, so the search goes on to the next name
 * instead of ending here.
 */
function holds(path: string, image: Uint8Array): boolean {
  try {
    return readFileSync(path).equals(image);
  } catch {
    return false;
  }
}

function writeBackup(path: string, image: Uint8Array): void {
  // Lies in the same folder as its target, so the rename need not cross file systems, and `wx`
  // refuses a name already in use. The final name appears only once the bytes are written.
  const temporary = `${path}.tmp-${process.pid}-${Date.now()}`;
  try {
    writeFlushedFileSync(temporary, image, 'wx');
    renameSyncWithSharingRetry(temporary, path);
  } catch (error) {
    discardFile(temporary);
    throw error;
  }
  if (!holds(path, image)) throw failure(UNREADABLE_BACKUP);
}
