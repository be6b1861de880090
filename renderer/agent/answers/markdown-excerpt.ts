// The first words of a written text, in one line.
import type { Nodes, Root } from 'mdast';

const MAX_LENGTH = 90;

/** Works on the tree that the renderer has made of the text. */
export const markdownExcerpt =
  () =>
  (tree: Root): void => {
    let left = MAX_LENGTH;
    const keep = (node: Nodes): Nodes[] => {
      if (left <= 0 || node.type === 'html') return [];
      if (node.type === 'image') return keep({ type: 'text', value: node.alt ?? '' });
      if (node.type === 'text' || node.type === 'inlineCode' || node.type === 'code') {
        node.value = node.value.slice(0, left);
        left -= node.value.length;
        return [node];
      }
      if (!('children' in node)) return [node];
      const startsBlock = (node.type === 'paragraph' || node.type === 'heading') && left < MAX_LENGTH;
      const children: Nodes[] = startsBlock
        ? [{ type: 'text', value: ' ' }, ...node.children]
        : node.children;
      const kept = children.flatMap(keep);
      node.children = kept as never;
      return kept.length > 0 ? [node] : [];
    };
    keep(tree);
  };
