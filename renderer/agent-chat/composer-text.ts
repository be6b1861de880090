// The field in which one writes to the agent: paragraphs, line breaks, and nothing that the text itself doesn't hold.
import { history, redo, undo } from 'prosemirror-history';
import { keymap } from 'prosemirror-keymap';
import { Fragment, type Node, Schema, Slice } from 'prosemirror-model';
import { type Command, EditorState } from 'prosemirror-state';
import { EditorView } from 'prosemirror-view';
import { PLAIN_PARAGRAPH } from '../ui/text/plain-paragraph.ts';

export interface ComposerTextOptions {
  readonly text: string;
  readonly attributes: Readonly<Record<string, string>>;
  onText(text: string): void;
  onSend(): void;
}

export interface ComposerText {
  setText(text: string): void;
  focus(): void;
  destroy(): void;
}

/**
 * At least one paragraph is required, so an empty text is one empty paragraph.
 */
const schema = new Schema({ nodes: { doc: { content: 'paragraph+' }, ...PLAIN_PARAGRAPH } });

/**
 * The pair \r\n stands first in the pattern, or it would count as two breaks. An empty line gets
 * no child, because ProseMirror allows no empty text nodes.
 */
const paragraphsOf = (text: string): Node[] =>
  text.split(/\r\n|\r|\n/).map((line) => schema.node('paragraph', null, line ? [schema.text(line)] : []));
const documentOf = (text: string): Node => schema.node('doc', null, paragraphsOf(text));
const textOfDocument = (doc: Node): string => doc.textBetween(0, doc.content.size, '\n');

/**
 * Without dispatch, ProseMirror only asks whether the command applies. The deletion moves
 * positions, so the start of the selection is mapped through it before the split.
 */
const breakLine: Command = ({ selection, tr }, dispatch) => {
  dispatch?.(tr.deleteSelection().split(tr.mapping.map(selection.from)).scrollIntoView());
  return true;
};

export function createComposerText(host: HTMLElement, options: ComposerTextOptions): ComposerText {
  const view = new EditorView(host, {
    state: stateOf(options.text),
    attributes: options.attributes,
    dispatchTransaction(transaction) {
      // The view needs the new state before the text is read from it. Moving the cursor reports
      // nothing.
      view.updateState(view.state.apply(transaction));
      if (transaction.docChanged) options.onText(textOfDocument(view.state.doc));
    },
    handleKeyDown(_, event) {
      // The Enter that takes a word out of the input method sends nothing.
      if (event.key !== 'Enter' || event.shiftKey || event.isComposing || view.composing) return false;
      // A held key sends once; its repeats are swallowed, so they add no lines either.
      if (!event.repeat) options.onSend();
      return true;
    },
    // Pastes plain text only. The slice is open by 1 at both ends, so its outer lines join the
    // text around the cursor: 'b\nc' pasted between 'a' and 'd' gives 'ab' and 'cd'. Returning
    // true even without text keeps ProseMirror's own paste from running.
    handlePaste({ state, dispatch }, event) {
      const text = event.clipboardData?.getData('text/plain') ?? '';
      if (text)
        dispatch(
          state.tr.replaceSelection(new Slice(Fragment.from(paragraphsOf(text)), 1, 1)).scrollIntoView(),
        );
      return true;
    },
    clipboardTextSerializer: (slice) => slice.content.textBetween(0, slice.content.size, '\n'),
  });

  // Each state starts with an empty history, so undo never reaches back beyond a setText that
  // replaced the text.
  function stateOf(text: string): EditorState {
    const keys = { 'Mod-z': undo, 'Mod-Shift-z': redo, 'Mod-y': redo, 'Shift-Enter': breakLine };
    return EditorState.create({ doc: documentOf(text), plugins: [history(), keymap(keys)] });
  }

  return Object.freeze<ComposerText>({
    setText(text) {
      // Text that is handed back just as it was typed changes nothing, which keeps the cursor and
      // the history. A replacement bypasses dispatchTransaction, so onText isn't called for it.
      if (textOfDocument(view.state.doc) !== text) view.updateState(stateOf(text));
    },
    focus: () => view.focus(),
    destroy: () => view.destroy(),
  });
}
