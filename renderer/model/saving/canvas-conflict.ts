/*
 * Describes a merge conflict as a finding, a code with values, instead of a finished sentence. The
 * subject is itself a finding nested in the outer one, and so is the field label whenever a
 * message exists for it. A conflict without a field gets a code of its own, as there is no label
 * to give.
 */
import { nodesById } from '../../../config/canvas-model/document/document-index.ts';
import type { CanvasMergeConflict } from '../../../config/canvas-model/merge/document-merge.ts';
import type { CanvasDocument } from '../../../config/contracts/canvas-document.ts';
import { type Failure, finding } from '../../../config/contracts/failure.ts';
import { hasMessage } from '../../../config/contracts/messages/message-for.ts';

/** Says which change two writers made differently, and that nothing of it is lost. */
export function canvasConflict(conflict: CanvasMergeConflict | undefined, document: CanvasDocument): Failure {
  if (!conflict) return finding('canvas_basis_changed');
  const subject = subjectOf(conflict, document);
  const { field } = conflict;
  if (!field) return finding('canvas_conflict', { subject });
  return finding('canvas_field_conflict', { subject, field: labelOf(field) });
}

function subjectOf({ collection, id = '' }: CanvasMergeConflict, document: CanvasDocument): Failure {
  if (collection === 'edges') return finding('conflict_in_edge', { name: id });
  if (collection !== 'nodes') return finding('conflict_in_canvas');
  const data = nodesById(document).get(id)?.data;
  return finding('conflict_in_node', { name: String(data?.title || data?.name || id) });
}

/** A field without a name of its own is called by its path. */
function labelOf(field: string): Failure | string {
  // Paths below these three share one label: position.x is looked up as field.position, while
  // data.title keeps its whole path.
  const general = ['position', 'size', 'data.drawingScene'].find((start) => field.startsWith(start));
  const label = finding(`field.${general ?? field}`);
  return hasMessage(label) ? label : field;
}
