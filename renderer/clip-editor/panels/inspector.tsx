import { objectOf } from '../../../config/contracts/json-values.ts';
import { finiteTimelineNumber as finite } from '../../../config/contracts/media/clip-caption-presentation.ts';
import { withEffect } from '../../../config/contracts/plugins/clip-project/clip-effects.ts';
import { useTranslate } from '../../i18n/language.tsx';
import { SegmentedChoice } from '../../ui/controls/segmented-choice.tsx';
import { SettingsCheckbox } from '../../ui/controls/switch.tsx';
import { captionLook, isCaption, withLook } from '../film/captions.ts';
import { SPEED, setSpeed, speedOf } from '../film/cutting.ts';
import { changedClip, clipIn, endOf, type FilmClip, type FilmEdit, trackOf } from '../film/film.ts';
import { setTransition, transitionInto } from '../film/transitions.ts';
import { CAPTION_FONTS } from '../player/caption-faces.ts';
import { EFFECTS, effectValue } from '../player/effects.ts';
import { useStudio, useView } from '../studio.ts';
import { shortTime } from '../timeline/time-text.ts';
import { FilmPanel } from './film-panel.tsx';
import './inspector.css';
import { ValueSlider } from './value-slider.tsx';

/** What is chosen, or the film where nothing is. */
export function Inspector() {
  const t = useTranslate();
  const film = useView((view) => view.film);
  const chosen = useView((view) => view.chosen);
  const isReadOnly = useView((view) => view.isReadOnly);
  const clips = [...chosen].flatMap((id) => clipIn(film, id) ?? []);
  const [first, second] = clips.toSorted((one, other) => one.startTime - other.startTime);
  const joint = first && second && clips.length === 2 && transitionInto(trackOf(film, first), first, second);
  return (
    <aside className="film-inspector" aria-label={t('设置')}>
      <fieldset disabled={isReadOnly}>
        {!first && <FilmPanel />}
        {joint && <TransitionSettings from={first} to={second} />}
        {clips.length === 1 &&
          first &&
          (isCaption(first) ? <CaptionSettings clip={first} /> : <MediaSettings clip={first} />)}
        {clips.length > 1 && !joint && <p>{t('选中了 {count} 个片段', { count: clips.length })}</p>}
      </fieldset>
    </aside>
  );
}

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

