// The files of a project: its folders, what is staged on the way in, and the real files behind stored paths. No path of
// a record or a request is used before it was confined here.
import { randomUUID } from 'node:crypto';
import {
  existsSync,
  lstatSync,
  mkdirSync,
  readFileSync,
  rmdirSync,
  rmSync,
  type Stats,
  writeFileSync,
} from 'node:fs';
import { dirname, isAbsolute, join } from 'node:path';
import { requireProjectId } from '../../config/contracts/identifiers.ts';
import { MAX_UPLOAD_BYTES } from '../../config/contracts/limits.ts';
import { discardFile, writeFlushedFileSync } from './atomic-file.ts';
import { sha256 } from './catalog-files.ts';
import { ensureContained } from './contained-path.ts';
import { errorCode } from './error-code.ts';
import { type FileIdentity, hashFile } from './file-identity.ts';
import { type ByteSource, copyMetered, isByteSource, type MeteredFile } from './metered-copy.ts';
import { resolveProjectsRoot } from './projects-root.ts';
import { safeName } from './safe-file-name.ts';

export const MAX_STREAM_STAGING_BYTES = 100 * 1024 ** 2;
export const TEXT_LIMIT_BYTES = 2 * 1024 ** 2;

export interface ProjectRoots {
  project: string;
  assets: string;
  staging: string;
  trash: string;
}

export interface StagedFile extends FileIdentity {
  /** What callers keep and give back: "<generation>/<name>". */
  path: string;
  absolutePath: string;
}

export interface StreamStagingOptions {
  /** At most and without it `MAX_STREAM_STAGING_BYTES`. */
  maxBytes?: number;
  signal?: AbortSignal;
  /** Nobody else reads the pieces of the source. */
  ownsPieces?: boolean;
}

export type ProjectFileStorage = ReturnType<typeof createProjectFileStorage>;

/** Errors of the system whose text would show a path of this machine. */
const UNAVAILABLE_CODES = new Set(['ENOENT', 'EACCES', 'EPERM', 'ENOTDIR']);

export function createProjectFileStorage(projectRoot?: string, options: { projectsRoot?: string } = {}) {
  const projectsRoot = resolveProjectsRoot(projectRoot, options.projectsRoot);

  /** Creates nothing. */
  function roots(projectId: string): ProjectRoots {
    const project = ensureContained(projectsRoot, join(projectsRoot, requireProjectId(projectId)));
    const inProject = (name: string) => ensureContained(projectsRoot, join(project, name));
    return { project, assets: inProject('assets'), staging: inProject('staging'), trash: inProject('trash') };
  }

  function stage(projectId: string, fileName: string, bytes: Uint8Array): StagedFile {
    const size = bytes instanceof Uint8Array ? bytes.byteLength : 0;
    if (size < 1 || size > MAX_UPLOAD_BYTES) throw new Error('upload_size_invalid');
    const { path, absolutePath } = newStagingPlace(projectId, fileName);
    try {
      writeFileSync(absolutePath, bytes, { flag: 'wx' });
    } catch (error) {
      discardStaged(absolutePath);
      throw error;
    }
    return { path, absolutePath, size, sha256: sha256(bytes) };
  }

  /** For large results made on this machine. Nothing of a failed one stays on disk. */
  async function stageStream(
    projectId: string,
    fileName: string,
    source: ByteSource,
    { maxBytes = MAX_STREAM_STAGING_BYTES, ...options }: StreamStagingOptions = {},
  ): Promise<StagedFile & MeteredFile> {
    if (!isByteSource(source)) throw new Error('upload_source_invalid');
    if (!Number.isInteger(maxBytes) || maxBytes < 1 || maxBytes > MAX_STREAM_STAGING_BYTES) {
      throw new Error('upload_size_invalid');
    }
    const { path, absolutePath } = newStagingPlace(projectId, fileName);
    try {
      const written = await copyMetered(source, absolutePath, {
        maxBytes,
        tooLarge: 'upload_size_invalid',
        ...options,
      });
      if (written.size === 0) throw new Error('upload_size_invalid');
      return { path, absolutePath, ...written };
    } catch (error) {
      discardStaged(absolutePath);
      throw error;
    }
  }

  function newStagingPlace(projectId: string, fileName: string): { path: string; absolutePath: string } {
    const { project, staging } = roots(projectId);
    // A project that was deleted meanwhile gets no folder: its archive couldn't come back to that place.
    if (!existsSync(project)) throw new Error('project_not_found');
    const generation = randomUUID();
    const name = safeName(fileName);
    const folder = ensureContained(staging, join(staging, generation));
    mkdirSync(folder, { recursive: true });
    return { path: `${generation}/${name}`, absolutePath: ensureContained(staging, join(folder, name)) };
  }

  /** `generatedOutput` is for results of this machine's own services, never for what a page or a client uploads. */
  function resolveStaging(
    projectId: string,
    path: string,
    { generatedOutput }: { generatedOutput?: boolean } = {},
  ): string {
    const code = 'upload_staging_file_invalid';
    const target = resolveRelative(roots(projectId).staging, path, code);
    const found = controlledStat(target, code);
    const limit = generatedOutput === true ? MAX_STREAM_STAGING_BYTES : MAX_UPLOAD_BYTES;
    if (!found.isFile() || found.size < 1 || found.size > limit) throw new Error(code);
    return target;
  }

  const resolveTrash = (projectId: string, path: string): string =>
    existingFile(roots(projectId).trash, path, 'asset_trash_file_unavailable');

  const resolveAsset = (projectId: string, path: string): string =>
    existingFile(roots(projectId).assets, path, 'asset_file_unavailable');

  /** A file that this process may not read counts as an error, not as missing: it would be forgotten, not removed. */
  function assetFileState(projectId: string, artifactPath: string): { path: string; present: boolean } {
    const code = 'asset_file_unavailable';
    const path = controlledTarget(roots(projectId).assets, artifactPath, code);
    try {
      return { path, present: lstatSync(path, { throwIfNoEntry: false })?.isFile() ?? false };
    } catch (error) {
      throw named(error, code);
    }
  }

  function removeStaging(projectId: string, path: string): void {
    const { staging } = roots(projectId);
    const target = resolveRelative(staging, path);
    rmSync(target, { force: true });
    if (dirname(target) !== staging) removeEmptyFolder(dirname(target));
  }

  return Object.freeze({
    projectsRoot,
    roots,
    stage,
    stageStream,
    resolveStaging,
    resolveTrash,
    resolveAsset,
    assetFileState,
    removeStaging,
    hashFile,
    readText,
    replaceText,
    safeName,
    MAX_UPLOAD_BYTES,
    MAX_STREAM_STAGING_BYTES,
  });
}

