/*
 * Fits a picture into its room and lets it be zoomed by wheel or buttons and dragged about. The
 * placement gives the size and position at rest, and the view adds a shift and a scale to it as a
 * CSS transform. Without an extension the size is known only once the image has loaded, so until
 * then the picture is hidden and its children are not rendered. Children read the scale from a
 * context.
 */
import { Hand, RotateCcw, ZoomIn, ZoomOut } from 'lucide-react';
import { type CSSProperties, type PointerEvent, type ReactNode, useEffect, useRef, useState } from 'react';
import type { Size } from '../../../../config/contracts/canvas-document.ts';
import { useTranslate } from '../../../i18n/language.tsx';
import { IconButton } from '../../../ui/controls/icon-button.tsx';
import { PreviewScaleContext } from './preview-scale.ts';
import {
  type ExtendedCanvas,
  type FittedPlacement,
  heldPlacement,
  INITIAL_VIEW,
  LARGEST_SCALE,
  movedView,
  type PreviewRoom,
  SMALLEST_SCALE,
  ZOOM_STEP,
  zoomedView,
} from './preview-view.ts';
import { useFittedSurface } from './use-fitted-surface.ts';
import './zoomable-image-preview.css';

export interface ZoomableImagePreviewProps {
  url: string;
  isEditing: boolean;
  /** The larger canvas on which the picture will lie, in its pixels. */
  extension?: ExtendedCanvas;
  /** The picture keeps its place meanwhile. */
  isHeld?: boolean;
  /** How the picture itself is shown. */
  pictureStyle?: CSSProperties;
  /** Lies on the picture, and moves and grows with it. */
  children?: ReactNode;
}

