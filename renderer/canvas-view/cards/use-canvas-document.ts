/*
 * Connects components to the editing store through React's external store hook, handing out the
 * document, the selection, or a value read from the document, so that they render when that
 * snapshot changes.
 */
import { useRef, useSyncExternalStore } from 'react';
import { shallow } from 'zustand/shallow';
import type { CanvasDocument } from '../../../config/contracts/canvas-document.ts';
import type { CanvasEditing } from '../../model/canvas-editing.ts';

export const useCanvasDocument = (editing: CanvasEditing): CanvasDocument =>
  useSyncExternalStore(editing.subscribe, editing.getDocument);

export const useCanvasSelection = (editing: CanvasEditing): readonly string[] =>
  useSyncExternalStore(editing.subscribe, editing.getSelection);

/** Renders again only when what is read from the document differs. */
export function useFromCanvas<Value>(
  editing: CanvasEditing,
  read: (document: CanvasDocument) => Value,
): Value {
  const last = useRef<{ document: CanvasDocument; value: Value } | null>(null);
  return useSyncExternalStore(editing.subscribe, () => {
    const document = editing.getDocument();
    // React compares snapshots by identity, so an unchanged document must give the very same
    // value, even when read builds a new object on each call.
    if (last.current?.document === document) return last.current.value;
    const value = read(document);
    // A new array with the same elements as the last gives way to the last one, so an unrelated
    // edit causes no render.
    const kept = last.current && shallow(last.current.value, value) ? last.current.value : value;
    last.current = { document, value: kept };
    return kept;
  });
}
