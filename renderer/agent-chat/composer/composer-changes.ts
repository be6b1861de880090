// How what was changed from outside comes into the field: only what differs is touched, so that the caret stays with its words and
// they can still be undone. A reference and the place behind it are one thing to whoever writes.
import type { Node } from 'prosemirror-model';
import { type EditorState, Plugin, TextSelection, type Transaction } from 'prosemirror-state';
import {
  type ComposerState,
  draftOf,
  sameComposerTokens,
} from '../../../config/contracts/agents/composer-tokens.ts';
import {
  documentPositionAtTextOffset,
  draftBetween,
  editorDocumentFromTokens,
  isChip,
  SEPARATOR,
  separator,
  textOffsetAt,
  tokensFromEditorDocument,
} from './composer-document.ts';

interface PlacedChip {
  readonly node: Node;
  readonly position: number;
}

/** With its separator. */
const CHIP_SIZE = 2;

function chipsIn(doc: Node): PlacedChip[] {
  const chips: PlacedChip[] = [];
  doc.descendants((node, position) => {
    if (isChip(node)) chips.push({ node, position });
  });
  return chips;
}

const isSeparator = (doc: Node, position: number): boolean =>
  position >= 0 && position < doc.content.size && doc.textBetween(position, position + 1) === SEPARATOR;

const isChipAt = (doc: Node, position: number): boolean => position >= 0 && isChip(doc.nodeAt(position));

/** Where the reference begins and ends that one meets from a place, going back or on. */
export function chipBeside(doc: Node, position: number, isBack: boolean): [number, number] | undefined {
  const past = isSeparator(doc, isBack ? position - 1 : position) ? 1 : 0;
  const from = isBack ? position - past - 1 : position + past;
  return isChipAt(doc, from) ? [from, from + (isSeparator(doc, from + 1) ? CHIP_SIZE : 1)] : undefined;
}

/** Each reference has its separator, and there are no others. The caret stands behind it. */
export const keepSeparators = (isComposing: () => boolean): Plugin =>
  new Plugin({
    appendTransaction(_transactions, _before, { doc, selection, tr }) {
      if (isComposing()) return null;
      const missing = chipsIn(doc).filter(({ position }) => !isSeparator(doc, position + 1));
      const strays: number[] = [];
      doc.descendants((node, position) => {
        for (const { index } of (node.text ?? '').matchAll(/\u200B/g)) {
          if (!isChipAt(doc, position + index - 1)) strays.push(position + index);
        }
      });
      for (const { position } of missing) tr.insert(tr.mapping.map(position + 1, -1), separator());
      for (const position of strays) tr.delete(tr.mapping.map(position), tr.mapping.map(position + 1, -1));
      const isBefore = keepWordsApart(doc, tr).includes(selection.head);
      const caret = tr.mapping.map(selection.head, isBefore ? -1 : 1);
      if (selection.empty && isBefore) tr.setSelection(TextSelection.create(tr.doc, caret));
      if (selection.empty && isChipAt(tr.doc, caret - 1) && isSeparator(tr.doc, caret)) {
        tr.setSelection(TextSelection.create(tr.doc, caret + 1));
      }
      return tr.docChanged || tr.selectionSet ? tr : null;
    },
  });

/** A skill is known by a word of its own: what is written right beside it gets a blank between. Answers where one came before. */
function keepWordsApart(doc: Node, tr: Transaction): number[] {
  const words = chipsIn(doc).filter(({ node }) => /^\S+$/.test(node.attrs.text));
  return words.flatMap(({ position }) => {
    const end = position + (isSeparator(doc, position + 1) ? CHIP_SIZE : 1);
    if (/^\S/.test(draftBetween(doc, end, doc.content.size))) tr.insertText(' ', tr.mapping.map(end));
    if (!/\S$/.test(draftBetween(doc, 0, position))) return [];
    tr.insertText(' ', tr.mapping.map(position));
    return [position];
  });
}

/** Nothing where the field reads like that already. */
export function takenOver(
  state: EditorState,
  { tokens, references }: ComposerState,
): Transaction | undefined {
  const own = tokensFromEditorDocument(state.doc);
  if (sameComposerTokens(own, tokens)) return undefined;
  const next = editorDocumentFromTokens(tokens, references);
  const merged = draftOf(own) === draftOf(tokens) ? withReferencesOf(state, next) : undefined;
  if (merged && sameComposerTokens(tokensFromEditorDocument(merged.doc), tokens)) return merged;
  return withWordsOf(state, next);
}

function withReferencesOf({ doc, selection, tr }: EditorState, next: Node): Transaction {
  const idOf = ({ node }: PlacedChip): string => node.attrs.referenceId;
  const wanted = new Map(chipsIn(next).map((chip) => [idOf(chip), chip]));
  const there = new Set<string>();
  for (const { node, position } of chipsIn(doc).toReversed()) {
    const kept = wanted.get(node.attrs.referenceId)?.node;
    if (!kept) tr.delete(position, position + CHIP_SIZE);
    else if (!node.sameMarkup(kept)) tr.setNodeMarkup(position, null, kept.attrs);
    if (kept) there.add(node.attrs.referenceId);
  }
  let last = { offset: -1, end: 0 };
  for (const [id, { node, position }] of wanted) {
    const offset = textOffsetAt(next, position);
    const known = there.has(id) ? chipsIn(tr.doc).find((chip) => idOf(chip) === id) : undefined;
    const place = documentPositionAtTextOffset(tr.doc, offset);
    const at = known?.position ?? (last.offset === offset ? Math.max(place, last.end) : place);
    if (!known) tr.insert(at, [node, separator()]);
    last = { offset, end: at + CHIP_SIZE };
  }
  if (!selection.empty) {
    // What comes in at the edge of what is selected isn't part of it.
    const [anchor, head] = [selection.anchor, selection.head].map((end) => tr.mapping.map(end, -1));
    tr.setSelection(TextSelection.create(tr.doc, anchor!, head));
  }
  return tr;
}

function withWordsOf({ doc, tr }: EditorState, next: Node): Transaction {
  const start = doc.content.findDiffStart(next.content);
  const end = doc.content.findDiffEnd(next.content);
  if (start === null || !end) return tr;
  // Where words repeat themselves, what is alike before and behind may overlap.
  const overlap = Math.max(0, start - Math.min(end.a, end.b));
  return tr.replace(start, end.a + overlap, next.slice(start, end.b + overlap));
}
