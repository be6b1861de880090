/*
 * Draws a selection frame on the timeline and chooses the clips it touches while the pointer
 * moves. The press handler writes the frame into a store of this module, and the component reads
 * it from there, so the two need no props between them. The end of the gesture empties the store
 * and so takes the frame away.
 */
import { useStore } from 'zustand';
import { createStore } from 'zustand/vanilla';
import { endOf } from '../film/film.ts';
import type { Studio } from '../studio.ts';
import { followPointer, lanesOf } from './follow-pointer.ts';
import { HEAD } from './head-width.ts';

/** In pixels of the timeline, while it is drawn. */
const frame = createStore<{ left: number; top: number; width: number; height: number } | null>(() => null);

/** Chooses the clips that a frame drawn around them touches. With the shift key they join those that are chosen. */
export function beginMarquee({ editor, scale }: Studio, press: PointerEvent): void {
  const { film, chosen } = editor.view.getState();
  const before = press.shiftKey || press.ctrlKey || press.metaKey ? [...chosen] : [];
  const lanes = lanesOf(press.target as Element);
  const pixels = scale.getState().value;
  // Done at the press itself, so a plain click on empty ground clears the choice even without a
  // drag.
  editor.choose(before);
  followPointer(press, {
    onMove(to, from) {
      // Places count from the right side of the name column, so the frame stops at 0 there.
      const [left, right] = [Math.max(0, Math.min(to.x, from.x)), Math.max(to.x, from.x)];
      const [top, bottom] = [Math.min(to.y, from.y), Math.max(to.y, from.y)];
      frame.setState({ left, top, width: right - left, height: bottom - top }, true);
      const isUnder = (id: string) =>
        lanes.some((lane) => lane.id === id && lane.top < bottom && top < lane.bottom);
      const touched = film
        .filter((track) => isUnder(track.id))
        .flatMap(({ clips }) =>
          clips.filter((clip) => clip.startTime * pixels < right && left < endOf(clip) * pixels),
        );
      // Built anew from `before` at each move, so a clip that the frame leaves again is dropped.
      editor.choose([...before, ...touched.map(({ id }) => id)]);
    },
    onEnd(isKept) {
      frame.setState(null, true);
      if (!isKept) editor.choose(before);
    },
  });
}

export function Marquee() {
  const box = useStore(frame);
  // Adds the name column back, which the stored places leave out.
  return box && <div className="film-marquee" style={{ ...box, left: HEAD + box.left }} />;
}
