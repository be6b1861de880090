// A drawing of a few kilobytes can keep a window from showing anything else. What held it up until its window was closed or ended isn't
// shown by itself again: its user could never get to the card that holds it.
import { useEffect, useRef, useState } from 'react';
import { createAgreements } from './agreements.ts';

/** Those that are being shown, until the window has gone on with them for a moment. */
const begun = createAgreements('fabrio.begun-pictures');
const ENOUGH_FRAMES = 30;
/** In each second, of a window that can still be used. */
const LEAST_FRAMES = 2;

/** Answers what ends it: the window is closed, or the card is gone. */
export function noteShowing(picture: string, page: Window): () => void {
  if (!begun.has(picture)) begun.add(picture);
  const since = performance.now();
  let frames = 0;
  let isOver = false;
  const end = (goesOn: boolean) => {
    if (isOver) return;
    isOver = true;
    page.removeEventListener('pagehide', leave);
    if (goesOn) begun.remove(picture);
  };
  const leave = () => {
    const seconds = Math.floor((performance.now() - since) / 1000);
    end(page.document.hidden || frames >= seconds * LEAST_FRAMES);
  };
  const draw = () => {
    frames += 1;
    if (frames >= ENOUGH_FRAMES) end(true);
    else if (!isOver) page.requestAnimationFrame(draw);
  };
  page.requestAnimationFrame(draw);
  page.addEventListener('pagehide', leave);
  return leave;
}

/** `onLoad` belongs to the picture: only what is there is drawn. */
export function useCarefulPicture(picture: string) {
  const [isAside, setAside] = useState(() => begun.has(picture));
  const end = useRef<() => void>(undefined);
  useEffect(() => () => end.current?.(), []);
  return {
    isAside,
    show: () => setAside(false),
    onLoad() {
      end.current ??= noteShowing(picture, window);
    },
  };
}
