import { useMemo, useState } from 'react';
import { recallTexts, remember } from '../backend/stored-text.ts';

export interface StoredIdChanges {
  put(id: string, isIn: boolean): void;
  /** What it names has another id now. */
  rename(id: string, next: string): void;
}

/** A set of ids that this installation remembers, such as the pinned projects. */
export function useStoredIds(key: string): [ids: ReadonlySet<string>, changes: StoredIdChanges] {
  const [ids, setIds] = useState(() => readIds(key));
  const changes = useMemo(() => storedIdChanges(key, setIds), [key]);
  return [ids, changes];
}

export function storedIdChanges(key: string, onChange: (ids: Set<string>) => void): StoredIdChanges {
  const write = (ids: Set<string>) => {
    onChange(ids);
    remember(key, JSON.stringify([...ids]));
  };
  return Object.freeze<StoredIdChanges>({
    put(id, isIn) {
      // What another window changed since counts as well.
      const ids = readIds(key);
      if (isIn) ids.add(id);
      else ids.delete(id);
      write(ids);
    },
    rename(id, next) {
      const ids = readIds(key);
      if (ids.delete(id)) write(ids.add(next));
    },
  });
}

const readIds = (key: string): Set<string> => new Set(recallTexts(key));
