/*
 * Gives the cards of a canvas their shared state and operations through a React context, so that
 * these need not pass through the props of what lies between.
 */
import { createContext } from 'react';
import type { CanvasNode } from '../../config/contracts/canvas-document.ts';
import type { CardHostOperations } from '../nodes/card-props.ts';
import type { CanvasEditing } from './canvas-editing.ts';
import type { CanvasEdits } from './canvas-edits.ts';
import type { ConnectedInputIndex } from './connected-input-index.ts';

/** What the cards of one canvas share. */
export interface CanvasCards {
  editing: CanvasEditing;
  edits: CanvasEdits;
  inputs: ConnectedInputIndex;
  locked: boolean;
  host: CardHostOperations;
  cloneNodes(ids: readonly string[]): void;
  /** Answers the new node's id. */
  createDrawing(beside: CanvasNode): string;
}

/**
 * Null where no provider stands above; a reader has to rule that out first.
 */
export const CanvasCardsContext = createContext<CanvasCards | null>(null);