function TransitionSettings({ from, to }: { from: FilmClip; to: FilmClip }) {
  const { editor } = useStudio();
  const t = useTranslate();
  const film = useView((view) => view.film);
  const track = trackOf(film, from);
  const transition = transitionInto(track, from, to);
  if (!transition) return null;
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

const POSITIONS = [
  { value: 'top', label: '上' },
  { value: 'center', label: '中' },
  { value: 'bottom', label: '下' },
] as const;

function CaptionSettings({ clip }: { clip: FilmClip }) {
  const { editor } = useStudio();
  const t = useTranslate();
  const frame = editor.frame();
  const look = captionLook(clip, frame);
  const edit =
    (change: Partial<typeof look>): FilmEdit =>
    (film) =>
      changedClip(film, clip.id, (now) => withLook(now, change, frame));
  return (
    <section>
      <h2>{t('文字')}</h2>
      <button type="button" className="film-text-preview" onClick={() => editor.write(clip.id)}>
        {look.text}
      </button>
      <SegmentedChoice
        label="位置"
        value={look.position}
        items={POSITIONS}
        onChange={(position) => editor.edit(edit({ position }))}
      />
      <ValueSlider
        label="字号"
        value={look.fontSize}
        min={20}
        max={120}
        step={2}
        edit={(fontSize) => edit({ fontSize })}
      />
      <label className="film-field">
        <span>{t('字体')}</span>
        <select
          className="ui-input"
          value={look.fontFamily}
          onChange={(event) => editor.edit(edit({ fontFamily: event.target.value }))}
        >
          {CAPTION_FONTS.map((name) => (
            <option key={name}>{name}</option>
          ))}
        </select>
      </label>
      <label className="film-field">
        <span>{t('颜色')}</span>
        <input
          type="color"
          value={look.color}
          onChange={(event) => editor.edit(edit({ color: event.target.value }))}
        />
      </label>
    </section>
  );
}

const FITS = [
  { value: 'contain', label: '完整' },
  { value: 'cover', label: '铺满' },
  { value: 'stretch', label: '拉伸' },
] as const;

function MediaSettings({ clip }: { clip: FilmClip }) {
  const { editor, media } = useStudio();
  const t = useTranslate();
  const track = useView(({ film }) => trackOf(film, clip));
  const transform = objectOf(clip.transform);
  const scale = objectOf(transform.scale);
  const position = objectOf(transform.position);
  const isCentred = position.x === 0.5 && position.y === 0.5;
  const kind = media.get(clip.mediaId)?.kind;
  const change =
    (members: object): FilmEdit =>
    (film) =>
      changedClip(film, clip.id, (now) => ({ ...now, ...members }));
  const place = (members: object) => change({ transform: { ...transform, ...members } });
  const [x, y] = isCentred ? [0, 0] : [finite(position.x), finite(position.y)];
  const frame = editor.frame();
  const signs = { x: Math.sign(finite(scale.x, 1)) || 1, y: Math.sign(finite(scale.y, 1)) || 1 };
  return (
    <section>
      <h2>{t('片段')}</h2>
      <p className="film-span">
        {shortTime(clip.startTime, true)} – {shortTime(endOf(clip), true)}
      </p>
      {kind !== 'image' && (
        <>
          <ValueSlider
            label="速度"
            unit="×"
            value={speedOf(clip)}
            min={0.25}
            max={4}
            step={0.05}
            edit={(speed) => (film) =>
              setSpeed(film, clip.id, Math.max(SPEED.least, speed), 1 / editor.frameRate())
            }
          />
          <SettingsCheckbox
            label="倒放"
            checked={clip.reversed === true}
            onChange={(reversed) => editor.edit(change({ reversed }))}
          />
          <ValueSlider
            label="音量"
            unit=" %"
            value={Math.round(finite(clip.volume, 1) * 100)}
            min={0}
            max={200}
            step={5}
            edit={(percent) => change({ volume: percent / 100 })}
          />
          <SettingsCheckbox
            label="静音"
            checked={finite(clip.volume, 1) === 0}
            onChange={(isMuted) => editor.edit(change({ volume: isMuted ? 0 : 1 }))}
          />
        </>
      )}
      {track.type === 'video' && (
        <>
          <h3>{t('画面')}</h3>
          <SegmentedChoice
            label="适应画面"
            value={FITS.find(({ value }) => value === transform.fitMode)?.value ?? 'contain'}
            items={FITS}
            onChange={(fitMode) => editor.edit(place({ fitMode }))}
          />
          <ValueSlider
            label="大小"
            unit=" %"
            value={Math.round(Math.abs(finite(scale.x, 1)) * 100)}
            min={10}
            max={300}
            step={5}
            edit={(percent) =>
              place({
                position: { x, y },
                scale: { x: (signs.x * percent) / 100, y: (signs.y * percent) / 100 },
              })
            }
          />
          <ValueSlider
            label="左右"
            value={Math.round(x)}
            min={-frame.width}
            max={frame.width}
            step={10}
            edit={(next) => place({ position: { x: next, y } })}
          />
          <ValueSlider
            label="上下"
            value={Math.round(y)}
            min={-frame.height}
            max={frame.height}
            step={10}
            edit={(next) => place({ position: { x, y: next } })}
          />
          <ValueSlider
            label="旋转"
            unit="°"
            value={finite(transform.rotation)}
            min={-180}
            max={180}
            step={1}
            edit={(rotation) => place({ rotation })}
          />
          <ValueSlider
            label="不透明度"
            unit=" %"
            value={Math.round(finite(transform.opacity, 1) * 100)}
            min={0}
            max={100}
            step={5}
            edit={(percent) => place({ opacity: percent / 100 })}
          />
          <SettingsCheckbox
            label="左右镜像"
            checked={signs.x < 0}
            onChange={() => editor.edit(place({ scale: { ...scale, x: -finite(scale.x, 1) } }))}
          />
          <details>
            <summary>{t('调色和效果')}</summary>
            {EFFECTS.map((effect) => (
              <ValueSlider
                key={effect.type}
                label={effect.label}
                value={effectValue(clip.effects, effect)}
                min={effect.least}
                max={effect.most}
                step={effect.step}
                edit={(value) =>
                  change({
                    effects: withEffect(clip.effects, {
                      type: effect.type,
                      enabled: true,
                      params: { [effect.parameter]: value },
                    }),
                  })
                }
              />
            ))}
          </details>
        </>
      )}
    </section>
  );
}
