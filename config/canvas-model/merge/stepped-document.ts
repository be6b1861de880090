// Where a step back or forward leads to. Steps are whole documents, but things come in without one: files that are imported,
// results of generations. These stay.
import type { CanvasDocument } from '../../contracts/canvas-document.ts';
import { withWorkAsShown } from '../document/work-notes.ts';
import { mergeKeepingLocal } from './document-merge.ts';

/** `left` is the canvas as the last step left it, when something came in since. */
export function steppedDocument(
  target: CanvasDocument,
  shown: CanvasDocument,
  left?: CanvasDocument,
): CanvasDocument {
  if (!left) return withWorkAsShown(target, shown);
  const merged = mergeKeepingLocal(left, target, shown);
  const places = new Map(target.nodes.map(({ id }, index) => [id, index]));
  const placeOf = ({ id }: { id: string }) => places.get(id) ?? places.size;
  const nodes = merged.nodes.toSorted((one, other) => placeOf(one) - placeOf(other));
  return withWorkAsShown({ ...merged, nodes }, shown);
}
