/*
 * Lays out the ruler, the track rows, the marquee and the playhead in one scrolling area, and
 * handles presses on clips. The shared scale store ties the parts together: it is set to fit the
 * film until the user zooms with the wheel, and widths and positions follow from it. The
 * scroller's measured view tells the ruler which marks to draw and the playhead when it is covered
 * by the names.
 */
import { type PointerEvent, useCallback, useEffect, useLayoutEffect, useMemo, useRef, useState } from 'react';
import { useStore } from 'zustand';
import { shownNodeTitle } from '../../../config/canvas-model/kinds/shown-title.ts';
import { textOf } from '../../../config/contracts/json-values.ts';
import { within } from '../../../config/contracts/values/number-grid.ts';
import { useTranslate } from '../../i18n/language.tsx';
import { type FilmClip, filmOf, lengthOf } from '../film/film.ts';
import { mediaItemsOf } from '../film/media-items.ts';
import { SCALE, useStudio, useView } from '../studio.ts';
import { useClipMenu } from './clip-menu.tsx';
import { beginDrag } from './drag.ts';
import { HEAD } from './head-width.ts';
import { Marquee } from './marquee.tsx';
import { Playhead } from './playhead.tsx';
import { Ruler } from './ruler.tsx';
import './timeline.css';
import { TrackRow } from './track-row.tsx';

/** Room behind the last clip, in pixels. */
const REST = 320;

export function Timeline() {
  const studio = useStudio();
  const t = useTranslate();
  const { editor, scale: scaleStore } = studio;
  const film = useView(({ film }) => film);
  const project = useView(({ project }) => project);
  const { value: scale } = useStore(scaleStore);
  const scroller = useRef<HTMLDivElement>(null);
  const [seen, setSeen] = useState({ left: 0, width: 0 });
  const length = lengthOf(film);
  const names = useMemo(
    () =>
      new Map<unknown, string>(
        mediaItemsOf(project).map(({ id, name }) => [id, shownNodeTitle(textOf(name), 'clip', t)]),
      ),
    [project, t],
  );

  useLayoutEffect(() => {
    const element = scroller.current!;
    // HEAD is taken off because the track names cover that much of the visible width.
    const measure = () => setSeen({ left: element.scrollLeft, width: element.clientWidth - HEAD });
    const observer = new ResizeObserver(measure);
    observer.observe(element);
    element.addEventListener('scroll', measure, { passive: true });
    return () => {
      observer.disconnect();
      element.removeEventListener('scroll', measure);
    };
  }, []);
  useFittedFilm(seen.width);
  useWheelZoom(scroller);
  useFollowedPlayhead(scroller);

  const onPress = useCallback(
    (event: PointerEvent<HTMLElement>, clip: FilmClip) => {
      if (event.button !== 0) return;
      event.preventDefault();
      // Keeps the press from the lane below, which would begin a marquee.
      event.stopPropagation();
      event.currentTarget.focus({ preventScroll: true });
      // Read from the store at the time of the press, so the callback needn't change with the
      // choice and the memoized rows keep the same prop.
      const { chosen } = editor.view.getState();
      const adds = event.shiftKey || event.ctrlKey || event.metaKey;
      const wasChosen = chosen.has(clip.id);
      // With a modifier key the clip is added, or taken out if it was chosen.
      if (adds) editor.choose(wasChosen ? [...chosen].filter((id) => id !== clip.id) : [...chosen, clip.id]);
      else if (!wasChosen) editor.choose([clip.id]);
      // A plain press on a chosen clip leaves the choice alone at first, so several clips can be
      // dragged together. It narrows to this one if the pointer is let go without moving.
      beginDrag(studio, event.nativeEvent, event.currentTarget, (wasMoved) => {
        if (!wasMoved && !adds) editor.choose([clip.id]);
      });
    },
    [editor, studio],
  );
  const onOpen = useCallback(
    (clip: FilmClip) => {
      // Clips without a medium hold text, and opening them starts writing.
      if (!('mediaId' in clip)) editor.write(clip.id);
    },
    [editor],
  );
  const { menu, onContextMenu } = useClipMenu();
  return (
    <section className="film-timeline" ref={scroller} aria-label={t('时间线')} onContextMenu={onContextMenu}>
      <div className="film-timeline-content" style={{ width: HEAD + length * scale + REST }}>
        <Ruler scale={scale} seen={seen} />
        {film.map((track) => (
          <TrackRow
            key={track.id}
            track={track}
            names={names}
            scale={scale}
            onPress={onPress}
            onOpen={onOpen}
          />
        ))}
        <Marquee />
        <Playhead scale={scale} length={length} seenFrom={seen.left} />
      </div>
      {menu}
    </section>
  );
}

/** The whole film is seen, also when it grows or shrinks much, until somebody chooses what he wants to see. */
function useFittedFilm(width: number): void {
  const { scale } = useStudio();
  const length = useView(({ project }) => lengthOf(filmOf(project)));
  useEffect(() => {
    const { value, isChosen } = scale.getState();
    // Leaves some slack, so small edits don't change the zoom. In a width of 1000, a film of 800
    // pixels stays as it is; one of 300 is enlarged, unless the scale is already at the usual
    // value or above.
    const isFitting = length * value < width && (length * value > width / 2 || value >= SCALE.usual);
    if (isChosen || length === 0 || width <= 0 || isFitting) return;
    // Leaves 80 pixels free: 10 s in a width of 1000 gives 92 pixels a second, before the limits.
    scale.setState({ value: within((width - REST / 4) / length, SCALE.least, SCALE.usual) });
  }, [length, width, scale]);
}

/** What is under the pointer stays there. */
function useWheelZoom(scroller: { current: HTMLDivElement | null }): void {
  const { scale } = useStudio();
  useEffect(() => {
    const element = scroller.current!;
    const turn = (event: WheelEvent) => {
      if (!event.ctrlKey && !event.metaKey) return;
      event.preventDefault();
      const { value } = scale.getState();
      // Zooming multiplies, so equal turns forth and back cancel out unless a limit is reached.
      const next = within(value * Math.exp(-event.deltaY / 400), SCALE.least, SCALE.most);
      const x = event.clientX - element.getBoundingClientRect().left - HEAD;
      const time = (element.scrollLeft + x) / value;
      scale.setState({ value: next, isChosen: true });
      // Waits until the content has its new width, since a scroll position beyond the old one
      // would be cut off. With scroll 300, x 200 and a scale from 50 to 100, the time is 10 s and
      // the new scroll 800.
      requestAnimationFrame(() => {
        element.scrollLeft = time * next - x;
      });
    };
    // Only a listener that isn't passive may prevent the browser's own zoom.
    element.addEventListener('wheel', turn, { passive: false });
    return () => element.removeEventListener('wheel', turn);
  }, [scroller, scale]);
}

function useFollowedPlayhead(scroller: { current: HTMLDivElement | null }): void {
  const { editor, scale } = useStudio();
  useEffect(
    () =>
      editor.playhead.subscribe((time) => {
        const element = scroller.current!;
        const x = time * scale.getState().value - element.scrollLeft;
        const width = element.clientWidth - HEAD;
        // Past the right edge, the playhead lands a tenth into the view, leaving most of it for
        // what comes next; past the left edge, in the middle. With a width of 1000 and x 1010, the
        // scroll grows by 910.
        if (x < 0 || x > width) element.scrollLeft += x - width * (x < 0 ? 0.5 : 0.1);
      }),
    [scroller, editor, scale],
  );
}
