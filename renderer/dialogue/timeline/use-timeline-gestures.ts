/*
 * Turns pointer events on the timeline into seeking, panning, and moving, trimming or fading a
 * clip. Pointer down decides what is held, each move passes through follow, and end closes the
 * press. Seeking and panning act at once, while a change to a clip lives only in the preview until
 * end passes it to onMove or onCut. The press, the pointer's place and the shown preview sit in
 * refs, so that listeners can read them between renders.
 */
import { type PointerEvent, type RefObject, useEffect, useRef, useState } from 'react';
import type {
  AudioDialogueLine,
  AudioDialogueTrack,
} from '../../../config/contracts/media/dialogue-draft.ts';
import { CANVAS_INTERACTION } from '../../canvas-engine/gestures/canvas-interaction.ts';
import { type ClipEdge, fadedLine, snappedStart, trimmedLine } from './clip-edits.ts';
import type { Playhead } from './playhead.ts';
import type { DialoguePlacement } from './timeline-layout.ts';

export interface TimelineGestureInput {
  /** What scrolls. */
  area: RefObject<HTMLElement | null>;
  /** Pixels for a second. */
  scale: number;
  placements: readonly DialoguePlacement[];
  tracks: readonly AudioDialogueTrack[];
  playhead: Playhead;
  disabled: boolean;
  takeMs: (line: AudioDialogueLine) => number | undefined;
  onSeek: (ms: number) => void;
  onSelect: (lineId: string) => void;
  /** Without a track: on a new one. */
  onMove: (lineId: string, startMs: number, trackId: string | undefined) => void;
  onCut: (line: AudioDialogueLine) => void;
}

/** What a clip looks like while it is pulled at. */
export interface ClipPreview {
  readonly lineId: string;
  readonly startMs: number;
  readonly endMs: number;
  readonly line: AudioDialogueLine;
  /** Absent: a track that is not there yet. */
  readonly trackId?: string;
  readonly isMoved: boolean;
}

type Held =
  | { kind: 'seek' }
  | { kind: 'pan'; left: number; top: number }
  | { kind: 'clip'; placement: DialoguePlacement }
  | { kind: 'edge' | 'fade'; placement: DialoguePlacement; edge: ClipEdge };

/**
 * x, y and scrollLeft are those of the moment of pressing, and distances are measured from them.
 * moved turns true only past a small distance, which tells a click from a drag.
 */
type Press = Held & { pointerId: number; x: number; y: number; scrollLeft: number; moved: boolean };

/**
 * Divided by the scale to get a time: at 100 pixels for a second, 7 pixels are 70 ms. Zooming in
 * therefore makes snapping finer in time.
 */
const SNAP_PX = 7;
const CONTROLS = 'button, input, select, textarea, [role="slider"]';

