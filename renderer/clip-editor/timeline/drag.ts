// What the pointer does with clips: it moves them, also to other tracks, or draws at an edge. The film shows at once what comes of
// it, and Escape takes it back.
import type { FilmEdit } from '../film/film.ts';
import { clipIn, clipsOf, endOf } from '../film/film.ts';
import { moveClips, onFrame } from '../film/placing.ts';
import { edgesOf, snapBy } from '../film/snapping.ts';
import type { Studio } from '../studio.ts';

/** In pixels. */
const EDGE = 8;
const NARROW = 3 * EDGE;
const REACH = 8;
const STILL = 3;

export interface Press {
  readonly id: string;
  readonly x: number;
  readonly y: number;
  readonly hold: 'start' | 'end' | 'middle';
}

export function holdAt(box: DOMRect, x: number): Press['hold'] {
  const edge = box.width < NARROW ? box.width / 4 : EDGE;
  if (x - box.left < edge) return 'start';
  return box.right - x < edge ? 'end' : 'middle';
}

/** The steps from one track to the one under the pointer, among those of its kind. */
function tracksTo(from: string, x: number, y: number): number {
  const lanes = [...document.querySelectorAll<HTMLElement>('[data-track]')];
  const own = lanes.find(({ dataset }) => dataset.track === from);
  const same = lanes.filter(({ dataset }) => dataset.kind === own?.dataset.kind);
  const over = document.elementsFromPoint(x, y).find((each) => same.includes(each as HTMLElement));
  return over && own ? same.indexOf(over as HTMLElement) - same.indexOf(own) : 0;
}

export function beginDrag(
  { editor, commands, scale }: Studio,
  { id, x, y, hold }: Press,
  onEnd: (wasMoved: boolean) => void,
): void {
  const { film, chosen } = editor.view.getState();
  const clip = clipIn(film, id);
  if (!clip) return;
  const ids = chosen.has(id) ? chosen : new Set([id]);
  const pixels = scale.getState().value;
  const own = hold === 'middle' ? clipsOf(film).filter((each) => ids.has(each.id)) : [clip];
  const places = [...edgesOf(film, hold === 'middle' ? ids : new Set([id])), editor.playhead.getState()];
  const edges =
    hold === 'middle'
      ? own.flatMap((each) => [each.startTime, endOf(each)])
      : [hold === 'start' ? clip.startTime : endOf(clip)];
  let isMoving = false;
  let edit: FilmEdit | undefined;
  let frame: number | undefined;

  const move = (event: PointerEvent) => {
    const [across, down] = [event.clientX - x, event.clientY - y];
    if (!isMoving && Math.hypot(across, down) < STILL) return;
    isMoving = true;
    const wished = across / pixels;
    const snap = event.altKey
      ? undefined
      : snapBy(
          edges.map((edge) => edge + wished),
          places,
          REACH / pixels,
        );
    const rate = editor.frameRate();
    const by = snap === undefined ? onFrame(edges[0]! + wished, rate) - edges[0]! : wished + snap;
    const tracks = hold === 'middle' ? tracksTo(clip.trackId, event.clientX, event.clientY) : 0;
    edit =
      hold === 'middle' ? (now) => moveClips(now, ids, by, tracks) : commands.trim(id, hold, edges[0]! + by);
    // More than one of them in a frame is never seen.
    frame ??= requestAnimationFrame(() => {
      frame = undefined;
      editor.draft(edit);
    });
  };
  const end = (isKept: boolean) => {
    if (frame !== undefined) cancelAnimationFrame(frame);
    removeEventListener('pointermove', move);
    removeEventListener('pointerup', drop);
    removeEventListener('pointercancel', cancel);
    removeEventListener('keydown', key, true);
    if (isKept && edit) editor.edit(edit);
    else editor.draft(undefined);
    onEnd(isMoving);
  };
  const drop = () => end(true);
  const cancel = () => end(false);
  const key = (event: KeyboardEvent) => {
    if (event.key !== 'Escape') return;
    event.stopPropagation();
    cancel();
  };
  addEventListener('pointermove', move);
  addEventListener('pointerup', drop);
  addEventListener('pointercancel', cancel);
  addEventListener('keydown', key, true);
}
