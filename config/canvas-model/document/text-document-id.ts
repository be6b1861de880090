import type { CanvasNode } from '../../contracts/canvas-document.ts';
import { textOf } from '../../contracts/json-values.ts';

export const TEXT_BACKING_DOCUMENT_PREFIX = 'text-document:';

/** The name of the document that holds a text node's versions. */
export const textDocumentId = ({ id, data }: Pick<CanvasNode, 'id' | 'data'>): string =>
  textOf(data.backingDocumentId) || TEXT_BACKING_DOCUMENT_PREFIX + id;
