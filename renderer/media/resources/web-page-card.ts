import type { CanvasNode } from '../../../config/contracts/canvas-document.ts';
import { dataOf } from '../../../config/contracts/node-data/node-data.ts';
import { resourcePreviewKind } from './preview-kind.ts';

/** A card that shows a page, not a medium that plays. The editors of plug-ins are pages, too, but none of the user's. */
export function isWebPage(node: CanvasNode): boolean {
  const { name, title = '', mimeType, pluginId } = dataOf(node);
  return node.type === 'file' && !pluginId && resourcePreviewKind('', name || title, mimeType) === 'html';
}
