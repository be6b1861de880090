/*
 * Shows the layers, keyframes and sounds of a scene along one line of time and lets the user
 * choose a moment or a layer. The parent owns time and selection; clicks and typed frames go back
 * through `onSeek` and `onSelect`, and only the zoom and the half-typed frame number are kept
 * here. Buttons, field and slider count in whole positions from 0, which are shown as frames from
 * 1, while the parent deals in seconds. Everything on the line is placed as a share of the
 * duration, so zooming only widens the content.
 */
import { ChevronLeft, ChevronRight, ZoomIn, ZoomOut } from 'lucide-react';
import {
  type CSSProperties,
  type KeyboardEvent,
  memo,
  type ReactNode,
  useLayoutEffect,
  useRef,
  useState,
} from 'react';
import type { DrawingScene } from '../../../config/contracts/drawingAnimation.ts';
import { useTranslate } from '../../i18n/language.tsx';
import { IconButton } from '../../ui/controls/icon-button.tsx';
import { type SoundSourceOption, UNNAMED_SOUND } from './sound-sources.ts';
import {
  labelledPositions,
  lastPosition,
  positionAt,
  timeOfPosition,
  typedPosition,
} from './timeline-positions.ts';
import './drawing-timeline.css';

export interface DrawingTimelineProps {
  /**
   * The editor passes a deferred copy, which may be a render behind the stage while a stroke is
   * drawn.
   */
  scene: DrawingScene;
  /** The id of the selected layer; empty for none. */
  selected: string;
  time: number;
  /**
   * In seconds. The `onSeek` of the frame field takes a position instead.
   */
  onSeek: (seconds: number) => void;
  onSelect: (layerId: string) => void;
  hasSourceVideo?: boolean;
  /** What the sounds of the drawing are called. */
  sounds?: readonly SoundSourceOption[];
  layerControls?: ReactNode;
}

/**
 * The zoom starts at 1 and is only doubled or halved, so it takes the values 1, 2, 4 and 8. The
 * buttons compare with `===` and rely on this; another limit has to be a power of two.
 */
const LARGEST_ZOOM = 8;

