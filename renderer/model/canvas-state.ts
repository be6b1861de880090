// What a window holds of the open canvas. Views read it; only the canvas store changes it.
import { createStore, type StoreApi } from 'zustand/vanilla';
import { createDefaultCanvasDocument } from '../../config/canvas-model/document/default-canvas-document.ts';
import type { CanvasDocument } from '../../config/contracts/canvas-document.ts';
import type { Failure } from '../../config/contracts/failure.ts';
import type { CanvasEditIntent } from './canvas-editing.ts';

/** "unavailable": the canvas can be looked at, but nothing is saved. */
export type CanvasPersistenceStatus = 'booting' | 'ready' | 'unavailable' | 'conflict' | 'error';

/** An edit that could not be stored. It stays on the screen. */
export interface CanvasSaveFailure {
  reason: Failure;
  /** The stored document that the edits of a conflict were made on. */
  conflictBase?: CanvasDocument;
  /** The canvas was opened, but the store does not know that yet. */
  activation?: CanvasEditIntent;
}

export interface CanvasState {
  canvasId: string;
  /** Grows with every canvas that is loaded: work that began earlier belongs to another one. */
  epoch: number;
  /** The working copy. Immutable; what did not change stays the same object. */
  document: CanvasDocument;
  /** Grows whenever others changed the working copy. */
  version: number;
  /** The newest revision seen, of any canvas of the project. */
  projectRevision: number;
  status: CanvasPersistenceStatus;
  failure: CanvasSaveFailure | null;
  /** Why the canvas could not be read the last time. */
  openFailure: Failure | null;
  selection: readonly string[];
}

/** The canvas as the store has it: text for text, since its digest proves what an edit was made on. */
export interface StoredCanvas {
  document: CanvasDocument;
  /** Of this canvas: others may be ahead of it. */
  revision: number;
  ledgerId?: number;
}

/** One step of the history that is not stored yet. */
export interface PendingStep {
  after: CanvasDocument;
  intent: CanvasEditIntent;
  /** It was sent, and perhaps stored although no answer came. */
  sent: boolean;
}

export interface CanvasCopies {
  readonly projectId: string;
  readonly state: StoreApi<CanvasState>;
  stored: StoredCanvas | null;
  /** From the stored document to the working copy. */
  steps: PendingStep[];
}

export function createCanvasCopies(projectId: string, canvasId: string): CanvasCopies {
  const state = createStore<CanvasState>(() => ({
    canvasId,
    epoch: 0,
    document: createDefaultCanvasDocument(),
    version: 0,
    projectRevision: 0,
    status: 'booting',
    failure: null,
    openFailure: null,
    selection: [],
  }));
  return { projectId, state, stored: null, steps: [] };
}

export const retryableSaveError = ({ failure, status }: CanvasState): boolean =>
  failure !== null && (status === 'error' || status === 'conflict');
