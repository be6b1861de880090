/*
 * Shows one clip as a block on its track, placed and sized by the time scale, and passes presses
 * and double clicks up with the clip they concern. Pictures and name are left out when the block
 * is too narrow.
 */
import { type CSSProperties, memo, type PointerEvent } from 'react';
import type { FilmClip, FilmTrack } from '../film/film.ts';
import { ClipPictures } from './clip-pictures.tsx';

interface ClipViewProps {
  clip: FilmClip;
  kind: FilmTrack['type'];
  name: string;
  scale: number;
  isChosen: boolean;
  isFirst: boolean;
  /**
   * Both handlers should keep their identity between renders, since a new function would count as
   * a change and defeat the memo.
   */
  onPress: (event: PointerEvent<HTMLElement>, clip: FilmClip) => void;
  onOpen: (clip: FilmClip) => void;
}

/** In pixels: there is no room for more than its colour. */
const NARROW = 20;

/** One of up to some hundreds: drawn again only when it has changed. */
export const ClipView = memo(function ClipView(props: ClipViewProps) {
  const { clip, kind, name, scale, isChosen, isFirst, onPress, onOpen } = props;
  // Seconds times pixels per second: at a scale of 80, a start of 3 gives 240. The least width of
  // 2 keeps a very short clip visible.
  const place = { left: clip.startTime * scale, width: Math.max(2, clip.duration * scale) };
  return (
    <div
      role="option"
      className="film-clip"
      aria-label={name}
      aria-selected={isChosen}
      tabIndex={isFirst ? 0 : -1}
      data-clip={clip.id}
      data-kind={kind}
      style={place as CSSProperties}
      onPointerDown={(event) => onPress(event, clip)}
      onDoubleClick={() => onOpen(clip)}
    >
      {kind !== 'text' && place.width > NARROW && (
        <ClipPictures clip={clip} kind={kind} width={place.width} />
      )}
      {place.width > NARROW && <span className="film-clip-name">{name}</span>}
    </div>
  );
});
