// "canvases/index.json": the names, pins and dates of a project's canvases, and the last switch between them. Beside
// it lies a file for each canvas with a copy of its document. Works on files alone; writers hold the project's lock.
import { existsSync, mkdirSync, readFileSync, statSync } from 'node:fs';
import { dirname, join } from 'node:path';
import type { CanvasDocument } from '../../../config/contracts/canvas-document.ts';
import { PROJECT_ID } from '../../../config/contracts/identifiers.ts';
import {
  isFiniteNumber,
  isNonBlank,
  isObject,
  type JsonObject,
  objectOf,
  parsedJson,
} from '../../../config/contracts/json-values.ts';
import { replaceFileSync } from '../../files/atomic-file.ts';
import { ensureContained } from '../../files/contained-path.ts';
import { isAccessError } from '../../files/error-code.ts';
import { optionalBytes } from '../../files/optional-file.ts';

export const MAX_DISPLAY_NAME = 120;
const DEFAULT_DISPLAY_NAME = '画布1';

export interface CanvasDirectoryEntry {
  canvasId: string;
  displayName: string;
  isDefault: false;
  pinned: boolean;
  /** Absent in entries of older versions. */
  createdAt?: number;
  /** Rises with every change of the entry. */
  updatedAt: number;
}

/** The project's own canvas, which lives as long as the project and so has no entry. */
export interface DefaultCanvasRecord {
  canvasId: string;
  displayName: string;
  isDefault: true;
  pinned?: boolean;
  createdAt: number | null;
  updatedAt: number | null;
}

export interface CanvasDirectoryIndex {
  /** In the order of their creation. */
  canvases: CanvasDirectoryEntry[];
  defaultCanvas?: Partial<DefaultCanvasRecord>;
  currentCanvasId?: string;
  previousCanvasId?: string;
  transitionRevision?: number;
  /** Whether a switch took effect is told by the database's active canvas, not by revisions. */
  transitionIdentityRequired?: true;
  [member: string]: unknown;
}

export function canvasesDirectory(projectsRoot: string, projectId: string): string {
  return join(projectsRoot, projectId, 'canvases');
}

/** For showing the list: a file that can't be read shows no further canvases. */
export function readIndex(projectsRoot: string, projectId: string): CanvasDirectoryIndex {
  try {
    return requireIndex(projectsRoot, projectId);
  } catch {
    return { canvases: [] };
  }
}

/** The list, unless it is missing or damaged. One that is only out of reach for a moment fails. */
export function wholeIndex(projectsRoot: string, projectId: string): CanvasDirectoryIndex | undefined {
  if (!existsSync(indexPath(projectsRoot, projectId))) return undefined;
  try {
    return requireIndex(projectsRoot, projectId);
  } catch (error) {
    if (isAccessError(error)) throw error;
    return undefined;
  }
}

/** For every decision and every change. Only a missing file is an empty one: a damaged one would lose its canvases. */
export function requireIndex(projectsRoot: string, projectId: string): CanvasDirectoryIndex {
  return readIndexFile(indexPath(projectsRoot, projectId));
}

/** The list as it was last written; empty when that can't be read either. */
export function readIndexCopy(projectsRoot: string, projectId: string): CanvasDirectoryIndex {
  try {
    return readIndexFile(copyPath(projectsRoot, projectId));
  } catch {
    return { canvases: [] };
  }
}

function readIndexFile(path: string): CanvasDirectoryIndex {
  const bytes = optionalBytes(path);
  if (!bytes) return { canvases: [] };
  const index = parsedJson(bytes.toString('utf8'));
  const { canvases = [] } = isObject(index) ? index : { canvases: null };
  if (!Array.isArray(canvases) || !canvases.every(namesCanvas)) throw new Error('canvas_directory_corrupt');
  return { ...objectOf(index), canvases };
}

function namesCanvas(entry: unknown): entry is CanvasDirectoryEntry {
  return isObject(entry) && typeof entry.canvasId === 'string' && PROJECT_ID.test(entry.canvasId);
}

