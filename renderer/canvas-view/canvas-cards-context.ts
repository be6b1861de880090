/*
 * Gives the cards of one canvas a shared React context with its editing, edits, input index, lock
 * state and host operations, so that these need not be handed down as props.
 */
import { createContext } from 'react';
import type { CanvasNode } from '../../config/contracts/canvas-document.ts';
import type { CanvasEdits } from '../canvas-engine/edits/canvas-edits.ts';
import type { ConnectedInputIndex } from '../media/connected-input-index.ts';
import type { CanvasEditing } from '../model/canvas-editing.ts';
import type { CardHostOperations } from './card-props.ts';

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
 * Null outside a provider, so readers have to allow for it.
 */
export const CanvasCardsContext = createContext<CanvasCards | null>(null);
