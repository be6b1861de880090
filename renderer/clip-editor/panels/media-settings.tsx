/*
 * Shows and changes the sound, fades, picture and effects of the chosen media clips. Values on
 * display come from the first clip of a section's list, while a change is made for several clips
 * at once. MediaSettings builds the shared edit function and hands it to its sections; they turn a
 * control's value into a film edit, which a checkbox applies at once and a slider first drafts.
 */
import { Captions } from 'lucide-react';
import { objectOf } from '../../../config/contracts/json-values.ts';
import { finiteTimelineNumber as finite } from '../../../config/contracts/media/clip-caption-presentation.ts';
import {
  fadeOf,
  isQuieted,
  withEffect,
  withFade,
  withQuieting,
} from '../../../config/contracts/plugins/clip-project/clip-effects.ts';
import { useTranslate } from '../../i18n/language.tsx';
import { Button } from '../../ui/controls/button.tsx';
import { SegmentedChoice } from '../../ui/controls/segmented-choice.tsx';
import { SettingsCheckbox } from '../../ui/controls/switch.tsx';
import { chosenLine } from '../film/captions.ts';
import { SPEED, setSpeed, speedOf } from '../film/cutting.ts';
import { changedClips, endOf, type FilmClip, type FilmEdit, trackOf } from '../film/film.ts';
import { EFFECTS, effectValue } from '../player/effects.ts';
import { useStudio, useView } from '../studio.ts';
import { shortTime } from '../timeline/time-text.ts';
import { LengthField } from './length-field.tsx';
import { ValueSlider } from './value-slider.tsx';

/**
 * Returns just the fields to replace, which are then laid over the clip.
 */
type Change = (clip: FilmClip) => object;
interface Settings {
  readonly clips: readonly FilmClip[];
  readonly edit: (change: Change) => FilmEdit;
}

export function MediaSettings({ clips }: { clips: readonly FilmClip[] }) {
  const { media, commands } = useStudio();
  const t = useTranslate();
  const film = useView((view) => view.film);
  const hasLine = useView(({ chosen }) => chosenLine(film, chosen) !== undefined);
  const [first] = clips;
  // Only builds an edit; nothing happens to the film until the editor gets it. The merge is
  // shallow, so a change to effects or transform has to return that whole field, or the rest of it
  // is lost.
  const edit = (change: Change): FilmEdit => changedClips(clips, (clip) => ({ ...clip, ...change(clip) }));
  // A clip whose medium is not found counts as sounding too, since only a known image is left out.
  const sounding = clips.filter(({ mediaId }) => media.get(mediaId)?.kind !== 'image');
  // Here the track decides, not the kind of medium.
  const seen = clips.filter((clip) => trackOf(film, clip).type === 'video');
  return (
    <section>
      <h2>{t('片段')}</h2>
      {clips.length === 1 && (
        <p className="film-span">
          {shortTime(first!.startTime, true)} – {shortTime(endOf(first!), true)}
        </p>
      )}
      <LengthField clips={clips} />
      {hasLine && (
        <Button size="s" icon={Captions} onClick={() => commands.subtitle(t('字幕'))}>
          {t('字幕')}
        </Button>
      )}
      {sounding.length > 0 && <SoundSettings clips={sounding} edit={edit} />}
      <FadeSettings clips={clips} edit={edit} />
      {seen.length > 0 && <PictureSettings clips={seen} edit={edit} />}
    </section>
  );
}

/**
 * Speed does not go through edit: setSpeed runs for one clip after another, each time on the film
 * the last call returned, with the length of one frame in seconds as its last argument (1/25 at 25
 * frames a second).
 */
function SoundSettings({ clips, edit }: Settings) {
  const { editor } = useStudio();
  const film = useView((view) => view.film);
  const first = clips[0]!;
  // Stored as a factor and shown in percent: 0.8 is shown as 80, and 95 is stored as 0.95. Muting
  // has no field of its own. The checkbox reads a volume of 0 as muted, and unticking it writes 1,
  // whatever the volume was before.
  const volume = finite(first.volume, 1);
  // The first clip's track decides whether quieting is offered for the whole list.
  const isSound = trackOf(film, first).type === 'audio';
  return (
    <>
      <ValueSlider
        label="音量"
        unit=" %"
        value={Math.round(volume * 100)}
        min={0}
        max={200}
        step={5}
        edit={(percent) => edit(() => ({ volume: percent / 100 }))}
      />
      <SettingsCheckbox
        label="静音"
        checked={volume === 0}
        onChange={(isMuted) => editor.edit(edit(() => ({ volume: isMuted ? 0 : 1 })))}
      />
      {isSound && (
        <SettingsCheckbox
          label="有人说话时变轻"
          checked={isQuieted(first.effects)}
          onChange={(isOn) => editor.edit(edit(({ effects }) => ({ effects: withQuieting(effects, isOn) })))}
        />
      )}
      <ValueSlider
        label="速度"
        unit="×"
        value={speedOf(first)}
        min={0.25}
        max={4}
        step={0.05}
        edit={(speed) => (before) =>
          clips.reduce(
            (next, { id }) => setSpeed(next, id, Math.max(SPEED.least, speed), 1 / editor.frameRate()),
            before,
          )
        }
      />
      <SettingsCheckbox
        label="倒放"
        checked={first.reversed === true}
        onChange={(reversed) => editor.edit(edit(() => ({ reversed })))}
      />
    </>
  );
}

/**
 * The end of the sliders, in seconds.
 */
