import { useEffect, useState } from 'react';

/** What is ordered by the keys before the models were read is made once they are, unless its user writes on. */
export function useEarlyOrder(
  prompt: string,
  isReading: boolean,
  order: (() => void) | undefined,
): (() => void) | undefined {
  const [early, setEarly] = useState<string>();
  useEffect(() => {
    if (early === undefined || isReading) return;
    setEarly(undefined);
    if (early === prompt) order?.();
  });
  return isReading ? () => setEarly(prompt) : order;
}