/** Where the moment lies in the drawing, and what moves when. Changes nothing itself. */
export function DrawingTimeline(props: DrawingTimelineProps) {
  const {
    scene,
    selected,
    time,
    onSeek,
    onSelect,
    hasSourceVideo = false,
    sounds = [],
    layerControls,
  } = props;
  const t = useTranslate();
  const [zoom, setZoom] = useState(1);
  const area = useRef<HTMLDivElement>(null);
  const ruler = useRef<HTMLDivElement>(null);
  // The moment to bring to the middle after a change of zoom, null when nothing is due. A ref, as
  // it is only handed from the click to the effect.
  const centred = useRef<number | null>(null);
  // The highest position, counted from 0. The field and the labels add 1.
  const last = lastPosition(scene);
  const position = positionAt(scene, time);
  // The one way from a position to the seconds that the parent expects.
  const seek = (to: number) => onSeek(timeOfPosition(scene, to));
  const zoomTo = (next: number) => {
    // Noted before the zoom changes, because the effect can only scroll once the content has its
    // new width.
    centred.current = time;
    setZoom(next);
  };
  // biome-ignore lint/correctness/useExhaustiveDependencies: what was in the middle stays there when the zoom changes
  useLayoutEffect(() => {
    // Runs only when the zoom changes, so playing does not scroll the tracks. On the first render
    // nothing is noted and the scroll stays put.
    if (centred.current === null || !area.current || !ruler.current) return;
    // The ruler starts to the right of the names, so this is the width they take up.
    const names = ruler.current.offsetLeft;
    const middle = (area.current.clientWidth - names) / 2;
    // The current time goes to the middle of the space beside the names. With a ruler of 2000
    // pixels, 3 of 10 seconds, an area of 700 and names of 100, it is 600 - 300 = 300. Near the
    // ends the browser limits the scroll by itself.
    area.current.scrollLeft = (ruler.current.offsetWidth * centred.current) / scene.duration - middle;
    centred.current = null;
  }, [zoom]);
  // Also gives the slider its width, so that its right end lies at the last position and not at
  // the end of the scene.
  const shareOf = (each: number) => `${(timeOfPosition(scene, each) / scene.duration) * 100}%`;
  return (
    <section className="drawing-timeline" aria-label={t('动效时间线')}>
      <header className="drawing-timeline-bar">
        <h3>{t('图层')}</h3>
        {layerControls}
        {/* biome-ignore lint/a11y/useSemanticElements: a set of tools, not of form fields */}
        <div className="drawing-timeline-tools" role="group" aria-label={t('逐帧定位与时间线缩放')}>
          <IconButton
            icon={ChevronLeft}
            label="上一帧"
            disabled={position === 0}
            onClick={() => seek(position - 1)}
          />
          <span className="drawing-timeline-frame">
            {t('帧')} <FrameField key={position} scene={scene} position={position} onSeek={seek} />
          </span>
          <IconButton
            icon={ChevronRight}
            label="下一帧"
            disabled={position === last}
            onClick={() => seek(position + 1)}
          />
          <IconButton
            icon={ZoomOut}
            label="缩小时间线"
            disabled={zoom === 1}
            onClick={() => zoomTo(zoom / 2)}
          />
          <output aria-label={t('时间线缩放')}>{zoom * 100}%</output>
          <IconButton
            icon={ZoomIn}
            label="放大时间线"
            disabled={zoom === LARGEST_ZOOM}
            onClick={() => zoomTo(zoom * 2)}
          />
        </div>
      </header>
      <div ref={area} className="drawing-tracks">
        <div
          className="drawing-tracks-content"
          style={{ width: `${zoom * 100}%`, '--drawing-playhead': time / scene.duration } as CSSProperties}
        >
          <div className="drawing-track drawing-ruler">
            <span className="drawing-track-name">{t('时间线')}</span>
            <div ref={ruler} className="drawing-track-line">
              {labelledPositions(scene, zoom).map((each) => (
                <span key={each} className="drawing-ruler-label" style={{ left: shareOf(each) }}>
                  {t('{frame} 帧', { frame: each + 1 })}
                </span>
              ))}
              <input
                type="range"
                aria-label={t('动画时间')}
                aria-valuetext={t('第 {frame} 帧，{seconds} 秒', {
                  frame: position + 1,
                  seconds: time.toFixed(2),
                })}
                min={0}
                max={last}
                step={1}
                value={position}
                style={{ width: shareOf(last) }}
                onChange={(event) => seek(event.target.valueAsNumber)}
              />
            </div>
          </div>
          <LayerTracks scene={scene} selected={selected} onSelect={onSelect} onSeek={onSeek} />
          {hasSourceVideo && (
            <div className="drawing-track">
              <span className="drawing-track-name">
                <small>{t('视频')}</small> {t('口播原片')}
              </span>
              <div className="drawing-track-line" />
            </div>
          )}
          <SoundTracks scene={scene} sounds={sounds} onSeek={onSeek} />
          {!hasSourceVideo && scene.layers.length === 0 && (
            <p className="drawing-tracks-hint">{t('从左侧添加图层')}</p>
          )}
          <span className="drawing-playhead" />
        </div>
      </div>
    </section>
  );
}

interface FrameFieldProps {
  scene: DrawingScene;
  position: number;
  /**
   * Takes a position counted from 0, not the number in the field.
   */
  onSeek: (position: number) => void;
}

/**
 * Holds what is typed until the field is left. The timeline gives it the position as its key, so
 * any move to another frame mounts it anew with the right number and drops half-typed text.
 */