const LONGEST_FADE = 5;

/** Of the picture and of its sound. */
function FadeSettings({ clips, edit }: Settings) {
  // Only what is shown comes from the first clip. The edit below passes each clip's own effects to
  // withFade, so one clip's effects are not copied onto the others.
  const { effects, duration } = clips[0]!;
  const fades = [
    { fade: 'fade-in', label: '淡入' },
    { fade: 'fade-out', label: '淡出' },
  ] as const;
  return fades.map(({ fade, label }) => (
    <ValueSlider
      key={fade}
      label={label}
      unit=" s"
      value={fadeOf(effects, fade, duration)}
      min={0}
      max={LONGEST_FADE}
      step={0.25}
      edit={(seconds) => edit((clip) => ({ effects: withFade(clip.effects, fade, seconds) }))}
    />
  ));
}

const FITS = [
  { value: 'contain', label: '完整' },
  { value: 'cover', label: '铺满' },
  { value: 'stretch', label: '拉伸' },
] as const;

/** As the sliders show it: whole numbers, from the centre of the frame. */
function placeOf(clip: FilmClip) {
  // The stored transform and its parts are loosely typed, hence the fallbacks: no scale reads as
  // 1, no opacity as 1, and a fit that is not in FITS as 'contain'.
  const { position, scale, rotation, opacity, fitMode } = objectOf(clip.transform);
  const [{ x, y }, size] = [objectOf(position), objectOf(scale)];
  // A stored position of 0.5, 0.5 stands for the centre and becomes 0, 0. Both numbers must match;
  // otherwise they are taken as offsets just as they are.
  const isCentred = x === 0.5 && y === 0.5;
  return {
    x: isCentred ? 0 : finite(x),
    y: isCentred ? 0 : finite(y),
    across: finite(size.x, 1),
    down: finite(size.y, 1),
    rotation: finite(rotation),
    opacity: finite(opacity, 1),
    fit: FITS.find(({ value }) => value === fitMode)?.value ?? 'contain',
  };
}

function PictureSettings({ clips, edit }: Settings) {
  const { editor } = useStudio();
  const t = useTranslate();
  const first = clips[0]!;
  const { x, y, across, down, rotation, opacity, fit } = placeOf(first);
  const frame = editor.frame();
  // Each clip's change gets that clip's own place, and the result is laid over its stored
  // transform, so fields not returned stay. Position and scale are replaced whole: a change to one
  // axis must pass the other along.
  const place = (change: (now: ReturnType<typeof placeOf>) => object): FilmEdit =>
    edit((clip) => ({ transform: { ...objectOf(clip.transform), ...change(placeOf(clip)) } }));
  return (
    <>
      <h3>{t('画面')}</h3>
      <SegmentedChoice
        label="适应画面"
        value={fit}
        items={FITS}
        onChange={(fitMode) => editor.edit(place(() => ({ fitMode })))}
      />
      <ValueSlider
        label="大小"
        unit=" %"
        value={Math.round(Math.abs(across) * 100)}
        min={10}
        max={300}
        step={5}
        edit={(percent) =>
          place((now) => {
            // The factor is taken from the width and applied to both axes, which keeps the
            // proportions and any mirroring. With across 0.5 and down -1, a slider at 100 gives 1
            // / 0.5 = 2, so the scale becomes 1 and -2. A width of 0 is divided by 1 instead.
            const by = percent / 100 / Math.abs(now.across || 1);
            return { position: { x: now.x, y: now.y }, scale: { x: now.across * by, y: now.down * by } };
          })
        }
      />
      <ValueSlider
        label="左右"
        value={Math.round(x)}
        min={-frame.width}
        max={frame.width}
        step={10}
        edit={(next) => place((now) => ({ position: { x: next, y: now.y } }))}
      />
      <ValueSlider
        label="上下"
        value={Math.round(y)}
        min={-frame.height}
        max={frame.height}
        step={10}
        edit={(next) => place((now) => ({ position: { x: now.x, y: next } }))}
      />
      <ValueSlider
        label="旋转"
        unit="°"
        value={rotation}
        min={-180}
        max={180}
        step={1}
        edit={(next) => place(() => ({ rotation: next }))}
      />
      <ValueSlider
        label="不透明度"
        unit=" %"
        value={Math.round(opacity * 100)}
        min={0}
        max={100}
        step={5}
        edit={(percent) => place(() => ({ opacity: percent / 100 }))}
      />
      <SettingsCheckbox
        label="左右镜像"
        checked={across < 0}
        onChange={() => editor.edit(place((now) => ({ scale: { x: -now.across, y: now.down } })))}
      />
      <SettingsCheckbox
        label="上下镜像"
        checked={down < 0}
        onChange={() => editor.edit(place((now) => ({ scale: { x: now.across, y: -now.down } })))}
      />
      <details>
        <summary>{t('调色和效果')}</summary>
        {EFFECTS.map((effect) => (
          <ValueSlider
            key={effect.type}
            label={effect.label}
            value={effectValue(first.effects, effect)}
            min={effect.least}
            max={effect.most}
            step={effect.step}
            edit={(value) => {
              // The key is computed, so one slider serves whichever parameter its effect names.
              const params = { [effect.parameter]: value };
              // Built once, then merged into each clip's own effects.
              const set = { type: effect.type, enabled: true, params };
              return edit((clip) => ({ effects: withEffect(clip.effects, set) }));
            }}
          />
        ))}
      </details>
    </>
  );
}
