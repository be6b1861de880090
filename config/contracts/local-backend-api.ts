// The backend object `window.localBackend`, as the page sees it: the host's bridge in the desktop, the HTTP
// client in a plain browser. Methods take one record and answer a promise.
import type { CanvasDocument } from './canvas-document.ts';
import type {
  CanonicalPatchAnswer,
  CanonicalPatchRequest,
  CanvasTransaction,
  LedgerEntry,
  ProjectChangeEvent,
  ProjectSnapshot,
  ProjectSummary,
  RevisionConflict,
  StoreWriteResult,
  WriteRefusal,
} from './project-answers.ts';

export interface CanvasDirectoryEntry {
  canvasId: string;
  displayName: string;
  createdAt?: number;
  updatedAt?: number;
  pinned?: boolean;
}

export interface CanvasList {
  projectId: string;
  canvases: CanvasDirectoryEntry[];
  defaultCanvasId: string;
  currentCanvasId: string;
}

interface InProject {
  projectId?: string;
}

interface OnCanvas extends InProject {
  canvasId?: string;
}

export interface CanvasHistoryState {
  canUndo: boolean;
  canRedo: boolean;
  [detail: string]: unknown;
}

/** The methods whose records are settled; every other one takes and answers what its service says. */
export interface ProjectMethods {
  projectList(): Promise<ProjectSummary[]>;
  projectOpen(payload: { projectId: string; canvasId?: string }): Promise<ProjectSnapshot>;
  projectCreate(payload: { projectId: string; initialDocument: CanvasDocument }): Promise<ProjectSnapshot>;
  projectBootstrap(payload: InProject & { initialDocument: CanvasDocument }): Promise<ProjectSnapshot>;
  projectRename(payload: {
    projectId: string;
    displayName: string;
    expectedRevision: number;
  }): Promise<StoreWriteResult | RevisionConflict>;
  projectDelete(payload: { projectId: string; expectedRevision?: number }): Promise<unknown>;
  projectDiagnostics(payload?: InProject): Promise<Record<string, unknown> & { revision: number }>;
  projectLedger(payload?: InProject & { limit?: number }): Promise<LedgerEntry[]>;
  projectTransact(payload: OnCanvas & CanvasTransaction): Promise<StoreWriteResult | RevisionConflict>;
  projectCanonicalPatch(payload: OnCanvas & CanonicalPatchRequest): Promise<CanonicalPatchAnswer>;
  projectCanvasHistoryState(payload: OnCanvas): Promise<CanvasHistoryState>;
  projectCanvasHistoryStep(
    payload: OnCanvas & { direction: 'undo' | 'redo'; expectedRevision: number },
  ): Promise<StoreWriteResult | WriteRefusal>;
  projectCanvasList(payload: InProject): Promise<CanvasList>;
  projectCanvasCreate(
    payload: InProject & { canvasId: string; displayName?: string },
  ): Promise<{ projectId: string; canvas: CanvasDirectoryEntry }>;
  projectCanvasRename(payload: OnCanvas & { displayName: string }): Promise<unknown>;
  projectCanvasDelete(payload: OnCanvas): Promise<unknown>;
  projectCanvasPin(payload: OnCanvas & { pinned?: boolean }): Promise<unknown>;
  projectCanvasOpen(payload: OnCanvas & { activate?: boolean }): Promise<Record<string, unknown>>;
  projectTextDocumentRead(payload: OnCanvas & Record<string, unknown>): Promise<Record<string, unknown>>;
  projectTextDocumentWrite(payload: OnCanvas & Record<string, unknown>): Promise<Record<string, unknown>>;
  onProjectChanged(listener: (event: ProjectChangeEvent) => void): () => void;
}

export interface LocalBackend extends Partial<ProjectMethods> {
  authorityDescriptor?: { desktopAuthority?: boolean; [detail: string]: unknown };
  runtimeKind?: string;
  agentBridgeOrigin?: string;
  // biome-ignore lint/suspicious/noExplicitAny: some 300 methods, each with records of its own service
  [member: string]: any;
}