function FrameField({ scene, position, onSeek }: FrameFieldProps) {
  const t = useTranslate();
  // Kept as text, so that the field can be empty for a moment while typing.
  const [text, setText] = useState(String(position + 1));
  const onKeyDown = (event: KeyboardEvent<HTMLInputElement>) => {
    if (event.key !== 'Enter') return;
    // Keeps Enter from the handlers further out. Leaving the field does the rest, so there is a
    // single way to accept a number.
    event.stopPropagation();
    event.currentTarget.blur();
  };
  return (
    <input
      type="number"
      className="ui-input"
      aria-label={t('当前帧')}
      min={1}
      max={lastPosition(scene) + 1}
      value={text}
      onChange={(event) => setText(event.target.value)}
      onKeyDown={onKeyDown}
      onBlur={() => {
        const typed = typedPosition(scene, text);
        // Input that gives no position puts the current frame back. The text has to be set even
        // for a valid number: when it leads to the position already shown, the key stays the same
        // and nothing mounts the field anew.
        setText(String(typed?.shown ?? position + 1));
        if (typed) onSeek(typed.position);
      }}
    />
  );
}

/**
 * `sounds` is required here because the timeline fills in an empty list.
 */
type SoundTracksProps = Required<Pick<DrawingTimelineProps, 'scene' | 'sounds' | 'onSeek'>>;

/** From where to where each sound of the project is heard. */
const SoundTracks = memo(function SoundTracks({ scene, sounds, onSeek }: SoundTracksProps) {
  const t = useTranslate();
  // A scene without a list of sounds gives undefined, and no track is shown.
  return scene.sounds?.map(({ assetId, time }, index) => {
    // A sound that is not among the options still gets a track, without its own name. An unknown
    // length counts as the whole duration and is cut below.
    const { label = UNNAMED_SOUND, length = scene.duration } =
      sounds.find((each) => each.assetId === assetId) ?? {};
    // The bar ends with the drawing. A sound of 5 s that starts at 8 s in a drawing of 10 s shows
    // 2 s: left 80%, width 20%.
    const shown = Math.min(length, scene.duration - time);
    const share = (seconds: number) => `${(seconds / scene.duration) * 100}%`;
    return (
      // biome-ignore lint/suspicious/noArrayIndexKey: one sound may be heard twice
      <div key={index} className="drawing-track">
        <span className="drawing-track-name">
          <small>{t('声音')}</small> <span dir="auto">{t(label)}</span>
        </span>
        <div className="drawing-track-line">
          <button
            type="button"
            className="drawing-sound"
            tabIndex={-1}
            aria-label={t('{sound}，从 {seconds} 秒开始', { sound: t(label), seconds: time.toFixed(2) })}
            style={{ left: share(time), width: share(shown) }}
            onClick={() => onSeek(time)}
          />
        </div>
      </div>
    );
  });
});

type LayerTracksProps = Pick<DrawingTimelineProps, 'scene' | 'selected' | 'onSelect' | 'onSeek'>;

/** The topmost layer first, as it lies on the stage. They don't change while it plays. */
const LayerTracks = memo(function LayerTracks({ scene, selected, onSelect, onSeek }: LayerTracksProps) {
  const t = useTranslate();
  // `toReversed` copies, so the order in the scene is untouched: layers a, b, c give the rows c,
  // b, a. A click on a keyframe seeks and then bubbles to the line, which selects the layer too.
  // Keyframes are keyed by their time, so within one layer no two may share it.
  return scene.layers.toReversed().map((layer) => (
    <div key={layer.id} className="drawing-track" data-selected={layer.id === selected || undefined}>
      <button
        type="button"
        className="drawing-track-name"
        aria-pressed={layer.id === selected}
        onClick={() => onSelect(layer.id)}
      >
        <i style={{ background: layer.type === 'image' ? undefined : layer.color }} />
        <span dir="auto">{t(layer.name) || t('未命名图层')}</span>
      </button>
      {/* biome-ignore lint/a11y/noStaticElementInteractions lint/a11y/useKeyWithClickEvents: the name does the same for the keyboard */}
      <div className="drawing-track-line" onClick={() => onSelect(layer.id)}>
        {layer.keyframes.map(({ time }) => (
          <button
            key={time}
            type="button"
            className="drawing-key"
            tabIndex={-1}
            aria-label={t('关键帧 {seconds} 秒', { seconds: time.toFixed(2) })}
            style={{ left: `${(time / scene.duration) * 100}%` }}
            onClick={() => onSeek(time)}
          />
        ))}
      </div>
    </div>
  ));
});
