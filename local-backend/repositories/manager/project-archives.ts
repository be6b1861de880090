// Keeps a project whole in one file, and brings it back from there, also after it was deleted.
import { lstatSync, mkdirSync, openSync } from 'node:fs';
import { dirname, extname, join, resolve } from 'node:path';
import { PROJECT_ID, requireNewProjectId } from '../../../config/contracts/identifiers.ts';
import { textOf } from '../../../config/contracts/json-values.ts';
import type { ProjectArchiveAnswer, ProjectSnapshot } from '../../../config/contracts/project-answers.ts';
import {
  discardFile,
  flushFileSync,
  flushFolder,
  flushNames,
  renameSyncWithSharingRetry,
  writeFlushedFileSync,
} from '../../files/atomic-file.ts';
import { ensureContained } from '../../files/contained-path.ts';
import {
  ARCHIVE_EXTENSION,
  ARCHIVES,
  MAX_ARCHIVE_BYTES,
  requireArchivePath,
} from '../archives/archive-format.ts';
import { type ArchiveEntry, extractArchive, readArchiveContents } from '../archives/archive-reader.ts';
import { archivedFiles, writeArchive } from '../archives/archive-writer.ts';
import { calmForeignFiles } from '../archives/clicked-files.ts';
import { DATABASE_NAME, openProjectDatabase, persist } from '../database/database-image.ts';
import { nameInFiles } from '../portable/name-in-files.ts';
import { noteOtherWriter } from '../projects/other-writers.ts';
import { projectMetadata } from '../projects/project-metadata.ts';
import { prepareCanvasFilesMove } from '../relocation/canvas-files-move.ts';
import { forgetFormerIds } from '../relocation/complete-move.ts';
import { readImage, relocatedImage } from '../relocation/project-images.ts';
import { type HoldProject, installProject } from './install-project.ts';
import { bootstrappedProject } from './open-project.ts';
import type { ProjectAccess } from './project-access.ts';

/** The caller holds the project's lock. */
export async function archiveProject(
  access: ProjectAccess,
  projectId: string,
  name?: unknown,
): Promise<ProjectArchiveAnswer> {
  access.assertNoMaintenance(projectId);
  access.maintenance.add(projectId);
  try {
    const store = access.requireExisting(projectId, { allowMaintenance: true });
    persist(store);
    const files = archivedFiles(store.projectDirectory);
    const createdAt = Date.now();
    const folder = join(access.projectsRoot, ARCHIVES);
    mkdirSync(folder, { recursive: true });
    const archivePath = join(
      folder,
      `${nameInFiles(name || projectMetadata(store).displayName, projectId)}-${createdAt}${ARCHIVE_EXTENSION}`,
    );
    const temporary = `${archivePath}.tmp`;
    try {
      const bytes = await writeArchive(temporary, store.projectDirectory, files, { projectId, createdAt });
      renameSyncWithSharingRetry(temporary, archivePath);
      flushNames(folder);
      return { ok: true, projectId, archivePath, fileCount: files.length, bytes };
    } catch (error) {
      discardFile(temporary);
      throw error;
    }
  } finally {
    access.maintenance.delete(projectId);
  }
}

/** The archive stays as it is. Its project comes back under its own id, or under another one that is named. */
export async function restoreArchive(
  access: ProjectAccess,
  hold: HoldProject,
  given: unknown,
  nextProjectId?: unknown,
): Promise<ProjectSnapshot & { ok: true }> {
  const path = requireOwnArchive(access.projectsRoot, given);
  const { projectId: archivedId, files } = readArchiveContents(path);
  if (typeof archivedId !== 'string' || !PROJECT_ID.test(archivedId))
    throw new Error('project_archive_invalid');
  const projectId = nextProjectId === undefined ? archivedId : requireNewProjectId(nextProjectId);
  const paths = requirePaths(files);
  const release = await hold(projectId);
  let isAltered = false;
  try {
    return await installProject(access, {
      projectId,
      arrival: 'restore',
      build(directory) {
        extractProject(path, files, paths, directory);
        isAltered = hasOtherAssets(readImage(join(directory, DATABASE_NAME)), files);
        const target = access.projectDirectory(projectId);
        relocate(directory, archivedId, { target, projectId });
        calmForeignFiles(directory, target, files);
      },
      open(store) {
        if (isAltered) noteOtherWriter(store);
        return { ok: true as const, ...bootstrappedProject(store) };
      },
    });
  } finally {
    release();
  }
}

