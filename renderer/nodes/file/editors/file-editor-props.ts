// What every editor of a file on its card is given.
import type { ReactNode } from 'react';
import type { CanvasNode } from '../../../../config/contracts/canvas-document.ts';

export interface FileEditorProps {
  node: CanvasNode;
  name: string;
  /** The card is selected, and the canvas open. */
  canEdit: boolean;
  /** Stands where the file can't be edited. */
  fallback: ReactNode;
}
