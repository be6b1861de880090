// One press takes back one thing that one sees. What came in without a step stays.
import assert from 'node:assert/strict';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import type { ImportAudit } from '../../../config/contracts/asset-operations.ts';
import type { CanvasNode } from '../../../config/contracts/canvas-document.ts';
import { canvas, openTestProject, textNode } from '../database/test-project.ts';
import { importAsset, importAssets } from '../imports/asset-import.ts';
import { canonicalPatch } from '../writes/transact.ts';
import { canvasHistoryState, canvasHistoryStep } from './canvas-history.ts';
import { requireSnapshot } from './snapshots.ts';

/**
 * Each import appends a number to these bytes, so no two files of a test have the same content.
 */
const PNG = Buffer.from(
  'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==',
  'base64',
);
const emptyPicture: CanvasNode = {
  ...textNode('shot'),
  type: 'image',
  data: { title: 'shot', status: 'idle', slots: [], currentSlotIndex: 0 },
};

/**
 * Its `text` starts empty and grows with each `edit`, so the text tells which edits are in force.
 */
const stage: CanvasNode = {
  ...textNode('s'),
  type: 'file',
  data: {
    status: 'ready',
    model: 'plugin',
    name: 'Stage',
    pluginId: '3d-director-stage',
    pluginVersion: '1',
    pluginEntry: 'index.html',
    pluginDisplayMode: 'launcher',
    viewMode: 'edit',
    text: '',
  },
};

/**
 * Opens a project with the given cards and answers the events that the tables below name, with
 * `shown` to compare the outcome. Every event reads the revision afresh, as the one before it may
 * have raised it, and asserts that its write was accepted: a refused write fails at that event and
 * not in the final comparison.
 */
function setUp(context: TestContext, nodes = [textNode('a'), textNode('b'), emptyPicture]) {
  const folder = mkdtempSync(join(tmpdir(), 'fabrio-undo-'));
  context.after(() => rmSync(folder, { recursive: true }));
  const store = openTestProject(context, canvas(...nodes));
  // What the store itself holds, not a copy, so the events build new objects from it and never
  // change it in place.
  const document = () => requireSnapshot(store).stored.document;
  const expectedRevision = () => requireSnapshot(store).revision;
  const patch = (path: string, value: unknown) =>
    assert.ok(
      canonicalPatch(store, { expectedRevision: expectedRevision(), patch: [{ op: 'replace', path, value }] })
        .ok,
    );
  const indexOf = (id: string) => document().nodes.findIndex((node) => node.id === id);
  let files = 0;
  // Writes a picture file and imports it as a card. With `isStep` it goes through `importAssets`,
  // which takes the audit beside its list of items; otherwise through `importAsset`, where an
  // audit is not passed on. The counter rises between the two names, so the first picture for p
  // comes from 0.png and is asset:p-1.
  const bringIn = (nodeId: string, more: object, isStep?: true) => {
    const sourcePath = join(folder, `${files++}.png`);
    writeFileSync(sourcePath, Buffer.concat([PNG, Buffer.from(String(files))]));
    const item = { assetId: `asset:${nodeId}-${files}`, nodeId, kind: 'image' as const, sourcePath };
    const place = { position: { x: 0, y: 500 }, size: { width: 200, height: 100 } };
    const { audit, ...rest }: { audit?: ImportAudit } = more;
    const whole = { ...item, ...place, ...rest };
    const basis = { expectedRevision: expectedRevision() };
    const answer = isStep
      ? importAssets(store, { ...basis, items: [whole], isStep, ...(audit && { audit }) })
      : importAsset(store, { ...basis, ...whole });
    assert.ok(answer.ok);
  };
  // The patch replaces the whole `data` of the card, so its present fields are spread in first.
  // Without them a note would wipe out what an import has put there.
  const note = (data: object) => {
    const index = indexOf('shot');
    patch(`/nodes/${index}/data`, { ...document().nodes[index]!.data, ...data });
  };
  // The first word of an event in the tables is the key here, the second its argument.
  const events: Record<string, (id: string) => void> = {
    /** One more edit on the stage, in the opening of its editor that is named. */
    edit(editSession) {
      const index = indexOf('s');
      const { text } = document().nodes[index]!.data;
      // Appends the name of the opening to the text: edit 1, edit 1, edit 2 leave 112.
      const patch = [
        { op: 'replace' as const, path: `/nodes/${index}/data/text`, value: `${text}${editSession}` },
      ];
      // The opening travels beside the patch, as it is no part of the canvas.
      const payload = { editSession };
      assert.ok(canonicalPatch(store, { expectedRevision: expectedRevision(), patch, payload }).ok);
    },
    move: (id) => {
      const index = indexOf(id);
      const { x, y } = document().nodes[index]!.position;
      patch(`/nodes/${index}/position`, { x: x + 10, y });
    },
    delete: (id) => {
      const index = indexOf(id);
      assert.ok(
        canonicalPatch(store, {
          expectedRevision: expectedRevision(),
          patch: [{ op: 'remove', path: `/nodes/${index}` }],
        }).ok,
      );
    },
    // Takes no step: after move a, import p, undo it is the move that goes, and p stays.
    import: (id) => bringIn(id, {}),
    /** Another picture of the same run of a model. */
    make: (id) => bringIn(id, { audit: { runId: 'run' } }, true),
    /** As a person does who drops a file. */
    drop: (id) => bringIn(id, {}, true),
    /** As an agent does who was asked for it. */
    bring: (id) => bringIn(id, { byAgent: true }),
    // No step either, though it changes the card: move a, begin, undo takes back the move and
    // leaves the card generating.
    begin: () => note({ status: 'generating', progress: 10 }),
    // Two writes, the picture and then the status. The cases expect one undo to take both back and
    // one redo to return both.
    result: () => {
      bringIn('shot', { sourceNodeId: 'shot', replaceEmptyNode: true });
      note({ status: 'ready', progress: 100 });
    },
    /** In another card than the one that tells how far it is. */
    fill: (id) => bringIn(id, { sourceNodeId: id, replaceEmptyNode: true }),
    /** Of a run of its own. */
    generate: (id) => bringIn(id, { audit: { runId: id } }, true),
    undo: () =>
      assert.ok(canvasHistoryStep(store, { expectedRevision: expectedRevision(), action: 'undo' }).ok),
    redo: () =>
      assert.ok(canvasHistoryStep(store, { expectedRevision: expectedRevision(), action: 'redo' }).ok),
  };
  /** Each card with how far it was moved; a picture with its status. */
  const shown = () =>
    document()
      .nodes.map(({ id, position, data, assetId }) => {
        // Only ids of one letter show a distance: a at x = 20 reads a2, and at 0 just a.
        const moved = id.length === 1 && position.x > 0 ? position.x / 10 : '';
        const work = id === 'shot' ? `:${assetId ? 'picture' : 'empty'},${data.status}` : '';
        const state = id === 's' ? `:${data.text}` : work;
        return `${id}${moved}${state}`;
      })
      .join(' ');
  return { store, events, shown };
}

