/*
 * Draws the time marks above the tracks, the film's markers on them, and a menu for new tracks in
 * the corner. The marks are made just for the stretch in view, at a step that depends on the zoom.
 * Presses and drags on the strip become seeks, while a marker deals with its own press.
 */
import { Captions, Film, Music, Plus, Type } from 'lucide-react';
import type { PointerEvent } from 'react';
import { useTranslate } from '../../i18n/language.tsx';
import { MenuButton } from '../../ui/surfaces/menu.tsx';
import { markersOf } from '../film/markers.ts';
import { useStudio, useView } from '../studio.ts';
import { HEAD } from './head-width.ts';
import { shortTime } from './time-text.ts';

/** Between two marks with a time, in seconds. */
const STEPS = [0.1, 0.2, 0.5, 1, 2, 5, 10, 15, 30, 60, 120, 300, 600, 1800, 3600];
const LEAST_PIXELS = 64;

interface RulerProps {
  /**
   * Pixels for one second.
   */
  scale: number;
  seen: { left: number; width: number };
}

/** A press puts the playhead there, and draws it along. */
export function Ruler({ scale, seen }: RulerProps) {
  const { editor, player } = useStudio();
  // The smallest step whose marks stand at least 64 pixels apart: at 50 pixels a second, 1 s gives
  // 50 and is too tight, so 2 s is taken. The longest step serves when none is wide enough.
  const step = STEPS.find((each) => each * scale >= LEAST_PIXELS) ?? STEPS.at(-1)!;
  // Rounded down, so a mark whose text reaches into view from the left is drawn too. With 500
  // pixels scrolled, scale 50 and step 2, it is number 5, the mark at 10 s.
  const first = Math.floor(seen.left / scale / step);
  const count = Math.ceil(seen.width / scale / step) + 1;
  const scrub = (event: PointerEvent<HTMLElement>) => {
    const left = event.currentTarget.getBoundingClientRect().left;
    editor.seek((event.clientX - left) / scale);
  };
  return (
    <div className="film-ruler">
      <div className="film-ruler-corner" style={{ width: HEAD }}>
        <NewTrack />
      </div>
      <div
        className="film-ruler-marks"
        onPointerDown={(event) => {
          if (player.rate.getState() !== 0) player.pause();
          event.currentTarget.setPointerCapture(event.pointerId);
          scrub(event);
        }}
        onPointerMove={(event) => {
          if (event.currentTarget.hasPointerCapture(event.pointerId)) scrub(event);
        }}
      >
        {Array.from({ length: count }, (_, index) => (first + index) * step).map((time) => (
          <span key={time} style={{ left: time * scale }}>
            {shortTime(time, step < 1)}
          </span>
        ))}
        <Markers scale={scale} />
      </div>
    </div>
  );
}

/**
 * The id goes straight to addTrack, so it has to stay one of these literals.
 */
const KINDS = [
  { id: 'video', label: '视频轨道', icon: Film },
  { id: 'audio', label: '声音轨道', icon: Music },
  { id: 'text', label: '文字轨道', icon: Type },
] as const;

function NewTrack() {
  const { commands } = useStudio();
  const isReadOnly = useView((view) => view.isReadOnly);
  return (
    <MenuButton
      label="添加轨道"
      icon={Plus}
      size="s"
      look="quiet"
      disabled={isReadOnly}
      entries={[
        ...KINDS.map((kind) => ({ ...kind, onSelect: () => commands.addTrack(kind.id) })),
        '-',
        { id: 'subtitles', label: '台词字幕', icon: Captions, onSelect: commands.subtitles },
      ]}
    />
  );
}

/**
 * A press on a marker is kept from the strip, which would otherwise capture the pointer and scrub.
 * The click then seeks to the marker's own time, not to the pixel that was hit.
 */
function Markers({ scale }: { scale: number }) {
  const { editor } = useStudio();
  const t = useTranslate();
  const markers = useView(({ project }) => project.markers);
  return markersOf({ markers }).map(({ id, time, label }) => (
    <button
      key={id}
      type="button"
      className="film-marker"
      aria-label={t('标记 {time}', { time: label || shortTime(time, true) })}
      style={{ left: time * scale }}
      onPointerDown={(event) => event.stopPropagation()}
      onClick={() => editor.seek(time)}
    >
      {label}
    </button>
  ));
}
