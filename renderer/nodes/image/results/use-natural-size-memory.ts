import { type RefObject, useCallback, useEffect, useRef } from 'react';

export interface NaturalSizeMemory {
  image: RefObject<HTMLImageElement | null>;
  /** Also for when the picture has loaded. */
  remember: () => void;
}

export interface MeasuredPicture {
  source: string | undefined;
  /** Nothing is written on a locked canvas, so it is measured when the lock goes. */
  locked: boolean;
  /** The picture is still being fetched. */
  reading?: boolean;
  measured: (width: number, height: number) => void;
}

/** Measures a picture once it is there. Not at each edit of its node: what was undone would be written again. */
export function useNaturalSizeMemory(picture: MeasuredPicture): NaturalSizeMemory {
  const { source, locked, reading = false, measured } = picture;
  const image = useRef<HTMLImageElement>(null);
  const frame = useRef(0);
  const measure = useRef(() => {});
  measure.current = () => {
    const shown = image.current;
    // While another picture loads, the element still has the size of the one before.
    const isShown = shown?.complete && shown.getAttribute('src') === source && shown.currentSrc === shown.src;
    if (!locked && !reading && source && isShown) measured(shown.naturalWidth, shown.naturalHeight);
  };
  const remember = useCallback(() => {
    frame.current ||= requestAnimationFrame(() => {
      frame.current = 0;
      measure.current();
    });
  }, []);
  // biome-ignore lint/correctness/useExhaustiveDependencies: each of them may let it be measured now
  useEffect(remember, [source, locked, reading]);
  useEffect(
    () => () => {
      cancelAnimationFrame(frame.current);
      frame.current = 0;
    },
    [],
  );
  return { image, remember };
}