const IDLE = 'shot:empty,idle';
const MADE = 'shot:picture,ready';
/**
 * The order of the cards counts too: an undone delete puts b back between a and shot. In move a,
 * import p, drop q, undo, undo the first undo removes q and the second moves a back, while p
 * stays. `bring` is undone like `drop`, though it passes no `isStep`: `byAgent` is enough. The
 * three pictures of `make` share a run, so one undo removes them all.
 */
const CASES: [happens: string, shown: string][] = [
  ['move a, import p, undo', `a b ${IDLE} p`],
  ['move a, import p, undo, redo', `a1 b ${IDLE} p`],
  ['move a, undo, import p, redo', `a1 b ${IDLE} p`],
  ['move a, move a, import p, undo, undo', `a b ${IDLE} p`],
  ['move a, import p, move b, import q, undo', `a1 b ${IDLE} p q`],
  ['move a, import p, move b, import q, undo, undo', `a b ${IDLE} p q`],
  ['move a, import p, move b, import q, undo, undo, redo', `a1 b ${IDLE} p q`],
  ['move a, import p, move b, import q, undo, undo, import r, redo, redo', `a1 b1 ${IDLE} p q r`],
  ['move a, import p, move b, undo, import q, undo, redo, redo', `a1 b1 ${IDLE} p q`],
  ['delete b, import p, undo', `a b ${IDLE} p`],
  ['import p, delete p, import q, undo', `a b ${IDLE} p q`],
  ['move a, drop p, undo', `a1 b ${IDLE}`],
  ['move a, import p, drop q, undo, undo', `a b ${IDLE} p`],
  ['drop p, undo, redo', `a b ${IDLE} p`],
  ['move a, bring p, undo', `a1 b ${IDLE}`],
  ['move a, make p, make q, make r, undo', `a1 b ${IDLE}`],
  ['make p, make q, move a, undo, undo, redo', `a b ${IDLE} p q`],
  // A generation is one step, whatever its card has noted on the way.
  ['move a, begin, result, undo', `a1 b ${IDLE}`],
  ['move a, begin, result, undo, undo', `a b ${IDLE}`],
  ['move a, begin, result, undo, undo, redo, redo', `a1 b ${MADE}`],
  ['begin, move a, result, undo, redo', `a1 b ${MADE}`],
  // What is under way goes on.
  ['move a, begin, undo', 'a b shot:empty,generating'],
  ['move a, begin, undo, redo', 'a1 b shot:empty,generating'],
  ['move a, undo, begin, redo', 'a1 b shot:empty,generating'],
  ['begin, move a, delete shot, undo', `a1 b ${IDLE}`],
];
// Each case gets a project of its own, so none depends on the history that another left.
for (const [happens, expected] of CASES) {
  test(`${happens}: ${expected}`, (context) => {
    const { events, shown } = setUp(context);
    for (const event of happens.split(', ')) {
      // An event such as `begin` or `undo` has no second word; its id is then an empty text, which
      // it ignores.
      const [name = '', id = ''] = event.split(' ');
      events[name]!(id);
    }
    assert.equal(shown(), expected);
  });
}

