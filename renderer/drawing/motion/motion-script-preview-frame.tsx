/*
 * Shows a script's animation in a sandboxed iframe and steers it by postMessage, with a play
 * button and a slider for the time. When the iframe has loaded it is sent the source and size, and
 * its `ready` answer brings up the controls. After that a change of time asks for a frame, but not
 * before the previous request was answered. A token made once per mount goes with the messages,
 * and answers without it are ignored.
 */
import { Pause, Play } from 'lucide-react';
import { useEffect, useRef, useState } from 'react';
import type { Said } from '../../../config/contracts/messages/said.ts';
import {
  MOTION_PREVIEW_PAGE,
  type MotionPreviewMessage,
} from '../../../config/contracts/motion/script-page.ts';
import { randomUUID } from '../../../config/contracts/values/random-uuid.ts';
import { useTranslate } from '../../i18n/language.tsx';
import { IconButton } from '../../ui/controls/icon-button.tsx';
import type { DescribedMotionProject } from './motion-project.ts';

const READY_MS = 10_000;
const DETAIL_LENGTH = 350;

export interface MotionScriptPreviewFrameProps {
  project: DescribedMotionProject;
  /** Of the script with which it begins. */
  source: string;
}

/** Plays a single script in a frame that reaches neither this page nor a network. A new one each time: a script runs once. */
export function MotionScriptPreviewFrame({ project, source }: MotionScriptPreviewFrameProps) {
  const t = useTranslate();
  const { width, height, fps, duration } = project;
  const frame = useRef<HTMLIFrameElement>(null);
  const [token] = useState(randomUUID);
  const [state, setState] = useState<'loading' | 'ready' | 'failed'>('loading');
  const [problem, setProblem] = useState<Said>('');
  const [time, setTime] = useState(0);
  const [isPlaying, setPlaying] = useState(false);
  // `wanted` is the latest time and `drawn` the last one asked for. If the time moves on to 0.6
  // and 0.7 while 0.5 is being drawn, the answer leads straight to 0.7, so a slow script skips
  // frames and no queue builds up.
  const asked = useRef({ wanted: 0, drawn: 0, isDrawing: false });

  // Without `allow-same-origin` the iframe has an opaque origin, which can't be named as a target,
  // hence `*`.
  const tell = useRef((message: MotionPreviewMessage) =>
    frame.current?.contentWindow?.postMessage(message, '*'),
  );
  const drawWanted = useRef(() => {
    const { wanted, drawn, isDrawing } = asked.current;
    if (isDrawing || wanted === drawn) return;
    Object.assign(asked.current, { drawn: wanted, isDrawing: true });
    tell.current({ kind: 'frame', token, time: wanted });
  });

  useEffect(() => {
    const fail = (reason: Said) => {
      setState('failed');
      setPlaying(false);
      setProblem(reason);
    };
    // Runs until `ready`, an error or unmounting clears it. Failing also takes the iframe off the
    // page.
    const late = setTimeout(() => fail('脚本预览未在期限内完成。'), READY_MS);
    const onMessage = ({ source: from, origin, data }: MessageEvent<Partial<MotionPreviewMessage>>) => {
      // An opaque origin arrives as the string `null`. Messages of other windows, or with another
      // token, are dropped.
      if (!from || from !== frame.current?.contentWindow || origin !== 'null' || data?.token !== token)
        return;
      if (data.kind === 'ready') {
        clearTimeout(late);
        setState('ready');
      } else if (data.kind === 'frame') {
        asked.current.isDrawing = false;
        drawWanted.current();
      } else if (data.kind === 'error' && 'detail' in data) {
        clearTimeout(late);
        fail(String(data.detail).slice(0, DETAIL_LENGTH));
      }
    };
    window.addEventListener('message', onMessage);
    return () => {
      clearTimeout(late);
      window.removeEventListener('message', onMessage);
    };
  }, [token]);

  useEffect(() => {
    asked.current.wanted = time;
    if (state === 'ready') drawWanted.current();
  }, [time, state]);

  // biome-ignore lint/correctness/useExhaustiveDependencies: it goes on from where it stood when it began
  useEffect(() => {
    if (!isPlaying) return undefined;
    // The moment at which time 0 would have been: resuming at 1.5 sets it 1500 ms back. From the
    // end it starts over at 0.
    const from = performance.now() - (time >= duration ? 0 : time) * 1000;
    let next = requestAnimationFrame(function step(now) {
      // Rounds down to a whole frame: at 24 fps, 100 ms give 2.4 frames and so 2 / 24. The lower
      // bound is needed because the first animation timestamp can lie before `from`.
      const reached = Math.min(duration, Math.max(0, Math.floor(((now - from) * fps) / 1000) / fps));
      setTime(reached);
      if (reached >= duration) setPlaying(false);
      else next = requestAnimationFrame(step);
    });
    return () => cancelAnimationFrame(next);
  }, [isPlaying]);

  return (
    <section className="motion-preview" aria-label={t('脚本预览')}>
      {state === 'loading' && <p role="status">{t('正在准备脚本预览…')}</p>}
      {state === 'failed' ? (
        <p role="alert">{t(problem)}</p>
      ) : (
        <iframe
          ref={frame}
          title={t('隔离的动画预览')}
          sandbox="allow-scripts"
          referrerPolicy="no-referrer"
          src={`./${MOTION_PREVIEW_PAGE}#${token}`}
          style={{ aspectRatio: `${width} / ${height}` }}
          onLoad={() => tell.current({ kind: 'open', token, source, width, height })}
        />
      )}
      {state === 'ready' && (
        <div className="motion-preview-controls">
          <IconButton
            icon={isPlaying ? Pause : Play}
            label={isPlaying ? '暂停脚本动画' : '播放脚本动画'}
            onClick={() => setPlaying(!isPlaying)}
          />
          <input
            type="range"
            aria-label={t('预览定位')}
            min={0}
            max={duration}
            step={1 / fps}
            value={time}
            onChange={(event) => {
              // Stops playing first, or the next animation step would overwrite the chosen time.
              setPlaying(false);
              setTime(event.target.valueAsNumber);
            }}
          />
          <output>{`${time.toFixed(2)} / ${duration.toFixed(2)} ${t('秒')}`}</output>
        </div>
      )}
    </section>
  );
}
