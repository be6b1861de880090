/*
 * Lays a tool's marks and grips over its picture and turns pointer input there into new settings.
 * Tool and settings decide the gesture, and the gesture decides whether a brush, a picked colour
 * or a selection rectangle is drawn; crop, extension, watermark and quadrilateral add marks of
 * their own. One hook handles gestures on the bare surface, the other the grips, and both get the
 * same settings and callbacks. The settings stay with the caller, so frames follow what comes back
 * through the props.
 */
import { type PointerEvent, useRef } from 'react';
import type { Size } from '../../../../config/contracts/canvas-document.ts';
import { isFiniteNumber, type JsonObject, objectOf } from '../../../../config/contracts/json-values.ts';
import { cropRectangleSettings, imageCropRectangle } from '../../../../config/contracts/media/image-crop.ts';
import type { MaskStroke } from '../../../../config/contracts/media/image-processing/strokes.ts';
import type { TrackingQuad } from '../../../../config/contracts/media/video-tracking-recipe.ts';
import { type HandleTarget, outpaintGeometry, selectedRectangle } from './handle-drag.ts';
import { HandleGrip } from './handle-grip.tsx';
import { maskStrokeOutlinePath } from './mask-stroke-outline.ts';
import { SelectionFrame } from './selection-frame.tsx';
import { StrokeCanvas } from './stroke-canvas.tsx';
import { surfaceGesture, USUAL_BRUSH } from './surface-gestures.ts';
import { useHandleDrag } from './use-handle-drag.ts';
import { useSurfaceGestures } from './use-surface-gestures.ts';
import { WatermarkMarks } from './watermark-marks.tsx';
import './image-tool-handles.css';

export interface ImageToolHandlesProps {
  tool: string;
  /** The pixels that would change, drawn over the picture; empty while that isn't known. */
  selectionUrl: string;
  settings: JsonObject;
  /** Of the picture, in pixels. */
  size?: Size;
  disabled: boolean;
  onChange: (settings: JsonObject) => void;
  quad?: TrackingQuad;
  /** Drawn on what lies in the quadrilateral, and moved along with it. */
  quadStrokes?: readonly MaskStroke[];
  /**
   * Corners are reported here, apart from the settings that go through onChange.
   */
  onQuadChange?: (quad: TrackingQuad) => void;
  onGesture?: (isUnderWay: boolean) => void;
}

/**
 * In percentages, like the other frames: the entire overlay.
 */
const WHOLE = { x: 0, y: 0, width: 100, height: 100 };

/** What a tool draws on its picture, and what the pointer may take hold of there. */
export function ImageToolHandles(props: ImageToolHandlesProps) {
  const { tool, selectionUrl, settings, size, disabled, onChange, quad, onQuadChange, onGesture } = props;
  const overlay = useRef<HTMLDivElement>(null);
  const cursor = useRef<HTMLSpanElement>(null);
  const gesture = surfaceGesture(tool, settings);
  const surface = useSurfaceGestures({ gesture, settings, disabled, onChange, onGesture });
  // An unknown size or quadrilateral is left out of the target altogether instead of being present
  // as undefined.
  const target: HandleTarget = { tool, ...(size && { image: size }), ...(quad && { quad }) };
  const handles = useHandleDrag(overlay, { target, settings, disabled, onChange, onQuadChange, onGesture });

  // In the markup this handler comes after the spread surface events and so replaces their
  // onPointerMove. It has to pass the event on first, or drawing would stop receiving moves.
  const followPointer = (event: PointerEvent<HTMLDivElement>) => {
    surface.events.onPointerMove(event);
    // The ring is rendered only for the brush, so its ref is empty for other gestures.
    if (gesture !== 'brush' || !cursor.current) return;
    const box = event.currentTarget.getBoundingClientRect();
    // Writing to the element directly spares a state change for following the pointer. The
    // rendered style names only width and height, so later renders leave this position alone. In
    // an overlay 1000 pixels wide that begins at 100, a pointer at 350 gives 25%.
    cursor.current.style.left = `${((event.clientX - box.left) / box.width) * 100}%`;
    cursor.current.style.top = `${((event.clientY - box.top) / box.height) * 100}%`;
  };
  // A twelfth of the brush size is its diameter in percent, the same measure that
  // maskStrokeOutlinePath uses: 24 becomes 2. Below size 12 the ring stays at 1 percent so that it
  // can still be seen, and is then larger than such an outline.
  const brush = Math.max(1, (isFiniteNumber(settings.brushSize) ? settings.brushSize : USUAL_BRUSH) / 12);
  return (
    <div
      ref={overlay}
      className="image-tool-handles nodrag"
      data-tool={tool}
      data-gesture={gesture}
      data-disabled={disabled || undefined}
      {...surface.events}
      onPointerMove={followPointer}
    >
      {gesture === 'brush' && (
        <>
          <StrokeCanvas strokes={surface.strokes} areHints={settings.foregroundBrush === true} />
          <span
            ref={cursor}
            className="image-tool-brush"
            style={{ width: `${brush}%`, height: `${brush}%` }}
            data-mode={settings.eraseMode === 'keep' ? 'keep' : 'erase'}
          />
        </>
      )}
      {gesture === 'color' && <ColorPick settings={settings} selectionUrl={selectionUrl} />}
      {gesture === 'rectangle' && (
        <SelectionFrame place={selectedRectangle(settings)} look="selection" handles={handles} />
      )}
      {tool === 'crop' && size && <CropFrame settings={settings} size={size} handles={handles} />}
      {tool === 'outpaint' && <ExtensionFrame settings={settings} size={size} handles={handles} />}
      {tool === 'watermark' && size && <WatermarkMarks settings={settings} size={size} handles={handles} />}
      {quad && <QuadCorners quad={quad} strokes={props.quadStrokes ?? []} handles={handles} />}
    </div>
  );
}

