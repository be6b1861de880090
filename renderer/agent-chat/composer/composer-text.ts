// The field in which one writes to the agent. What it holds is told at once and can be changed from outside; while an input method
// is at a word, such changes wait until that is done.
import { history, redo, undo } from 'prosemirror-history';
import { keymap } from 'prosemirror-keymap';
import { Fragment, type Node, Slice } from 'prosemirror-model';
import { type Command, EditorState, Selection, TextSelection, type Transaction } from 'prosemirror-state';
import { EditorView, type NodeView } from 'prosemirror-view';
import type { ComposerReference } from '../../../config/contracts/agents/composer-references.ts';
import {
  type ComposerState,
  type ComposerToken,
  draftOf,
  insertSkillCommand,
  sameComposerTokens,
} from '../../../config/contracts/agents/composer-tokens.ts';
import { checkReferenceDrop } from '../../chat/reference-drag.ts';
import { withoutBlanks } from '../../chat/user-writing.ts';
import { chipBeside, keepSeparators, takenOver } from './composer-changes.ts';
import {
  CHIP,
  chipOf,
  editorDocumentFromTokens,
  hardBreak,
  inlineText,
  isChip,
  mergeStoredReferenceChanges,
  textOffsetAt,
  tokensFromEditorDocument,
  withoutSeparators,
  wordsWithPutIn,
} from './composer-document.ts';
import { detectMentionTrigger, type MentionTrigger } from './composer-mentions.ts';

/** A reference among the words; what it looks like is drawn from outside. */
export interface ShownChip {
  readonly dom: HTMLElement;
  readonly referenceId: string;
  readonly label: string;
  readonly kind: ComposerReference['kind'];
  /** It stands for something that is no reference, and goes with one press all the same. */
  readonly remove?: () => void;
}

export interface ComposerTextOptions {
  readonly content: ComposerState;
  readonly attributes: Readonly<Record<string, string>>;
  /** As it is kept, with what was changed from outside. */
  stored(): ComposerState;
  onTokens(tokens: readonly ComposerToken[]): void;
  onChips(chips: readonly ShownChip[]): void;
  onTrigger(trigger: MentionTrigger | undefined): void;
  /** Whether the list above the field has taken the key. */
  onMenuKey(event: KeyboardEvent): boolean;
  onSend(isNow: boolean): void;
  onFiles(files: readonly File[], offset: number): void;
  onReference(reference: ComposerReference, offset: number): void;
  /** One that stands among the words, or did. */
  referenceOf(id: string): ComposerReference | undefined;
}

export interface ComposerText {
  /** Takes over what is kept. */
  syncEditorWithTokens(): 'deferred' | 'kept-editor' | 'applied';
  /** In the place of what opened the list. */
  pick(trigger: MentionTrigger, picked: ComposerReference | string): void;
  /** Behind the words, unless they name it already. */
  insertSkillCommand(name: string): void;
  /** Where the caret stands among the words. */
  offset(): number;
  /** Beside the attributes that it always has. */
  describe(attributes: Readonly<Record<string, string>>): void;
  focus(): void;
  /** Behind the words. */
  writeOn(): void;
  destroy(): void;
}

const EXTERNAL = 'composerExternal';

const breakLine: Command = (state, dispatch) => {
  dispatch?.(state.tr.replaceSelectionWith(hardBreak()).scrollIntoView());
  return true;
};

/** What one copies reads as it looks. Only what a press has put in goes along whole: pasted into a message, it is one thing again. */
const plainText = (content: Fragment): string =>
  withoutSeparators(content).textBetween(0, content.size, '\n', (node: Node) =>
    isChip(node) ? node.attrs.text || `@${node.attrs.label}` : '\n',
  );

