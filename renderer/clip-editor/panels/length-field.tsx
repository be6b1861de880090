import { useTranslate } from '../../i18n/language.tsx';
import type { FilmClip } from '../film/film.ts';
import { useStudio } from '../studio.ts';

/** In seconds, written down where a hand would have to aim. */
export function LengthField({ clips }: { clips: readonly FilmClip[] }) {
  const { commands } = useStudio();
  const t = useTranslate();
  const lengths = new Set(clips.map(({ duration }) => Math.round(duration * 100) / 100));
  // Clips of different lengths can still be given the same one.
  const [seconds] = lengths.size === 1 ? lengths : [];
  return (
    <label className="film-field">
      <span>{t('时长（秒）')}</span>
      <input
        key={`${clips[0]!.id} ${seconds}`}
        className="ui-input"
        type="number"
        min={0.1}
        step={0.1}
        defaultValue={seconds}
        onBlur={({ target }) => {
          const wished = target.valueAsNumber;
          if (wished > 0 && wished !== seconds) commands.setLength(clips, wished);
        }}
        onKeyDown={({ key, currentTarget }) => {
          if (key === 'Enter' || key === 'Escape') currentTarget.blur();
        }}
      />
    </label>
  );
}