/** A full disk must not keep what it had no room for. */
function discardStaged(path: string): void {
  discardFile(path);
  removeEmptyFolder(dirname(path));
}

/**
 * Of a path that was resolved before. Who reads a text may write it back: another encoding, read as this one, would lose
 * its letters for good. A byte-order mark stays.
 */
function readText(target: string): string {
  const found = lstatSync(target);
  if (!found.isFile() || found.size > TEXT_LIMIT_BYTES) throw new Error('file_text_size_invalid');
  try {
    return new TextDecoder('utf-8', { fatal: true, ignoreBOM: true }).decode(readFileSync(target));
  } catch (cause) {
    if (!(cause instanceof TypeError)) throw cause;
    throw new Error('file_text_encoding_invalid', { cause });
  }
}

/**
 * Writes beside the target, which stays as it is: the caller renames the temporary into place, or removes it. A power cut
 * takes nothing of it back.
 */
function replaceText(target: string, content: unknown): { bytes: Uint8Array; temporary: string } {
  const bytes = Buffer.from(String(content ?? ''), 'utf8');
  if (bytes.length > TEXT_LIMIT_BYTES) throw new Error('file_text_size_invalid');
  const temporary = `${target}.${randomUUID()}.tmp`;
  writeFlushedFileSync(temporary, bytes, 'wx');
  return { bytes, temporary };
}

function existingFile(root: string, path: string, code: string): string {
  const target = controlledTarget(root, path, code);
  if (!controlledStat(target, code).isFile()) throw new Error(code);
  return target;
}

function controlledTarget(root: string, path: string, code: string): string {
  return isAbsolute(String(path ?? ''))
    ? ensureContained(root, path, code)
    : resolveRelative(root, path, code);
}

function resolveRelative(root: string, path: string, code?: string): string {
  const segments = String(path ?? '')
    .replaceAll('\\', '/')
    .split('/');
  if (segments[0] === '' || segments.includes('..')) throw new Error('file_relative_path_invalid');
  return ensureContained(root, join(root, ...segments), code);
}

function controlledStat(target: string, code: string): Stats {
  try {
    return lstatSync(target);
  } catch (error) {
    throw named(error, code);
  }
}

function named(error: unknown, code: string): unknown {
  return UNAVAILABLE_CODES.has(errorCode(error) ?? '') ? new Error(code, { cause: error }) : error;
}

/** One that holds something stays. */
function removeEmptyFolder(folder: string): void {
  try {
    rmdirSync(folder);
  } catch {
    // A later file of the same upload still lies there, or nothing ever did.
  }
}
