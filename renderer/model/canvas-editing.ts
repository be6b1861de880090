import type { AssetPromotion } from '../../config/contracts/asset-operations.ts';
import type { CanvasDocument, CanvasViewport, Point } from '../../config/contracts/canvas-document.ts';
import type { ProjectSnapshot, StoreWriteResult } from '../../config/contracts/project-answers.ts';
import type { ImportOutcome } from './importing/import-batches.ts';
import type { ImportBasis, ImportedFile } from './importing/imported-files.ts';

/** How one edit is named in the project's history. */
export interface CanvasEditIntent {
  action: string;
  summary: string;
  payload?: Record<string, unknown>;
}

/** How the host moves the view when the user asks for it. */
export interface CanvasNavigation {
  handleFitToAll(): void;
  handleFocusNode(nodeId: string): void;
  handleZoomIn(): void;
  handleZoomOut(): void;
  handleZoomTo(zoom: number): void;
}

/** What the store answers to a write of its own; a conflict tells the newer state, or at least its number. */
export type StoredWrite =
  StoreWriteResult | { ok: false; error: string; current?: ProjectSnapshot; currentRevision?: number };

/** What the canvas store offers the canvas view. */
export interface CanvasEditing {
  readonly projectId: string;
  readonly canvasId: string;
  subscribe(listener: () => void): () => void;
  /** Immutable; an unchanged node stays the same object. */
  getDocument(): CanvasDocument;
  /** False when the updater answers the document it was given, or the edit was refused. */
  updateCanvas(updater: (document: CanvasDocument) => CanvasDocument, intent: CanvasEditIntent): boolean;
  /** Runs a call of the store that changes this canvas as well: its answer is this window's own edit. */
  storing<Answer extends object>(work: () => Promise<Answer>): Promise<Answer>;
  /** A write that the store makes, on the newest basis: tried again when others were faster. Absent where there is none. */
  writeInStore?<Answer extends StoredWrite>(
    write: (basis: ImportBasis) => Promise<Answer>,
  ): Promise<Extract<Answer, { ok: true }>>;
  /** Copies nodes in the store. Absent where there is none. */
  cloneNodes?(clones: { sourceNodeId: string; cloneNodeId: string }[], shift: Point): Promise<void>;
  /** Pins a character or scene to pictures. The store checks the anchor. */
  setLoreAnchor?(nodeId: string, anchor: Record<string, unknown>): Promise<void>;
  /** Takes files into the project, each with its node on the canvas: the open one, unless another is named. */
  importFiles?(files: readonly ImportedFile[], canvasId?: string): Promise<ImportOutcome>;
  /** Gives an asset that the canvas doesn't show a node of its own. */
  promoteAsset?(promotion: Omit<AssetPromotion, 'expectedRevision'>): Promise<void>;
  /** For good, wherever it is used. */
  deleteAsset?(assetId: string): Promise<void>;
  /** A drag is one write and one undo step. */
  beginGesture(): void;
  endGesture(): void;
  undo(): Promise<boolean>;
  redo(): Promise<boolean>;
  getSelection(): readonly string[];
  setSelection(ids: readonly string[]): void;
  groupSelectedNodes(): void;
  /**
   * Replaces the viewport of the working copy without an edit. A host that has none says so, and the view
   * handles the pointer itself.
   */
  readonly setViewport: ((viewport: CanvasViewport) => void) | undefined;
}