/** The timeline under the pointer: clips are moved, cut and faded, the playhead is led, and the view is panned. */
export function useTimelineGestures(input: TimelineGestureInput) {
  const newest = useRef(input);
  // Renewed at each render, so that handlers and the listeners added once see the present props.
  newest.current = input;
  const press = useRef<Press | null>(null);
  const pointer = useRef({ x: 0, y: 0 });
  const [preview, setPreview] = useState<ClipPreview | null>(null);
  // Mirrors the preview state, because end may run before React has rendered the last move.
  const shown = useRef<ClipPreview | null>(null);
  const show = (next: ClipPreview | null) => {
    shown.current = next;
    setPreview(next);
  };

  const timeAt = (x: number): number => {
    const { area, scale } = newest.current;
    // The mark's place on screen already includes the scrolling. With the mark at 200, a pointer
    // at 350 and 100 pixels for a second, the time is 1500 ms. Left of the mark it is 0.
    const first = area.current!.querySelector('[data-timeline-start]')!.getBoundingClientRect().left;
    return Math.max(0, ((x - first) * 1000) / scale);
  };
  // Three answers: a row with its id, an undefined id below the last row, which asks for a new
  // track, and undefined elsewhere, where the clip keeps its own track.
  const trackAt = (y: number): { id: string | undefined } | undefined => {
    const rows = [...newest.current.area.current!.querySelectorAll<HTMLElement>('[data-track]')];
    const row = rows.find((each) => {
      const { top, bottom } = each.getBoundingClientRect();
      return y >= top && y < bottom;
    });
    if (row) return { id: row.dataset.track };
    const last = rows.at(-1)?.getBoundingClientRect();
    return last && y >= last.bottom ? { id: undefined } : undefined;
  };

  function holdOf(event: PointerEvent): Held | undefined {
    const { area, placements, disabled } = newest.current;
    const target = event.target as HTMLElement;
    // Asked before all else, so that the view can be panned from on top of a clip and while
    // editing is disabled.
    if (CANVAS_INTERACTION.panButtons.includes(event.button)) {
      const { scrollLeft: left, scrollTop: top } = area.current!;
      return { kind: 'pan', left, top };
    }
    if (event.button !== 0) return undefined;
    const clip = target.closest<HTMLElement>('[data-clip]');
    if (!clip) {
      // Controls and track names outside a clip keep their own presses and don't move the
      // playhead.
      const isFree = !target.closest(`${CONTROLS}, [data-track-name]`);
      return isFree ? { kind: 'seek' } : undefined;
    }
    const placement = placements.find(({ line }) => line.id === clip.dataset.clip);
    // Disabling blocks clips only. Seeking was already decided above.
    if (!placement || disabled) return undefined;
    const handle = target.closest<HTMLElement>('[data-edge], [data-fade]');
    if (handle) {
      // The keys go on where the pointer was.
      clip.focus({ preventScroll: true });
      const { edge, fade } = handle.dataset;
      // The handle carries either data-edge or data-fade, and the value of whichever is there
      // names the side.
      return { kind: edge ? 'edge' : 'fade', placement, edge: (edge ?? fade) as ClipEdge };
    }
    return target.closest(CONTROLS) ? undefined : { kind: 'clip', placement };
  }

  function follow(): void {
    const held = press.current;
    const { area, scale, placements, playhead, takeMs, onSeek } = newest.current;
    if (!held || !area.current) return;
    const { x, y } = pointer.current;
    // Needs no movement, so that pressing alone already leads the playhead there.
    if (held.kind === 'seek') onSeek(timeAt(x));
    if (held.kind === 'seek' || !held.moved) return;
    if (held.kind === 'pan') {
      // The content goes with the pointer, so pulling right by 30 pixels scrolls left by 30.
      area.current.scrollTo(held.left - (x - held.x), held.top - (y - held.y));
      return;
    }
    const { placement } = held;
    const { line, startMs, endMs, trackId } = placement;
    // Scrolling since the press counts like pointer movement. A pointer 50 pixels further right,
    // after 100 pixels of scrolling at 100 pixels for a second, gives 1500 ms.
    const by = ((x - held.x + area.current.scrollLeft - held.scrollLeft) * 1000) / scale;
    if (held.kind === 'clip') {
      // The clip's own ends are left out, or it would be caught by the place it is leaving.
      const others = placements.filter((each) => each !== placement);
      const catches = [...others.flatMap((each) => [each.startMs, each.endMs]), playhead.read()];
      const start = snappedStart(startMs + by, endMs - startMs, catches, (SNAP_PX * 1000) / scale);
      const track = trackAt(y) ?? { id: trackId };
      show({
        lineId: line.id,
        line,
        startMs: start,
        endMs: start + endMs - startMs,
        trackId: track.id,
        isMoved: true,
      });
      return;
    }
    // Worked out afresh from the placement as it was pressed, so moves don't add up. A fade-out
    // grows when pulled left, hence the minus: 200 ms pulled by -100 becomes 300.
    const changed =
      held.kind === 'edge'
        ? trimmedLine(placement, held.edge, by, takeMs(line))
        : fadedLine(placement, held.edge, fadeOf(placement, held.edge) + (held.edge === 'start' ? by : -by));
    // Trimming the start moves the start and leaves the end where it is. Trimming the end does the
    // opposite, and a fade moves neither.
    const cutFrom = held.kind === 'edge' && held.edge === 'start' ? (changed.startMs ?? startMs) : startMs;
    const length = heardMs(changed, takeMs(line)) ?? endMs - startMs;
    const end = held.kind === 'fade' ? endMs : held.edge === 'start' ? endMs : startMs + length;
    show({ lineId: line.id, line: changed, startMs: cutFrom, endMs: end, trackId, isMoved: false });
  }

  // Closes the press, and keeps the change only if isKept is true.
  function end(isKept: boolean): void {
    const held = press.current;
    const last = shown.current;
    // Cleared before anything is reported: losing the capture after pointer up calls end again,
    // and that call must find nothing held.
    press.current = null;
    if (!held) return;
    show(null);
    const { onMove, onCut, onSelect } = newest.current;
    // A clip pressed without being dragged is a click, and selects its line.
    if (held.kind === 'clip' && !held.moved) onSelect(held.placement.line.id);
    if (!isKept || !last || !('placement' in held)) return;
    const { placement } = held;
    if (!last.isMoved) {
      // Compared by identity: if the edit gave back the same line object, there is nothing to cut.
      if (last.line !== placement.line) onCut(last.line);
    } else if (last.startMs !== placement.startMs || last.trackId !== placement.trackId) {
      onMove(last.lineId, last.startMs, last.trackId);
    }
  }

  // Whoever scrolls while a clip is held takes it along; Escape puts it back.
  const followNewest = useRef(follow);
  // The effect below runs once and would otherwise keep the follow of the first render.
  followNewest.current = follow;
  const endNewest = useRef(end);
  endNewest.current = end;
  useEffect(() => {
    const scroller = newest.current.area.current;
    // Panning scrolls the area itself, so following here would answer its own scrolling. Seeking
    // waits for the next pointer move.
    const onScroll = () =>
      press.current?.kind !== 'pan' && press.current?.kind !== 'seek' && followNewest.current();
    const onKey = (event: KeyboardEvent) => {
      // Without a preview Escape is left alone, and reaches whoever else listens for it.
      if (event.key !== 'Escape' || !shown.current) return;
      event.stopPropagation();
      event.preventDefault();
      endNewest.current(false);
    };
    scroller?.addEventListener('scroll', onScroll);
    // Listens in the capture phase, so that Escape is stopped here before handlers further down
    // the page see it.
    window.addEventListener('keydown', onKey, true);
    return () => {
      scroller?.removeEventListener('scroll', onScroll);
      window.removeEventListener('keydown', onKey, true);
    };
  }, []);

  const events = {
    onPointerDown(event: PointerEvent<HTMLElement>) {
      // A second pointer or button is ignored while something is held.
      const hold = press.current ? undefined : holdOf(event);
      if (!hold) return;
      const { pointerId, clientX: x, clientY: y, currentTarget } = event;
      pointer.current = { x, y };
      press.current = { ...hold, pointerId, x, y, scrollLeft: currentTarget.scrollLeft, moved: false };
      if (hold.kind !== 'clip') event.preventDefault();
      // Seeking and handles take the pointer at once. Clips and panning wait until they have
      // moved, so a plain click still goes to the element under it.
      if (hold.kind === 'seek' || 'edge' in hold) currentTarget.setPointerCapture(pointerId);
      if (hold.kind === 'seek') follow();
    },
    onPointerMove(event: PointerEvent<HTMLElement>) {
      const held = press.current;
      if (held?.pointerId !== event.pointerId) return;
      const { clientX: x, clientY: y } = event;
      pointer.current = { x, y };
      if (!held.moved && held.kind !== 'seek') {
        // Handles answer to a single pixel, because fine cuts need it. Clips and panning need a
        // longer pull, or a shaky click would move them.
        const least = 'edge' in held ? 1 : CANVAS_INTERACTION.paneClickDistance;
        if (Math.hypot(x - held.x, y - held.y) < least) return;
        held.moved = true;
        event.currentTarget.setPointerCapture(event.pointerId);
      }
      follow();
    },
    onPointerUp: () => end(true),
    onPointerCancel: () => end(false),
    onLostPointerCapture: () => end(false),
  };
  return { preview, events };
}

const fadeOf = ({ line }: DialoguePlacement, edge: ClipEdge): number =>
  (edge === 'start' ? line.fadeInMs : line.fadeOutMs) ?? 0;

/** Nothing for a line whose length is guessed. */
function heardMs({ trim, provisionalMs }: AudioDialogueLine, takeMs: number | undefined): number | undefined {
  // Without a take only the provisional length is known. With one, a trim from 200 to 700 is heard
  // for 500 ms, whatever the take's full length.
  if (takeMs === undefined) return provisionalMs;
  return trim ? trim.endMs - trim.startMs : takeMs;
}
