/*
 * Sets the kind and length of the transition between two clips. The transition is looked up on the
 * track of the first clip, and both controls write through setTransition, each passing only the
 * field it changes.
 */
import { useTranslate } from '../../i18n/language.tsx';
import { type FilmClip, trackOf } from '../film/film.ts';
import { setTransition, transitionInto } from '../film/transitions.ts';
import { useStudio, useView } from '../studio.ts';
import { ValueSlider } from './value-slider.tsx';

/**
 * The first of each pair is what gets stored, the second is translated for display.
 */
const TRANSITIONS: readonly [type: string, label: string][] = [
  ['crossfade', '叠化'],
  ['dip_black', '经过黑场'],
  ['dip_white', '经过白场'],
  ['wipe', '划像'],
  ['slide', '滑动'],
  ['push', '推入'],
  ['zoom', '拉近'],
  ['whip', '甩镜'],
  ['cut', '直接切换'],
];

export function TransitionSettings({ from, to }: { from: FilmClip; to: FilmClip }) {
  const { editor } = useStudio();
  const t = useTranslate();
  const film = useView((view) => view.film);
  const track = trackOf(film, from);
  const transition = transitionInto(track, from, to);
  // Nothing is shown where the two clips have no transition.
  if (!transition) return null;
  // The length slider ends at half the shorter clip: 3 and 5 seconds allow 1.5. It ends no lower
  // than 0.2, which keeps it above its start of 0.1.
  const cut = { track, from, to };
  return (
    <section>
      <h2>{t('转场')}</h2>
      <label className="film-field">
        <span>{t('方式')}</span>
        <select
          className="ui-input"
          value={transition.type}
          onChange={(event) => editor.edit((now) => setTransition(now, cut, { type: event.target.value }))}
        >
          {TRANSITIONS.map(([type, label]) => (
            <option key={type} value={type}>
              {t(label)}
            </option>
          ))}
        </select>
      </label>
      <ValueSlider
        label="时长"
        unit=" s"
        value={transition.duration}
        min={0.1}
        max={Math.max(0.2, Math.min(from.duration, to.duration) / 2)}
        step={0.1}
        edit={(duration) => (now) => setTransition(now, cut, { duration })}
      />
    </section>
  );
}
