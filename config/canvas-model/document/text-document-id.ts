import type { CanvasNode } from '../../contracts/canvas-document.ts';
import { dataOf } from '../../contracts/node-data/node-data.ts';

export const TEXT_BACKING_DOCUMENT_PREFIX = 'text-document:';

/** The name of the document that holds a text node's versions. */
export const textDocumentId = (node: Pick<CanvasNode, 'id' | 'data'>): string =>
  dataOf(node).backingDocumentId || TEXT_BACKING_DOCUMENT_PREFIX + node.id;
