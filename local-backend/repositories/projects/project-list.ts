// What the project list and the project cards show, read without opening a store or loading the database engine:
// from the sidecar that the last save left, or else from the few pages of the database that hold it.

import { mkdirSync, readdirSync, readFileSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { requireDocument } from '../../../config/canvas-model/document/document-validator.ts';
import { messageOf } from '../../../config/contracts/failure.ts';
import { PROJECT_ID } from '../../../config/contracts/identifiers.ts';
import { isObject, type JsonObject } from '../../../config/contracts/json-values.ts';
import type { ProjectSummary } from '../../../config/contracts/project-answers.ts';
import {
  COVER_FORMAT,
  type CoverAssetDescriptor,
  coverAssetDescriptor,
  MAX_ASSET_METADATA_BYTES,
  MAX_COVER_ASSETS,
  selectCoverAssets,
} from '../assets/cover-assets.ts';
import { DATABASE_NAME, databaseFile, recoveryCopies, signatureOf } from '../database/database-image.ts';
import { type SqlitePages, withSqlitePageReader } from '../database/sqlite-pages.ts';
import { SCHEMA_VERSION, SIDECAR_FORMAT, SIDECAR_NAME } from './project-sidecar.ts';

const MAX_SIDECAR_BYTES = 50 * 1024 * 1024;
const COVER_READ_ATTEMPTS = 3;
/** What "meta" says of a database whose large values lie in payload files. */
const PAYLOAD_FILES_VERSION = '2';

/** Every project of the root, the one written last first. A project that can't be read is listed as such. */
export function listProjects(projectsRoot: string): ProjectSummary[] {
  mkdirSync(projectsRoot, { recursive: true });
  return readdirSync(projectsRoot, { withFileTypes: true })
    .filter((entry) => entry.isDirectory() && PROJECT_ID.test(entry.name))
    .flatMap(({ name }) => listEntry(join(projectsRoot, name), name) ?? [])
    .sort((a, b) => (b.updatedAt ?? 0) - (a.updatedAt ?? 0) || a.projectId.localeCompare(b.projectId));
}

/** Nothing for a project that has no first document yet. */
export function readProjectListMetadata(
  directory: string,
  projectId: string,
  schemaVersion: number = SCHEMA_VERSION,
): ProjectSummary | undefined {
  const file = databaseFile(directory);
  if (file === undefined) throw new Error('project_not_found');
  const sidecar = readTrustedSidecar(directory, projectId, signatureOf(file));
  if (sidecar) return sidecar.metadata;
  const summary = readSound(directory, file, (image) => readSqliteMetadata(image, projectId));
  if (summary) {
    const version = summary.schemaVersion!;
    if (!Number.isInteger(version) || version < 1 || version > schemaVersion) {
      throw new Error('project_schema_version_unsupported');
    }
  }
  return summary;
}

/** Of a damaged database the newest copy that can be read tells: the next opening puts it in its place. */
function readSound<Answer>(directory: string, file: string, read: (image: string) => Answer): Answer {
  try {
    return read(file);
  } catch (error) {
    if (!messageOf(error).startsWith('project_database_')) throw error;
    for (const copy of recoveryCopies(directory)) {
      try {
        return read(copy);
      } catch {
        // The next older copy may do.
      }
    }
    throw error;
  }
}

export function readSqliteMetadata(file: string, projectId: string): ProjectSummary | undefined {
  return withSqlitePageReader(file, (pages) => {
    const meta = pages.tables.get('meta');
    const snapshots = pages.tables.get('snapshots');
    if (meta === undefined || snapshots === undefined) throw new Error('project_database_schema_missing');
    const settings = new Map(pages.rows(meta, [0, 1]).map((row) => [row[0], row[1]]));
    const schemaVersion = Number(settings.get('schema_version'));
    const snapshot = pages.rows(snapshots, [1, 2, 3])[0];
    if (!snapshot) return undefined;
    const [, revision, documentText, updatedAt] = snapshot;
    const stored: unknown = typeof documentText === 'string' ? JSON.parse(documentText) : undefined;
    const document = isObject(stored) && stored.filePayload === undefined ? stored : undefined;
    // An older document may break the rules: opening the project repairs it, so it is no reason to hide the project.
    if (
      document &&
      schemaVersion >= SCHEMA_VERSION &&
      settings.get('file_payloads_version') === PAYLOAD_FILES_VERSION
    ) {
      requireDocument(document);
    }
    const info = projectInfo(pages, schemaVersion >= 2 ? projectId : undefined);
    return {
      projectId,
      title: String(info?.[4] || document?.title || projectId),
      groupName: info?.[5] == null ? null : String(info[5]),
      revision: Number(revision),
      createdAt: Number(info?.[2] || updatedAt),
      updatedAt: Number(updatedAt),
      schemaVersion,
      ...(isObject(stored) && typeof stored.canonicalCanvasId === 'string'
        ? { canonicalCanvasId: stored.canonicalCanvasId }
        : {}),
    };
  });
}

/** Whether the database holds canvases beside the default one. */
export function hasFurtherCanvases(directory: string, projectId: string): boolean {
  const file = databaseFile(directory);
  if (file === undefined) return false;
  return readSound(directory, file, (image) =>
    withSqlitePageReader(image, (pages) => {
      const canvases = pages.tables.get('canvas_snapshots');
      return canvases !== undefined && pages.rows(canvases, [0]).some(([canvasId]) => canvasId !== projectId);
    }),
  );
}

/** The images of a project's card: at most four. */
export function readProjectCoverAssets(directory: string, projectId: string): CoverAssetDescriptor[] {
  const file = databaseFile(directory) ?? join(directory, DATABASE_NAME);
  for (let attempt = 0; attempt < COVER_READ_ATTEMPTS; attempt += 1) {
    const signature = signatureOf(file);
    if (signature === null) throw new Error('project_database_missing');
    const read = attemptTo(
      () =>
        coversInSidecar(readTrustedSidecar(directory, projectId, signature)?.coverAssets) ??
        readSqliteCovers(file, projectId),
    );
    // Another process replaced the database meanwhile: neither the answer nor a failure says anything.
    if (signatureOf(file) === signature) return read();
  }
  throw new Error('project_database_changed_during_read');
}

function listEntry(directory: string, projectId: string): ProjectSummary | undefined {
  try {
    const isProject = databaseFile(directory) !== undefined;
    return isProject ? readProjectListMetadata(directory, projectId) : undefined;
  } catch (error) {
    return { projectId, unavailable: true, error: messageOf(error) };
  }
}

/** Runs the work now; its answer or failure comes out when the result is called. */
function attemptTo<T>(work: () => T): () => T {
  try {
    const answer = work();
    return () => answer;
  } catch (error) {
    return () => {
      throw error;
    };
  }
}

function readSqliteCovers(file: string, projectId: string): CoverAssetDescriptor[] {
  return withSqlitePageReader(file, (pages) => {
    projectInfo(pages, pages.tables.has('project_info') ? projectId : undefined);
    const assets = pages.tables.get('assets');
    if (assets === undefined) return [];
    const options = { maxFieldBytes: MAX_ASSET_METADATA_BYTES, strictSelected: true };
    return selectCoverAssets((visit) =>
      pages.visitRows(assets, [0, 1], (row) => visit(row[0], String(row[1])), options),
    );
  });
}

/** The project's identity row, which must name the owner when one is given. */
function projectInfo(pages: SqlitePages, owner: string | undefined) {
  const table = pages.tables.get('project_info');
  const info = table === undefined ? undefined : pages.rows(table, [1, 2, 4, 5])[0];
  if (owner !== undefined && info?.[1] !== owner) throw new Error('project_database_identity_mismatch');
  return info;
}

/** The sidecar, when it describes the database file as it is now. Anything else is as good as no sidecar. */
function readTrustedSidecar(
  directory: string,
  projectId: string,
  signature: string | null,
): { metadata: ProjectSummary; coverAssets?: unknown } | undefined {
  try {
    const path = join(directory, SIDECAR_NAME);
    if (signature === null || statSync(path).size > MAX_SIDECAR_BYTES) return undefined;
    const sidecar: unknown = JSON.parse(readFileSync(path, 'utf8'));
    if (!isObject(sidecar) || !describes(sidecar.metadata, projectId)) return undefined;
    const isCurrent = sidecar.format === SIDECAR_FORMAT && sidecar.databaseSignature === signature;
    return isCurrent ? { metadata: sidecar.metadata, coverAssets: sidecar.coverAssets } : undefined;
  } catch {
    return undefined;
  }
}

function describes(metadata: unknown, projectId: string): metadata is ProjectSummary {
  return isObject(metadata) && metadata.projectId === projectId;
}

function coversInSidecar(covers: unknown): CoverAssetDescriptor[] | undefined {
  if (!isObject(covers) || covers.format !== COVER_FORMAT || !Array.isArray(covers.assets)) return undefined;
  const assets: unknown[] = covers.assets;
  const valid = assets.length <= MAX_COVER_ASSETS && assets.every(isDescriptor);
  return valid ? assets.map((asset) => coverAssetDescriptor(asset, asset.assetId)) : undefined;
}

function isDescriptor(value: unknown): value is JsonObject {
  return isObject(value) && typeof value.assetId === 'string';
}