/**
 * Edits of one opening make one step until another step comes between them: edit 1, move a, edit
 * 1, undo leaves s:1. Once the move is undone they join again, so edit 1, move a, undo, edit 1,
 * undo leaves no text. An import that is no step doesn't part them: three edits with p and q in
 * between go with one undo, and both pictures stay.
 */
const SESSIONS: [happens: string, shown: string][] = [
  ['edit 1, edit 1, edit 1, undo', 'a s:'],
  ['edit 1, edit 1, undo, redo', 'a s:11'],
  ['move a, edit 1, edit 1, undo, undo', 'a s:'],
  ['edit 1, edit 1, edit 2, edit 2, undo', 'a s:11'],
  ['edit 1, move a, edit 1, undo', 'a1 s:1'],
  ['edit 1, undo, edit 1, edit 1, undo', 'a s:'],
  ['edit 1, move a, undo, edit 1, undo', 'a s:'],
  // Pictures that are taken on the stage come in between.
  ['edit 1, import p, edit 1, import q, edit 1, undo', 'a s: p q'],
  ['edit 1, import p, edit 1, import q, edit 1, undo, redo', 'a s:111 p q'],
  ['move a, edit 1, import p, edit 1, undo, undo', 'a s: p'],
  ['move a, edit 1, import p, edit 1, undo, undo, redo, redo', 'a1 s:11 p'],
];
for (const [happens, expected] of SESSIONS) {
  test(`an opening of an editor is one step: ${happens}: ${expected}`, (context) => {
    // There is no shot card here, so `begin` and `result` would fail in this table.
    const { events, shown } = setUp(context, [textNode('a'), stage]);
    for (const event of happens.split(', ')) {
      const [name = '', id = ''] = event.split(' ');
      events[name]!(id);
    }
    assert.equal(shown(), expected);
  });
}

test('every step back changes something on the canvas, and every step forward brings it back', (context) => {
  const { store, events, shown } = setUp(context);
  const seen = [shown()];
  for (const event of ['move a', 'begin', 'result', 'import p', 'move b', 'begin', 'import q', 'move p']) {
    const [name = '', id = ''] = event.split(' ');
    events[name]!(id);
  }
  const { pastCount } = canvasHistoryState(store);
  // The four are move a, the generation that ends with `result`, move b and move p. The two
  // imports and the second `begin`, which gets no result, add none.
  assert.equal(pastCount, 4);
  const last = shown();
  for (let step = 0; step < pastCount; step += 1) {
    const before = shown();
    events.undo!('');
    // A step that took back only something `shown` leaves out, such as progress, would fail here:
    // the user would press undo and see nothing happen.
    assert.notEqual(shown(), before);
    seen.push(shown());
  }
  assert.deepEqual(canvasHistoryState(store).canUndo, false);
  // Goes by the count from before the undoing, so all four steps must still be there to redo.
  for (let step = 0; step < pastCount; step += 1) events.redo!('');
  assert.equal(shown(), last);
});

test('however much models make, what their user did before can be undone', (context) => {
  // One delete lies beneath 51 rounds, each of which fills an empty card and adds a further one in
  // a run of its own. These cards are shown by id alone, so the comparison proves that a is back
  // and the further cards are gone, but says nothing of the pictures in the filled ones.
  const cards = Array.from({ length: 51 }, (_, index) => ({ ...emptyPicture, id: `card${index}` }));
  const { store, events, shown } = setUp(context, [textNode('a'), textNode('b'), ...cards]);
  const before = shown();
  events.delete!('a');
  for (const { id } of cards) {
    events.fill!(id);
    events.generate!(`further-${id}`);
  }
  // Runs until the history offers nothing more, so the test needn't know how many steps were kept.
  while (canvasHistoryState(store).canUndo) events.undo!('');
  assert.equal(shown(), before);
});
