// One canvas at one revision, as the store hands it out and as a row refers to it.
import type { CanvasDocument } from '../../../config/contracts/canvas-document.ts';
import type { ProjectStore } from '../projects/project-store.ts';
import { documentIn, type StoredDocument } from './stored-documents.ts';

const CHECKPOINTS_FOLDER = 'canvases/current/checkpoints';

export interface StoredSnapshot {
  readonly revision: number;
  /** The reader's own copy, made when it is first asked for. */
  readonly document: CanvasDocument;
  readonly updatedAt: number;
  /** What the store itself holds. Never changed by anyone, and left out of copies of the snapshot. */
  readonly stored: StoredDocument;
}

export function storedSnapshot(revision: number, stored: StoredDocument, updatedAt: number): StoredSnapshot {
  let copy: CanvasDocument | undefined;
  const snapshot = {
    revision,
    get document() {
      copy ??= documentIn(stored.bytes);
      return copy;
    },
    updatedAt,
  };
  return Object.defineProperty(snapshot, 'stored', { value: stored }) as StoredSnapshot;
}

/** Validates a document, writes its payload file and answers the reference that a row holds in its place. */
export function snapshotPayload(store: ProjectStore, document: CanvasDocument): string {
  return store.documents.write(document, CHECKPOINTS_FOLDER, {
    canonicalCanvasId: document.canonicalCanvasId ?? store.projectId,
  });
}