/** A picture to look into closely. What lies on it follows. */
export function ZoomableImagePreview(props: ZoomableImagePreviewProps) {
  const { url, isEditing, extension, isHeld = false, pictureStyle, children } = props;
  const t = useTranslate();
  const [natural, setNatural] = useState<Size>();
  const [view, setView] = useState(INITIAL_VIEW);
  const [isPanOn, setPanOn] = useState(false);
  const viewport = useRef<HTMLDivElement>(null);
  // Without an extension the canvas is the picture itself, with no offset.
  const canvas: ExtendedCanvas | undefined = extension ?? (natural && { ...natural, left: 0, top: 0 });
  const [surface, fitted] = useFittedSurface(true, canvas?.width, canvas?.height);
  const placement = useHeld(fitted, canvas, isHeld);
  const pan = useRef<{ x: number; y: number } | null>(null);

  // The wheel listener is added once and would go on seeing the placement of the first render, so
  // it reads the room from here. Each render renews it.
  const room = useRef<PreviewRoom>(null);
  const readRoom = (): PreviewRoom => {
    const { clientWidth = 0, clientHeight = 0 } = viewport.current ?? {};
    const image = placement ?? { width: 0, height: 0 };
    return { image, viewport: { width: clientWidth, height: clientHeight } };
  };
  room.current = readRoom();
  const zoom = (factor: number) => setView((before) => zoomedView(before, factor, readRoom()));

  useEffect(() => {
    const element = viewport.current;
    const onWheel = (event: WheelEvent) => {
      // A purely sideways turn of the wheel does not zoom and is left to others.
      if (event.deltaY === 0) return;
      event.preventDefault();
      event.stopPropagation();
      const factor = event.deltaY < 0 ? ZOOM_STEP : 1 / ZOOM_STEP;
      setView((before) => zoomedView(before, factor, room.current!));
    };
    // React registers its wheel listeners as passive, where `preventDefault` has no effect, so
    // this one is added by hand.
    element?.addEventListener('wheel', onWheel, { passive: false });
    return () => element?.removeEventListener('wheel', onWheel);
  }, []);

  const isPanning = !isEditing || isPanOn;
  // Runs in the capture phase, before the handles and surfaces inside see the press. The middle
  // button pans at any time, the main one when nothing is edited, the hand is on or Alt is held.
  // Other presses go on to the children.
  const beginPan = (event: PointerEvent<HTMLDivElement>) => {
    const isMeant = event.button === 1 || (event.button === 0 && (isPanning || event.altKey));
    if (!isMeant) return;
    event.preventDefault();
    event.stopPropagation();
    event.currentTarget.setPointerCapture(event.pointerId);
    // The pointer's place less the present shift: a press at 300 with a shift of 20 stores 280,
    // and a move to 310 then gives a shift of 30.
    pan.current = { x: event.clientX - view.x, y: event.clientY - view.y };
  };
  const movePan = ({ clientX, clientY }: PointerEvent) => {
    const start = pan.current;
    if (start) setView((before) => movedView(before, clientX - start.x, clientY - start.y, readRoom()));
  };

  const share = (part: number, whole: number) => `${(part / whole) * 100}%`;
  // Puts the picture in its part of the larger canvas, in percent: at left 500 and 1000 wide on a
  // canvas of 2000, it gets a left of 25% and a width of 50%.
  const inside = extension &&
    natural && {
      left: share(extension.left, extension.width),
      top: share(extension.top, extension.height),
      width: share(natural.width, extension.width),
      height: share(natural.height, extension.height),
    };
  // Hidden rather than left out, because the image has to load and the surface has to find its
  // parent before there can be a placement.
  const style = {
    ...(placement ?? ({ visibility: 'hidden' } as const)),
    transform: `translate(${view.x}px, ${view.y}px) scale(${view.scale})`,
    ...({ '--preview-scale': view.scale } as CSSProperties),
  };
  return (
    <div className="image-preview">
      <div
        ref={viewport}
        className="image-preview-room nodrag nopan nowheel"
        data-panning={isPanning || undefined}
        onPointerDownCapture={beginPan}
        onPointerMove={movePan}
        onLostPointerCapture={() => {
          // Capture is lost after a release as well as after a cancel, so this one handler ends
          // every pan.
          pan.current = null;
        }}
      >
        <div className="image-preview-inset" data-editing={isEditing || undefined}>
          <div
            ref={surface}
            className="image-preview-picture"
            data-extended={extension !== undefined || undefined}
            style={style}
          >
            <img
              src={url}
              alt={t('原图预览')}
              draggable={false}
              style={{ ...inside, ...pictureStyle }}
              onLoad={({ currentTarget: { naturalWidth: width, naturalHeight: height } }) =>
                setNatural({ width, height })
              }
            />
            <PreviewScaleContext value={view.scale}>{placement && children}</PreviewScaleContext>
          </div>
        </div>
      </div>
      {/* biome-ignore lint/a11y/useSemanticElements: a fieldset is for forms */}
      <div className="image-preview-controls" role="group" aria-label={t('图像预览操作')}>
        {isEditing && (
          <IconButton
            icon={Hand}
            label="平移预览"
            pressed={isPanOn}
            onClick={() => setPanOn((before) => !before)}
          />
        )}
        <IconButton
          icon={ZoomOut}
          label="缩小原图"
          hoverLabel="缩小"
          disabled={view.scale <= SMALLEST_SCALE}
          onClick={() => zoom(1 / ZOOM_STEP)}
        />
        <output aria-label={t('预览比例')}>{Math.round(view.scale * 100)}%</output>
        <IconButton
          icon={ZoomIn}
          label="放大原图"
          hoverLabel="放大"
          disabled={view.scale >= LARGEST_SCALE}
          onClick={() => zoom(ZOOM_STEP)}
        />
        <IconButton icon={RotateCcw} label="重置预览" onClick={() => setView(INITIAL_VIEW)} />
      </div>
    </div>
  );
}

function useHeld(
  fitted: FittedPlacement | undefined,
  canvas: ExtendedCanvas | undefined,
  isHeld: boolean,
): FittedPlacement | undefined {
  // The canvas and placement from before the hold. They do not change while it lasts, so each held
  // placement is worked out from the same start and not from the one before it.
  const before = useRef<{ canvas: ExtendedCanvas; placement: FittedPlacement }>(null);
  if (isHeld && before.current && canvas) return heldPlacement(canvas, before.current);
  // A hold that begins with nothing remembered takes the first fitted placement as its start.
  before.current = fitted && canvas ? { canvas, placement: fitted } : null;
  return fitted;
}
