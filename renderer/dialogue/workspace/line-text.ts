// The text field of a line: one paragraph, in which tones are shown beside the words that they are about.
import { history, redo, undo } from 'prosemirror-history';
import { keymap } from 'prosemirror-keymap';
import { type Node, Schema } from 'prosemirror-model';
import { type Command, EditorState, Plugin, TextSelection } from 'prosemirror-state';
import { Decoration, DecorationSet, EditorView } from 'prosemirror-view';
import type { TextSpan } from '../../../config/contracts/media/dialogue-draft.ts';
import { PLAIN_PARAGRAPH } from '../../ui/text/plain-paragraph.ts';

export interface LineTextOptions {
  readonly text: string;
  readonly limit: number;
  readonly attributes: Readonly<Record<string, string>>;
  /**
   * Told of changes made in the field, undo and redo included, but not of setText.
   */
  onText(text: string): void;
  /** The words that are chosen; nothing while it is only a caret. */
  onSelect(range: TextSpan | undefined): void;
  onSend(): void;
  isSend(event: KeyboardEvent): boolean;
}

export interface LineText {
  /** Changes it from outside: that is nothing to undo here. */
  setText(text: string): void;
  /**
   * Holds for later input; text that is already longer isn't cut.
   */
  setLimit(limit: number): void;
  setEditable(isEditable: boolean): void;
  /** The words that have a tone, and those that are pointed out at the moment. */
  setMarks(toned: readonly TextSpan[], highlight: TextSpan | undefined): void;
  /** On the screen: one for each line of text that the range runs over. */
  rectsOf(range: TextSpan): DOMRect[];
  focus(): void;
  destroy(): void;
}

/** What the workspace itself writes may be of any length. */
const EXTERNAL = 'dialogueExternal';
/** The paragraph begins with its own place. */
const FIRST = 1;

/**
 * The document holds exactly one paragraph. That is why an offset in the text plus FIRST is always
 * its position in the document.
 */
const schema = new Schema({ nodes: { doc: { content: 'paragraph' }, ...PLAIN_PARAGRAPH } });

/** On one line, as far as there is room, and never half a character. */
export function pastedText(text: string, room: number): string {
  // Breaks are replaced before the cut, so "\r\n" counts as one blank: "a\r\nb" with room 2 gives
  // "a" and a blank. A negative room counts as 0; slice would otherwise count from the end.
  const line = text.replaceAll(/\r\n|\r|\n/g, ' ').slice(0, Math.max(0, room));
  // A cut through a surrogate pair leaves its first half at the end. It is dropped, so the result
  // may be one shorter than the room.
  return /[\uD800-\uDBFF]$/.test(line) ? line.slice(0, -1) : line;
}

/**
 * ProseMirror allows no empty text node, so an empty text becomes a paragraph without children.
 */
const documentOf = (text: string): Node =>
  schema.node('doc', null, [schema.node('paragraph', null, text ? [schema.text(text)] : [])]);

/**
 * With a single paragraph there is nothing to split into, so Enter writes a blank.
 */
const insertBlank: Command = (state, dispatch) => {
  dispatch?.(state.tr.insertText(' ').scrollIntoView());
  return true;
};
/**
 * For "abc" the content has size 5, counting both edges of the paragraph, and the selection runs
 * from 1 to 4.
 */
const selectText: Command = ({ doc, tr }, dispatch) => {
  dispatch?.(tr.setSelection(TextSelection.create(doc, FIRST, doc.content.size - 1)));
  return true;
};