export function readCanvasDocument(path: string, canvasId: string): CanvasDocument {
  try {
    return JSON.parse(readFileSync(path, 'utf8')) as CanvasDocument;
  } catch (cause) {
    throw Object.assign(new Error('canvas_document_corrupt', { cause }), { canvasId });
  }
}

export function updateCanvasDirectoryIndex(
  projectsRoot: string,
  projectId: string,
  operation: string,
  payload: JsonObject,
): { projectId: string; canvasId: string; operation: string } {
  const index = requireIndex(projectsRoot, projectId);
  const canvas = objectOf(payload.canvas);
  const canvasId = requireCanvasId(payload.canvasId ?? canvas.canvasId);
  const changed = changeIndex(index, projectId, canvasId, operation, payload);
  if (changed !== index) writeIndex(projectsRoot, projectId, changed);
  return { projectId, canvasId, operation };
}

function changeIndex(
  index: CanvasDirectoryIndex,
  projectId: string,
  canvasId: string,
  operation: string,
  payload: JsonObject,
): CanvasDirectoryIndex {
  const entry = index.canvases.find((listed) => listed.canvasId === canvasId);
  switch (operation) {
    case 'create':
      if (entry) throw new Error('canvas_already_exists');
      return { ...index, canvases: [...index.canvases, payload.canvas as CanvasDirectoryEntry] };
    case 'remove': {
      if (!entry) throw new Error('canvas_not_found');
      const { metadataFingerprint } = payload;
      if (metadataFingerprint !== undefined && metadataFingerprint !== JSON.stringify(entry)) {
        throw new Error('canvas_directory_conflict');
      }
      const canvases = index.canvases.filter((listed) => listed !== entry);
      if (index.currentCanvasId !== canvasId && index.previousCanvasId !== canvasId)
        return { ...index, canvases };
      const { previousCanvasId: _, transitionRevision: _r, transitionIdentityRequired: _i, ...rest } = index;
      return { ...rest, canvases, currentCanvasId: projectId };
    }
    case 'open':
      if (canvasId !== projectId && !entry) throw new Error('canvas_not_found');
      if (payload.previousCanvasId === canvasId) return index;
      return {
        ...index,
        currentCanvasId: canvasId,
        previousCanvasId: payload.previousCanvasId as string,
        transitionRevision: payload.transitionRevision as number,
        transitionIdentityRequired: true,
      };
    default:
      throw new Error('canvas_directory_operation_invalid');
  }
}

export function renameCanvas(projectsRoot: string, projectId: string, payload: JsonObject) {
  const canvasId = requireCanvasId(payload.canvasId);
  const displayName = requireDisplayName(payload.displayName);
  const index = requireIndex(projectsRoot, projectId);
  const record = requireRecord(projectsRoot, projectId, index, canvasId);
  if (record.displayName === displayName) return { projectId, canvas: record, renamed: false };
  const canvas = storeRecord(projectsRoot, projectId, index, { ...record, displayName });
  return { projectId, canvas, renamed: true };
}

/** Without `pinned` the pin is turned over. */
export function pinCanvas(projectsRoot: string, projectId: string, payload: JsonObject) {
  const canvasId = requireCanvasId(payload.canvasId);
  const index = requireIndex(projectsRoot, projectId);
  const record = requireRecord(projectsRoot, projectId, index, canvasId);
  const pinned = payload.pinned === undefined ? !record.pinned : Boolean(payload.pinned);
  return { projectId, canvas: storeRecord(projectsRoot, projectId, index, { ...record, pinned }) };
}

/** When a canvas was made, for entries of every age. */
export function resolveCanvasCreatedAt(
  projectsRoot: string,
  projectId: string,
  { canvasId, createdAt, updatedAt }: CanvasDirectoryEntry,
): number | null {
  if (isFiniteNumber(createdAt)) return createdAt;
  const file = join(canvasesDirectory(projectsRoot, projectId), `${canvasId}.json`);
  return birthTime(file) ?? (isFiniteNumber(updatedAt) ? updatedAt : null);
}