export function createComposerText(host: HTMLElement, options: ComposerTextOptions): ComposerText {
  let seen: readonly ComposerToken[] = options.content.tokens;
  const chips = new Map<HTMLElement, ShownChip>();
  const tellChips = () => options.onChips([...chips.values()]);

  function chipView(node: Node, _: EditorView, place: () => number | undefined): NodeView {
    const dom = document.createElement('span');
    dom.className = 'chat-chip';
    dom.dataset.testid = 'rich-prompt-reference';
    const remove = () => {
      const chip = chipBeside(view.state.doc, place()!, false);
      if (chip) dispatch(view.state.tr.delete(...chip));
    };
    const show = ({ attrs: { referenceId, label, kind, text } }: Node) => {
      dom.dataset.reference = referenceId;
      chips.set(dom, { dom, referenceId, label, kind, ...(text && { remove }) });
      queueMicrotask(tellChips);
    };
    show(node);
    return {
      dom,
      update(next) {
        if (!isChip(next)) return false;
        show(next);
        return true;
      },
      ignoreMutation: () => true,
      stopEvent: ({ target }) => (target as Element).closest?.('button') !== null,
      destroy() {
        chips.delete(dom);
        queueMicrotask(tellChips);
      },
    };
  }

  const view = new EditorView(host, {
    state: EditorState.create({
      doc: editorDocumentFromTokens(options.content.tokens, options.content.references),
      plugins: [
        history(),
        keepSeparators(() => view.composing),
        keymap({ 'Mod-z': undo, 'Mod-Shift-z': redo, 'Mod-y': redo, 'Shift-Enter': breakLine }),
      ],
    }),
    attributes: options.attributes,
    nodeViews: { [CHIP]: chipView },
    dispatchTransaction: dispatch,
    handleKeyDown(_, event) {
      // The Enter that takes a word out of the input method sends nothing.
      if (event.isComposing || view.composing || event.keyCode === 229) return false;
      const { key, ctrlKey, metaKey, shiftKey, altKey } = event;
      const isPlain = !ctrlKey && !metaKey && !shiftKey && !altKey;
      if (isPlain && options.onMenuKey(event)) return true;
      if (passChip(event)) return true;
      if (key === 'Escape') {
        view.dom.blur();
        return true;
      }
      if (key !== 'Enter' || shiftKey || altKey) return false;
      if (!event.repeat) options.onSend(ctrlKey || metaKey);
      return true;
    },
    handleClickOn(_view, _at, node, position, _event, isDirect) {
      if (!isDirect || !isChip(node)) return false;
      // What is written next stands behind a thing that one presses, not in its place.
      const { doc, tr } = view.state;
      view.dispatch(tr.setSelection(TextSelection.create(doc, position + 1)));
      return true;
    },
    handlePaste({ state }, { clipboardData }) {
      if (clipboardData?.files.length) {
        options.onFiles([...clipboardData.files], offset());
        return true;
      }
      const text = clipboardData?.getData('text/plain') ?? '';
      const content = copiedHere(clipboardData?.getData('text/html') ?? '', text) ?? wordsWithPutIn(text);
      if (content.size > 0) dispatch(state.tr.replaceSelection(new Slice(content, 0, 0)).scrollIntoView());
      return true;
    },
    handleDrop(_, { dataTransfer, clientX, clientY }) {
      if (!dataTransfer) return false;
      const at = view.posAtCoords({ left: clientX, top: clientY })?.pos;
      const dropped = checkReferenceDrop(dataTransfer);
      if (dropped.ok) {
        options.onReference(
          dropped.reference,
          at === undefined ? offset() : textOffsetAt(view.state.doc, at),
        );
        return true;
      }
      // Words and references that are moved within the field are its own matter.
      if (view.dragging) return false;
      if (dropped.code !== 'FILE_MUST_BE_IMPORTED_TO_PROJECT') {
        const { doc, selection, tr } = view.state;
        const text = new Slice(wordsWithPutIn(dataTransfer.getData('text/plain')), 0, 0);
        const place = Selection.near(doc.resolve(at ?? selection.head));
        dispatch(tr.setSelection(place).replaceSelection(text).scrollIntoView());
        // One writes on behind them.
        view.focus();
        return true;
      }
      options.onFiles(
        [...dataTransfer.files],
        at === undefined ? offset() : textOffsetAt(view.state.doc, at),
      );
      return true;
    },
    handleDOMEvents: {
      compositionend() {
        // The word itself arrives a moment later.
        setTimeout(() => {
          if (view.isDestroyed) return;
          // What is kept in order with each change has waited, too.
          if (!view.composing) dispatch(view.state.tr);
          syncEditorWithTokens();
        });
        return false;
      },
    },
    transformCopied: ({ content, openStart, openEnd }) =>
      new Slice(withoutSeparators(content), openStart, openEnd),
    clipboardTextSerializer: ({ content }) => plainText(content),
  });

  /** Words that were copied or cut in this very conversation still name what they named. */
  function copiedHere(html: string, text: string): Fragment | undefined {
    const copied = new DOMParser().parseFromString(html, 'text/html').querySelector('p[data-pm-slice]');
    if (!copied?.querySelector('[data-reference]')) return undefined;
    // A page can write both as it likes, and only the text is checked for whose it is.
    if (withoutBlanks(copied.textContent ?? '') !== withoutBlanks(text)) return undefined;
    return [...copied.childNodes].reduce((content, node) => {
      const reference = node instanceof HTMLElement && options.referenceOf(node.dataset.reference ?? '');
      if (reference) return content.append(chipOf(reference));
      return content.append(inlineText(node.nodeName === 'BR' ? '\n' : (node.textContent ?? '')));
    }, Fragment.empty);
  }

  /** A reference goes, and is gone past, with one press. */
  function passChip({ key, shiftKey, ctrlKey, metaKey, altKey }: KeyboardEvent): boolean {
    const { doc, selection, tr } = view.state;
    const isBack = key === 'Backspace' || key === 'ArrowLeft';
    const isMove = key === 'ArrowLeft' || key === 'ArrowRight';
    if (!isBack && !isMove && key !== 'Delete') return false;
    const isMeant = isMove
      ? !ctrlKey && !metaKey && !altKey && (shiftKey || selection.empty)
      : selection.empty;
    const chip = isMeant ? chipBeside(doc, selection.head, isBack) : undefined;
    if (!chip) return false;
    if (!isMove) dispatch(tr.delete(...chip).scrollIntoView());
    else {
      const head = chip[isBack ? 0 : 1];
      const next = TextSelection.create(doc, shiftKey ? selection.anchor : head, head);
      dispatch(tr.setSelection(next).scrollIntoView());
    }
    return true;
  }

  const offset = () => textOffsetAt(view.state.doc, view.state.selection.head);

  function dispatch(transaction: Transaction): void {
    const { doc } = view.state;
    view.updateState(view.state.apply(transaction));
    if (!view.state.doc.eq(doc) && !transaction.getMeta(EXTERNAL)) publish();
    options.onTrigger(
      view.hasFocus() || !transaction.getMeta(EXTERNAL) ? detectMentionTrigger(view.state) : undefined,
    );
  }

  function publish(): void {
    const own = tokensFromEditorDocument(view.state.doc);
    const { tokens: stored } = options.stored();
    const tokens = mergeStoredReferenceChanges(own, seen, stored);
    // Until the word is done, the field lacks what came in meanwhile.
    if (!view.composing || sameComposerTokens(own, tokens)) seen = tokens;
    options.onTokens(tokens);
  }

  function syncEditorWithTokens(): 'deferred' | 'kept-editor' | 'applied' {
    if (view.composing) return 'deferred';
    const stored = options.stored();
    seen = stored.tokens;
    const changed = takenOver(view.state, stored);
    if (!changed) return 'kept-editor';
    dispatch(changed.setMeta(EXTERNAL, true).setMeta('addToHistory', false));
    return 'applied';
  }

  return Object.freeze<ComposerText>({
    syncEditorWithTokens,
    pick({ from, to }, picked) {
      const content = typeof picked === 'string' ? wordsWithPutIn(picked) : chipOf(picked);
      dispatch(view.state.tr.replaceWith(from, to, content).scrollIntoView());
      view.focus();
    },
    insertSkillCommand(name) {
      const { doc, tr } = view.state;
      const tokens = tokensFromEditorDocument(doc);
      const before = draftOf(tokens);
      const { draft } = insertSkillCommand(before, tokens, name);
      tr.insert(doc.content.size - 1, wordsWithPutIn(draft.slice(before.length)));
      dispatch(tr.setSelection(TextSelection.atEnd(tr.doc)).scrollIntoView());
      view.focus();
    },
    offset,
    describe: (more) => view.setProps({ attributes: { ...options.attributes, ...more } }),
    focus: () => view.focus(),
    writeOn() {
      view.dispatch(view.state.tr.setSelection(Selection.atEnd(view.state.doc)));
      view.focus();
    },
    destroy: () => view.destroy(),
  });
}
