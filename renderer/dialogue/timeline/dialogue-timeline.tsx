/*
 * Draws the lines of a dialogue as clips on tracks, under a ruler and a row of buttons, and turns
 * pointer, keys and wheel into calls of the given actions. It never changes the draft itself: a
 * drag lives in the preview of the gestures, and the result comes back through new props. The
 * playhead is read by subscription, so the clock and its line move with each frame without
 * rendering the timeline again. Zooming changes one scale, in pixels for a second, from which the
 * places and widths along the time axis follow.
 */
import { Download, ListPlus, Pause, Play, Square, ZoomIn, ZoomOut } from 'lucide-react';
import {
  type KeyboardEvent,
  type RefObject,
  useCallback,
  useEffect,
  useLayoutEffect,
  useRef,
  useState,
} from 'react';
import type {
  AudioDialogueDraft,
  AudioDialogueLine,
  AudioDialogueTrack,
} from '../../../config/contracts/media/dialogue-draft.ts';
import { useTranslate } from '../../i18n/language.tsx';
import { soundTime } from '../../nodes/audio/audio-time.ts';
import { GainButton } from '../../nodes/audio/audio-trim-waveform.tsx';
import { IconButton } from '../../ui/controls/icon-button.tsx';
import type { DialogueTakes } from '../draft/dialogue-work.ts';
import type { Playhead } from './playhead.ts';
import { pixels, rulerMarks, steppedScale, USUAL_SCALE } from './time-scale.ts';
import { TimelineClip } from './timeline-clip.tsx';
import { type DialoguePlacement, dialogueTracks } from './timeline-layout.ts';
import { canAddTrack } from './track-edits.ts';
import { TrackName } from './track-name.tsx';
import { useTimelineGestures } from './use-timeline-gestures.ts';
import './dialogue-timeline.css';

/** What a person does on the timeline. Always the same object. */
export interface TimelineActions {
  select(lineId: string): void;
  /**
   * The start is counted from the beginning of the dialogue, not from where the clip lay before.
   */
  move(lineId: string, startMs: number, trackId: string | undefined): void;
  /**
   * Takes the whole changed line, not a patch, so a field that is left out is gone. The gain is
   * set this way, too.
   */
  cut(line: AudioDialogueLine): void;
  remove(lineId: string): void;
  /** Leads to the words of the line. */
  write(lineId: string): void;
  addTrack(): void;
  changeTrack(trackId: string, patch: Partial<AudioDialogueTrack>): void;
  /**
   * Offered here just for a track without clips, and not for the last one left.
   */
  removeTrack(trackId: string): void;
}

export interface DialogueTimelineProps {
  draft: AudioDialogueDraft;
  placements: readonly DialoguePlacement[];
  /**
   * The displayed take is drawn even when it is outdated. Whether there is a current one decides
   * how the clip is marked.
   */
  takes: Pick<DialogueTakes, 'current' | 'displayed'>;
  /**
   * The id of a line. If it matches no placement, nothing is marked and the gain button is hidden.
   */
  selected: string;
  playhead: Playhead;
  projectId: string;
  disabled: boolean;
  isPlaying: boolean;
  /**
   * Holds for the download as well as for playing.
   */
  canPlay: boolean;
  onPlay: () => void;
  onStop: () => void;
  onSeek: (ms: number) => void;
  onDownload: () => void;
  actions: TimelineActions;
}

/** Behind the last clip there is always room for one more. It grows in steps, not with every letter. */
const ROOM_MS = 10_000;
/**
 * Even an empty dialogue shows this much, and the room behind it.
 */
const SHORTEST_MS = 20_000;