/** What comes from another folder, machine or id names its files where they lie now. */
function relocate(
  directory: string,
  archivedId: string,
  { target, projectId }: { target: string; projectId: string },
): void {
  const bytes = readImage(join(directory, DATABASE_NAME));
  const source = formerFolder(bytes, archivedId) ?? join(dirname(target), archivedId);
  if (source === target) return;
  const relocation = { source, target, projectId: archivedId, nextProjectId: projectId };
  const canvases = prepareCanvasFilesMove(directory, relocation);
  canvases.requireFreeId();
  const isCopy = projectId !== archivedId;
  const image = relocatedImage(bytes, directory, relocation, (db) => {
    if (isCopy) forgetFormerIds(db);
  });
  canvases.apply();
  writeFlushedFileSync(join(directory, DATABASE_NAME), image, 'w');
}

/** Where the project lay when it was archived, as its assets tell it. */
function formerFolder(bytes: Uint8Array, projectId: string): string | undefined {
  for (const { path } of assetFilesIn(bytes)) {
    const [, folder] = /^(.+)[\\/]assets[\\/][^\\/]+$/.exec(path) ?? [];
    if (folder && /[^\\/]+$/.exec(folder)?.[0] === projectId) return folder;
  }
  return undefined;
}

/** The database tells by its signature who has written it, and by these digests who has written the pages and texts beside it. */
function hasOtherAssets(bytes: Uint8Array, files: readonly ArchiveEntry[]): boolean {
  // Some systems find a file under its name in other letters, too.
  const archived = new Map(files.map(({ path, sha256 }) => [textOf(path).toLowerCase(), sha256]));
  return assetFilesIn(bytes).some(({ path, sha256 }) => {
    const [, name = ''] = /[\\/]assets[\\/]([^\\/]+)$/.exec(path.toLowerCase()) ?? [];
    const found = archived.get(`assets/${name}`);
    return found !== undefined && found !== sha256;
  });
}

function assetFilesIn(bytes: Uint8Array): { path: string; sha256: string }[] {
  const db = openProjectDatabase(bytes);
  try {
    return db
      .all(
        "SELECT metadata_json ->> '$.artifactPath' AS path, lower(metadata_json ->> '$.sha256') AS sha256 FROM assets",
      )
      .map(({ path, sha256 }) => ({ path: textOf(path), sha256: textOf(sha256) }));
  } finally {
    db.close();
  }
}

/** No other file is read, whatever its name. */
function requireOwnArchive(projectsRoot: string, given: unknown): string {
  const path = typeof given === 'string' ? resolve(given) : '';
  if (dirname(path) !== resolve(projectsRoot, ARCHIVES) || extname(path) !== ARCHIVE_EXTENSION) {
    throw new Error('project_archive_location_uncontrolled');
  }
  const found = lstatSync(path);
  if (!found.isFile() || found.size > 2 * MAX_ARCHIVE_BYTES)
    throw new Error('project_archive_limit_exceeded');
  return path;
}

function requirePaths(files: readonly ArchiveEntry[]): string[] {
  const paths = files.map((entry) => requireArchivePath(entry.path));
  if (new Set(paths).size !== paths.length) throw new Error('project_archive_path_duplicate');
  if (!paths.includes(DATABASE_NAME)) throw new Error('project_archive_database_missing');
  return paths;
}

function extractProject(
  archivePath: string,
  files: readonly ArchiveEntry[],
  paths: readonly string[],
  directory: string,
): void {
  const targets = paths.map((path) => ensureContained(directory, join(directory, path)));
  const folders = new Set(targets.map(dirname));
  for (const folder of folders) mkdirSync(folder, { recursive: true });
  extractArchive(archivePath, files, (index) => openSync(targets[index]!, 'wx'));
  // After all of them are written, most have reached the disk already.
  for (const target of targets) flushFileSync(target);
  for (const folder of folders) flushFolder(folder);
}
