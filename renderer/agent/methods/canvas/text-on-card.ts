// The text of a card that a call names; and for whoever names none, where there is one.
import { nodesById } from '../../../../config/canvas-model/document/document-index.ts';
import type { CanvasDocument } from '../../../../config/contracts/canvas-document.ts';
import { failure } from '../../../../config/contracts/failure.ts';
import { isNonEmptyText, isText, objectOf } from '../../../../config/contracts/json-values.ts';

/**
 * In this order the fields are listed to whoever asked for one that the card doesn't have.
 */
export const TEXT_FIELDS = ['title', 'text', 'prompt', 'description'] as const;

/**
 * Whatever text the field holds is answered as it is. Anything else throws, so a caller never has
 * to check for undefined.
 */
export function textOnCard(document: CanvasDocument, nodeId: string, field: string): string {
  const node = nodesById(document).get(nodeId);
  const data = objectOf(node?.data);
  const text = data[field];
  if (isText(text)) return text;
  const others = TEXT_FIELDS.filter((name) => isNonEmptyText(data[name]));
  // The missing card comes first, as the other cases read the node. A card with only a prompt and
  // a description, asked for its title, gives "this card has no title, its texts are prompt,
  // description".
  const how = !node
    ? `there is no card "${nodeId}": canvas.get lists them`
    : node.type === 'file' && isText(data.assetId)
      ? `this card shows a file: read it by file.content.read with assetId "${data.assetId}"`
      : `this card has no ${field}, its texts are ${others.join(', ') || 'empty'}`;
  const code = 'canvas_text_target_not_found';
  throw failure(code, { text: `${code}: ${how}` });
}