/**
 * Taken from the hook's return value, so the frames follow when its handlers change.
 */
type FrameProps = { settings: JsonObject; handles: ReturnType<typeof useHandleDrag> };

function CropFrame({ settings, size, handles }: FrameProps & { size: Size }) {
  const { width, height } = size;
  // The settings are turned into the pixel rectangle of the cut and then back into percentages.
  // The frame thus shows the cut itself, not the raw settings, and agrees with the pixel size in
  // its note.
  const cut = imageCropRectangle(width, height, settings);
  const { cropX, cropY, cropWidth, cropHeight } = cropRectangleSettings(cut, width, height);
  return (
    <SelectionFrame
      place={{ x: cropX, y: cropY, width: cropWidth, height: cropHeight }}
      look="crop"
      handles={handles}
      note={`${cut.width} × ${cut.height}`}
    />
  );
}

function ExtensionFrame({ settings, size, handles }: FrameProps & { size?: Size }) {
  // The frame fills the overlay whatever the settings are; they affect only the note, which is
  // missing while there is no geometry. Since the frame stands for the outer border, it can be
  // pulled but not moved.
  const extended = outpaintGeometry(settings, size);
  const note = extended && `${extended.outputWidth} × ${extended.outputHeight}`;
  return <SelectionFrame place={WHOLE} look="border" handles={handles} isMovable={false} note={note} />;
}

function ColorPick({ settings, selectionUrl }: { settings: JsonObject; selectionUrl: string }) {
  // The seed is a point in percentages. Both coordinates must be finite numbers before it is
  // marked, so an absent or incomplete seed draws nothing, while 0 is still a valid place.
  const { x, y } = objectOf(settings.annotationColorSeed);
  return (
    <>
      {selectionUrl && (
        <span className="image-tool-selection" style={{ maskImage: `url("${selectionUrl}")` }} />
      )}
      {isFiniteNumber(x) && isFiniteNumber(y) && (
        <span className="image-tool-seed" style={{ left: `${x}%`, top: `${y}%` }} />
      )}
    </>
  );
}

/**
 * Must keep the order of the corners in a TrackingQuad, clockwise from the upper left, because a
 * grip gets its name by index. Another order would make a grip pull a different corner than the
 * one it sits on.
 */
const CORNERS = ['nw', 'ne', 'se', 'sw'] as const;

interface QuadCornersProps {
  quad: TrackingQuad;
  strokes: readonly MaskStroke[];
  handles: FrameProps['handles'];
}

/**
 * Three units meet here. Corners are shares from 0 to 1, which fit the view box directly; stroke
 * outlines run from 0 to 100 and are scaled by 0.01; grips are placed in percent, so a corner at
 * 0.25 sits at 25%. The view box is stretched without keeping its proportions, so that the lines
 * meet the grips on pictures of every shape.
 */
function QuadCorners({ quad, strokes, handles }: QuadCornersProps) {
  return (
    <>
      <svg className="image-tool-quad" viewBox="0 0 1 1" preserveAspectRatio="none" aria-hidden="true">
        <g transform="scale(0.01)">
          {strokes.map((stroke, index) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: strokes have no names
            <path key={index} data-mode={stroke.mode} d={maskStrokeOutlinePath(quad, stroke)} />
          ))}
        </g>
        <polygon points={quad.map((corner) => corner.join(',')).join(' ')} />
      </svg>
      {quad.map(([x, y], index) => (
        <HandleGrip
          key={CORNERS[index]}
          handle={CORNERS[index]!}
          events={handles}
          style={{ left: `${x * 100}%`, top: `${y * 100}%` }}
        />
      ))}
    </>
  );
}
