/*
 * Decides which settings to show for the present choice. Chosen ids are looked up among the film's
 * clips, which are then parted into captions and media, each with its own panel. A chosen
 * transition takes the place of the media settings, and without a chosen clip the film panel
 * appears.
 */
import { useTranslate } from '../../i18n/language.tsx';
import '../../ui/controls/field.css';
import { isCaption } from '../film/captions.ts';
import { clipsOf } from '../film/film.ts';
import { chosenTransition } from '../film/transitions.ts';
import { useView } from '../studio.ts';
import { CaptionSettings } from './caption-settings.tsx';
import { FilmPanel } from './film-panel.tsx';
import './inspector.css';
import { MediaSettings } from './media-settings.tsx';
import { TransitionSettings } from './transition-settings.tsx';

/** What is chosen, or the film where nothing is. What is set here is set for all that are chosen. */
export function Inspector() {
  const t = useTranslate();
  const film = useView((view) => view.film);
  const chosen = useView((view) => view.chosen);
  const isReadOnly = useView((view) => view.isReadOnly);
  // Sorting works on the new array that filter made. The earliest clip comes first, and
  // MediaSettings shows its values for all.
  const clips = clipsOf(film)
    .filter(({ id }) => chosen.has(id))
    .sort((one, other) => one.startTime - other.startTime);
  const joint = chosenTransition(film, chosen);
  // One caption and two media clips without a joint give a count of 3 and both panels.
  const media = clips.filter((clip) => !isCaption(clip));
  const captions = clips.filter(isCaption);
  return (
    <aside className="film-inspector" aria-label={t('设置')}>
      <fieldset disabled={isReadOnly}>
        {clips.length === 0 && <FilmPanel />}
        {joint && <TransitionSettings from={joint.from} to={joint.to} />}
        {clips.length > 1 && !joint && <p>{t('选中了 {count} 个片段', { count: clips.length })}</p>}
        {captions.length > 0 && <CaptionSettings clips={captions} />}
        {media.length > 0 && !joint && <MediaSettings clips={media} />}
      </fieldset>
    </aside>
  );
}