/** Where the lines lie in time: they are dragged, cut and faded, and played from anywhere. */
export function DialogueTimeline(props: DialogueTimelineProps) {
  const { draft, placements, takes, selected, playhead, projectId, disabled, isPlaying, actions } = props;
  const t = useTranslate();
  const area = useRef<HTMLDivElement>(null);
  const [scale, setScale] = useState<number>(USUAL_SCALE);
  // Holds just the track whose height is being dragged. Null empties it, and the height from the
  // draft applies again.
  const [heights, setHeights] = useState<Readonly<Record<string, number>>>({});
  const tracks = dialogueTracks(draft);
  // The 0 keeps the length of an empty dialogue from becoming minus infinity.
  const lengthMs = Math.max(0, ...placements.map(({ endMs }) => endMs));
  const takeMs = (line: AudioDialogueLine) => takes.displayed(line)?.durationMs;
  // The preview is what a gesture would do if it ended now. It is laid over the placements while
  // drawing, and the draft hears of it through these callbacks.
  const { preview, events } = useTimelineGestures({
    area,
    scale,
    placements,
    tracks,
    playhead,
    disabled,
    takeMs,
    onSeek: props.onSeek,
    onSelect: actions.select,
    onMove: actions.move,
    onCut: actions.cut,
  });
  // A clip dragged or stretched past the end takes the lane along with it.
  const lastMs = Math.max(SHORTEST_MS, lengthMs, preview?.endMs ?? 0);
  // Rounded up to ten seconds, plus ten more: 23 s of dialogue show 40 s, and an empty one shows
  // 30 s.
  const shownMs = (Math.ceil(lastMs / ROOM_MS) + 1) * ROOM_MS;
  const zoom = useZoom(area, playhead, scale, setScale);

  // Written anew with each render, so that the key handler below can stay the same function and
  // still see the latest placements. A handler that changed would make each memoized clip render
  // again.
  const newest = useRef({ placements, takeMs, tracks, disabled });
  newest.current = { placements, takeMs, tracks, disabled };
  const onKeyDown = useCallback(
    (event: KeyboardEvent, lineId: string) => clipKey(event, lineId, newest.current, actions),
    [actions],
  );
  const chosen = placements.find(({ line }) => line.id === selected);
  const chosenTake = chosen && takes.displayed(chosen.line);
  // No gain is stored as a missing field and not as 0, so a line set back to 0 is like one that
  // was never changed.
  const setGain = (gainDb: number) => {
    if (!chosen) return;
    const { gainDb: _, ...others } = chosen.line;
    actions.cut(gainDb === 0 ? others : { ...others, gainDb });
  };

  return (
    <section className="dialogue-timeline" aria-label={t('时间线')}>
      <header>
        <IconButton icon={Square} label="停止" actionId="dialogue.stop" onClick={props.onStop} />
        <IconButton
          icon={isPlaying ? Pause : Play}
          label={isPlaying ? '暂停' : '播放全部'}
          size="m"
          disabled={!props.canPlay}
          actionId="dialogue.play"
          onClick={props.onPlay}
        />
        <Clock playhead={playhead} lengthMs={lengthMs} />
        {chosenTake && <GainButton gain={chosen?.line.gainDb ?? 0} disabled={disabled} onGain={setGain} />}
        <span className="dialogue-space" />
        <IconButton
          icon={ListPlus}
          label="添加轨道"
          disabled={disabled || !canAddTrack(draft)}
          actionId="dialogue.add-track"
          onClick={actions.addTrack}
        />
        <IconButton icon={ZoomOut} label="缩小时间线" onClick={() => zoom(-1)} />
        <IconButton icon={ZoomIn} label="放大时间线" onClick={() => zoom(1)} />
        <IconButton
          icon={Download}
          label="下载配音"
          disabled={!props.canPlay}
          actionId="dialogue.download"
          onClick={props.onDownload}
        />
      </header>
      {/* biome-ignore lint/a11y/noStaticElementInteractions: clips and playhead have keys of their own */}
      <div
        ref={area}
        className="dialogue-tracks"
        {...events}
        onContextMenu={(event) => event.preventDefault()}
      >
        <div
          className="dialogue-tracks-content"
          style={{ width: `calc(var(--dialogue-names) + ${pixels(shownMs, scale)}px)` }}
        >
          <div className="dialogue-ruler">
            <span className="dialogue-track-name" data-track-name="" />
            <div className="dialogue-lane" data-timeline-start="">
              {rulerMarks(shownMs, scale).map((seconds) => (
                <span key={seconds} style={{ left: seconds * scale }}>
                  {soundTime(seconds).replace(/\.0$/, '')}
                </span>
              ))}
            </div>
          </div>
          {tracks.map((track, index) => {
            // Goes by the placement, not by the preview: a clip that is dragged to another track
            // stays an element of its old row until the drop, and is only shifted there by its
            // offset. Moved into the other row, it would be mounted anew and lose the focus.
            const own = placements.filter(({ trackId }) => trackId === track.id);
            return (
              <div
                key={track.id}
                className="dialogue-track"
                data-track={track.id}
                data-target={(preview?.isMoved && preview.trackId === track.id) || undefined}
                style={{ height: heights[track.id] ?? track.height }}
              >
                <TrackName
                  track={track}
                  number={index + 1}
                  disabled={disabled}
                  onRemove={
                    own.length === 0 && tracks.length > 1 ? () => actions.removeTrack(track.id) : undefined
                  }
                  onChange={(patch) => actions.changeTrack(track.id, patch)}
                  onHeight={(height) => setHeights(height === null ? {} : { [track.id]: height })}
                />
                <div className="dialogue-lane">
                  {own.map((placement) => {
                    // Its number is found by identity, so a placement must carry the very line
                    // object of the draft. A copy would be numbered 0.
                    const { line } = placement;
                    const held = preview?.lineId === line.id ? preview : undefined;
                    return (
                      <TimelineClip
                        key={line.id}
                        line={held?.line ?? line}
                        number={draft.lines.indexOf(line) + 1}
                        startMs={held?.startMs ?? placement.startMs}
                        endMs={held?.endMs ?? placement.endMs}
                        scale={scale}
                        color={placement.color}
                        role={draft.roles.find(({ id }) => id === line.roleId)}
                        take={takes.displayed(line)}
                        isOutdated={!takes.current(line)}
                        projectId={projectId}
                        isSelected={line.id === selected}
                        offset={held ? offsetTo(tracks, track.id, held.trackId) : 0}
                        isHeld={held !== undefined}
                        onKeyDown={onKeyDown}
                        onSelect={actions.select}
                      />
                    );
                  })}
                </div>
              </div>
            );
          })}
          {preview?.isMoved && canAddTrack(draft) && (
            <div className="dialogue-new-track" data-target={preview.trackId === undefined || undefined}>
              {t('放到新轨道')}
            </div>
          )}
          <PlayheadLine
            playhead={playhead}
            area={area}
            scale={scale}
            isPlaying={isPlaying}
            lengthMs={lengthMs}
            onSeek={props.onSeek}
          />
        </div>
      </div>
    </section>
  );
}

