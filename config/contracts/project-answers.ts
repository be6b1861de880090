// What the project store takes and answers; every process that talks to it shares these records.
import type { CanvasDocument } from './canvas-document.ts';
import type { DocumentDelta } from './transfer/document-delta.ts';

/** The state of one canvas of a project at one revision of the project's clock. */
export interface ProjectSnapshot {
  projectId: string;
  revision: number;
  document: CanvasDocument;
  updatedAt: number;
  currentCanvasId?: string;
  canvasRevision?: number;
  healed?: boolean;
  /** What is answered is an older state, since the newer one was damaged. */
  restored?: RestoredState;
}

export interface RestoredState {
  /** When this state was stored; null for an empty one, when nothing else could be read. */
  from: number | null;
}

export interface StoreWriteResult {
  ok: true;
  projectId: string;
  revision: number;
  document: CanvasDocument;
  updatedAt: number;
  ledgerId?: number;
  idempotent?: true;
}

/** The answer to a write that leaves every canvas as it is. */
export interface RecordedWrite {
  ok: true;
  projectId: string;
  revision: number;
  ledgerId: number;
}

/** A write that was refused with nothing changed. */
export interface WriteRefusal<Code extends string = string> {
  ok: false;
  error: Code;
  current: ProjectSnapshot;
}

export type RevisionConflict = WriteRefusal<'revision_conflict'>;

export interface CanonicalPatchOperation {
  op: 'add' | 'replace' | 'remove';
  path: string;
  value?: unknown;
  /** For the whole document, in place of its value: how it comes from the one before. */
  delta?: DocumentDelta;
}

export interface CanvasTransaction {
  expectedRevision: number;
  expectedCanvasDocumentHash?: string;
  expectedDocumentHash?: string;
  document: CanvasDocument;
  action?: string;
  summary?: string;
  payload?: unknown;
  pluginStorageCopies?: { sourceNodeId: string; cloneNodeId: string; pluginId: string }[];
  textDocumentWrites?: Record<string, unknown>[];
  transientPresentation?: boolean;
  canvasId?: string;
  canvasUpdate?: Record<string, unknown>;
}

export interface CanonicalPatchRequest {
  expectedRevision: number;
  expectedCanvasDocumentHash?: string;
  patch: CanonicalPatchOperation[];
  action?: string;
  summary?: string;
  payload?: Record<string, unknown>;
  canvasId?: string;
}

export type CanonicalPatchAnswer =
  (StoreWriteResult & { canonicalPatch: CanonicalPatchOperation[] }) | RevisionConflict;

export interface LedgerEntry {
  id: number;
  revision: number;
  action: string;
  summary: string;
  payload: unknown;
  createdAt: number;
}

/** Announced once for every write, with the document at the revision it names. */
export interface ProjectChangeEvent {
  projectId: string;
  kind: string;
  revision: number;
  canvasId: string;
  /** Absent, with its time, only for a project that has no first document yet. */
  document?: CanvasDocument;
  updatedAt?: number;
  ledgerId?: number;
  idempotent?: true;
  [detail: string]: unknown;
}

export interface ProjectSummary {
  projectId: string;
  title?: string;
  groupName?: string | null;
  revision?: number;
  createdAt?: number;
  updatedAt?: number;
  schemaVersion?: number;
  canonicalCanvasId?: string;
  unavailable?: true;
  error?: string;
}

export interface ProjectArchiveAnswer {
  ok: true;
  projectId: string;
  archivePath: string;
  fileCount: number;
  bytes: number;
}

export interface ProjectFileExport {
  ok: true;
  projectId: string;
  revision: number;
  fileName: string;
  content: string;
  bytes: number;
  /** Assets whose content the file doesn't bring. */
  missingAssetCount: number;
  /** What its user has written in chats goes along. */
  holdsChats?: boolean;
  /** Text files that are in it whole, though no canvas shows them any more. */
  unseenTexts?: string[];
  /** Older chats that no longer fit. */
  omittedChatCount?: number;
  /** Damaged chats. */
  unreadableChatCount?: number;
}

export interface ProjectFileImport extends ProjectSnapshot {
  ok: true;
  currentCanvasId: string;
  canvases: { canvasId: string; displayName: string; pinned: boolean; createdAt: number }[];
  missingAssetCount: number;
}

export interface BackupDirectory {
  ok: true;
  /** Empty for the default folder as long as no project is named. */
  directory: string;
  isDefault: boolean;
}

export interface ProjectBackup extends Omit<ProjectFileExport, 'content'> {
  directory: string;
  filePath: string;
}

export type ProjectMoved =
  | { ok: true; projectId: string; idempotent: true }
  | { ok: true; projectId: string; previousProjectId: string; revision: number; assetDirectory: string };

export interface ProjectQuarantined {
  ok: true;
  format: string;
  version: number;
  quarantineId: string;
  projectId: string;
  reason: string;
  quarantinedAt: number;
}

export interface DeletedProject {
  deletionId: string;
  projectId: string;
  title: string;
  groupName: string | null;
  deletedAt: number;
  revision: number;
}

export interface CanvasDirectoryEntry {
  canvasId: string;
  displayName: string;
  /** True for the one canvas that lives as long as its project. */
  isDefault: boolean;
  pinned?: boolean;
  createdAt?: number | null;
  updatedAt?: number | null;
}

export interface CanvasMoved {
  projectId: string;
  targetProjectId: string;
  canvas: CanvasDirectoryEntry;
  moved: true;
}

export interface CanvasList {
  projectId: string;
  canvases: CanvasDirectoryEntry[];
  defaultCanvasId: string;
  currentCanvasId: string;
}

export interface CanvasHistoryState {
  projectId: string;
  canUndo: boolean;
  canRedo: boolean;
  pastCount: number;
  futureCount: number;
  /** The canvas after the steps that were asked about. */
  leadsTo?: CanvasDocument;
}

/** A canvas as a window shows it. Its `revision` and `canvasRevision` are the basis of the write that activates it. */
export interface OpenedCanvas {
  projectId: string;
  canvasId: string;
  isDefault: boolean;
  displayName: string;
  document: CanvasDocument;
  revision: number;
  canvasRevision: number;
  currentCanvasId: string;
  restored?: RestoredState;
}

export type ProjectDeletion =
  | { ok: true; projectId: string; deletedAt: number; permanent: true; revision?: number }
  | { ok: false; error: 'revision_conflict'; current: { projectId: string; revision: number } };

export interface ProjectReadModels {
  revision: number;
  assets: Record<string, Record<string, unknown> & { referenceCount: number }>;
  generation: Record<string, Record<string, unknown>>;
  assetFolders: unknown[];
  assetFolderAssignments: Record<string, unknown>;
}