export function defaultCanvasRecord(
  projectsRoot: string,
  projectId: string,
  { defaultCanvas }: CanvasDirectoryIndex,
): DefaultCanvasRecord {
  const stored = objectOf(defaultCanvas);
  const { displayName, createdAt, updatedAt } = stored;
  return {
    ...stored,
    canvasId: projectId,
    displayName: isNonBlank(displayName) ? displayName.trim() : DEFAULT_DISPLAY_NAME,
    isDefault: true,
    createdAt: isFiniteNumber(createdAt) ? createdAt : birthTime(join(projectsRoot, projectId)),
    updatedAt: isFiniteNumber(updatedAt) ? updatedAt : null,
  };
}

export function emptyCanvasDocument(): CanvasDocument {
  return {
    version: 10,
    title: '',
    settings: {},
    nodes: [],
    edges: [],
    viewport: { x: 0, y: 0, zoom: 1 },
    canvasMode: 'freeform',
    canvasLocked: false,
    hiddenAssetIds: [],
    lastModified: Date.now(),
  };
}

export function requireCanvasId(value: unknown): string {
  const canvasId = String(value ?? '').trim();
  if (!PROJECT_ID.test(canvasId)) throw new Error('canvas_id_invalid');
  return canvasId;
}

/** A longer name is cut, never refused. */
export function requireDisplayName(value: unknown): string {
  const displayName = String(value ?? '')
    .trim()
    .slice(0, MAX_DISPLAY_NAME);
  if (displayName === '') throw new Error('canvas_display_name_required');
  return displayName;
}

function requireRecord(
  projectsRoot: string,
  projectId: string,
  index: CanvasDirectoryIndex,
  canvasId: string,
): CanvasDirectoryEntry | DefaultCanvasRecord {
  if (canvasId === projectId) return defaultCanvasRecord(projectsRoot, projectId, index);
  const entry = index.canvases.find((listed) => listed.canvasId === canvasId);
  if (!entry) throw new Error('canvas_not_found');
  return entry;
}

function storeRecord(
  projectsRoot: string,
  projectId: string,
  index: CanvasDirectoryIndex,
  record: CanvasDirectoryEntry | DefaultCanvasRecord,
): CanvasDirectoryEntry | DefaultCanvasRecord {
  const changed = { ...record, updatedAt: Math.max(Date.now(), (record.updatedAt ?? 0) + 1) };
  writeIndex(
    projectsRoot,
    projectId,
    changed.isDefault
      ? { ...index, defaultCanvas: changed }
      : {
          ...index,
          canvases: index.canvases.map((entry) => (entry.canvasId === changed.canvasId ? changed : entry)),
        },
  );
  return changed;
}

export function writeIndex(projectsRoot: string, projectId: string, index: CanvasDirectoryIndex): void {
  const path = indexPath(projectsRoot, projectId);
  const text = JSON.stringify(index, null, 2);
  mkdirSync(dirname(ensureContained(projectsRoot, path)), { recursive: true });
  replaceFileSync(path, text, `${path}.tmp-${process.pid}`);
  try {
    replaceFileSync(copyPath(projectsRoot, projectId), text);
  } catch {
    // The list is written; without its copy it could only be made anew without names.
  }
}

export function indexPath(projectsRoot: string, projectId: string): string {
  return join(canvasesDirectory(projectsRoot, projectId), 'index.json');
}

function copyPath(projectsRoot: string, projectId: string): string {
  // No canvas can have this name.
  return join(canvasesDirectory(projectsRoot, projectId), 'index.copy.json');
}

/** Nothing where the file system keeps no such time. */
function birthTime(path: string): number | null {
  try {
    return Math.round(statSync(path).birthtimeMs) || null;
  } catch {
    return null;
  }
}
