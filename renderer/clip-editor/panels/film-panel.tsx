/*
 * Draws what is set for the film as a whole: the shape of its picture, the list of its markers and
 * a table of keys. The shape is worked out from the frame the editor reports and written back into
 * the project's settings; markers are read from the project and put back into it. Both writes hand
 * editor.change a function of the current project, so an edit builds on the state at that moment
 * and not on what was last rendered.
 */
import { X } from 'lucide-react';
import { objectOf } from '../../../config/contracts/json-values.ts';
import { useTranslate } from '../../i18n/language.tsx';
import { IconButton } from '../../ui/controls/icon-button.tsx';
import { SegmentedChoice } from '../../ui/controls/segmented-choice.tsx';
import { type Marker, markersOf, withMarkers } from '../film/markers.ts';
import { useStudio, useView } from '../studio.ts';
import { shortTime } from '../timeline/time-text.ts';

/**
 * The width and height of a shape are written into the project as they stand, while its value only
 * serves the choice.
 */
const SHAPES = [
  { value: '16:9', label: '16:9', width: 1920, height: 1080 },
  { value: '9:16', label: '9:16', width: 1080, height: 1920 },
  { value: '1:1', label: '1:1', width: 1080, height: 1080 },
  { value: '4:3', label: '4:3', width: 1440, height: 1080 },
];
const KEYS: readonly [key: string, meaning: string][] = [
  ['空格', '播放或暂停'],
  ['← →', '逐帧移动'],
  ['I O', '从播放头处开始或结束'],
  ['S', '在播放头处分割'],
  ['M', '标记'],
  ['Delete', '删除所选片段'],
];

/** What belongs to the film as a whole. */
export function FilmPanel() {
  const { editor } = useStudio();
  const t = useTranslate();
  // The result is dropped on purpose: the call subscribes the panel, so that the frame below is
  // read again once the settings change.
  useView((view) => view.project.settings);
  const { width, height } = editor.frame();
  // Ratios are compared, not sizes, so a 1280 × 720 film still shows as 16:9. Where none comes
  // within 0.01, the choice gets an empty value that matches no item.
  const shape = SHAPES.find((each) => Math.abs(each.width / each.height - width / height) < 0.01);
  return (
    <>
      <section>
        <h2>{t('视频')}</h2>
        <SegmentedChoice
          label="画面比例"
          value={shape?.value ?? ''}
          items={SHAPES}
          onChange={(value) => {
            const { width, height } = SHAPES.find((each) => each.value === value)!;
            editor.change((now) => ({ ...now, settings: { ...objectOf(now.settings), width, height } }));
          }}
        />
      </section>
      <Markers />
      <section>
        <h2>{t('按键')}</h2>
        <dl className="film-keys">
          {KEYS.map(([key, meaning]) => (
            <div key={key}>
              <dt>
                <kbd>{t(key)}</kbd>
              </dt>
              <dd>{t(meaning)}</dd>
            </div>
          ))}
        </dl>
      </section>
    </>
  );
}

function Markers() {
  const { editor } = useStudio();
  const t = useTranslate();
  const project = useView((view) => view.project);
  const markers = markersOf(project);
  // Takes the list afresh from the project it is given, so two quick changes do not undo each
  // other.
  const change = (next: (markers: readonly Marker[]) => readonly Marker[]) =>
    editor.change((now) => withMarkers(now, next(markersOf(now))));
  // This may only come after the hooks above, which have to run on each render.
  if (markers.length === 0) return null;
  return (
    <section>
      <h2>{t('时间线标记')}</h2>
      <ul className="film-markers">
        {markers.map(({ id, time, label }) => (
          <li key={id}>
            <button type="button" className="film-marker-time" onClick={() => editor.seek(time)}>
              {shortTime(time, true)}
            </button>
            <input
              key={label}
              className="ui-input"
              aria-label={t('标记名称')}
              placeholder={t('名称')}
              defaultValue={label}
              onBlur={({ target }) => {
                // Spaces at the ends do not count as a change, so leaving the field untouched adds
                // no edit.
                if (target.value.trim() === label) return;
                const named = { label: target.value.trim() };
                change((all) => all.map((each) => (each.id === id ? { ...each, ...named } : each)));
              }}
            />
            <IconButton
              icon={X}
              label="删除标记"
              onClick={() => change((all) => all.filter((each) => each.id !== id))}
            />
          </li>
        ))}
      </ul>
    </section>
  );
}
