/*
 * Draws the scene on a canvas and turns pointer presses into selecting, moving, drawing and
 * marking. A press starts the gesture of the current tool, which answers a function that is kept
 * in `follow` and called with every further point. Moves and strokes go to `editing` as previews
 * and are finished when the pointer is let go; a mark goes out through `onMark`. Points are in
 * units of the scene, so the zoom matters only for distances judged on the screen. The next press
 * is not taken until a running gesture has ended.
 */
import { Maximize, ZoomIn, ZoomOut } from 'lucide-react';
import { type PointerEvent, type ReactNode, useEffect, useLayoutEffect, useRef, useState } from 'react';
import type { Point } from '../../../config/contracts/canvas-document.ts';
import { type DrawingScene, drawingFrame } from '../../../config/contracts/drawingAnimation.ts';
import { useTranslate } from '../../i18n/language.tsx';
import { IconButton } from '../../ui/controls/icon-button.tsx';
import { drawDrawingSceneFrame } from '../preview/drawingAnimationPreview.ts';
import { FilmBelow, type FilmUnderDrawing } from './film-below.tsx';
import { layerUnder } from './layer-hit.ts';
import { type DrawingMarkDraft, type DrawingRevisionMark, markFrame } from './revision-marks.ts';
import { beginStroke, continueStroke, type Pen, withStroke, withValuesAt } from './scene-edits.ts';
import type { SceneEditing } from './use-scene-editing.ts';
import { useStageZoom } from './use-stage-zoom.ts';
import './drawing-stage.css';

export type DrawingTool = 'select' | 'draw' | 'mark';
export type MarkShape = 'point' | 'rect';

export interface DrawingStageProps {
  /** With an unfinished gesture. */
  scene: DrawingScene;
  time: number;
  /**
   * Loaded pictures by asset id.
   */
  pictures: ReadonlyMap<string, ImageBitmap>;
  selected: string;
  onSelect: (layerId: string) => void;
  tool: DrawingTool;
  /**
   * Colour and width for a new stroke.
   */
  pen: Pen;
  markShape: MarkShape;
  marks: readonly DrawingRevisionMark[];
  markDraft: DrawingMarkDraft | null;
  onMark: (draft: DrawingMarkDraft) => void;
  disabled: boolean;
  isPlaying: boolean;
  /** Shows in place of the paper. */
  film?: FilmUnderDrawing | undefined;
  onSeek: (time: number) => void;
  editing: SceneEditing;
  /** A double click asks for the text of the chosen layer, a mark for its note. */
  onWrite: () => void;
  /** Beside the zoom. */
  children?: ReactNode;
}

/** Follows the pointer from its press until it is let go. */
type Follow = (point: Point) => void;

/** A press that hardly moves only selects. */
const THRESHOLD = 3;
/** A thin line can be missed by this many pixels of the screen. */
const REACH = 4;

/** Pictures and numbers stay tidy when positions have one decimal. */
const tidy = (value: number): number => Math.round(value * 10) / 10;

