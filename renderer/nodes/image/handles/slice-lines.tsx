/*
 * Shows the dividers between slice regions as buttons and moves them by pointer or arrow keys. The
 * dividers are worked out from the regions on every render, and both ways of moving end in
 * moveSliceDivider, whose result goes to the caller. Places are counted in units of SCALE,
 * independent of the picture's pixels.
 */
import { type CSSProperties, type KeyboardEvent, type PointerEvent, useRef } from 'react';
import type { Size } from '../../../../config/contracts/canvas-document.ts';
import type { SliceRegion } from '../../../../config/contracts/media/image-action-settings.ts';
import { imageGridSplitPolicy } from '../../../../config/contracts/media/image-grid-split.ts';
import { useTranslate } from '../../../i18n/language.tsx';
import { moveSliceDivider, type SliceDivider, sliceDividers } from '../fields/slice-regions.ts';

export interface SliceLinesProps {
  regions: readonly SliceRegion[];
  /** Of the picture, in pixels; nothing while it isn't known. */
  size?: Size;
  disabled: boolean;
  onChange: (regions: SliceRegion[]) => void;
  onGesture?: (isUnderWay: boolean) => void;
}

const SCALE = imageGridSplitPolicy.coordinateScale;
/**
 * Half of SCALE becomes 50%.
 */
const share = (place: number) => `${(place / SCALE) * 100}%`;

/** The lines along which a picture will be cut; each can be moved. */
export function SliceLines({ regions, size, disabled, onChange, onGesture }: SliceLinesProps) {
  const t = useTranslate();
  const overlay = useRef<HTMLDivElement>(null);
  // Holds the divider and the regions as they were when pressed. Each move starts again from
  // these, so rounding doesn't add up and the divider still belongs to the regions it is applied
  // to. Null means that nothing is dragged.
  const drag = useRef<{ divider: SliceDivider; regions: readonly SliceRegion[] } | null>(null);
  const pushed = (from: readonly SliceRegion[], divider: SliceDivider, place: number) => {
    const pixels = divider.axis === 'vertical' ? size?.width : size?.height;
    // The last argument is one picture pixel in units of SCALE, rounded up: a side of SCALE / 4
    // pixels gives 4. While the size is unknown it is 1.
    return moveSliceDivider(from, divider, Math.round(place), Math.ceil(SCALE / (pixels ?? SCALE)));
  };
  const end = () => {
    // Releasing the pointer also ends its capture, so this runs more than once for a drag. The
    // first call clears it, and the end is reported a single time.
    if (!drag.current) return;
    drag.current = null;
    onGesture?.(false);
  };
  const move = ({ clientX, clientY }: PointerEvent) => {
    const held = drag.current;
    const box = overlay.current?.getBoundingClientRect();
    if (!held || !box) return;
    const place =
      held.divider.axis === 'vertical' ? (clientX - box.left) / box.width : (clientY - box.top) / box.height;
    // Capture keeps moves coming from outside the picture, so the share may be below 0 or above 1.
    onChange(pushed(held.regions, held.divider, place * SCALE));
  };
  const nudge = (event: KeyboardEvent, divider: SliceDivider) => {
    const keys = divider.axis === 'vertical' ? ['ArrowLeft', 'ArrowRight'] : ['ArrowUp', 'ArrowDown'];
    // For any other key indexOf gives -1 and the lookup undefined, so arrows along the line are
    // left alone too.
    const direction = [-1, 1][keys.indexOf(event.key)];
    if (!direction || disabled) return;
    event.preventDefault();
    // Keeps the arrow key from handlers further up that would react to it as well.
    event.stopPropagation();
    // Half a percent of the side, or 5 percent with Shift. Unlike a drag, each press builds on the
    // current regions.
    const step = SCALE / (event.shiftKey ? 20 : 200);
    onChange(pushed(regions, divider, divider.place + direction * step));
  };
  return (
    <div ref={overlay} className="image-tool-handles nodrag" data-disabled={disabled || undefined}>
      {sliceDividers(regions).map((divider) => {
        const { axis, place, from, to } = divider;
        const style: CSSProperties =
          axis === 'vertical'
            ? { left: share(place), top: share(from), height: share(to - from) }
            : { top: share(place), left: share(from), width: share(to - from) };
        return (
          <button
            type="button"
            key={`${axis} ${divider.before.join()} ${divider.after.join()}`}
            className="image-tool-slice"
            aria-label={t(axis === 'vertical' ? '竖向分割线' : '横向分割线')}
            data-axis={axis}
            style={style}
            onPointerDown={(event) => {
              if (disabled || event.button !== 0) return;
              event.preventDefault();
              event.stopPropagation();
              event.currentTarget.setPointerCapture(event.pointerId);
              // Set before the gesture is announced; moves without a held divider are ignored, so
              // mere hovering changes nothing.
              drag.current = { divider, regions };
              onGesture?.(true);
            }}
            onKeyDown={(event) => nudge(event, divider)}
            onPointerMove={move}
            onPointerUp={end}
            onPointerCancel={end}
            onLostPointerCapture={end}
          />
        );
      })}
    </div>
  );
}
