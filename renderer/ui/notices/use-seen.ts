import { useEffect, useState } from 'react';

/** Such a question comes by itself. Whoever presses sooner meant what was there before. */
const SEEN_MS = 600;

/** Whether there was time to see the question that has this mark. */
export function useSeen(mark: number | undefined): boolean {
  const [seen, setSeen] = useState<number>();
  useEffect(() => {
    const timer = setTimeout(() => setSeen(mark), SEEN_MS);
    return () => clearTimeout(timer);
  }, [mark]);
  return seen === mark;
}
