// What is written, as the field holds it: text, line breaks and references, each of which has its own place between the words.
import { Fragment, type Node, Schema } from 'prosemirror-model';
import type { ComposerReference } from '../../../config/contracts/agents/composer-references.ts';
import {
  type ComposerToken,
  insertTokenAt,
  newTokenId,
  normalizeComposerTokens,
  referenceIdsIn,
  referenceToken,
  textToken,
} from '../../../config/contracts/agents/composer-tokens.ts';
import { textOf } from '../../../config/contracts/json-values.ts';
import { partsWithSkills } from '../../agent/skills/skill-words.ts';
import { isPutInHere, partsOf } from '../../chat/put-in.ts';
import { PLAIN_PARAGRAPH } from '../../ui/text/plain-paragraph.ts';

/**
 * One kind of node for references, put-in text and skills. Those with a `text` stand for that many
 * characters of the draft, those without for none.
 */
export const CHIP = 'workspaceReference';
/** Stands behind each reference, so that the caret has a place there. Nobody else ever gets to see it. */
export const SEPARATOR = '\u200B';
const INVISIBLE = /\u200B/g;

/**
 * `referenceId` has no default, so whoever makes a chip must give one; chips that stand for words
 * give an empty one.
 */
const schema = new Schema({
  nodes: {
    doc: { content: 'paragraph+' },
    ...PLAIN_PARAGRAPH,
    paragraph: { ...PLAIN_PARAGRAPH.paragraph, content: 'inline*' },
    text: { group: 'inline' },
    hardBreak: { inline: true, group: 'inline', selectable: false, toDOM: () => ['br'] },
    [CHIP]: {
      inline: true,
      group: 'inline',
      atom: true,
      // The caret goes past it: what one writes next would otherwise take its place.
      selectable: false,
      draggable: true,
      attrs: {
        tokenId: { default: '' },
        referenceId: {},
        label: { default: '' },
        kind: { default: 'project-file' },
        text: { default: '' },
      },
      toDOM: ({ attrs }) => ['span', { 'data-reference': attrs.referenceId }, `@${attrs.label}`],
    },
  },
});

export const hardBreak = (): Node => schema.node('hardBreak');

export const separator = (): Node => schema.text(SEPARATOR);

/**
 * A reference and its separator are made together and take two places, which is what the code that
 * inserts and deletes them counts on.
 */
export const chipOf = (
  { id, label, kind }: Pick<ComposerReference, 'id' | 'label' | 'kind'>,
  tokenId = newTokenId('prompt_reference'),
): Fragment => Fragment.from([schema.node(CHIP, { tokenId, referenceId: id, label, kind }), separator()]);

/** What a press has put in for the agent is no reading for who writes: it shows as one thing, and goes as one. So do skills. */
export const wordsWithPutIn = (text: string): Fragment =>
  partsOf(text)
    .flatMap((part) => {
      // Skills are looked for only between put-in parts. A skill's name inside put-in text stays
      // part of it, also where that text is shown as plain words.
      if (typeof part === 'string') return partsWithSkills(part);
      return isPutInHere(part) ? part : part.text;
    })
    .reduce((content, part) => {
      if (typeof part === 'string') return content.append(inlineText(part));
      // Without a token id: on the way back such a chip becomes text again, by its `text`.
      const attrs = { referenceId: '', label: part.name, text: part.text };
      return content.append(Fragment.from([schema.node(CHIP, attrs), separator()]));
    }, Fragment.empty);

export const isChip = (node: Node | null | undefined): boolean => node?.type.name === CHIP;

/** As everybody else gets it. */
export const withoutSeparators = (content: Fragment): Fragment =>
  Fragment.from(
    content.content.flatMap((node) =>
      node.isText ? inlineText(textOf(node.text)).content : node.copy(withoutSeparators(node.content)),
    ),
  );

/** On several lines where the text is. */
export const inlineText = (text: string): Fragment =>
  Fragment.from(
    text
      .replaceAll(INVISIBLE, '')
      .split(/\r\n|\r|\n/)
      .flatMap((line, at) => [...(at > 0 ? [hardBreak()] : []), ...(line ? [schema.text(line)] : [])]),
  );

export function editorDocumentFromTokens(
  tokens: readonly ComposerToken[],
  references: readonly ComposerReference[],
): Node {
  // A token doesn't carry the kind of its reference. It is looked up here, and a reference that
  // isn't in the list counts as a project file.
  const kinds = new Map(references.map(({ id, kind }) => [id, kind]));
  let content = Fragment.empty;
  for (const token of normalizeComposerTokens(tokens)) {
    const { id } = token;
    content =
      token.type === 'text'
        ? content.append(wordsWithPutIn(token.text))
        : content.append(
            chipOf(
              {
                id: token.referenceId,
                label: token.label,
                kind: kinds.get(token.referenceId) ?? 'project-file',
              },
              id,
            ),
          );
  }
  // Always a single paragraph: line breaks in the text have become `hardBreak` nodes.
  return schema.node('doc', null, [schema.node('paragraph', null, content)]);
}

