/*
 * Shows and changes the text and look of the chosen captions. The controls show the look of the
 * first clip, but each change goes to all of them as one edit. A single clip has its text written
 * through the editor, while several get a text box each, which drafts while one types and makes
 * the edit when it is left.
 */
import { useState } from 'react';
import { useTranslate } from '../../i18n/language.tsx';
import { SegmentedChoice } from '../../ui/controls/segmented-choice.tsx';
import { captionLook, withLook } from '../film/captions.ts';
import { changedClips, type FilmClip, type FilmEdit } from '../film/film.ts';
import { CAPTION_FONTS } from '../player/caption-faces.ts';
import { useStudio } from '../studio.ts';
import { shortTime } from '../timeline/time-text.ts';
import { LengthField } from './length-field.tsx';
import { ValueSlider } from './value-slider.tsx';

const POSITIONS = [
  { value: 'top', label: '上' },
  { value: 'center', label: '中' },
  { value: 'bottom', label: '下' },
] as const;

/**
 * Needs at least one clip, as the look is read from the first.
 */
export function CaptionSettings({ clips }: { clips: readonly FilmClip[] }) {
  const { editor } = useStudio();
  const t = useTranslate();
  const frame = editor.frame();
  const [first] = clips;
  const look = captionLook(first!, frame);
  // Only the property that was changed is handed on, and withLook is applied to each clip by
  // itself. A new colour for two clips of different sizes therefore doesn't carry the size of the
  // first to the second.
  const edit = (change: Partial<typeof look>): FilmEdit =>
    changedClips(clips, (clip) => withLook(clip, change, frame));
  return (
    <section>
      <h2>{t('文字')}</h2>
      {clips.length > 1 && clips.map((clip) => <CaptionText key={clip.id} clip={clip} />)}
      {clips.length === 1 && (
        <button type="button" className="film-text-preview" onClick={() => editor.write(first!.id)}>
          {look.text}
        </button>
      )}
      <LengthField clips={clips} />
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
        max={200}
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
            <option key={name} value={name}>
              {t(name)}
            </option>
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

/** Several are written below each other, as for another language. */
function CaptionText({ clip }: { clip: FilmClip }) {
  const { editor } = useStudio();
  const t = useTranslate();
  const frame = editor.frame();
  const { text } = captionLook(clip, frame);
  // What is in the box while it is being written in; undefined when nobody has typed. An empty
  // string is not the same: it keeps the box empty instead of bringing back the text of the clip.
  const [typed, setTyped] = useState<string>();
  // Blank text gives no edit, so a caption can't be emptied here.
  const edit = (next: string): FilmEdit | undefined =>
    next.trim() ? changedClips([clip], (each) => withLook(each, { text: next }, frame)) : undefined;
  return (
    <textarea
      className="ui-input ui-textarea"
      rows={2}
      aria-label={t('{time} 的字幕', { time: shortTime(clip.startTime, true) })}
      value={typed ?? text}
      onFocus={() => editor.seek(clip.startTime)}
      onChange={({ target }) => {
        setTyped(target.value);
        editor.draft(edit(target.value), true);
      }}
      onBlur={() => {
        // Focus without typing leaves both branches out and changes nothing. Typed " Hi " becomes
        // an edit with "Hi"; typed blanks give no edit, so the draft is withdrawn.
        const done = typed === undefined ? undefined : edit(typed.trim());
        if (done) editor.edit(done);
        else if (typed !== undefined) editor.draft(undefined);
        // From here on the box shows the text of the clip again, which after blanks is the old
        // one.
        setTyped(undefined);
      }}
    />
  );
}
