// Every file that anything in a project can still name: its canvases and their steps of undo, plug-ins, tasks, agents and
// the copies from which a damaged database is recovered. One name too many only costs disk space.
import { lstatSync, readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { isObject, type JsonObject, listOf } from '../../../config/contracts/json-values.ts';
import { comparablePath } from '../../files/contained-path.ts';
import { canvasesDirectory } from '../canvases/canvas-directory.ts';
import { readCanvasHistory } from '../canvases/canvas-history.ts';
import { storedCanvasSnapshotRows } from '../canvases/canvas-snapshots.ts';
import { fileContentVersionPath, fileContentVersions } from '../canvases/file-content-versions.ts';
import { requireSnapshot } from '../canvases/snapshots.ts';
import {
  isProjectRecoverySnapshot,
  openProjectDatabase,
  RECOVERY_FOLDER,
} from '../database/database-image.ts';
import type { ProjectDatabase } from '../database/engine.ts';
import { MAX_PAYLOAD_BYTES } from '../database/packed-steps.ts';
import type { ProjectStore } from '../projects/project-store.ts';
import { namedFile } from './named-files.ts';

/**
 * Folders below the project whose JSON files may name media. Those that do not exist are passed
 * over.
 */
const SESSION_FOLDERS = ['sessions/active', 'sessions/archived', 'sessions/project/controller-objects'];
/**
 * Sixty-four hex digits and .json make 69 characters, which is why walkFiles tests the last 69 of
 * a path.
 */
const PAYLOAD_NAME = /^([0-9a-f]{64})\.json$/;

/** Systems that keep one file for two spellings must not lose it to the other one. */
export const gcPathKey = comparablePath;

/**
 * Goes through objects and lists to any depth and adds each value that names a file. The set
 * belongs to the caller and is added to, so several sources can be gathered into one.
 */
export function gcCollectReferencedPaths(value: unknown, keys: Set<string>): void {
  const path = namedFile(value);
  if (path) keys.add(gcPathKey(path));
  else if (typeof value === 'object' && value !== null) {
    for (const member of Object.values(value)) gcCollectReferencedPaths(member, keys);
  }
}

/** Fails on whatever can't be read: what it says might be the one thing that keeps a file. */
export function filesInUse(store: ProjectStore): Set<string> {
  const keys = new Set<string>();
  const { db } = store.image;
  // Of an asset row, the artifact path and the url count here. Rows with malformed JSON are left
  // out by the query, so the parse below does not fail on them.
  for (const { text } of db.all<{ text: string }>(
    'SELECT metadata_json AS text FROM assets WHERE json_valid(metadata_json)',
  )) {
    const asset: unknown = JSON.parse(text);
    if (isObject(asset))
      for (const value of [asset.artifactPath, asset.url]) gcCollectReferencedPaths(value, keys);
  }
  // Covers the canvas this store addresses. The other canvases come in through
  // collectProjectMediaGcRoots below.
  const { past, future } = readCanvasHistory(store);
  for (const document of [requireSnapshot(store).stored.document, ...past, ...future]) {
    gcCollectReferencedPaths(document, keys);
    // These paths are worked out from the version, so the search through the document may not meet
    // them as text.
    for (const version of fileContentVersions(document) ?? [])
      keys.add(gcPathKey(fileContentVersionPath(store, version)));
  }
  collectProjectMediaGcRoots(store, keys);
  return keys;
}

export function collectProjectMediaGcRoots(store: ProjectStore, keys: Set<string>): void {
  // Names of payload files already followed. Shared ones are read once, and references that lead
  // back to each other come to an end.
  const read = new Set<string>();

  // Like gcCollectReferencedPaths, but also follows references to contents that were moved out
  // into payload files. Single values are passed on to that function.
  const walk = (value: unknown): void => {
    if (typeof value !== 'object' || value === null) {
      gcCollectReferencedPaths(value, keys);
      return;
    }
    // An object with a filePayload object stands for contents kept elsewhere. Those contents are
    // walked in its place, not its own members.
    const reference = isObject(value) && isObject(value.filePayload) ? value.filePayload : undefined;
    if (!reference) {
      for (const member of Object.values(value)) walk(member);
    } else if (!read.has(nameOf(reference))) {
      // Noted before the contents are walked, or a payload that refers to itself would recurse
      // without end. The name is the digest alone, or the digest with writtenAt if that is set, so
      // the same digest written at two places is followed for each.
      read.add(nameOf(reference));
      walk(store.payloadFiles.read(JSON.stringify(value)));
    }
  };

  /** One file names others for who was written where the project lay once. */
  const nameOf = ({ sha256, writtenAt }: JsonObject) =>
    writtenAt ? JSON.stringify([sha256, writtenAt]) : String(sha256);

  // Takes a file or a whole folder. A missing path, or a file that is not JSON, ends without
  // effect.
  const walkFiles = (path: string): void => {
    const found = lstatSync(path, { throwIfNoEntry: false });
    // Links are refused outright, since following one would lead out of the project and skipping
    // one could lose a name that keeps a file.
    if (found?.isSymbolicLink()) throw new Error('project_payload_symlink_forbidden');
    if (found?.isDirectory()) for (const name of readdirSync(path)) walkFiles(join(path, name));
    if (!found?.isFile() || !path.endsWith('.json')) return;
    const digest = PAYLOAD_NAME.exec(path.slice(-69))?.[1];
    // The file was already followed through a reference, or met before under another folder.
    if (digest && read.has(digest)) return;
    // The size is checked before the file is read, so an oversized one is not loaded into memory.
    if (found.size > MAX_PAYLOAD_BYTES) throw new Error('project_payload_file_invalid');
    if (digest) read.add(digest);
    walk(JSON.parse(readFileSync(path, 'utf8')));
  };

  // Takes the stored text of undo or redo. Besides the entry's own contents, its content versions
  // count, as their paths are worked out and not written down.
  const walkHistory = (text: string): void => {
    for (const entry of listOf(JSON.parse(text))) {
      walk(entry);
      const versions = isObject(entry) ? listOf(entry.fileContentVersions) : [];
      for (const version of versions) keys.add(gcPathKey(fileContentVersionPath(store, version)));
    }
  };

  // Takes the database as a parameter because it serves both the open project and the recovery
  // images below.
  const walkCanvases = (db: ProjectDatabase): void => {
    for (const { document, past, future } of storedCanvasSnapshotRows(db)) {
      walk(JSON.parse(document));
      for (const history of [past, future]) walkHistory(history);
    }
  };

  const { db } = store.image;
  for (const folder of SESSION_FOLDERS) walkFiles(join(store.projectDirectory, folder));
  walkCanvases(db);
  const canvases = canvasesDirectory(store.projectsRoot, store.projectId);
  if (lstatSync(canvases, { throwIfNoEntry: false })) {
    // Unlike in the asset purge, index.json is read here too: an extra name merely keeps a file
    // longer.
    for (const name of readdirSync(canvases)) if (name.endsWith('.json')) walkFiles(join(canvases, name));
  }
  for (const { text } of db.all<{ text: string }>(
    `SELECT value_json AS text FROM plugin_node_storage_entries
     UNION ALL SELECT state_json FROM generation_tasks`,
  )) {
    walk(JSON.parse(text));
  }
  // A recovered database must still find its media, so whatever these copies name is kept, even if
  // the present project has forgotten it.
  for (const path of recoveryImages(store)) {
    const image = openProjectDatabase(readFileSync(path));
    try {
      // The images are also asked for the tables snapshots and canvas_history, whose documents and
      // steps are separate from the canvas rows that walkCanvases reads.
      for (const { text } of image.all<JsonObject>('SELECT document_json AS text FROM snapshots')) {
        walk(JSON.parse(String(text)));
      }
      for (const { past, future } of image.all<JsonObject>(
        'SELECT past_json AS past, future_json AS future FROM canvas_history',
      )) {
        for (const history of [past, future]) walkHistory(String(history));
      }
      walkCanvases(image);
    } finally {
      // Closed even if something in the image can't be parsed; the error still reaches the caller
      // and stops the collection.
      image.close();
    }
  }
}

/**
 * Lists the recovery copies, or none if their folder is missing. All paths are checked before the
 * caller opens the first one, and a single link among them fails the whole collection.
 */
function recoveryImages({ projectDirectory }: ProjectStore): string[] {
  const folder = join(projectDirectory, RECOVERY_FOLDER);
  if (!lstatSync(folder, { throwIfNoEntry: false })) return [];
  const paths = readdirSync(folder)
    .filter(isProjectRecoverySnapshot)
    .map((name) => join(folder, name));
  if (paths.some((path) => lstatSync(path).isSymbolicLink()))
    throw new Error('project_payload_symlink_forbidden');
  return paths;
}