/**
 * The way back from `editorDocumentFromTokens`: separators are dropped, chips that stand for words
 * give their text, and breaks become "\n". Normalizing joins the pieces, so "c", a break and "d"
 * end as one token.
 */
export function tokensFromEditorDocument(doc: Node): ComposerToken[] {
  const tokens: ComposerToken[] = [];
  const write = (text: string) => {
    // A text node that holds just a separator leaves nothing to write.
    if (text) tokens.push(textToken(text));
  };
  let paragraphs = 0;
  doc.descendants((node) => {
    if (node.type.name === 'paragraph') {
      // The step from one paragraph to the next counts as one line break, so the first has none
      // before it. The offset functions count the same way.
      if (paragraphs > 0) write('\n');
      paragraphs += 1;
    } else if (node.isText) write(textOf(node.text).replaceAll(INVISIBLE, ''));
    else if (node.type.name === 'hardBreak') write('\n');
    else if (isChip(node)) {
      const { referenceId, label, tokenId, text } = node.attrs;
      if (text) write(text);
      else tokens.push(referenceToken({ id: referenceId, label }, tokenId || undefined));
    }
    return true;
  });
  return normalizeComposerTokens(tokens);
}

/** What the draft says between two places. */
export const draftBetween = (doc: Node, from: number, to: number): string =>
  doc
    .textBetween(from, to, '\n', ({ type, attrs }) => (type.name === 'hardBreak' ? '\n' : textOf(attrs.text)))
    .replaceAll(INVISIBLE, '');

/** How many characters of the draft stand before a place. */
export const textOffsetAt = (doc: Node, position: number): number => draftBetween(doc, 0, position).length;

/** Before the references that stand there. */
export function documentPositionAtTextOffset(doc: Node, offset: number): number {
  // What is still to be passed. Text, breaks and put-in chips use it up; separators and references
  // don't.
  let left = Math.max(0, offset);
  let found: number | undefined;
  // The end of the last block seen, which is the answer when the offset lies beyond the text.
  let end = 1;
  let blocks = 0;
  doc.descendants((node, position) => {
    // Returning false only keeps `descendants` out of a node's children; it still visits the
    // siblings, so each later one has to be turned away.
    if (found !== undefined) return false;
    if (node.isTextblock) {
      // The offset was used up at the end of the block before, for instance by a put-in chip, so
      // the place is there and not behind the paragraph break.
      if (blocks > 0 && left === 0) {
        found = end;
        return false;
      }
      if (blocks > 0) left -= 1;
      blocks += 1;
      end = position + 1 + node.content.size;
      if (left <= 0) found = position + 1;
      return true;
    }
    if (node.isText) {
      const text = textOf(node.text);
      for (let at = 0; at < text.length; at += 1) {
        // Passed without counting. Behind a put-in chip that used up the offset, the place found
        // is therefore behind its separator.
        if (text[at] === '\u200B') continue;
        if (left === 0) {
          found = position + at;
          return false;
        }
        left -= 1;
      }
      // Used up with the last character: the place is right behind this text and before a
      // reference that follows. With "ab" and then a reference, offset 2 gives position 3.
      if (left === 0) found = position + node.nodeSize;
    } else if (node.attrs.text) {
      // There is no place inside a chip, so an offset within its text leads to the place before
      // it.
      if (left < node.attrs.text.length) found = position;
      else left -= node.attrs.text.length;
    } else if (node.type.name === 'hardBreak') {
      if (left <= 0) found = position;
      else {
        left -= 1;
        // Right behind the break, at the start of the new line. With "c", a break and "d", the
        // offset behind "c" is before the break and the next one here.
        if (left === 0) found = position + node.nodeSize;
      }
    }
    return true;
  });
  return found ?? end;
}

/** What others have added or taken away while somebody typed. */
export function mergeStoredReferenceChanges(
  own: readonly ComposerToken[],
  before: readonly ComposerToken[],
  stored: readonly ComposerToken[],
): ComposerToken[] {
  // What `before` held tells the two sides apart: a reference missing from `stored` was taken away
  // there if it was known, and added here if not.
  const known = new Set(referenceIdsIn(before));
  const there = new Set(referenceIdsIn(stored));
  let merged = own.filter(
    (token) => token.type === 'text' || there.has(token.referenceId) || !known.has(token.referenceId),
  );
  let offset = 0;
  // Only references are taken from `stored`; its text just counts how far along each one stands.
  // The words stay those of `own`.
  for (const token of stored) {
    if (token.type === 'text') offset += token.text.length;
    else if (!known.has(token.referenceId) && !referenceIdsIn(merged).includes(token.referenceId)) {
      // `merged` grows as the loop runs, so a reference that `stored` holds twice comes in once.
      // Several at one offset keep their order, as "a", Sea, Sky.
      merged = insertTokenAt(merged, token, offset);
    }
  }
  return normalizeComposerTokens(merged);
}
