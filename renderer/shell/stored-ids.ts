import { useCallback, useState } from 'react';

/** A set of ids that this installation remembers, such as the pinned projects. */
export function useStoredIds(
  key: string,
): [ids: ReadonlySet<string>, put: (id: string, isIn: boolean) => void] {
  const [ids, setIds] = useState(() => readIds(key));
  const put = useCallback(
    (id: string, isIn: boolean) => {
      // What another window changed since counts as well.
      const next = readIds(key);
      if (isIn) next.add(id);
      else next.delete(id);
      setIds(next);
      try {
        localStorage.setItem(key, JSON.stringify([...next]));
      } catch {
        // It then holds for this window alone.
      }
    },
    [key],
  );
  return [ids, put];
}

function readIds(key: string): Set<string> {
  try {
    const stored: unknown = JSON.parse(localStorage.getItem(key) ?? '[]');
    return new Set(Array.isArray(stored) ? stored.filter((id) => typeof id === 'string') : []);
  } catch {
    return new Set();
  }
}
