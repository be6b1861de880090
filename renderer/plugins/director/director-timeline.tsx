/*
 * Shows the scene's tracks as bars over a common length, with a play button and a slider for the
 * playhead. The time comes in as timeMs, and wishes to change it leave through onTime and
 * onPlaying; nothing is stored or advanced here. The length from timelineLength bounds the slider
 * and the clock, and the bars are placed in percentages of it.
 */
import { Pause, Play } from 'lucide-react';
import { type DirectorScene, timelineLength } from '../../../config/contracts/plugins/director/scene.ts';
import { useTranslate } from '../../i18n/language.tsx';
import { IconButton } from '../../ui/controls/icon-button.tsx';
import { MOTIONS } from './motion-names.ts';

interface DirectorTimelinePanelProps {
  scene: DirectorScene;
  timeMs: number;
  playing: boolean;
  disabled: boolean;
  onTime: (timeMs: number) => void;
  /**
   * Gets the wanted state and not a toggle: a click while playing passes false.
   */
  onPlaying: (playing: boolean) => void;
}

const KINDS = { camera: '摄像机', object: '位置', anim: '动作' };
const STEP_MS = 40;
/**
 * In per cent of the track. A clip of 100 ms in 10000 would take 1 and is drawn with 3, so that it
 * stays visible.
 */
const LEAST_SHARE = 3;

/**
 * 75400 ms are 75.4 s, so 1 minute and 15.4, written '01:15.4'. The seconds are padded to four
 * characters, point included: 5.2 becomes '05.2'.
 */
const clock = (ms: number): string => {
  const seconds = ms / 1000;
  const minutes = Math.floor(seconds / 60);
  return `${String(minutes).padStart(2, '0')}:${(seconds % 60).toFixed(1).padStart(4, '0')}`;
};

export function DirectorTimelinePanel(props: DirectorTimelinePanelProps) {
  const { scene, timeMs, playing, disabled, onTime, onPlaying } = props;
  const t = useTranslate();
  // Clock and slider take the smaller of this and timeMs, so a time of 9000 in a scene of 8000
  // shows as 8000.
  const length = timelineLength(scene);
  const tracks = scene.camTimeline?.tracks ?? [];
  const paths = scene.camPaths?.length ?? 0;
  // The scene's own paths and custom motions come first and show their label as written, or the id
  // if it is blank. Other ids are looked up among the built-in motion names and translated.
  const nameOf = (id: string) => {
    const all = [...(scene.camPaths ?? []), ...(scene.customMotions ?? [])];
    const own = all.find((each) => each.id === id);
    return own ? own.label || id : t(MOTIONS[id] ?? id);
  };
  // With a length of 8000, a start of 2000 gives 25.
  const share = (ms: number) => (ms / length) * 100;
  return (
    <section className="stage-timeline" aria-label={t('摄像机时间线')}>
      <div className="stage-timeline-head">
        <IconButton
          icon={playing ? Pause : Play}
          label={playing ? '暂停时间线' : '播放时间线'}
          disabled={disabled}
          actionId="canvas.director-stage.play"
          onClick={() => onPlaying(!playing)}
        />
        <time>{clock(Math.min(timeMs, length))}</time>
        <strong>{t('摄像机时间线')}</strong>
        <span>{t('{paths} 条路径 · {seconds} 秒', { paths, seconds: (length / 1000).toFixed(1) })}</span>
      </div>
      <input
        type="range"
        min={0}
        max={length}
        step={STEP_MS}
        value={Math.min(timeMs, length)}
        disabled={disabled}
        aria-label={t('导演台播放头')}
        onChange={({ target }) => onTime(Number(target.value))}
      />
      <ul>
        {tracks.map(({ id, kind, clips }) => (
          <li key={id}>
            <span>{t(KINDS[kind])}</span>
            <div className="stage-track">
              {clips.map((clip) => (
                <span
                  key={clip.id}
                  data-enabled={clip.enabled}
                  title={nameOf(clip.pathId)}
                  style={{
                    insetInlineStart: `${share(clip.start)}%`,
                    width: `${Math.max(LEAST_SHARE, share(clip.duration))}%`,
                  }}
                >
                  {nameOf(clip.pathId)}
                </span>
              ))}
            </div>
          </li>
        ))}
        {tracks.length === 0 && (
          <li>
            <span>{t('摄像机')}</span>
            <p>{t('添加镜头路径后即可生成可播放轨道')}</p>
          </li>
        )}
      </ul>
    </section>
  );
}
