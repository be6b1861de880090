// Emoji that lie on the canvas itself.
import { MAX_STICKERS } from '../../../config/canvas-model/story/stickers.ts';
import type {
  CanvasDocument,
  CanvasSticker,
  CanvasViewport,
  Point,
  Size,
} from '../../../config/contracts/canvas-document.ts';
import type { CanvasEditing } from '../../model/canvas-editing.ts';
import { screenToCanvasPoint } from '../../model/viewport/viewport-math.ts';

/**
 * The side of a sticker in canvas units, so half of it leads from the centre to the top left
 * corner.
 */
export const STICKER_SIZE = 56;
const MAX_TILT = 12;

export interface StickerEdits {
  /** In the middle of what one sees. */
  add(emoji: string, viewport: CanvasViewport, surface: Size): boolean;
  move(id: string, to: Point): boolean;
  remove(id: string): boolean;
  clear(): boolean;
}

/**
 * `random` can be handed in, which lets a caller fix the tilt.
 */
export function newSticker(
  emoji: string,
  viewport: CanvasViewport,
  { width, height }: Size,
  random = Math.random,
): CanvasSticker {
  const centre = screenToCanvasPoint(width / 2, height / 2, viewport);
  // The random part of the id is padded because a short fraction gives few digits: 0.5 is "0.i" in
  // base 36 and becomes "i00000". For the tilt, 0 gives -12, 0.5 gives 0, and values near 1 give
  // 12.
  return {
    id: `sticker-${Date.now()}-${random().toString(36).slice(2, 8).padEnd(6, '0')}`,
    x: centre.x - STICKER_SIZE / 2,
    y: centre.y - STICKER_SIZE / 2,
    emoji,
    rotation: Math.round((2 * random() - 1) * MAX_TILT),
  };
}

export function createStickerEdits(editing: CanvasEditing, isLocked: () => boolean): StickerEdits {
  // All sticker edits pass through here, which checks the lock first and stamps lastModified along
  // with the new list.
  const edit = (
    action: string,
    summary: string,
    change: (stickers: readonly CanvasSticker[]) => CanvasSticker[],
  ): boolean =>
    !isLocked() &&
    editing.updateCanvas(
      (document) => ({ ...document, stickers: change(stickersOf(document)), lastModified: Date.now() }),
      { action, summary },
    );
  return Object.freeze<StickerEdits>({
    add(emoji, viewport, surface) {
      // Written as a negation so that a width of NaN is turned away like zero: an unmeasured
      // surface has no middle. The limit counts the stickers of the current document.
      if (!(surface.width > 0) || stickersOf(editing.getDocument()).length >= MAX_STICKERS) return false;
      const sticker = newSticker(emoji, viewport, surface);
      return edit('canvas.sticker.add', '添加贴纸', (stickers) => [...stickers, sticker]);
    },
    move: (id, { x, y }) =>
      edit('canvas.sticker.move', '移动贴纸', (stickers) =>
        stickers.map((sticker) => (sticker.id === id ? { ...sticker, x, y } : sticker)),
      ),
    remove: (id) =>
      edit('canvas.sticker.delete', '删除贴纸', (stickers) => stickers.filter((each) => each.id !== id)),
    clear: () => edit('canvas.stickers.clear', '清除贴纸', () => []),
  });
}

/**
 * A document without a sticker list reads as one with none, so callers needn't check.
 */
export const stickersOf = ({ stickers }: CanvasDocument): readonly CanvasSticker[] => stickers ?? [];
