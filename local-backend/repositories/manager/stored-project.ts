// The check of a project's file before its folder is moved.
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { requireDocument } from '../../../config/canvas-model/document/document-validator.ts';
import type { CanvasDocument } from '../../../config/contracts/canvas-document.ts';
import { ProjectPayloadFiles } from '../agents/project-payload-files.ts';
import { isCurrentVersion, openProjectDatabase } from '../database/database-image.ts';
import { SCHEMA_VERSION } from '../projects/project-sidecar.ts';

/** The file's bytes and the canvas in it. Fails for a project that would not open again after a move. */
export function validateStoredProject(
  projectDirectory: string,
  projectId: string,
): { bytes: Uint8Array; document: CanvasDocument } {
  // Read once, so that the bytes handed back are the very ones checked below, whatever happens to
  // the file meanwhile.
  const bytes = readFileSync(join(projectDirectory, 'project.sqlite'));
  const db = openProjectDatabase(bytes);
  try {
    // A missing row gives NaN, which the next line refuses just like '0' or '1.5'.
    const version = Number(db.get("SELECT value FROM meta WHERE key = 'schema_version'")?.value);
    if (!Number.isInteger(version) || version < 1) throw new Error('project_schema_version_invalid');
    if (version > SCHEMA_VERSION) throw new Error('project_schema_version_unsupported');
    // The project's id is compared from version 2 on. A version 1 database passes without it, and
    // project_info is not queried there at all.
    if (
      version >= 2 &&
      db.get('SELECT project_id FROM project_info WHERE id = 1')?.project_id !== projectId
    ) {
      throw new Error('project_database_identity_mismatch');
    }
    const row = db.get<{ document_json: string }>('SELECT document_json FROM snapshots WHERE id = 1');
    if (!row) throw new Error('project_not_bootstrapped');
    const document = new ProjectPayloadFiles(projectDirectory).read(row.document_json) as CanvasDocument;
    // A document from a database that isn't current is returned without this check, so a caller
    // can't count on its form.
    if (isCurrentVersion(db)) requireDocument(document);
    return { bytes, document };
  } finally {
    // Reached after a refusal as well, so no failed check leaves the database open.
    db.close();
  }
}
