import type { NodeSpec } from 'prosemirror-model';

/** The nodes of a field that holds plain text, to the letter: each blank counts. */
export const PLAIN_PARAGRAPH: Readonly<Record<'paragraph' | 'text', NodeSpec>> = {
  paragraph: {
    content: 'text*',
    whitespace: 'pre',
    toDOM: () => ['p', 0],
    parseDOM: [{ tag: 'p', preserveWhitespace: 'full' }],
  },
  text: {},
};
