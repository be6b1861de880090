// What a drawn card says in place of a picture: the kind of its file, or of its node.
import { currentProjectMediaAssetId } from '../../../config/canvas-model/kinds/media-references.ts';
import { nodeTypeLabel } from '../../../config/canvas-model/kinds/node-catalog.ts';
import { shownNodeTitle } from '../../../config/canvas-model/kinds/shown-title.ts';
import type { CanvasNode, Size } from '../../../config/contracts/canvas-document.ts';
import type { ShapePainter } from '../raster/shape-painter.ts';
import type { CardTheme } from './card-theme.ts';

const EXTENSION = /\.([a-z0-9]{1,5})$/i;
const HEAD = 32;
const MARGIN = 16;
const LARGEST_LETTERS = 44;
const MEDIA = ['image', 'video', 'audio'];

/** Nothing where a picture is on its way. */
export function cardMark(node: CanvasNode, title: string, translate: (text: string) => string): string {
  if (node.type === 'file' && title) {
    const [, extension] = EXTENSION.exec(title) ?? [];
    return extension?.toUpperCase() ?? shownNodeTitle(title, node.type, translate);
  }
  const hasPicture = MEDIA.includes(node.type) && currentProjectMediaAssetId(node) !== '';
  return hasPicture ? '' : translate(nodeTypeLabel(node.type));
}

/** In the middle of the card, as large as it has room for. */
export function paintCardMark(
  painter: ShapePainter,
  mark: string,
  { left, top, width, height }: { left: number; top: number } & Size,
  theme: CardTheme,
): void {
  const letters = Math.min(LARGEST_LETTERS, (height - HEAD) / 2);
  const wanted = painter.measure(mark, `600 ${letters}px ${theme.font}`);
  const size = letters * Math.min(1, (width - 2 * MARGIN) / Math.max(1, wanted));
  const room = (wanted * size) / letters;
  const middle = top + (HEAD + height) / 2;
  const font = `600 ${size}px ${theme.font}`;
  painter.text(mark, left + (width - room) / 2, middle + size * 0.35, room + 1, font, theme.muted);
}