export function createLineText(host: HTMLElement, options: LineTextOptions): LineText {
  let { limit } = options;
  let isEditable = true;
  let toned: readonly TextSpan[] = [];
  let highlight: TextSpan | undefined;

  const keepsLimit = new Plugin({
    filterTransaction(transaction, state) {
      if (!transaction.docChanged || transaction.getMeta(EXTERNAL)) return true;
      const length = transaction.doc.textContent.length;
      // Text over the limit may shrink or keep its length, but not grow: with limit 100 and 120
      // characters, an edit that leads to 119 passes and one that leads to 121 is refused.
      return length <= Math.max(limit, state.doc.textContent.length);
    },
  });
  const view = new EditorView(host, {
    state: EditorState.create({
      doc: documentOf(options.text),
      plugins: [
        history(),
        keymap({
          'Mod-z': undo,
          'Mod-Shift-z': redo,
          'Mod-y': redo,
          'Mod-a': selectText,
          Enter: insertBlank,
          'Shift-Enter': insertBlank,
        }),
        keepsLimit,
      ],
    }),
    attributes: options.attributes,
    editable: () => isEditable,
    decorations: ({ doc }) => DecorationSet.create(doc, marks(doc.textContent.length)),
    dispatchTransaction(transaction) {
      const before = view.state;
      view.updateState(before.apply(transaction));
      const { doc, selection } = view.state;
      // Read from the new state, not from the transaction: if keepsLimit refused it, the state is
      // unchanged and onText gets the text as it still is.
      if (transaction.docChanged && !transaction.getMeta(EXTERNAL)) options.onText(doc.textContent);
      if (selection.eq(before.selection) && !transaction.docChanged) return;
      const { from, to } = selection;
      // Positions 3 to 6 are told as 2 to 5, the offsets in the plain text.
      options.onSelect(from < to ? { start: from - FIRST, end: to - FIRST } : undefined);
    },
    handleKeyDown(_, event) {
      // The view's own handler is asked before the keymap, so a send shortcut wins over the blank
      // that Enter would write. A key held down sends once, but its repeats are still swallowed.
      if (!options.isSend(event)) return false;
      if (!event.repeat) options.onSend();
      return true;
    },
    handlePaste({ state, dispatch }, event) {
      const { from, to } = state.selection;
      // Selected words make room, as they are replaced: limit 100, 95 characters and 10 of them
      // selected give 15.
      const room = limit - state.doc.textContent.length + (to - from);
      const text = pastedText(event.clipboardData?.getData('text/plain') ?? '', room);
      if (text) dispatch(state.tr.insertText(text).scrollIntoView());
      // Also when nothing fits, or ProseMirror would go on to paste the clipboard in its own way,
      // past the cut above.
      return true;
    },
    // Counts as handled without doing anything, so nothing can be dropped into the text.
    handleDrop: () => true,
    clipboardTextSerializer: (slice) => slice.content.textBetween(0, slice.content.size),
  });

  function marks(length: number): Decoration[] {
    // Empty ranges are left out, and so are those that reach past the end, as a range can when the
    // text has just become shorter.
    const mark = ({ start, end }: TextSpan, name: string) =>
      start < end && end <= length ? [Decoration.inline(start + FIRST, end + FIRST, { class: name })] : [];
    return [
      ...toned.flatMap((range) => mark(range, 'dialogue-toned')),
      ...(highlight ? mark(highlight, 'dialogue-highlight') : []),
    ];
  }

  return Object.freeze<LineText>({
    setText(text) {
      const { doc, tr } = view.state;
      // Typed text returns through the props. Replacing it with itself would disturb the caret for
      // nothing.
      if (doc.textContent === text) return;
      const end = doc.content.size - 1;
      // An empty text has to be a deletion, since there can be no empty text node.
      const changed = text ? tr.replaceWith(FIRST, end, schema.text(text)) : tr.delete(FIRST, end);
      view.dispatch(changed.setMeta(EXTERNAL, true).setMeta('addToHistory', false));
    },
    setLimit(next) {
      limit = next;
    },
    setEditable(next) {
      if (isEditable === next) return;
      isEditable = next;
      // The new function makes the view look at editable again at once; the variable alone would
      // wait for the next update.
      view.setProps({ editable: () => isEditable });
    },
    setMarks(nextToned, nextHighlight) {
      toned = nextToned;
      highlight = nextHighlight;
      // Marks are decorations, not part of the document, so they change neither the text nor the
      // undo history.
      view.setProps({ decorations: ({ doc }) => DecorationSet.create(doc, marks(doc.textContent.length)) });
    },
    rectsOf({ start, end }) {
      const range = document.createRange();
      const from = view.domAtPos(start + FIRST);
      const to = view.domAtPos(end + FIRST);
      range.setStart(from.node, from.offset);
      range.setEnd(to.node, to.offset);
      return [...range.getClientRects()].filter(({ width, height }) => width > 0 && height > 0);
    },
    focus: () => view.focus(),
    destroy: () => view.destroy(),
  });
}
