/*
 * Draws each sticker as a button that can be dragged or deleted. While a drag runs, its travel is
 * held as a local offset on top of the position from the document; only the release hands one move
 * to the edits, so a drag is not a stream of document changes.
 */
import { type KeyboardEvent, type PointerEvent, useRef, useState } from 'react';
import type { CanvasSticker, Point } from '../../../config/contracts/canvas-document.ts';
import type { CanvasEngine } from '../../canvas-engine/canvas-engine.ts';
import type { StickerEdits } from '../../canvas-engine/edits/canvas-stickers.ts';
import { useTranslate } from '../../i18n/language.tsx';

export interface CanvasStickersProps {
  engine: CanvasEngine;
  stickers: readonly CanvasSticker[];
  locked: boolean;
  edits: StickerEdits;
}

/** The stickers lie above all cards. They are dragged, and removed with Delete. */
export function CanvasStickers({ stickers, ...rest }: CanvasStickersProps) {
  return stickers.map((sticker) => <Sticker key={sticker.id} sticker={sticker} {...rest} />);
}

function Sticker({
  engine,
  sticker,
  locked,
  edits,
}: Omit<CanvasStickersProps, 'stickers'> & { sticker: CanvasSticker }) {
  const t = useTranslate();
  const from = useRef<Point | null>(null);
  const [offset, setOffset] = useState<Point>({ x: 0, y: 0 });
  const { id, x, y, emoji, rotation = 0 } = sticker;
  // The pointer moves in screen pixels and stickers lie in canvas units: 30 pixels at zoom 0.5 are
  // 60 units. It needs from to be set, so callers check that first.
  const travel = (event: PointerEvent): Point => {
    const { zoom } = engine.camera.live;
    return { x: (event.clientX - from.current!.x) / zoom, y: (event.clientY - from.current!.y) / zoom };
  };
  const end = (event: PointerEvent) => {
    if (!from.current) return;
    const by = travel(event);
    // Emptying from ends the drag, so later moves and a second end event are ignored.
    from.current = null;
    setOffset({ x: 0, y: 0 });
    // A cancelled pointer drops the travel and the sticker returns to its place; a plain click has
    // no travel and makes no edit.
    if (event.type === 'pointerup' && (by.x !== 0 || by.y !== 0))
      edits.move(id, { x: x + by.x, y: y + by.y });
  };
  const onKeyDown = (event: KeyboardEvent) => {
    if (event.key !== 'Delete' && event.key !== 'Backspace') return;
    event.preventDefault();
    // Keeps the key from handlers further up, which would otherwise act on it as well.
    event.stopPropagation();
    edits.remove(id);
  };
  return (
    <button
      type="button"
      className="canvas-sticker"
      data-canvas-control=""
      tabIndex={-1}
      aria-label={`${t('贴纸')} ${emoji}`}
      disabled={locked}
      style={{ left: x + offset.x, top: y + offset.y, rotate: `${rotation}deg` }}
      onPointerDown={(event) => {
        if (event.button !== 0) return;
        from.current = { x: event.clientX, y: event.clientY };
        // With the pointer captured, moves and the release arrive here even when the pointer
        // leaves the sticker.
        event.currentTarget.setPointerCapture(event.pointerId);
      }}
      onPointerMove={(event) => from.current && setOffset(travel(event))}
      onPointerUp={end}
      onPointerCancel={end}
      onKeyDown={onKeyDown}
    >
      {emoji}
    </button>
  );
}
