import { Film, Image, Music, Plus } from 'lucide-react';
import { useStore } from 'zustand';
import { objectOf, textOf } from '../../../config/contracts/json-values.ts';
import { useTranslate } from '../../i18n/language.tsx';
import { Icon } from '../../ui/controls/icon.tsx';
import { SegmentedChoice } from '../../ui/controls/segmented-choice.tsx';
import { mediaItemsOf } from '../editor.ts';
import { useStudio, useView } from '../studio.ts';
import { shortTime } from '../timeline/time-text.ts';

const SHAPES = [
  { value: '16:9', label: '16:9', width: 1920, height: 1080 },
  { value: '9:16', label: '9:16', width: 1080, height: 1920 },
  { value: '1:1', label: '1:1', width: 1080, height: 1080 },
  { value: '4:3', label: '4:3', width: 1440, height: 1080 },
];
const ICONS = { video: Film, audio: Music, image: Image };

/** The shape of the film, and what it can be made of. */
export function FilmPanel() {
  const { editor, commands, media } = useStudio();
  const t = useTranslate();
  const project = useView((view) => view.project);
  const files = useStore(media.store);
  const { width, height } = editor.frame();
  const shape = SHAPES.find((each) => Math.abs(each.width / each.height - width / height) < 0.01);
  return (
    <>
      <section>
        <h2>{t('影片')}</h2>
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
      <section>
        <h2>{t('素材')}</h2>
        <ul className="film-media">
          {mediaItemsOf(project).map((item) => {
            const file = files.get(String(item.id));
            return (
              <li key={String(item.id)}>
                <button type="button" disabled={!file} onClick={() => commands.add(String(item.id))}>
                  <Icon icon={ICONS[file?.kind ?? 'video']} />
                  <span>{textOf(item.name)}</span>
                  {file && Number.isFinite(file.duration) && <small>{shortTime(file.duration)}</small>}
                  <Icon icon={Plus} size="menu" />
                </button>
              </li>
            );
          })}
        </ul>
        <p>{t('把视频、图片或声音文件拖到这里，或者在画布上点卡片右侧的“+”，选择“剪辑台”。')}</p>
      </section>
    </>
  );
}
