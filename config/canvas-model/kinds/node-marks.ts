import type { CanvasNode } from '../../contracts/canvas-document.ts';
import { type JsonObject, pick } from '../../contracts/json-values.ts';

/** With what somebody has marked a node. It stays when the node comes to show something else. */
export const marksOf = ({ data }: CanvasNode): JsonObject => pick(data, ['canvasTags', 'loreAnchor']);
