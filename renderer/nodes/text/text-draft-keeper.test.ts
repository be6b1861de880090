/*
 * Checks how unsaved drafts are kept, brought back and offered. The storage is faked through the
 * TextDrafts interface, mostly with a Map that the tests can look into. Two tests run the real
 * editor against a fake backend; the other two use a bare store whose save never succeeds, so that
 * only the keeper is at work.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createStore } from 'zustand/vanilla';
import { testBackend } from '../../backend/test-backend.ts';
import type { TextDraft, TextDrafts } from '../../persistence/text-drafts.ts';
import { createTextDraftKeeper } from './text-draft-keeper.ts';
import { createTextNodeEditor } from './text-node-editor.ts';

test('a draft that waits for an answer outlives what is typed and saved meanwhile', async () => {
  const kept = new Map<string, readonly TextDraft[]>();
  const drafts: TextDrafts = {
    read: async (key) => kept.get(key) ?? [],
    takeOver: async (key) => kept.get(key) ?? [],
    write: async (key, list) => void kept.set(key, list),
    own: (_key, work) => work(),
  };
  // The base is the saved text that a draft began from. Here it is 'first' while the node says
  // 'theirs', so the words are offered and not put into the field.
  const earlier = { text: 'lost words', base: 'first' };
  kept.set('n', [earlier, { text: 'theirs', base: 'first' }]);
  const data = { text: 'theirs', backingDocumentId: 'd' };
  const node = { id: 'n', type: 'text', position: { x: 0, y: 0 }, size: { width: 1, height: 1 }, data };
  const writes: unknown[] = [];
  const editor = createTextNodeEditor(() => ({
    projectId: 'p',
    node,
    readOnly: false,
    onUpdate() {},
    storing: (work) => work(),
    documents: () =>
      testBackend({
        // Repeats the fields it was given, so that a save succeeds, and records the order of the
        // writes.
        async projectTextDocumentWrite(fields: { text?: unknown }) {
          writes.push(fields.text);
          return { ok: true, ...fields };
        },
      }),
  }));
  const said: boolean[] = [];
  const keeper = createTextDraftKeeper({
    text: editor,
    save: editor.saveTextNode,
    drafts,
    key: 'n',
    onDirtyChange: (isDirty) => said.push(isDirty),
  });
  await keeper.recover();
  // What was saved after all is no longer missing.
  assert.deepEqual([keeper.offers.getState(), kept.get('n')], [[earlier], [earlier]]);

  editor.write('theirs and mine');
  const settled = editor.settle();
  // The save is still under way here, and leave is given its promise to learn how it ends.
  keeper.leave(settled);
  // Looked at before the wait: the new draft is kept at once, in front of the earlier one, with
  // the text it was typed over as its base.
  assert.deepEqual(kept.get('n'), [{ text: 'theirs and mine', base: 'theirs' }, earlier]);
  await settled;
  // The save has succeeded, so only the draft that still waits for an answer remains.
  assert.deepEqual(kept.get('n'), [earlier]);
  assert.deepEqual(said, [true, false]);

  editor.write('still typing');
  await keeper.restoreOffer();
  // Taking the offer saves the words being typed before the restored ones, so both reach the
  // backend.
  assert.deepEqual(writes, ['theirs and mine', 'still typing', 'lost words']);
  assert.deepEqual(kept.get('n'), []);
});

test('a draft comes back although the document has another name by now', async () => {
  // Kept under the former key only. Its base equals the saved text, so it can go straight into the
  // field.
  const kept = new Map<string, readonly TextDraft[]>([['former', [{ text: 'first words', base: 'first' }]]]);
  const drafts: TextDrafts = {
    read: async (key) => kept.get(key) ?? [],
    takeOver: async (key) => kept.get(key) ?? [],
    write: async (key, list) => void kept.set(key, list),
    own: (_key, work) => work(),
  };
  const state = createStore(() => ({ draft: 'first', savedText: 'first', isDirty: false }));
  const keeper = createTextDraftKeeper({
    text: { state, write: (draft) => state.setState({ draft, isDirty: true }) },
    // Nothing gets stored, so the draft must still be kept at the end.
    save: async () => false,
    drafts,
    key: 'n',
    formerKey: 'former',
    onDirtyChange() {},
  });
  await keeper.recover();
  keeper.keepNow();
  assert.equal(state.getState().draft, 'first words');
  // The draft has moved: the former key holds an empty list, and the new one holds the words.
  assert.deepEqual([kept.get('former'), kept.get('n')?.[0]?.text], [[], 'first words']);
});

test('what a card on a locked canvas could not save is free for the next one', async () => {
  const kept = new Map<string, readonly TextDraft[]>();
  const turns = new Map<string, Promise<void>>();
  const drafts: TextDrafts = {
    read: async (key) => kept.get(key) ?? [],
    takeOver: async (key) => kept.get(key) ?? [],
    write: async (key, list) => void kept.set(key, list),
    own(key, work) {
      // Work on one key runs in turn, each piece after the one before has ended. A card that never
      // gave up its turn would leave the next one waiting in recover, and this test would not
      // finish.
      const turn = (turns.get(key) ?? Promise.resolve()).then(work);
      turns.set(key, turn);
      return turn;
    },
  };
  // Each call makes a card with a store of its own; the cards share only the drafts and the key.
  const card = () => {
    const state = createStore(() => ({ draft: 'first', savedText: 'first', isDirty: false }));
    const write = (draft: string) => state.setState({ draft, isDirty: draft !== 'first' });
    const text = { state, write };
    const keeper = createTextDraftKeeper({
      text,
      save: async () => false,
      drafts,
      key: 'n',
      onDirtyChange() {},
    });
    return { text, keeper };
  };
  const locked = card();
  locked.text.write('first words');
  // Not awaited, so the next card arrives while this one may still have its turn.
  locked.keeper.leave(Promise.resolve());
  const next = card();
  await next.keeper.recover();
  assert.equal(next.text.state.getState().draft, 'first words');
});

test('an older version that comes back while one types is not offered as the words of somebody else', async () => {
  const data = { text: 'newer', backingDocumentId: 'd' };
  const node = { id: 'n', type: 'text', position: { x: 0, y: 0 }, size: { width: 1, height: 1 }, data };
  const editor = createTextNodeEditor(() => ({
    projectId: 'p',
    node,
    readOnly: false,
    onUpdate() {},
    storing: (work) => work(),
    documents: () =>
      testBackend({
        // The keeper used in here is declared further down, which works because this runs only
        // once the restore is called.
        async projectTextDocumentVersionRestore() {
          // Typed before the restore has answered, so the older text meets a draft that is not
          // saved.
          editor.write('newer words');
          // As the card does, with the news of the canvas.
          if (!editor.follow('older')) keeper.keepTheirs('older');
          return { text: 'older' };
        },
      }),
  }));
  const drafts: TextDrafts = {
    read: async () => [],
    takeOver: async () => [],
    write: async () => {},
    own: (_key, work) => work(),
  };
  const keeper = createTextDraftKeeper({
    text: editor,
    save: editor.saveTextNode,
    drafts,
    key: 'n',
    onDirtyChange() {},
  });
  await editor.restoreTextNodeVersion(1);
  assert.equal(editor.state.getState().draft, 'newer words');
  // The older text came from the user's own restore, so there is nothing to offer.
  assert.deepEqual(keeper.offers.getState(), []);
});