/** The rows between two tracks, in pixels. Without a target: to below the last one. */
function offsetTo(tracks: readonly AudioDialogueTrack[], from: string, to: string | undefined): number {
  const topOf = (id: string | undefined) => {
    // An id that isn't found counts as below the last track, so the heights of all rows are added
    // up.
    const at = tracks.findIndex((track) => track.id === id);
    return tracks.slice(0, at < 0 ? tracks.length : at).reduce((sum, { height }) => sum + height, 0);
  };
  return topOf(to) - topOf(from);
}

interface KeyContext {
  readonly placements: readonly DialoguePlacement[];
  readonly tracks: readonly AudioDialogueTrack[];
  readonly disabled: boolean;
}

/**
 * Works on the placements of the latest render, so repeated arrow keys add up once each move has
 * come back through the props.
 */
function clipKey(
  event: KeyboardEvent,
  lineId: string,
  { placements, tracks, disabled }: KeyContext,
  actions: TimelineActions,
): void {
  const placement = placements.find(({ line }) => line.id === lineId);
  // Keys pressed on something inside the clip are not meant for it, and those with Ctrl or Cmd are
  // left to the shortcuts of the page.
  if (event.target !== event.currentTarget || !placement || event.ctrlKey || event.metaKey) return;
  const { startMs, trackId } = placement;
  // Called just for keys that are used here. It keeps the arrows from scrolling the tracks and
  // handlers further out from acting on the same key.
  const take = () => {
    event.preventDefault();
    event.stopPropagation();
  };
  if (event.key === 'Enter') {
    take();
    actions.write(lineId);
  }
  // Stands after Enter, so the words of a line can be reached while nothing may be changed.
  if (disabled) return;
  // A second with Shift, a hundredth of a second with Alt, else a tenth.
  const step = event.shiftKey ? 1000 : event.altKey ? 10 : 100;
  // Any other key finds nothing in these tables and falls through to the checks below.
  const by = { ArrowLeft: -step, ArrowRight: step }[event.key];
  const row = { ArrowUp: -1, ArrowDown: 1 }[event.key];
  if (by !== undefined) {
    take();
    // A clip at 40 ms moved left by 100 stops at 0. The track is passed along unchanged.
    actions.move(lineId, Math.max(0, startMs + by), trackId);
  } else if (row !== undefined) {
    // Taken even at the outermost track, where there is no target, so that the view doesn't scroll
    // instead.
    take();
    const target = tracks[tracks.findIndex(({ id }) => id === trackId) + row];
    if (target) actions.move(lineId, startMs, target.id);
  } else if (event.key === 'Delete' || event.key === 'Backspace') {
    take();
    actions.remove(lineId);
  }
}

