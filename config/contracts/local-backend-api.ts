// The backend object `window.localBackend`, as the page sees it: the host's bridge in the desktop, the HTTP
// client in a plain browser. Methods take one record and answer a promise.
import type { CanvasDocument } from './canvas-document.ts';
import type {
  CanonicalPatchAnswer,
  CanonicalPatchRequest,
  CanvasDirectoryEntry,
  CanvasHistoryState,
  CanvasList,
  CanvasTransaction,
  LedgerEntry,
  OpenedCanvas,
  ProjectChangeEvent,
  ProjectDeletion,
  ProjectSnapshot,
  ProjectSummary,
  RevisionConflict,
  StoreWriteResult,
  WriteRefusal,
} from './project-answers.ts';

interface InProject {
  projectId?: string;
}

interface OnCanvas extends InProject {
  canvasId?: string;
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
  projectCoverAssets(payload: { projectId: string }): Promise<{ assetId: string }[]>;
  projectDelete(payload: { projectId: string; expectedRevision?: number }): Promise<ProjectDeletion>;
  projectDiagnostics(payload?: InProject): Promise<Record<string, unknown> & { revision: number }>;
  projectLedger(payload?: InProject & { limit?: number }): Promise<LedgerEntry[]>;
  projectTransact(payload: OnCanvas & CanvasTransaction): Promise<StoreWriteResult | RevisionConflict>;
  projectCanonicalPatch(payload: OnCanvas & CanonicalPatchRequest): Promise<CanonicalPatchAnswer>;
  projectCanvasHistoryState(payload: OnCanvas): Promise<CanvasHistoryState>;
  projectCanvasHistoryStep(
    payload: OnCanvas & { action: 'undo' | 'redo'; expectedRevision: number },
  ): Promise<(StoreWriteResult & { history: CanvasHistoryState }) | WriteRefusal>;
  projectCanvasList(payload: InProject): Promise<CanvasList>;
  projectCanvasCreate(
    payload: InProject & { canvasId: string; displayName?: string },
  ): Promise<{ projectId: string; canvas: CanvasDirectoryEntry }>;
  projectCanvasRename(
    payload: OnCanvas & { displayName: string },
  ): Promise<{ projectId: string; canvas: CanvasDirectoryEntry; renamed: boolean }>;
  projectCanvasDelete(payload: OnCanvas): Promise<{ projectId: string; canvasId: string; deleted: true }>;
  projectCanvasPin(
    payload: OnCanvas & { pinned?: boolean },
  ): Promise<{ projectId: string; canvas: CanvasDirectoryEntry }>;
  projectCanvasOpen(payload: OnCanvas & { activate?: boolean }): Promise<OpenedCanvas>;
  projectTextDocumentRead(payload: OnCanvas & Record<string, unknown>): Promise<Record<string, unknown>>;
  projectTextDocumentWrite(payload: OnCanvas & Record<string, unknown>): Promise<Record<string, unknown>>;
  /** A client that asks for each project's changes by itself needs to know which one is meant. */
  onProjectChanged(listener: (event: ProjectChangeEvent) => void, projectId?: string): () => void;
}

export interface LocalBackend extends Partial<ProjectMethods> {
  authorityDescriptor?: { desktopAuthority?: boolean; [detail: string]: unknown };
  runtimeKind?: string;
  agentBridgeOrigin?: string;
  // biome-ignore lint/suspicious/noExplicitAny: some 300 methods, each with records of its own service
  [member: string]: any;
}
