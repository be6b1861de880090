/*
 * Shows the film on a canvas fitted into the room the panel has. A ResizeObserver measures that
 * room, the scale follows from it and the film's frame, and the player draws on the canvas it is
 * handed. While a title is being written, its field lies over the canvas at the same scale.
 */
import { useEffect, useLayoutEffect, useRef, useState } from 'react';
import type { FrameSize } from '../../../config/contracts/plugins/clip-project/editor-records.ts';
import { useTranslate } from '../../i18n/language.tsx';
import { lengthOf } from '../film/film.ts';
import { useStudio, useView } from '../studio.ts';
import './preview.css';
import { TitleField } from './title-field.tsx';

/** The film as it will be exported, in the largest size that fits. */
export function Preview() {
  const { editor, player } = useStudio();
  const t = useTranslate();
  const place = useRef<HTMLDivElement>(null);
  const surface = useRef<HTMLCanvasElement>(null);
  // Starts at zero, so the frame has no size until the observer first reports.
  const [room, setRoom] = useState<FrameSize>({ width: 0, height: 0 });
  const writing = useView((view) => view.writing);
  // Until it has come the film is read-only.
  const isEmpty = useView(({ film, isReadOnly }) => !isReadOnly && lengthOf(film) === 0);
  // Called to subscribe only, since the frame below depends on these settings.
  useView((view) => view.project.settings);
  const frame = editor.frame();
  // The tighter side wins: a room of 960 × 600 and a frame of 1920 × 1080 give 0.5, so 960 × 540.
  const by = Math.min(room.width / frame.width, room.height / frame.height);
  const size = { width: Math.floor(frame.width * by), height: Math.floor(frame.height * by) };

  useLayoutEffect(() => {
    const observer = new ResizeObserver(([entry]) => setRoom(entry!.contentRect));
    observer.observe(place.current!);
    return () => observer.disconnect();
  }, []);
  useEffect(() => {
    player.show(surface.current);
    // Takes the canvas away from the player before it leaves the page.
    return () => player.show(null);
  }, [player]);
  // A canvas of another size is empty.
  useLayoutEffect(player.draw);
  // The canvas counts device pixels: 960 at a ratio of 1.5 makes 1440. It never falls below 1,
  // even before the room is known.
  const pixels = (length: number) => Math.max(1, Math.round(length * devicePixelRatio));
  return (
    <div className="film-preview" ref={place}>
      <div className="film-preview-frame" style={size}>
        <canvas
          ref={surface}
          role="img"
          aria-label={t('预览')}
          width={pixels(size.width)}
          height={pixels(size.height)}
          onClick={player.toggle}
        />
        {isEmpty && <p>{t('点一下左边的素材，或者把文件拖进来。')}</p>}
        {writing !== undefined && <TitleField key={writing} id={writing} scale={by} />}
      </div>
    </div>
  );
}
