// What the pointer does with clips: it moves them, also to other tracks, or draws at an edge. The film shows at once what comes of
// it.
import { clipIn, clipsOf, endOf, type FilmEdit, trackOf } from '../film/film.ts';
import { moveClips, onFrame } from '../film/placing.ts';
import { snapBy } from '../film/snapping.ts';
import type { Studio } from '../studio.ts';
import { followPointer, lanesOf } from './follow-pointer.ts';

/** In pixels. */
const EDGE = 8;
const NARROW = 3 * EDGE;
/**
 * Divided by the scale before use, so snapping reaches equally far on the screen at any zoom: 0.1
 * seconds at 80 pixels each.
 */
const REACH = 8;

function holdAt(box: DOMRect, x: number): 'start' | 'end' | 'middle' {
  // Below 24 pixels each edge takes a quarter, so a clip 12 wide still has 6 in the middle to be
  // moved by.
  const edge = box.width < NARROW ? box.width / 4 : EDGE;
  if (x - box.left < edge) return 'start';
  return box.right - x < edge ? 'end' : 'middle';
}

/** `element` is the clip that was pressed. */
export function beginDrag(
  { editor, commands, scale }: Studio,
  press: PointerEvent,
  element: HTMLElement,
  onEnd: (wasMoved: boolean) => void,
): void {
  const { film, chosen } = editor.view.getState();
  const clip = clipIn(film, element.dataset.clip);
  if (!clip) return;
  const { id, trackId } = clip;
  const hold = holdAt(element.getBoundingClientRect(), press.clientX);
  // An edge concerns the pressed clip alone, whatever else is chosen. The middle takes the whole
  // choice along if the clip belongs to it.
  const ids = hold === 'middle' && chosen.has(id) ? chosen : new Set([id]);
  const pixels = scale.getState().value;
  const places = commands.edges(ids);
  const edges =
    hold === 'middle'
      ? clipsOf(film)
          .filter((each) => ids.has(each.id))
          .flatMap((each) => [each.startTime, endOf(each)])
      : [hold === 'start' ? clip.startTime : endOf(clip)];
  // Tracks of other kinds are left out, so the step between tracks counts those of the same kind
  // only.
  const lanes = lanesOf(element).filter(({ kind }) => kind === trackOf(film, clip).type);
  const own = lanes.findIndex((lane) => lane.id === trackId);
  let edit: FilmEdit | undefined;

  followPointer(press, {
    onMove(to, from, { altKey }) {
      const wished = (to.x - from.x) / pixels;
      const times = edges.map((edge) => edge + wished);
      const snap = altKey ? undefined : snapBy(times, places, REACH / pixels);
      // Without a snap the first edge is set on a frame, and the others shift by the same amount,
      // keeping their distances. A snap of 0 is a real one, hence the test for undefined.
      const by = snap === undefined ? onFrame(times[0]!, editor.frameRate()) - edges[0]! : wished + snap;
      const over = lanes.findIndex(({ top, bottom }) => to.y >= top && to.y < bottom);
      edit =
        hold === 'middle'
          ? (now) => moveClips(now, ids, by, over < 0 ? 0 : over - own)
          : commands.trim(id, hold, edges[0]! + by);
      editor.draft(edit);
    },
    onEnd(isKept, wasMoved) {
      // Only letting go makes a lasting edit. A cancelled drag, or a press without movement,
      // clears the draft instead.
      if (isKept && edit) editor.edit(edit);
      else editor.draft(undefined);
      onEnd(wasMoved);
    },
  });
}
