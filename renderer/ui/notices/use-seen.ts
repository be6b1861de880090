import { useEffect, useState } from 'react';

/** Such a question comes by itself. Whoever presses sooner meant what was there before, or only wanted his window back. */
const SEEN_MS = 600;

/** Whether there was time to see the question that has this mark, since it came or its window did. */
export function useSeen(mark: number | undefined): boolean {
  const [seen, setSeen] = useState<number>();
  useEffect(() => {
    const see = () => setTimeout(() => setSeen(mark), SEEN_MS);
    let timer = see();
    let isAway = !document.hasFocus();
    const ending = new AbortController();
    const { signal } = ending;
    // A frame of the page may have the keyboard: then its window is still there.
    window.addEventListener('blur', () => (isAway = !document.hasFocus()), { signal });
    window.addEventListener(
      'focus',
      () => {
        if (!isAway) return;
        isAway = false;
        clearTimeout(timer);
        setSeen(undefined);
        timer = see();
      },
      { signal },
    );
    return () => {
      ending.abort();
      clearTimeout(timer);
    };
  }, [mark]);
  return seen === mark;
}
