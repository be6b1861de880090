/*
 * Checks how changes from outside and edits beside a reference work on a ProseMirror state,
 * without a view. `field` builds a state with history and the separator plugin, and each change is
 * applied to it, so the plugin can add its repairs. Results are compared as short strings, where
 * "ab@|cd" is a reference with its separator between two pairs of letters. Positions count from 1,
 * the start of the paragraph's content.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { history, undo } from 'prosemirror-history';
import { EditorState, TextSelection, type Transaction } from 'prosemirror-state';
import { nodeReference } from '../../../config/contracts/agents/composer-references.ts';
import {
  type ComposerToken,
  draftOf,
  referenceToken,
  textToken,
} from '../../../config/contracts/agents/composer-tokens.ts';
import { chipBeside, keepSeparators, takenOver } from './composer-changes.ts';
import { editorDocumentFromTokens, tokensFromEditorDocument } from './composer-document.ts';

const sea = nodeReference('p', 'sea', 'Sea');
const sky = nodeReference('p', 'sky', 'Sky');
const references = [sea, sky];
const [aSea, aSky] = references.map((reference) => referenceToken(reference)) as [
  ComposerToken,
  ComposerToken,
];

/** References as "@", their separators as "|". */
const reads = ({ doc }: EditorState) =>
  doc.textBetween(0, doc.content.size, '/', '@').replaceAll('\u200B', '|');

function field(...tokens: ComposerToken[]) {
  // The document already has its separators here: the plugin acts when a transaction is applied,
  // not when the state is created.
  const doc = editorDocumentFromTokens(tokens, references);
  let state = EditorState.create({ doc, plugins: [history(), keepSeparators(() => false)] });
  const change = (changed: Transaction) => {
    state = state.apply(changed);
  };
  return {
    now: () => state,
    change,
    select: (from: number, to = from) =>
      change(state.tr.setSelection(TextSelection.create(state.doc, from, to))),
    // Answers whether anything had to change. What is taken over stays out of the history, so that
    // undo finds only what was typed.
    take(...stored: ComposerToken[]) {
      const changed = takenOver(state, { tokens: stored, references });
      if (changed) change(changed.setMeta('addToHistory', false));
      return changed !== undefined;
    },
    undo: () => undo(state, change),
  };
}

test('what comes in from outside leaves the caret with its words, which can still be undone', () => {
  const { now, change, select, take, undo: back } = field();
  change(now().tr.insertText('abcd'));
  // Between "ab" and "cd", just where the two references will come in. Each takes two places with
  // its separator, so the caret goes from 3 to 7.
  select(3);
  assert.ok(take(textToken('ab'), aSea, aSky, textToken('cd')));
  assert.equal(reads(now()), 'ab@|@|cd');
  // Behind what came in where it stood.
  assert.equal(now().selection.head, 7);
  assert.equal(take(textToken('ab'), aSea, aSky, textToken('cd')), false);
  take(textToken('ab'), aSky, textToken('cd'));
  assert.equal(reads(now()), 'ab@|cd');
  // Words before those that are there.
  take(textToken('/goal ab'), aSky, textToken('cd'));
  assert.equal(reads(now()), '/goal ab@|cd');
  // Without the first reference the caret stood at 5; the six characters of "/goal " came in
  // before it, which makes 11.
  assert.equal(now().selection.head, 11);
  back();
  // Undo takes back the typed "abcd" and with it the reference that was put in among those
  // letters. "/goal " came from outside and stays.
  assert.equal(reads(now()), '/goal ');
  take();
  assert.equal(reads(now()), '');
});

test('a skill reads as its name, and stays a word of its own whatever is written beside it', () => {
  const { now, change } = field(textToken('Use $video-deconstruct for $5'));
  const draft = () => draftOf(tokensFromEditorDocument(now().doc));
  assert.equal(reads(now()), 'Use @| for $5');
  // Takes the blank behind the skill away; the plugin puts it back, or the name would run into
  // "for".
  change(now().tr.delete(7, 8));
  assert.equal(draft(), 'Use $video-deconstruct for $5');
  const { tr } = now();
  // The caret is at 5, right before the skill, as the blank at 4 goes. The new blank comes in
  // behind the caret, so the "r" joins "Use".
  change(tr.setSelection(TextSelection.create(tr.doc, 5)).delete(4, 5));
  change(now().tr.insertText('r'));
  assert.equal(draft(), 'User $video-deconstruct for $5');
});

test('what is selected does not grow by what comes in at its end', () => {
  const { now, select, take } = field(textToken('abcd'));
  select(1, 3);
  // The reference comes in at 3, the very end of the selection. Were that end carried along to the
  // right, it would be 5.
  take(textToken('ab'), aSea, textToken('cd'));
  const { from, to } = now().selection;
  assert.deepEqual([reads(now()), from, to], ['ab@|cd', 1, 3]);
});

test('a reference and the place behind it come and go together', () => {
  // "a" is at 1, the reference at 2, its separator at 3 and "b" at 4. Both ways of meeting the
  // reference give the whole of it, from 2 to 4.
  const { now, change, select } = field(textToken('a'), aSea, textToken('b'));
  assert.deepEqual(
    [chipBeside(now().doc, 4, true), chipBeside(now().doc, 2, false)],
    [
      [2, 4],
      [2, 4],
    ],
  );
  assert.equal(chipBeside(now().doc, 2, true), undefined);
  // Between a reference and its separator is no place for the caret, so it is moved on behind
  // both.
  select(3);
  assert.equal(now().selection.head, 4);
  // However one of them went, the other one doesn't stay alone.
  change(now().tr.delete(3, 4));
  assert.equal(reads(now()), 'a@|b');
  change(now().tr.delete(2, 3));
  assert.equal(reads(now()), 'ab');
});
