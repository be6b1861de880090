import type { CanvasNode } from '../../contracts/canvas-document.ts';
import { type JsonObject, pick } from '../../contracts/json-values.ts';

/** With what a node is marked, also that others may have said what an agent wrote there. It stays when the node comes to show something else. */
export const marksOf = ({ data }: CanvasNode): JsonObject =>
  pick(data, ['canvasTags', 'loreAnchor', 'ofOthers']);
