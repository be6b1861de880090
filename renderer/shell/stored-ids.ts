import { useCallback, useState } from 'react';
import { isText, listOf, parsedJson } from '../../config/contracts/json-values.ts';
import { recall, remember } from '../backend/stored-text.ts';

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
      remember(key, JSON.stringify([...next]));
    },
    [key],
  );
  return [ids, put];
}

const readIds = (key: string): Set<string> => new Set(listOf(parsedJson(recall(key) ?? '')).filter(isText));
