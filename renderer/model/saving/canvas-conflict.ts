import { nodesById } from '../../../config/canvas-model/document/document-index.ts';
import type { CanvasMergeConflict } from '../../../config/canvas-model/merge/document-merge.ts';
import type { CanvasDocument } from '../../../config/contracts/canvas-document.ts';
import type { Failure } from '../../../config/contracts/failure.ts';
import { hasMessage } from '../../../config/contracts/messages/message-for.ts';

/** Says which change two writers made differently, and that nothing of it is lost. */
export function canvasConflict(conflict: CanvasMergeConflict | undefined, document: CanvasDocument): Failure {
  if (!conflict) return { code: 'canvas_basis_changed', values: {} };
  const subject = subjectOf(conflict, document);
  const { field } = conflict;
  if (!field) return { code: 'canvas_conflict', values: { subject } };
  return { code: 'canvas_field_conflict', values: { subject, field: labelOf(field) } };
}

function subjectOf({ collection, id = '' }: CanvasMergeConflict, document: CanvasDocument): Failure {
  if (collection === 'edges') return { code: 'conflict_in_edge', values: { name: id } };
  if (collection !== 'nodes') return { code: 'conflict_in_canvas', values: {} };
  const data = nodesById(document).get(id)?.data;
  return { code: 'conflict_in_node', values: { name: String(data?.title || data?.name || id) } };
}

/** A field without a name of its own is called by its path. */
function labelOf(field: string): Failure | string {
  const general = ['position', 'size'].find((start) => field.startsWith(start));
  const label = { code: `field.${general ?? field}`, values: {} };
  return hasMessage(label) ? label : field;
}
