// What a card comes to on a phone: its words, its results, and the picture that stands for it.
import { isNonEmptyText, objectOf, textOf } from '../../config/contracts/json-values.ts';

interface Read {
  type: string;
  data: object;
}

const WRITTEN = ['prompt', 'text', 'content', 'script', 'body', 'markdown', 'description', 'note'];
const EVEN_EMPTY = ['prompt', 'text', 'content', 'script'];
/** The field that holds what the user writes in the node. */
export function mobileNodeTextField(node: Read): { field: string; value: string } {
  const data = objectOf(node.data);
  const field =
    WRITTEN.find((name) => isNonEmptyText(data[name])) ??
    EVEN_EMPTY.find((name) => typeof data[name] === 'string') ??
    (node.type === 'text' || node.type === 'audio' ? 'text' : 'prompt');
  return { field, value: textOf(data[field]) };
}
