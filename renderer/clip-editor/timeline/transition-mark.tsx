import { useTranslate } from '../../i18n/language.tsx';
import type { FilmTrack, FilmTransition } from '../film/film.ts';
import { transitionLength } from '../film/transitions.ts';
import { useStudio } from '../studio.ts';
import { HEAD } from './head-width.ts';

/** Over the end of the clip that goes out, as long as it lasts. A press chooses both clips. */
export function TransitionMark(props: { track: FilmTrack; transition: FilmTransition; scale: number }) {
  const { track, transition, scale } = props;
  const { editor } = useStudio();
  const t = useTranslate();
  const [from, to] = [transition.clipAId, transition.clipBId].map((id) =>
    track.clips.find((clip) => clip.id === id),
  );
  if (!from || !to) return null;
  const width = transitionLength(transition, from, to) * scale;
  return (
    <button
      type="button"
      className="film-transition"
      aria-label={t('转场')}
      style={{ left: HEAD + to.startTime * scale - width, width }}
      onClick={() => editor.choose([from.id, to.id])}
    />
  );
}