function Clock({ playhead, lengthMs }: { playhead: Playhead; lengthMs: number }) {
  const t = useTranslate();
  const now = useRef<HTMLSpanElement>(null);
  // Writes into the element directly, as a state would render with each frame. The first call
  // comes before the browser paints, so the clock never appears empty.
  useLayoutEffect(() => {
    const show = () => {
      now.current!.textContent = soundTime(playhead.read() / 1000);
    };
    show();
    return playhead.subscribe(show);
  }, [playhead]);
  return (
    <output className="dialogue-clock" aria-label={t('当前时间')}>
      <span ref={now} /> / {soundTime(lengthMs / 1000)}
    </output>
  );
}

interface PlayheadLineProps {
  playhead: Playhead;
  area: RefObject<HTMLElement | null>;
  scale: number;
  isPlaying: boolean;
  lengthMs: number;
  onSeek: (ms: number) => void;
}

/** While it plays, the view follows page by page. */
function PlayheadLine({ playhead, area, scale, isPlaying, lengthMs, onSeek }: PlayheadLineProps) {
  const t = useTranslate();
  const line = useRef<HTMLSpanElement>(null);
  // Runs again when the scale changes, since the same time then lies elsewhere, and when playing
  // starts or stops, since show keeps the value it was made with.
  useLayoutEffect(() => {
    const show = () => {
      const ms = Math.round(playhead.read());
      if (line.current) line.current.style.left = `calc(var(--dialogue-names) + ${pixels(ms, scale)}px)`;
      line.current?.setAttribute('aria-valuenow', String(ms));
      // Measured after the line was moved, so that the new place is judged and not the last one.
      const [box, view] = [line.current?.getBoundingClientRect(), area.current?.getBoundingClientRect()];
      // While nothing plays, the view stays where the person scrolled it.
      if (!isPlaying || !box || !view) return;
      if (box.left > view.right - 24 || box.left < view.left) {
        // Brings the line to a quarter of the width: in a view of 800 pixels, a line at 780
        // scrolls it by 580 and then stands at 200.
        area.current!.scrollLeft += box.left - view.left - view.width / 4;
      }
    };
    show();
    return playhead.subscribe(show);
  }, [playhead, area, scale, isPlaying]);
  const onKeyDown = (event: KeyboardEvent) => {
    const step = event.shiftKey ? 1000 : 100;
    const now = playhead.read();
    // Home gives 0, which is a target like the others, so the check below asks for undefined.
    const to = { ArrowLeft: now - step, ArrowRight: now + step, Home: 0, End: lengthMs }[event.key];
    if (to === undefined) return;
    event.preventDefault();
    onSeek(Math.max(0, to));
  };
  // React is given the constant 0 as the value and has no reason to write it again, so the one set
  // by show stays.
  return (
    <span
      ref={line}
      className="dialogue-playhead"
      role="slider"
      tabIndex={0}
      aria-label={t('播放位置（毫秒）')}
      aria-valuemin={0}
      aria-valuemax={lengthMs}
      aria-valuenow={0}
      onKeyDown={onKeyDown}
    />
  );
}

