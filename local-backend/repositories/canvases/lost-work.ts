// What its user would lose by a step back or forward that an agent takes: he is asked before anything of his is deleted.
import { nodesById } from '../../../config/canvas-model/document/document-index.ts';
import { mediumOf, withoutNotes } from '../../../config/canvas-model/document/work-notes.ts';
import { readCanvasNodeText } from '../../../config/canvas-model/links/connected-inputs.ts';
import type { CanvasDocument, CanvasNode } from '../../../config/contracts/canvas-document.ts';
import { equalJson, type JsonObject } from '../../../config/contracts/json-values.ts';
import { MEDIA } from '../../../config/contracts/node-data/media.ts';

/** With another one his next press may cost money. */
const MODEL = ['mediaRoute', 'mediaProductSelection'] as const;
/** A medium stays among those of the project, with how it was made. */
const OF_MEDIUM: ReadonlySet<string> = new Set([
  ...Object.keys(MEDIA),
  ...['provenance', 'operation', 'runId', 'generationMode', 'generationPrompt', 'generationRecipe'],
  ...['retryPayload', 'popoverDraft', 'displayContentHeight'],
]);
/** What he has taken away himself may come back. */
const isEmpty = (value: unknown): boolean => value === '' || value === undefined || value === null;

/** The cards that would go, or on which something else would take the place of what he has made or chosen. */
export function lostWork({ nodes }: CanvasDocument, stepped: CanvasDocument): string[] {
  const isLost = (node: CanvasNode) => {
    const after = nodesById(stepped).get(node.id);
    if (!after || MODEL.some((name) => !equalJson(node.data[name], after.data[name]))) return true;
    const words = readCanvasNodeText(node);
    if (words !== '' && words !== readCanvasNodeText(after)) return true;
    // A result has brought its own name and settings along.
    if (mediumOf(node) !== mediumOf(after)) return false;
    const then: JsonObject = after.data;
    return Object.entries(withoutNotes(node).data).some(
      ([name, now]) => !OF_MEDIUM.has(name) && !isEmpty(now) && !equalJson(now, then[name]),
    );
  };
  return nodes.filter(isLost).map(({ id }) => id);
}
