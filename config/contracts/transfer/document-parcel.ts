// How a canvas document reaches a window that may hold an earlier state of it.
import type { DocumentDelta } from './document-delta.ts';

/** One state of a canvas document, and how it came from the one before. */
export interface DocumentVersion {
  /** Project and canvas, with a slash between them. */
  canvas: string;
  id: string;
  since?: { id: string; delta: DocumentDelta };
}

/** Stands in a record in place of its `document`. With neither JSON nor delta it is the one that the window holds. */
export interface DocumentParcel {
  canvas: string;
  /** Its bytes where they are at hand: a large one is read as a file. */
  json?: string | Uint8Array;
  delta?: DocumentDelta;
  /** The window holds the document from now on: the next parcel of this canvas may build on it. */
  isHeld: boolean;
  /** Cards that the record names besides, by the name of the list: the window finds them in the document. */
  cards?: Readonly<Record<string, readonly string[]>>;
  /** The canvas whose document the window lets go in turn. */
  released?: string;
}
