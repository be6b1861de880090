// "project.json": what the project list shows, written beside the database after every save so that a list
// opens no database. Derived data: a reader trusts it only while its signature matches the database file.
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { isWholeNumber, type JsonObject, objectOf, textOf } from '../../../config/contracts/json-values.ts';
import type { ProjectSummary } from '../../../config/contracts/project-answers.ts';
import { discardFile, renameSyncWithSharingRetry } from '../../files/atomic-file.ts';
import { COVER_FORMAT, type CoverAssetDescriptor, coverAssetsFromDatabase } from '../assets/cover-assets.ts';
import type { ProjectDatabase } from '../database/engine.ts';

export const SIDECAR_FORMAT = 'fabrio-project-metadata.v1';
export const SIDECAR_NAME = 'project.json';
export const SCHEMA_VERSION = 12;

export interface ProjectMetadataSidecar {
  format: typeof SIDECAR_FORMAT;
  /** The signature of "project.sqlite" right after the save that wrote this sidecar. */
  databaseSignature: string | null;
  metadata: ProjectSummary;
  coverAssets: { format: typeof COVER_FORMAT; assets: CoverAssetDescriptor[] };
}

/** The sidecar of an open database that holds a snapshot. */
export function buildProjectSidecar(
  db: ProjectDatabase,
  projectId: string,
  databaseSignature: string | null,
): ProjectMetadataSidecar {
  return {
    format: SIDECAR_FORMAT,
    databaseSignature,
    metadata: projectSummary(db, projectId),
    coverAssets: { format: COVER_FORMAT, assets: coverAssetsFromDatabase(db) },
  };
}

/** Not flushed: what a power cut leaves of it is not trusted. */
export function writeProjectSidecar(projectDirectory: string, sidecar: ProjectMetadataSidecar): void {
  const path = join(projectDirectory, SIDECAR_NAME);
  const temporary = `${path}.tmp-${process.pid}`;
  try {
    writeFileSync(temporary, JSON.stringify(sidecar));
    renameSyncWithSharingRetry(temporary, path);
  } catch (error) {
    discardFile(temporary);
    throw error;
  }
}

/** The revision of the last save, whatever became of the database since; nothing when the sidecar doesn't tell. */
export function lastSavedRevision(projectDirectory: string): number | undefined {
  const { revision } = lastSummary(projectDirectory);
  return isWholeNumber(revision) ? revision : undefined;
}

/** What people call a project whose database can't be read; nothing when the sidecar doesn't tell. */
export const lastTitle = (projectDirectory: string): string => textOf(lastSummary(projectDirectory).title);

function lastSummary(projectDirectory: string): JsonObject {
  try {
    const text = readFileSync(join(projectDirectory, SIDECAR_NAME), 'utf8');
    return objectOf(objectOf(JSON.parse(text)).metadata);
  } catch {
    return {};
  }
}

function projectSummary(db: ProjectDatabase, projectId: string): ProjectSummary {
  const snapshot = db.get('SELECT revision, document_json, updated_at FROM snapshots WHERE id = 1');
  const info = db.get('SELECT created_at, display_name, group_name FROM project_info WHERE id = 1');
  const reference = JSON.parse(String(snapshot?.document_json)) as { canonicalCanvasId?: string };
  return {
    projectId,
    title: String(info?.display_name || projectId),
    groupName: info?.group_name ? String(info.group_name) : null,
    revision: Number(snapshot?.revision),
    createdAt: Number(info?.created_at),
    updatedAt: Number(snapshot?.updated_at),
    schemaVersion: SCHEMA_VERSION,
    canonicalCanvasId: reference.canonicalCanvasId,
  };
}