/** What lies under the pointer stays there, or the playhead when the buttons are used, or what is in the middle. */
function useZoom(
  area: RefObject<HTMLElement | null>,
  playhead: Playhead,
  scale: number,
  setScale: (scale: number) => void,
): (by: 1 | -1, clientX?: number) => void {
  // Carries the kept time and its place on the screen from the click to the layout effect, which
  // runs once the new scale is drawn.
  const kept = useRef<{ ms: number; clientX: number } | null>(null);
  const zoom = (by: 1 | -1, clientX?: number) => {
    const next = steppedScale(scale, by);
    const view = area.current;
    // Where time 0 lies on the screen. It moves with scrolling, so the sums below need no
    // scrollLeft.
    const first = view?.querySelector('[data-timeline-start]')?.getBoundingClientRect().left;
    // At the largest or smallest scale the step changes nothing, and no render would follow to use
    // the kept point.
    if (!view || first === undefined || next === scale) return;
    const { left, right, width } = view.getBoundingClientRect();
    const now = first + (playhead.read() * scale) / 1000;
    const at = clientX ?? (now > left && now < right ? now : left + width / 2);
    // With time 0 at 100, the pointer at 460 and a scale of 72, the kept time is 5000 ms.
    kept.current = { ms: ((at - first) * 1000) / scale, clientX: at };
    setScale(next);
  };
  // Has to wait until the content has its new width, as the browser would cut the scrolling off at
  // the old one, and has to come before painting, or the clips would be seen to jump.
  useLayoutEffect(() => {
    const view = area.current;
    const first = view?.querySelector('[data-timeline-start]')?.getBoundingClientRect().left;
    if (!kept.current || !view || first === undefined) return;
    // In the same example a scale of 110 puts 5000 ms at 650, so the view scrolls by 190 to bring
    // it back to 460.
    view.scrollLeft += first + (kept.current.ms * scale) / 1000 - kept.current.clientX;
    kept.current = null;
  }, [scale, area]);
  // The wheel listener is attached once, so it reaches the zoom with the current scale through
  // this.
  const newest = useRef(zoom);
  newest.current = zoom;
  useEffect(() => {
    const view = area.current;
    // Small wheel steps, as a touchpad sends them, are added up until they make 40 pixels, which
    // is one step of the scale. Opposite ones cancel out.
    let travel = 0;
    const onWheel = (event: WheelEvent) => {
      if (!event.ctrlKey && !event.metaKey) return;
      // Keeps the browser from zooming the page. It works only because the listener is registered
      // as not passive, which React's own wheel handler is not.
      event.preventDefault();
      travel += event.deltaY;
      if (Math.abs(travel) < 40) return;
      // Turning down zooms out, and the time under the pointer stays in place.
      newest.current(travel > 0 ? -1 : 1, event.clientX);
      travel = 0;
    };
    view?.addEventListener('wheel', onWheel, { passive: false });
    return () => view?.removeEventListener('wheel', onWheel);
  }, [area]);
  return zoom;
}