export function DrawingStage(props: DrawingStageProps) {
  const { scene, time, pictures, selected, tool, marks, markDraft, disabled, isPlaying, children } = props;
  const { film } = props;
  const isOverFilm = film !== undefined;
  const t = useTranslate();
  const room = useRef<HTMLDivElement>(null);
  const surface = useRef<HTMLCanvasElement>(null);
  // The running gesture, null when there is none. A ref, because handlers need the value at once
  // and changing it should not render.
  const follow = useRef<Follow | null>(null);
  // Whether the gesture already has a preview that is still open. It tells a preview given up by
  // Escape from a gesture that has not shown anything yet.
  const isShown = useRef(false);
  const [isMoving, setMoving] = useState(false);
  const { zoom, isFitted, fit, step } = useStageZoom(room, scene);
  // Empty means no outline. It would be in the way of a new stroke and of the playing picture.
  const outlined = tool === 'draw' || isPlaying ? '' : selected;
  // Draws before the browser paints, so that the canvas never lags behind the marks and the sheet
  // around it.
  useLayoutEffect(() => {
    if (surface.current) {
      drawDrawingSceneFrame(surface.current, scene, time, pictures, outlined, isOverFilm);
    }
  }, [scene, time, pictures, outlined, isOverFilm]);
  useEffect(() => {
    // A lock during a gesture drops it; letting go then finishes nothing.
    if (disabled) follow.current = null;
  }, [disabled]);

  const pointOf = ({ clientX, clientY }: { clientX: number; clientY: number }): Point => {
    // The box is measured anew for each point, so scrolling and zoom are already in it. With a
    // scene 1920 wide shown at 960 pixels, a pointer 240 pixels from the left edge gives x = 480.
    // The room is larger than the sheet, so values below 0 or beyond the scene are possible.
    const box = surface.current!.getBoundingClientRect();
    return {
      x: tidy(((clientX - box.left) / box.width) * scene.width),
      y: tidy(((clientY - box.top) / box.height) * scene.height),
    };
  };

  const gestures: Record<DrawingTool, (start: Point) => Follow | null> = {
    mark(start) {
      // The mark belongs to the frame that `markFrame` answers, and the drawing is moved to that
      // time as well, so that mark and picture agree.
      const at = markFrame(scene, time);
      const draft = { ...at, start: inside(start, scene), end: inside(start, scene) };
      props.onMark(draft);
      props.onSeek(at.time);
      return (point) => {
        const end = inside(point, scene);
        // A point mark moves along whole, start and end together. A rectangle keeps its start and
        // stretches to the pointer. Both stay within the scene.
        props.onMark({ ...draft, start: props.markShape === 'point' ? end : draft.start, end });
      };
    },
    draw(start) {
      let stroke = beginStroke(start);
      // The id is selected before any layer has it. The layer comes with the first preview, so a
      // press without a move adds none.
      props.onSelect(stroke.id);
      const name = '手绘';
      return (point) => {
        const next = continueStroke(stroke, point);
        // The same object back means that the point added nothing, so no preview is needed.
        if (next === stroke) return;
        stroke = next;
        // Every preview carries the whole stroke so far. `next` is fixed for this move, while
        // `stroke` goes on changing.
        props.editing.preview((before) => withStroke(before, next, name, props.pen));
      };
    },
    select(start) {
      // The reach grows as the picture shrinks: 4 pixels are 8 units of the scene at 50% and 2 at
      // 200%.
      const id = layerUnder(scene, time, start, REACH / zoom) ?? '';
      props.onSelect(id);
      // The layer with its values at this moment, between keyframes too. They are the fixed start
      // of the move. A press beside all layers clears the selection and has nothing to follow.
      const layer = drawingFrame(scene, time).find((each) => each.id === id);
      if (!layer) return null;
      let moves = false;
      return (point) => {
        const [dx, dy] = [point.x - start.x, point.y - start.y];
        // Measured in pixels: at 50% the pointer must go 6 units of the scene. Once passed, the
        // threshold stays passed, so a layer can be dragged back to where it was.
        moves ||= Math.hypot(dx, dy) * zoom >= THRESHOLD;
        if (!moves) return;
        setMoving(true);
        // Counted from the press and not from the last move, so rounding does not add up. A layer
        // at x = 10, pressed at 20 and dragged to 33.3, lands at 23.3.
        const values = { x: tidy(layer.x + dx), y: tidy(layer.y + dy) };
        props.editing.preview((before) => withValuesAt(before, id, time, values));
      };
    },
  };

  const onPointerDown = (event: PointerEvent<HTMLDivElement>) => {
    // Main button only. A second finger must not replace a gesture that is under way.
    if (disabled || event.button !== 0 || follow.current) return;
    // The scroll bars of the room are its own.
    const { target, nativeEvent } = event;
    const { clientWidth, clientHeight } = event.currentTarget;
    // The offsets are measured from the target, so this says something only when the target is the
    // room itself. `clientWidth` leaves out the bar: at 785 of 800 pixels, a press at 790 is on
    // it.
    const isOnBar = nativeEvent.offsetX >= clientWidth || nativeEvent.offsetY >= clientHeight;
    if (target === event.currentTarget && isOnBar) return;
    // Closes what was still open, such as a typed value, so that it does not mix with the previews
    // of this gesture.
    props.editing.finish();
    if (isPlaying) props.onSeek(time);
    // Moves and the release keep coming here when the pointer leaves the room.
    event.currentTarget.setPointerCapture(event.pointerId);
    isShown.current = false;
    follow.current = gestures[tool](pointOf(event));
  };
  const onPointerMove = (event: PointerEvent<HTMLDivElement>) => {
    // Escape gave up what this gesture had shown.
    if (isShown.current && !props.editing.isUnfinished()) follow.current = null;
    if (!follow.current) return;
    // The browser merges moves between two frames. A stroke needs the points in between to stay
    // round; for the other tools the last one is enough. An empty list falls back to the event
    // itself.
    const passed = tool === 'draw' ? event.nativeEvent.getCoalescedEvents() : [];
    for (const each of passed.length > 0 ? passed : [event.nativeEvent]) follow.current(pointOf(each));
    isShown.current = props.editing.isUnfinished();
  };
  const onPointerEnd = () => {
    // Stands before the check, because the gesture may have been dropped while its layer was
    // moving.
    setMoving(false);
    // Letting go is followed by the loss of the capture, which calls this again. The second call
    // ends here.
    if (!follow.current) return;
    follow.current = null;
    props.editing.finish();
    if (tool === 'mark') props.onWrite();
  };

  // In percent of the scene, so marks keep their place at any zoom. Smaller corner and absolute
  // size allow dragging in every direction: from x = 300 to 100 in a width of 400 gives left 25%
  // and width 50%.
  const place = ({ start, end }: DrawingMarkDraft) => ({
    left: `${(Math.min(start.x, end.x) / scene.width) * 100}%`,
    top: `${(Math.min(start.y, end.y) / scene.height) * 100}%`,
    width: `${(Math.abs(end.x - start.x) / scene.width) * 100}%`,
    height: `${(Math.abs(end.y - start.y) / scene.height) * 100}%`,
  });
  // Marks less than half a frame away. At 30 frames per second a mark at 1.00 s shows at 1.01 s
  // (0.3 of a frame) but not at 1.02 s (0.6).
  const shown = marks.filter((mark) => Math.abs(mark.time - time) * scene.fps < 0.5);
  return (
    <div className="drawing-stage">
      {/* biome-ignore lint/a11y/noStaticElementInteractions: the keyboard has the tracks and the panel for all of this */}
      <div
        ref={room}
        className="drawing-room"
        data-tool={tool}
        data-moving={isMoving || undefined}
        data-disabled={disabled || undefined}
        onPointerDown={onPointerDown}
        onPointerMove={onPointerMove}
        onPointerUp={onPointerEnd}
        onPointerCancel={onPointerEnd}
        onLostPointerCapture={onPointerEnd}
        onDoubleClick={() => tool === 'select' && !disabled && props.onWrite()}
      >
        <div
          className="drawing-sheet"
          data-theme="light"
          style={{ width: Math.round(scene.width * zoom), height: Math.round(scene.height * zoom) }}
        >
          {film && <FilmBelow {...film} time={time} isPlaying={isPlaying} />}
          <canvas ref={surface} role="img" aria-label={t('绘图动画画面')} />
          {[...shown, ...(markDraft ? [markDraft] : [])].map((mark, index) => (
            <span
              // biome-ignore lint/suspicious/noArrayIndexKey: marks have no other name
              key={index}
              className="drawing-mark"
              data-point={(mark.start.x === mark.end.x && mark.start.y === mark.end.y) || undefined}
              style={place(mark)}
            >
              <b>{mark === markDraft ? marks.length + 1 : marks.indexOf(mark as DrawingRevisionMark) + 1}</b>
            </span>
          ))}
        </div>
      </div>
      <footer className="drawing-stage-bar">
        {children}
        <div className="drawing-stage-zoom">
          <IconButton icon={ZoomOut} label="缩小画面" onClick={() => step(-1)} />
          <output aria-label={t('画面缩放')}>{Math.round(zoom * 100)}%</output>
          <IconButton icon={ZoomIn} label="放大画面" onClick={() => step(1)} />
          <IconButton icon={Maximize} label="适应窗口" disabled={isFitted} onClick={fit} />
        </div>
      </footer>
    </div>
  );
}

/**
 * Pulls a point back to the nearest edge: x = -12.4 becomes 0, and 1925 in a width of 1920 becomes
 * 1920.
 */
const inside = ({ x, y }: Point, { width, height }: DrawingScene): Point => ({
  x: Math.min(Math.max(x, 0), width),
  y: Math.min(Math.max(y, 0), height),
});
