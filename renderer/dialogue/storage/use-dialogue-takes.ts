/*
 * Gives a workspace the takes of its lines from one shelf that lives as long as the component.
 * Effects run in the order they are written, so the shelf is open before it follows the script,
 * and it follows again whenever draft, catalog or voices change.
 */
import { useEffect, useMemo, useState, useSyncExternalStore } from 'react';
import type { DialogueTakes, DialogueTakesInput } from '../draft/dialogue-work.ts';
import { lineTakes } from './line-takes.ts';
import { createTakeShelf } from './take-shelf.ts';

export function useDialogueTakes(input: DialogueTakesInput): DialogueTakes {
  const { draft, catalog, voices } = input;
  // One workspace edits one dialogue: what it was opened on doesn't change.
  const [shelf] = useState(() => createTakeShelf(input));
  const state = useSyncExternalStore(shelf.subscribe, shelf.read);
  useEffect(() => shelf.open(), [shelf]);
  useEffect(() => shelf.follow({ draft, catalog, voices }), [shelf, draft, catalog, voices]);
  return useMemo(
    () => ({ ...lineTakes(state, { draft, catalog, voices }, shelf.saved), put: shelf.put }),
    [state, shelf, draft, catalog, voices],
  );
}
