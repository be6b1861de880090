/*
 * Puts a clip's thumbnails or sound waves on a canvas, once the clip comes into view. The medium
 * is looked up in the shared store, and until it is there the canvas stays blank. Each change to
 * what the picture depends on cancels the drawing under way and starts over.
 */
import { useEffect, useRef } from 'react';
import { useStore } from 'zustand';
import type { FilmClip } from '../film/film.ts';
import { useStudio } from '../studio.ts';
import { drawClipPictures } from './thumbnails.ts';

interface ClipPicturesProps {
  clip: FilmClip;
  kind: 'video' | 'audio';
  width: number;
}

const HEIGHT = 44;
/** Wider ones are drawn coarser. */
const WIDEST = 4000;

/** Thumbnails of a film, or the waves of a sound. */
export function ClipPictures({ clip, kind, width }: ClipPicturesProps) {
  const { media } = useStudio();
  const medium = useStore(media.store, (all) => all.get(String(clip.mediaId)));
  const surface = useRef<HTMLCanvasElement>(null);
  // A clip 6000 pixels wide gets a canvas of 4000, so zooming in beyond the limit no longer causes
  // a new drawing.
  const drawn = Math.min(WIDEST, Math.ceil(width));
  // Taken apart so that the effect compares plain values: a new clip object with the same part of
  // the medium does not draw again.
  const { duration, inPoint, speed, reversed } = clip;
  useEffect(() => {
    const canvas = surface.current;
    if (!canvas || !medium) return;
    // Setting the width empties the canvas, even when the number is the same.
    canvas.width = drawn;
    const closing = new AbortController();
    const whenSeen = new IntersectionObserver(([entry]) => {
      if (!entry?.isIntersecting) return;
      // Once is enough: scrolling away and back must not draw it again.
      whenSeen.disconnect();
      // Wherever it lies: a clip that only moves looks the same.
      const part = { duration, inPoint, speed, reversed, startTime: 0, id: '', trackId: '' };
      void drawClipPictures(canvas, part, medium, { kind, signal: closing.signal });
    });
    whenSeen.observe(canvas);
    return () => {
      closing.abort();
      whenSeen.disconnect();
    };
  }, [duration, inPoint, speed, reversed, medium, kind, drawn]);
  return <canvas ref={surface} height={HEIGHT} />;
}
