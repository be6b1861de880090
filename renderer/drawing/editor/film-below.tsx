import { useEffect, useMemo, useRef } from 'react';
import { useProjectMediaStream } from '../../media/use-project-media-stream.ts';

/** The film that a drawing lies over. */
export interface FilmUnderDrawing {
  projectId: string;
  videoAssetId: string;
  /** Where in the film the drawing begins, in seconds. */
  start: number;
}

export interface FilmBelowProps extends FilmUnderDrawing {
  /** Of the drawing. */
  time: number;
  isPlaying: boolean;
}

/** While it plays, the picture may be this far from the drawing before it jumps. */
const DRIFT = 0.2;
const EXACT = 0.01;

export function FilmBelow({ projectId, videoAssetId, start, time, isPlaying }: FilmBelowProps) {
  const film = useRef<HTMLVideoElement>(null);
  const source = useMemo(
    () => ({ id: videoAssetId, type: 'video', data: { assetId: videoAssetId } }),
    [videoAssetId],
  );
  const { url } = useProjectMediaStream(projectId, source);
  const wanted = start + time;
  useEffect(() => {
    const player = film.current;
    if (player && Math.abs(player.currentTime - wanted) > (isPlaying ? DRIFT : EXACT)) {
      player.currentTime = wanted;
    }
  }, [wanted, isPlaying]);
  useEffect(() => {
    // Whoever stops it before it has begun means it.
    if (isPlaying) film.current?.play().catch(() => {});
    else film.current?.pause();
  }, [isPlaying]);
  return (
    // biome-ignore lint/a11y/useMediaCaption: what is drawn over it are its captions
    <video
      ref={film}
      src={url}
      preload="auto"
      onLoadedMetadata={({ currentTarget }) => {
        currentTarget.currentTime = wanted;
      }}
    />
  );
}
