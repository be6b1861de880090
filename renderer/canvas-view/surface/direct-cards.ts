import { createContext } from 'react';
import type { CanvasViewport } from '../../../config/contracts/canvas-document.ts';

/** Around cards that no engine places: they stand by the viewport, and are linked port to port. */
export interface DirectCards {
  viewport: CanvasViewport;
  /** What the link under way carries. */
  activeDataType: string | null;
  startConnection(
    nodeId: string,
    portId: string,
    dataType: string,
    at: { clientX: number; clientY: number },
  ): void;
  completeConnection(nodeId: string, portId: string, dataType: string): void;
}

export const DirectCardsContext = createContext<DirectCards | null>(null);
