// Two windows of one project over the real project store.

import assert from 'node:assert/strict';
import { cpSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { sameCanvasDocument } from '../../config/canvas-model/document/canvas-values.ts';
import { applyNodeChanges, moveCanvasNodes } from '../../config/canvas-model/edits/change-lists.ts';
import { withNodeData } from '../../config/canvas-model/edits/node-data-patch.ts';
import { fitGroupsToChildren, resizeCanvasNode } from '../../config/canvas-model/geometry/node-geometry.ts';
import type { CanvasDocument, CanvasNode } from '../../config/contracts/canvas-document.ts';
import type { Failure } from '../../config/contracts/failure.ts';
import { messageFor } from '../../config/contracts/messages/message-for.ts';
import type { ProjectChangeEvent } from '../../config/contracts/project-answers.ts';
import { attachProjectCanvasStore } from '../../local-backend/repositories/canvases/canvas-collection.ts';
import { canvas, textNode } from '../../local-backend/repositories/database/test-project.ts';
import { createProjectStoreManager } from '../../local-backend/repositories/manager/manager.ts';
import { testBackend } from '../backend/test-backend.ts';
import { persistenceParticipants } from '../persistence/persistence-registry.ts';
import { type CanvasStore, createCanvasStore } from './canvas-store.ts';
import { filesAt } from './importing/imported-files.ts';
import { SAVE_RECEIPT_EVENT } from './saving/save-notices.ts';

/**
 * Also the id of the canvas that the project is created with: tests that pass it to open mean that
 * first canvas, whichever one is active.
 */
const PROJECT = 'film';
const MOVE = { action: 'canvas.nodes.move', summary: '移动画布节点' };
const ADD = { action: 'canvas.node.add', summary: '添加画布节点' };
const UPDATE = { action: 'canvas.node.update', summary: '更新节点内容' };

/**
 * Used for the first start and for each restart, so both read the same folder through the same
 * setup.
 */
const openManager = (root: string) => attachProjectCanvasStore(root, createProjectStoreManager(root));
type Manager = ReturnType<typeof openManager>;

interface Project {
  manager: Manager;
  /** A window of its own, whose feed and service a test may hold back. */
  open(canvasId?: string): Promise<Window_>;
  restart(): void;
  /** Copies the project's folder; the answer puts that copy back in its place. */
  backUp(): () => void;
}

interface Window_ {
  store: CanvasStore;
  feed: { isHeld: boolean; held: ProjectChangeEvent[]; tell(event: ProjectChangeEvent): void };
  calls: string[];
  fault: { error?: Error; losesAnswers?: boolean; isLate?: Promise<void> };
  /** What the window was told of edits that were lost. */
  lost: string[];
}

/**
 * A round trip through JSON: the result shares no object with its source, properties that are
 * undefined disappear, and undefined itself becomes null. That keeps a window from seeing changes
 * through an object it shares with the manager.
 */
const copyOf = <Value>(value: Value): Value => JSON.parse(JSON.stringify(value ?? null));

/**
 * Sets up one project in a temporary folder of its own. The manager and the list of stores are
 * shared by all the functions answered here, and restart swaps the manager while the folder stays.
 */
async function project(context: TestContext, document: CanvasDocument): Promise<Project> {
  const root = mkdtempSync(join(tmpdir(), 'fabrio-canvas-store-'));
  let manager = openManager(root);
  const stores: CanvasStore[] = [];
  // Stores are disposed while their manager is still open, and the folder goes last, once the
  // manager has let go of its files.
  context.after(() => {
    for (const store of stores) store.dispose();
    manager.close();
    rmSync(root, { recursive: true, force: true });
  });
  await manager.createProject(PROJECT, document);
  return {
    // A getter, because restart assigns a new manager: a plain property would go on handing out
    // the closed one.
    get manager() {
      return manager;
    },
    async open(canvasId) {
      // The window gets a function instead of the manager itself, so each call asks for the
      // manager of that moment.
      const window_ = windowOf(() => manager);
      // Listed before it is opened, so the clean-up also reaches a store whose opening fails.
      stores.push(window_.store);
      await window_.store.open(canvasId);
      return window_;
    },
    restart() {
      // Taking the stores out of the list while disposing them leaves nothing for the clean-up to
      // dispose a second time.
      for (const store of stores.splice(0)) store.dispose();
      manager.close();
      manager = openManager(root);
    },
    backUp() {
      const folder = join(root, PROJECT);
      // Beside the project's folder but inside the temporary root, so the clean-up removes it too.
      // The answered function replaces the folder under a manager that is still running, which is
      // what makes its revisions go backwards.
      const backup = join(root, '.backup');
      cpSync(folder, backup, { recursive: true, preserveTimestamps: true });
      return () => {
        rmSync(folder, { recursive: true });
        cpSync(backup, folder, { recursive: true, preserveTimestamps: true });
      };
    },
  };
}

/** The bridge's methods: everything crosses as JSON. */
function windowOf(manager: () => Manager): Window_ {
  const calls: string[] = [];
  const fault: Window_['fault'] = {};
  // Replaced when the store subscribes. The feed calls it through a closure, so tell reaches the
  // listener of that moment and not this empty one.
  let listener: (event: ProjectChangeEvent) => void = () => {};
  const feed: Window_['feed'] = {
    isHeld: false,
    held: [],
    tell: (event) => listener(event),
  };
  // Wraps a manager method as a call over the bridge. The order of the steps decides what each
  // fault means: an error is thrown before the manager runs, so nothing is stored; a lost answer
  // is thrown after it ran, so the edit is stored but the window doesn't know; a late answer is
  // stored and known only once the promise resolves. The name is noted first, so failed calls
  // count as well.
  const call = (name: string, run: (projectId: string, payload: never) => Promise<unknown>) => {
    return async (payload: { projectId: string }) => {
      calls.push(name);
      // Opening is exempt, so a window can still read a canvas while its writes fail.
      if (fault.error && name !== 'open') throw fault.error;
      const { projectId, ...rest } = copyOf(payload);
      const answer = copyOf(await run(projectId, rest as never));
      if (fault.losesAnswers) throw new TypeError('Failed to fetch');
      await fault.isLate;
      return answer;
    };
  };
  const backend = testBackend({
    projectOpen: call('open', (id, payload) => manager().openProject(id, payload)),
    projectCanonicalPatch: call('write', (id, payload) => manager().canonicalPatch(id, payload)),
    projectCanvasHistoryStep: call('step', (id, payload) => manager().canvasHistoryStep(id, payload)),
    onProjectChanged(next: typeof listener) {
      listener = next;
      // Each window gets its own copy of an event. Held events pile up in the order they happened,
      // and releasing the hold doesn't deliver them: a test has to tell them itself.
      return manager().onChanged((event) => {
        const received = copyOf(event);
        if (feed.isHeld) feed.held.push(received);
        else queueMicrotask(() => listener(received));
      });
    },
  });
  const lost: string[] = [];
  const onEditsLost = (reason: Failure) => void lost.push(messageFor(reason, 'zh'));
  // The short retry delay lets a test see the store save again by itself well within the time that
  // until allows.
  const store = createCanvasStore({ projectId: PROJECT, backend, retryAfterMs: 20, onEditsLost });
  return { store, feed, calls, fault, lost };
}

/**
 * The distance is relative: two moves by 10 put a card that began at 0 at 20. The answer is that
 * of updateCanvas, false when nothing changed.
 */
const move = (store: CanvasStore, id: string, dx: number, dy = 0) =>
  store.updateCanvas((document) => moveCanvasNodes(document, [id], dx, dy), {
    ...MOVE,
    payload: { nodeIds: [id] },
  });

const add = (store: CanvasStore, item: CanvasNode) =>
  store.updateCanvas((document) => applyNodeChanges(document, [{ type: 'add', item }]), {
    ...ADD,
    payload: { nodeIds: [item.id] },
  });

/**
 * Merges into the node's data and leaves the other nodes the same objects, so the edit differs
 * from the document before it in one node only.
 */
const setData = (store: CanvasStore, id: string, data: Record<string, unknown>) =>
  store.updateCanvas(
    (document) => ({
      ...document,
      nodes: document.nodes.map((node) =>
        node.id === id ? { ...node, data: { ...node.data, ...data } } : node,
      ),
    }),
    { ...UPDATE, payload: { nodeId: id } },
  );

const nodeOf = (document: CanvasDocument, id: string) => document.nodes.find((node) => node.id === id)!;
const xOf = (document: CanvasDocument, id: string) => nodeOf(document, id).position.x;
/**
 * A real timer, since news come by microtask and the store's own work by promises: both have run
 * by then if nothing else holds them up.
 */
const settled = () => new Promise((resolve) => setTimeout(resolve, 5));

/**
 * Asks first and waits afterwards, so a condition that already holds costs no time. After 401
 * waits of at least 5 ms, about two seconds, it throws instead of letting the test hang.
 */
async function until(holds: () => boolean): Promise<void> {
  for (let waits = 0; !holds(); waits += 1) {
    if (waits > 400) throw new Error('waited too long');
    await settled();
  }
}

/** What a person reads of the failure. */
const tells = (sentence: RegExp) => (error: unknown) => sentence.test(messageFor(error, 'zh'));

test('edits made right before a window closes are there after a restart, named in the history', async (context) => {
  const film = await project(context, canvas(textNode('a')));
  const { store } = await film.open();
  // Neither edit is awaited: both are in the working copy at once, which the next assertion reads
  // before anything was saved.
  add(store, textNode('new'));
  move(store, 'new', 30);
  assert.equal(xOf(store.getDocument(), 'new'), 30);
  await store.flushPendingChanges();
  const entries = await film.manager.listLedger(PROJECT);
  // The ledger answers the newest entry first, so the move stands before the add. One flush stored
  // both, yet each kept its own entry and name.
  assert.deepEqual(
    entries.slice(0, 2).map(({ action, summary }) => [action, summary]),
    [
      [MOVE.action, MOVE.summary],
      [ADD.action, ADD.summary],
    ],
  );
  // The restart drops the windows and the manager, so the position can only come from the folder.
  film.restart();
  assert.equal(xOf((await film.open()).store.getDocument(), 'new'), 30);
});

test('an edit leaves with the last requests of its page, however soon that is left', async (context) => {
  const page = new EventTarget();
  // In place before the store is made, so that the store finds a window whose pagehide it can
  // hear.
  Object.assign(globalThis, { window: page });
  context.after(() => Reflect.deleteProperty(globalThis, 'window'));
  const { open } = await project(context, canvas(textNode('a')));
  const { store, calls } = await open();
  // Forgets earlier calls, says that the page is being left and answers what was sent from then
  // on. The 200 turns run promises only: a write that needed a timer would not be among the calls.
  const leave = async () => {
    calls.length = 0;
    page.dispatchEvent(new Event('pagehide'));
    // A page that is gone does nothing any more that isn't due at once.
    for (let step = 0; step < 200; step += 1) await Promise.resolve();
    return [...calls];
  };
  move(store, 'a', 10);
  assert.deepEqual(await leave(), ['write'], 'while the edit waits for others of its kind');
  await store.flushPendingChanges();
  move(store, 'a', 10);
  // Started but not awaited. The turns after it let the preparation get going, and since leave
  // clears the calls first, the expected write proves that it went out on leaving and had not been
  // sent before.
  void store.flushPendingChanges();
  for (let step = 0; step < 200; step += 1) await Promise.resolve();
  assert.deepEqual(await leave(), ['write'], 'while its write is being prepared');
});

test('a drag of 200 positions is one write and one step back', async (context) => {
  const film = await project(context, canvas(textNode('a')));
  const { store, calls } = await film.open();
  store.beginGesture();
  for (let index = 0; index < 200; index += 1) move(store, 'a', 1);
  // A flush during a gesture is refused and not put off: half a drag must not become a stored
  // step. The calls below show that it sent nothing.
  await assert.rejects(store.flushPendingChanges(), tells(/^画布仍在编辑，请结束拖拽后重试保存。$/));
  store.endGesture();
  await store.flushPendingChanges();
  // Opening and a single write: the 200 moves by 1 were gathered into one step, which one undo
  // takes from 200 back to 0.
  assert.deepEqual(calls, ['open', 'write']);
  assert.equal(await store.undo(), true);
  assert.equal(xOf(store.getDocument(), 'a'), 0);
  // The canvas as it was opened is the start of the history, so nothing is left to take back and
  // the answer is false, without an error.
  assert.equal(await store.undo(), false);
  assert.equal(await store.redo(), true);
  assert.equal(xOf(store.getDocument(), 'a'), 200);
});

test('what comes in while a card is being moved waits until it is let go', async (context) => {
  const film = await project(context, canvas(textNode('a')));
  const { store } = await film.open();
  store.beginGesture();
  move(store, 'a', 10);
  // Passed on without its store, so endGesture has to work without a this. The 50 ms leave time
  // for a write that wrongly didn't wait.
  setTimeout(store.endGesture, 50);
  // The callback reads the project at the moment it is run. An x of 10 therefore shows that it ran
  // only after the gesture had ended and the move was stored; run at once, it would have read 0.
  const stored = await store.writeInStore!(async () => ({
    ok: true,
    ...copyOf(await film.manager.openProject(PROJECT)),
  }));
  assert.equal(xOf(stored.document, 'a'), 10);
});

test('a step back opens no tool that was closed since', async (context) => {
  const film = await project(context, canvas(textNode('a')));
  const { store } = await film.open();
  const change = async (data: object) => {
    store.updateCanvas((document) => withNodeData(document, 'a', { ...data }), UPDATE);
    await store.flushPendingChanges();
  };
  const data = () => store.getDocument().nodes[0]!.data;
  // Three stored changes: the tool opens with prompt one, the prompt becomes two, the tool closes.
  // One undo goes past the closing and takes the prompt back to one, but leaves the tool closed
  // although it was open at that point of the history.
  await change({ editorTool: 'crop', prompt: 'one' });
  await change({ prompt: 'two' });
  await change({ editorTool: undefined });
  assert.equal(await store.undo(), true);
  assert.deepEqual([data().prompt, data().editorTool], ['one', undefined]);
  await store.flushPendingChanges();
  assert.equal(await store.redo(), true);
  assert.deepEqual([data().prompt, data().editorTool], ['two', undefined]);
});

test('a step back closes no tool that was opened since, and passes over the settings of closed ones beside it', async (context) => {
  const film = await project(context, canvas(textNode('a'), textNode('b')));
  const { store } = await film.open();
  const change = async (id: string, data: object) => {
    store.updateCanvas((document) => withNodeData(document, id, { ...data }), UPDATE);
    await store.flushPendingChanges();
  };
  // What opening a tool writes into a card. It is used for both cards: on b the tool is closed
  // again, on a it stays open.
  const opened = { editorTool: 'crop', editorRecipeActionId: 'image.crop' };
  await change('b', { prompt: 'other' });
  for (const prompt of ['one', 'two']) await change('a', { prompt });
  // Opened, set and closed on b, after the last prompt of a. None of the three may use up a step
  // back.
  for (const data of [opened, { editorSettings: { contrast: 2 } }, { editorTool: undefined }])
    await change('b', data);
  // The newest change of all, yet the undo below must reach the prompt behind it and leave this
  // tool open.
  await change('a', opened);
  for (const [step, prompt] of [
    ['undo', 'one'],
    ['redo', 'two'],
  ] as const) {
    assert.equal(await store[step](), true);
    const { data } = nodeOf(store.getDocument(), 'a');
    assert.deepEqual([data.prompt, data.editorTool], [prompt, 'crop']);
  }
});

test('a step takes the settings of closed tools along: nobody sees those on the canvas', async (context) => {
  const film = await project(context, canvas(textNode('a')));
  const { store } = await film.open();
  const change = async (data: object) => {
    store.updateCanvas((document) => withNodeData(document, 'a', { ...data }), UPDATE);
    await store.flushPendingChanges();
  };
  // The two values that tell the steps apart; a contrast that was never set reads as undefined.
  const shown = () => {
    const { prompt, editorSettings } = store.getDocument().nodes[0]!.data;
    return [prompt, (editorSettings as { contrast?: number } | undefined)?.contrast];
  };
  await change({ prompt: 'one' });
  await change({ editorTool: 'color-adjust', editorRecipeActionId: 'image.color-adjust' });
  await change({ editorSettings: { contrast: 2 } });
  await change({ editorSettings: { contrast: 3 } });
  // With the tool open its settings are visible, so each change of contrast is a step of its own:
  // 3 goes back to 2.
  assert.equal(await store.undo(), true);
  assert.deepEqual(shown(), ['one', 2], 'one by one while the tool is open');
  assert.equal(await store.redo(), true);
  await change({ editorTool: undefined });
  await change({ prompt: 'two' });

  // The tool is closed now. This step takes back only prompt two; the contrast set before that
  // prompt stays at 3.
  assert.equal(await store.undo(), true);
  assert.deepEqual(shown(), ['one', 3]);
  // One step goes past both contrasts and the opening of the tool to take back prompt one, and the
  // settings go with it. The false that follows shows that no hidden step was left over.
  assert.equal(await store.undo(), true);
  assert.deepEqual(shown(), [undefined, undefined]);
  assert.equal(await store.undo(), false);
  // The way forward mirrors this: prompt one brings the contrast of 3 along in the same step,
  // though that was set later.
  assert.equal(await store.redo(), true);
  assert.deepEqual(shown(), ['one', 3], 'or they would be gone with the next change');
  assert.equal(await store.redo(), true);
  assert.deepEqual(shown(), ['two', 3]);
  assert.equal(await store.redo(), false);
});

test('the settings of a card that edits by itself are a step: they show on it', async (context) => {
  const film = await project(context, canvas(textNode('a')));
  const { store } = await film.open();
  // No editorTool is ever set here; the card has a mediaActionId instead. That makes its settings
  // visible, so going from strength 3 to 2 is a step, unlike the settings of a closed tool.
  for (const data of [
    { prompt: 'one', mediaActionId: 'image.redraw' },
    { editorSettings: { strength: 2 } },
    { editorSettings: { strength: 3 } },
  ]) {
    store.updateCanvas((document) => withNodeData(document, 'a', data), UPDATE);
    await store.flushPendingChanges();
  }
  assert.equal(await store.undo(), true);
  const { prompt, editorSettings } = store.getDocument().nodes[0]!.data;
  assert.deepEqual([prompt, editorSettings], ['one', { strength: 2 }]);
});

test('whoever hears that there is nothing to take back keeps the settings of closed tools', async (context) => {
  // The card has its sizes, size modes and place spelled out from the start, so the only changes
  // in this test are those of the tool.
  const sizesByMode = { freeform: { width: 350, height: 300 }, workflow: { width: 350, height: 300 } };
  const sizeModesByMode = { freeform: 'auto', workflow: 'auto' } as const;
  const place = { size: sizesByMode.freeform, positionsByMode: { freeform: { x: 0, y: 0 } } };
  const card = { ...textNode('a'), ...place, sizeMode: 'auto' as const, sizeModesByMode, sizesByMode };
  const film = await project(context, canvas(card));
  const { store } = await film.open();
  for (const data of [
    { editorTool: 'color-adjust' },
    { editorSettings: { contrast: 2 } },
    { editorSettings: { contrast: 3 } },
    { editorTool: undefined },
  ]) {
    store.updateCanvas((document) => withNodeData(document, 'a', data), UPDATE);
    await store.flushPendingChanges();
  }
  // The history holds four changes, but none that a person would see taken back. False must then
  // mean that nothing was touched: the contrast is still 3 and not gone with a step that was
  // tried.
  assert.equal(await store.undo(), false);
  assert.deepEqual(store.getDocument().nodes[0]!.data.editorSettings, { contrast: 3 });
});

test('a step back that fails is no empty history', async (context) => {
  const film = await project(context, canvas(textNode('a')));
  const { store, fault } = await film.open();
  move(store, 'a', 10);
  await store.flushPendingChanges();
  fault.error = new Error('ENOSPC');
  // A failed undo must reject. If it answered false, it would look like the end of the history.
  await assert.rejects(store.undo(), /ENOSPC/);
  move(store, 'a', 10);
  // This time an unsaved move is waiting as well, and the failure has to read as the sentence on
  // disk space that a person gets.
  await assert.rejects(store.undo(), tells(/磁盘空间不足/));
  fault.error = undefined;
  await store.flushPendingChanges();
  // Two moves by 10 were made and both failed undos changed nothing, so the card stood at 20. This
  // step takes back the second move only, which leaves 10.
  assert.equal(await store.undo(), true);
  assert.equal(xOf(store.getDocument(), 'a'), 10);
});

test('changes of two windows to different nodes both survive', async (context) => {
  const film = await project(context, canvas(textNode('a'), textNode('b')));
  const one = await film.open();
  const other = await film.open();
  move(one.store, 'a', 10);
  setData(other.store, 'b', { title: '第二场' });
  // Both writes leave at once from the same known revision, so one of them finds the project
  // already changed and has to be brought onto the newer state.
  await Promise.all([one.store.flushPendingChanges(), other.store.flushPendingChanges()]);
  await settled();
  film.restart();
  const stored = (await film.open()).store.getDocument();
  // The two working copies and the copy read after a restart must agree, which rules out that an
  // edit survives on one screen only.
  for (const document of [one.store.getDocument(), other.store.getDocument(), stored]) {
    assert.deepEqual([xOf(document, 'a'), nodeOf(document, 'b').data.title], [10, '第二场']);
  }
});

test('a node moved in two windows is named, kept, and settled by saving again', async (context) => {
  const film = await project(context, canvas(textNode('a', { title: '开场' }), textNode('b')));
  const one = await film.open();
  const other = await film.open();
  // The window stays unaware of the other's move, so the contradiction comes to light only when it
  // writes.
  one.feed.isHeld = true;
  move(other.store, 'a', 50);
  setData(other.store, 'b', { title: '他人' });
  await other.store.flushPendingChanges();
  move(one.store, 'a', 10);
  await assert.rejects(
    one.store.flushPendingChanges(),
    tells(/^节点「开场」的位置有两份不同修改。当前修改仍保留。$/),
  );
  // Neither side wins by itself: the own 10 stays on the screen, the other's 50 stays in the
  // store, and the status asks for a decision.
  assert.equal(one.store.getState().status, 'conflict');
  assert.equal(xOf(one.store.getDocument(), 'a'), 10);
  assert.equal(xOf((await film.manager.openProject(PROJECT)).document, 'a'), 50);

  // Saving again is that decision. The own position replaces 50 with 10, while the title of b,
  // which nobody contested, stays as the other window wrote it.
  await one.store.retryCanvasSave();
  await settled();
  assert.equal(one.store.getState().status, 'ready');
  for (const document of [one.store.getDocument(), other.store.getDocument()]) {
    assert.deepEqual([xOf(document, 'a'), nodeOf(document, 'b').data.title], [10, '他人']);
  }
});

test('a window saves on when its project was put back to an older copy', async (context) => {
  const film = await project(context, canvas(textNode('a'), textNode('b')));
  const { store } = await film.open();
  // Taken before the moves: the copy has card a at 0 and an older revision than the window will
  // have seen.
  const putBack = film.backUp();
  // Four stored moves put card a at 40 and the window's revision well ahead of the copy.
  for (let times = 0; times < 4; times += 1) {
    move(store, 'a', 10);
    await store.flushPendingChanges();
  }
  putBack();
  move(store, 'b', 7);
  await store.flushPendingChanges();
  const places = (document: CanvasDocument) => [xOf(document, 'a'), xOf(document, 'b')];
  // The older copy counts as the truth for a, which falls from 40 back to 0, and the new edit of b
  // is stored on top of it. The window must not refuse the lower revision as old news.
  assert.deepEqual(places(store.getDocument()), [0, 7]);
  assert.deepEqual(places((await film.manager.openProject(PROJECT)).document), [0, 7]);
  assert.equal(await store.undo(), true);
  assert.deepEqual(places(store.getDocument()), [0, 0]);
});

test('news of another canvas that overtake those of the open one cost nobody an edit', async (context) => {
  const film = await project(context, canvas(textNode('a'), textNode('b')));
  await film.manager.createCanvas(PROJECT, { canvasId: 'second' });
  const mine = await film.open(PROJECT);
  const theirs = await film.open(PROJECT);
  const elsewhere = await film.open('second');
  // Held from here on, so that two events gather whose order the test can turn round.
  mine.feed.isHeld = true;
  move(theirs.store, 'a', 11);
  await theirs.store.flushPendingChanges();
  add(elsewhere.store, textNode('far'));
  await elsewhere.store.flushPendingChanges();

  // The later event comes first. It belongs to the second canvas but carries the higher revision
  // of the project, so a store that compared only that number would drop the news about card a as
  // outdated.
  for (const event of mine.feed.held.toReversed()) mine.feed.tell(event);
  mine.feed.isHeld = false;
  assert.equal(xOf(mine.store.getDocument(), 'a'), 11);
  move(mine.store, 'b', 7);
  await mine.store.flushPendingChanges();
  // Had the window missed the move of a, its write would have failed or put 0 back. Both 11 and 7
  // show that it wrote on the right basis.
  const stored = (await film.manager.openProject(PROJECT, { canvasId: PROJECT })).document;
  assert.deepEqual([xOf(stored, 'a'), xOf(stored, 'b')], [11, 7]);
});

test('asking again for the open canvas costs nobody an edit whose news is still on its way', async (context) => {
  const film = await project(context, canvas(textNode('a')));
  await film.manager.createCanvas(PROJECT, { canvasId: 'second' });
  const mine = await film.open(PROJECT);
  const theirs = await film.open(PROJECT);
  const elsewhere = await film.open('second');
  mine.feed.isHeld = true;
  move(theirs.store, 'a', 11);
  await theirs.store.flushPendingChanges();
  add(elsewhere.store, textNode('far'));
  await elsewhere.store.flushPendingChanges();
  // Only the news of the second canvas get through. The window now knows a project revision beyond
  // the move of a without having seen that move.
  for (const event of mine.feed.held) if (event.canvasId === 'second') mine.feed.tell(event);

  const opened = await film.manager.openCanvas(PROJECT, { canvasId: PROJECT, activate: true });
  const payload = { expectedCanvasRevision: opened.canvasRevision };
  const intent = { action: 'canvas.open', summary: '打开画布', payload };
  // The document brings a at 11, although its revision is no newer than what the window has heard
  // of. It must still be taken over, and the activation stored after it must not write 0 back.
  mine.store.loadDocument({ ...opened.document, canonicalCanvasId: PROJECT }, intent, opened.revision);
  await mine.store.flushPendingChanges();
  const stored = (await film.manager.openProject(PROJECT, { canvasId: PROJECT })).document;
  assert.deepEqual([xOf(stored, 'a'), xOf(mine.store.getDocument(), 'a')], [11, 11]);
});

test('asking again for the open canvas during an import keeps what others changed meanwhile', async (context) => {
  const film = await project(context, canvas(textNode('a')));
  const mine = await film.open(PROJECT);
  const theirs = await film.open(PROJECT);
  // Two promises fix the order: begun resolves once the import runs inside the store, and ended
  // keeps it there until the other window's edit and the second opening are done.
  const [begun, ended] = [Promise.withResolvers<void>(), Promise.withResolvers<void>()];
  const imported = mine.store.writeInStore!(async () => {
    begun.resolve();
    await ended.promise;
    return { ok: true, ...copyOf(await film.manager.openProject(PROJECT, { canvasId: PROJECT })) };
  });
  await begun.promise;
  move(theirs.store, 'a', 11);
  await theirs.store.flushPendingChanges();

  const opened = await film.manager.openCanvas(PROJECT, { canvasId: PROJECT, activate: true });
  const payload = { expectedCanvasRevision: opened.canvasRevision };
  const intent = { action: 'canvas.open', summary: '打开画布', payload };
  // Opens the same canvas again in the middle of the import. The document has the other window's
  // 11, which neither this load nor the import's later answer may turn back to 0.
  mine.store.loadDocument({ ...opened.document, canonicalCanvasId: PROJECT }, intent, opened.revision);
  await mine.store.flushPendingChanges();
  ended.resolve();
  await imported;
  const stored = (await film.manager.openProject(PROJECT, { canvasId: PROJECT })).document;
  assert.deepEqual([xOf(stored, 'a'), xOf(mine.store.getDocument(), 'a')], [11, 11]);
});

// Compares two openings of the canvas that is already open: one after an edit elsewhere, one after
// an edit by another window on this canvas. Only the second may be announced.
test('a canvas that is opened again tells as news only what others did', async (context) => {
  const page = new EventTarget();
  // The notices are events of the window, so one has to be there before the store is used.
  Object.assign(globalThis, { window: page });
  context.after(() => Reflect.deleteProperty(globalThis, 'window'));
  const news: unknown[] = [];
  page.addEventListener(SAVE_RECEIPT_EVENT, (event) => news.push((event as CustomEvent).detail.message));
  const film = await project(context, canvas(textNode('a')));
  await film.manager.createCanvas(PROJECT, { canvasId: 'second' });
  const sourcePath = join(mkdtempSync(join(tmpdir(), 'fabrio-picture-')), 'sky.png');
  context.after(() => rmSync(dirname(sourcePath), { recursive: true }));
  writeFileSync(sourcePath, 'picture');
  const { revision: expectedRevision } = await film.manager.openProject(PROJECT);
  const picture = { kind: 'image', sourcePath, assetId: 'asset:sky', nodeId: 'sky' } as const;
  // Puts a picture on the canvas before any window opens it, so the document has a node with a
  // content version that a second reading could mistake for a change.
  await film.manager.importAsset(PROJECT, { ...picture, forceCopy: true, expectedRevision });
  const mine = await film.open(PROJECT);
  const theirs = await film.open(PROJECT);
  const elsewhere = await film.open('second');
  mine.feed.isHeld = true;
  const openAgain = async () => {
    const opened = await film.manager.openCanvas(PROJECT, { canvasId: PROJECT, activate: true });
    const payload = { expectedCanvasRevision: opened.canvasRevision };
    const intent = { action: 'canvas.open', summary: '打开画布', payload };
    // Cleared right before the load and copied right after it, so the answer has only what the
    // load itself announced.
    news.length = 0;
    mine.store.loadDocument(opened.document, intent, opened.revision);
    return [...news];
  };
  add(elsewhere.store, textNode('far'));
  await elsewhere.store.flushPendingChanges();
  // The other canvas raised the project's revision, but this canvas is the same as before: no
  // news.
  assert.deepEqual(await openAgain(), []);
  assert.equal(nodeOf(mine.store.getDocument(), 'sky').data.contentVersion, 1);
  await mine.store.flushPendingChanges();
  move(theirs.store, 'a', 11);
  await theirs.store.flushPendingChanges();
  // The held feed kept the move of card a from this window, so the opening is the first it hears
  // of it, and it says so once.
  assert.deepEqual(await openAgain(), ['当前画布已同步内容更新']);
});

test('files that are still coming in when another canvas is opened stay on theirs', async () => {
  const asked: unknown[] = [];
  // The only node is named after the canvas, so the id of the first node tells which canvas the
  // store shows.
  const open = ({ canvasId }: { canvasId: string }) => ({
    document: canvas(textNode(canvasId)),
    revision: 1,
  });
  const backend = testBackend({
    runtimeKind: 'web-local-backend',
    projectOpen: async (request: { canvasId: string }) => open(request),
    async projectImportWebFiles({ canvasId, items }: { canvasId: string; items: unknown[] }) {
      asked.push([canvasId, items.length]);
      // The other canvas is opened while the first batch is still being answered. The variable
      // store is declared further down, which works because this runs only once files are
      // imported.
      if (asked.length === 1) await store.open('two');
      // Each answer raises the revision by one, to 2 and then 3, and brings the document of the
      // canvas that was asked for.
      return { ok: true, placements: [], ...open({ canvasId }), revision: 1 + asked.length };
    },
  });
  const store = createCanvasStore({ projectId: PROJECT, backend });
  await store.open('one');
  // One more than fits into a batch: 31 files make a batch of 30 and one of 1, so a second request
  // leaves after the switch.
  const files = Array.from({ length: 31 }, (_, index) => new File(['x'], `${index}.png`));
  await store.importFiles!(filesAt(files, { x: 0, y: 0 }));
  store.dispose();
  // Both batches name canvas one, although the store showed two by the time the second was sent.
  assert.deepEqual(asked, [
    ['one', 30],
    ['one', 1],
  ]);
  // The late answers did not replace the document of canvas two, but their revision counts for the
  // whole project: the store knows 3.
  assert.deepEqual([store.getDocument().nodes[0]!.id, store.getState().projectRevision], ['two', 3]);
});

test('a contradiction that comes to light while a canvas is opened again overwrites nothing', async (context) => {
  const film = await project(context, canvas(textNode('a'), textNode('b')));
  const mine = await film.open(PROJECT);
  const theirs = await film.open(PROJECT);
  mine.feed.isHeld = true;
  // Keeps both the opening and the move from being stored, so they are still waiting when the
  // other window changes the same card.
  mine.fault.error = new Error('ENOSPC');
  const opened = await film.manager.openCanvas(PROJECT, { canvasId: PROJECT, activate: true });
  const payload = { expectedCanvasRevision: opened.canvasRevision };
  const intent = { action: 'canvas.open', summary: '打开画布', payload };
  mine.store.loadDocument({ ...opened.document, canonicalCanvasId: PROJECT }, intent, opened.revision);
  move(mine.store, 'a', 10);
  move(theirs.store, 'a', 50);
  setData(theirs.store, 'b', { title: '他人' });
  await theirs.store.flushPendingChanges();
  mine.fault.error = undefined;
  const stored = async () => {
    const { document } = await film.manager.openProject(PROJECT, { canvasId: PROJECT });
    return [xOf(document, 'a'), nodeOf(document, 'b').data.title];
  };
  // Nobody asks for a save here. The store tries again by itself once the error is gone, and that
  // attempt finds 50 where its own move says 10.
  await until(() => mine.store.getState().status === 'conflict');
  // The retry on its own must store nothing of the contested card. Only the saving that follows
  // puts 10 there, and it leaves the other's title of b alone.
  assert.deepEqual(await stored(), [50, '他人']);
  await mine.store.retryCanvasSave();
  assert.deepEqual(await stored(), [10, '他人']);
});

test('a canvas that is opened becomes the active one, and keeps its own edits', async (context) => {
  const film = await project(context, canvas(textNode('a')));
  await film.manager.createCanvas(PROJECT, { canvasId: 'second' });
  const { store } = await film.open();
  move(store, 'a', 5);
  await store.flushPendingChanges();
  const opened = await film.manager.openCanvas(PROJECT, { canvasId: 'second', activate: true });
  const payload = { expectedCanvasRevision: opened.canvasRevision };
  // Opened with an intent, so the store not only shows the canvas but also has to tell the project
  // that it is the active one now.
  store.loadDocument(
    opened.document,
    { action: 'canvas.open', summary: '打开画布', payload },
    opened.revision,
  );
  add(store, textNode('far'));
  store.setSelection(['far']);
  // Asked for twice, it is read before the edit and shown after it.
  store.loadDocument(
    opened.document,
    { action: 'canvas.open', summary: '打开画布', payload },
    opened.revision,
  );
  // The second load brings a document without the new card. Its selection survives only if the
  // card does, since the unsaved edit is put back on top.
  assert.deepEqual(store.getSelection(), ['far']);
  await store.flushPendingChanges();
  assert.deepEqual([store.canvasId, store.getState().status], ['second', 'ready']);
  assert.equal((await film.manager.listCanvases(PROJECT)).currentCanvasId, 'second');
  film.restart();
  // Opened without an id, so the project decides: it answers the second canvas, which shows that
  // the activation was stored and not just shown.
  const { store: again } = await film.open();
  assert.deepEqual(
    again.getDocument().nodes.map(({ id }) => id),
    ['far'],
  );
  assert.equal(xOf((await film.open(PROJECT)).store.getDocument(), 'a'), 5);
});

test('an edit that could not be written stays, is told, and is stored once that works', async (context) => {
  const film = await project(context, canvas(textNode('a')));
  const { store, fault } = await film.open();
  fault.error = new Error('SQLITE_READONLY: attempt to write a readonly database');
  move(store, 'a', 10);
  // The flush reports the failure to its caller, and the state reports it to the views, with the
  // edit still at 10 in the working copy.
  await assert.rejects(store.flushPendingChanges());
  const { status, failure } = store.getState();
  assert.deepEqual(
    [status, messageFor(failure?.reason, 'zh'), xOf(store.getDocument(), 'a')],
    ['error', '项目目录无法写入，画布修改仍保留。恢复写入权限后可再次保存。', 10],
  );
  fault.error = undefined;
  // No save is asked for: the store's own retry brings the status back to ready once writing
  // works.
  await until(() => store.getState().status === 'ready');
  assert.equal(xOf((await film.manager.openProject(PROJECT)).document, 'a'), 10);
  await store.flushPendingChanges();
});

test('an edit whose answer was lost does not contradict the next one', async (context) => {
  const film = await project(context, canvas(textNode('a')));
  const { store, feed, fault } = await film.open();
  // Without news the window can't learn from the feed that its first text was stored after all.
  feed.isHeld = true;
  fault.losesAnswers = true;
  setData(store, 'a', { text: '第' });
  // The manager stored the first text, but the window sees only a failed request and keeps the
  // step as unsaved.
  await assert.rejects(store.flushPendingChanges());
  setData(store, 'a', { text: '第一场' });
  fault.losesAnswers = false;
  // The store now has a text that this window takes for unsaved. It has to recognise it as its
  // own, or the longer text would look like a second, different change of the same field and end
  // in a conflict.
  await store.flushPendingChanges();
  assert.equal(store.getState().status, 'ready');
  assert.equal(nodeOf((await film.manager.openProject(PROJECT)).document, 'a').data.text, '第一场');
});

/**
 * Writes through the manager directly, past the window's calls and faults, as a service beside the
 * canvas would. The windows hear of it by the feed.
 */
const writeText = async (film: Project, nodeId: string, text: string) => {
  const payload = { documentId: `text-document:${nodeId}`, nodeId, text, nodeData: { status: 'ready' } };
  return copyOf(await film.manager.writeTextDocument(PROJECT, payload));
};

test('a text that is stored contradicts nothing that its window did meanwhile', async (context) => {
  // Its size follows the text.
  const film = await project(context, canvas({ ...textNode('a'), sizeMode: 'auto' }));
  const { store, fault, calls } = await film.open();
  const { promise, resolve } = Promise.withResolvers<void>();
  // Holds back the answer of the move after it was stored, which leaves time for a text and a
  // resize while the window still waits.
  fault.isLate = promise;
  move(store, 'a', 10);
  const written = store.flushPendingChanges();
  // Goes on only once the write has really left, so the text and the resize come after it.
  await until(() => calls.includes('write'));
  // Runs as the window's own edit: the height that follows from the new text must not count as
  // somebody else's change against the resize.
  const stored = store.storing(() => writeText(film, 'a', 'words\n'.repeat(20)));
  const rect = { x: 20, y: 0, width: 90, height: 90 };
  store.updateCanvas((document) => resizeCanvasNode(document, 'a', rect), { ...MOVE, payload: {} });
  await settled();
  resolve();
  await Promise.all([written, stored]);
  assert.equal(store.getState().status, 'ready');
  await store.flushPendingChanges();
  const { position, size, data } = nodeOf((await film.manager.openProject(PROJECT)).document, 'a');
  // The resize came last and has its x of 20 and width of 90, and the text is whole: 20 lines of 6
  // characters are 120.
  assert.deepEqual([position.x, size.width, String(data.text).length], [20, 90, 120]);
});

test('a node that one window moves and another writes in gets both', async (context) => {
  const film = await project(context, canvas({ ...textNode('a'), sizeMode: 'auto' }));
  const { store, feed } = await film.open();
  feed.isHeld = true;
  await writeText(film, 'a', 'words\n'.repeat(20));
  move(store, 'a', 10);
  // The text arrives when the move is already in the working copy. Both concern the same node, but
  // different parts of it, so the status stays ready.
  for (const event of feed.held) feed.tell(event);
  assert.equal(store.getState().status, 'ready');
  await store.flushPendingChanges();
  const { position, data } = nodeOf((await film.manager.openProject(PROJECT)).document, 'a');
  assert.deepEqual([position.x, String(data.text).length], [10, 120]);
});

test('two windows that move different cards of one group both go on saving', async (context) => {
  const group = { ...textNode('g'), type: 'group', data: { title: '分组', color: 'blue' } };
  const cards = ['b', 'c'].map((id) => ({ ...textNode(id), parentId: 'g' }));
  // Fitted before it is stored, so the frame matches its cards from the beginning and a later
  // change of it comes from a move alone.
  const film = await project(context, fitGroupsToChildren(canvas(group, ...cards)));
  const windows = [await film.open(), await film.open()] as const;
  // Each move also changes the frame of the group, so both windows write different sizes of the
  // same node. The frame follows from the cards and must not count as a contradiction.
  const moveCard = ({ store }: Window_, id: string, dx: number) =>
    store.updateCanvas((document) => fitGroupsToChildren(moveCanvasNodes(document, [id], dx, 0)), MOVE);
  moveCard(windows[0], 'b', -100);
  moveCard(windows[1], 'c', 150);
  // Each window saves twice: the second round lets the first window take in what the other one
  // stored after it.
  for (const { store } of [...windows, ...windows]) await store.flushPendingChanges();
  setData(windows[1].store, 'c', { title: '远景' });
  await windows[1].store.flushPendingChanges();
  await settled();
  const { document } = await film.manager.openProject(PROJECT);
  assert.deepEqual(
    [xOf(document, 'b'), xOf(document, 'c'), nodeOf(document, 'c').data.title],
    [-100, 150, '远景'],
  );
  // Compared by identity: fitting answers the document itself when no frame has to change. A frame
  // that held only one window's card would come back as a new document.
  assert.equal(fitGroupsToChildren(document), document, 'the frame holds both');
  for (const { store } of windows) assert.ok(sameCanvasDocument(store.getDocument(), document));
});

test('edits reach the canvas that they were made on, however it was left', async (context) => {
  const film = await project(context, canvas(textNode('a')));
  await film.manager.createCanvas(PROJECT, { canvasId: 'second' });
  const { store, fault } = await film.open(PROJECT);
  // Reads from the store and not from the window, which shows another canvas by then.
  const storedX = async () =>
    xOf((await film.manager.openProject(PROJECT, { canvasId: PROJECT })).document, 'a');
  const waitFor = async (x: number) => {
    // Stops after 100 tries and then compares once more, so a failure names the position that was
    // found.
    for (let tries = 0; tries < 100 && (await storedX()) !== x; tries += 1) await settled();
    assert.equal(await storedX(), x);
  };
  const opened = await film.manager.openCanvas(PROJECT, { canvasId: 'second', activate: true });
  // Not saved when the canvas is left: the load that follows must not drop it or write it to the
  // second canvas.
  move(store, 'a', 5);
  const payload = { expectedCanvasRevision: opened.canvasRevision };
  const intent = { action: 'canvas.open', summary: '打开画布', payload };
  store.loadDocument({ ...opened.document, canonicalCanvasId: 'second' }, intent, opened.revision);
  await waitFor(5);
  assert.deepEqual([store.canvasId, store.getDocument().nodes], ['second', []]);

  await store.flushPendingChanges();
  await store.open(PROJECT);
  fault.error = new Error('ENOSPC');
  move(store, 'a', 2);
  // The card stands at 5 + 2 = 7 on the screen only. The store is disposed with that edit unsaved,
  // and the 7 still arrives once writing works again.
  await assert.rejects(store.flushPendingChanges());
  store.dispose();
  fault.error = undefined;
  await waitFor(7);
});

test('cards of earlier versions come up to date on each canvas that is opened, and no undo brings them back', async (context) => {
  // A card of a type that is turned into a file card when its canvas is opened.
  const old = (id: string) => ({ ...textNode(id), type: 'clip_studio', data: { title: 'Teaser' } });
  const film = await project(context, canvas(old('first')));
  await film.manager.createCanvas(PROJECT, { canvasId: 'second' });
  const { revision: expectedRevision } = await film.manager.openProject(PROJECT);
  // The second canvas gets such a card as well, and is locked.
  const patch = [
    { op: 'replace' as const, path: '/nodes', value: [old('other')] },
    { op: 'add' as const, path: '/canvasLocked', value: true },
  ];
  const written = await film.manager.canonicalPatch(PROJECT, { canvasId: 'second', expectedRevision, patch });
  const moved = [{ op: 'replace' as const, path: '/nodes/0/position', value: { x: 50, y: 0 } }];
  // Moves the card while it still has the old type, so the history has a step whose earlier state
  // contains a card that is out of date.
  await film.manager.canonicalPatch(PROJECT, {
    canvasId: PROJECT,
    expectedRevision: written.ok ? written.revision : 0,
    patch: moved,
  });
  const { store } = await film.open(PROJECT);
  const typeOf = (id: string) => nodeOf(store.getDocument(), id).type;
  await store.flushPendingChanges();
  assert.deepEqual([typeOf('first'), xOf(store.getDocument(), 'first')], ['file', 50]);
  // Goes from 50 back to 0, to a state that was stored with the old type. The card must come back
  // as a file all the same.
  assert.equal(await store.undo(), true);
  assert.deepEqual([typeOf('first'), xOf(store.getDocument(), 'first')], ['file', 0]);
  // The change of type is no step of its own: after the move nothing is left to take back.
  assert.equal(await store.undo(), false);

  const opened = await film.manager.openCanvas(PROJECT, { canvasId: 'second', activate: true });
  const payload = { expectedCanvasRevision: opened.canvasRevision };
  const intent = { action: 'canvas.open', summary: '打开画布', payload };
  store.loadDocument({ ...opened.document, canonicalCanvasId: 'second' }, intent, opened.revision);
  assert.equal(typeOf('other'), 'clip_studio', 'on a locked canvas nothing changes');
  // Unlocking is what lets the card come up to date: no new opening is needed, and the new type is
  // stored too.
  store.updateCanvas((document) => ({ ...document, canvasLocked: false }), UPDATE);
  await store.flushPendingChanges();
  assert.equal(typeOf('other'), 'file');
  const stored = await film.manager.openProject(PROJECT, { canvasId: 'second' });
  assert.equal(nodeOf(stored.document, 'other').type, 'file');
});

test('edits that are lost with the canvas that was left are told', async (context) => {
  const film = await project(context, canvas(textNode('a')));
  const { store, fault, lost } = await film.open();
  // Never cleared in this test, so the last attempts of the disposed store can't succeed.
  fault.error = new Error('ENOSPC');
  move(store, 'a', 5);
  store.dispose();
  // Asks the registry and not the store, since that is where the unsaved edit of a disposed store
  // still has to show.
  const isDirty = () => persistenceParticipants().some(({ dirty }) => dirty?.());
  assert.equal(isDirty(), true);
  await until(() => lost.length > 0);
  assert.match(lost[0]!, /磁盘空间不足/);
  // Once the loss was told, nothing is waiting any more, so the edit must not go on counting as
  // unsaved.
  assert.equal(isDirty(), false);
});

test('two windows on a canvas that is not the active one agree as well', async (context) => {
  const film = await project(context, canvas(textNode('a')));
  await film.manager.createCanvas(PROJECT, { canvasId: 'second' });
  const one = await film.open('second');
  add(one.store, textNode('far'));
  await one.store.flushPendingChanges();
  const other = await film.open('second');
  // Makes the first canvas the active one, so a request that left out its canvas would now reach
  // the wrong document.
  await film.manager.openCanvas(PROJECT, { canvasId: PROJECT, activate: true });
  one.feed.isHeld = true;
  move(other.store, 'far', 4);
  await other.store.flushPendingChanges();
  // Made on a copy that lacks the other's move to 4. Both end up in the same node, since one
  // changed its place and the other its title.
  setData(one.store, 'far', { title: '远景' });
  await one.store.flushPendingChanges();
  const { document } = await film.manager.openProject(PROJECT, { canvasId: 'second' });
  assert.deepEqual([xOf(document, 'far'), nodeOf(document, 'far').data.title], [4, '远景']);
});

test('what a person works on stays the same object while another adds a node', async (context) => {
  const film = await project(context, canvas(textNode('a'), textNode('b')));
  const mine = await film.open();
  const agent = await film.open();
  setData(mine.store, 'a', { text: '正在写' });
  // Kept as the measure for identity: the nodes of this document are compared as objects below,
  // not by their values.
  const before = mine.store.getDocument();
  add(agent.store, textNode('c'));
  await agent.store.flushPendingChanges();
  await until(() => mine.store.getDocument().nodes.length === 3);
  for (const id of ['a', 'b']) {
    // Strict equality of objects. Card a has an unsaved text, so taking in the other's node has to
    // put that edit back without making a and b anew.
    assert.equal(nodeOf(mine.store.getDocument(), id), nodeOf(before, id));
  }
  await mine.store.flushPendingChanges();
  assert.equal(nodeOf((await film.manager.openProject(PROJECT)).document, 'a').data.text, '正在写');
});

test('three windows that edit at random, with late and mixed-up news, end on the stored canvas', async (context) => {
  const film = await project(
    context,
    canvas(...Array.from({ length: 8 }, (_, index) => textNode(`n${index}`))),
  );
  const windows = [await film.open(), await film.open(), await film.open()];
  // A fixed start, so each run draws the same numbers. What still differs between runs is the
  // timing.
  let seed = 7;
  // A linear congruential generator, from 0 up to but not including 1. The first draw turns 7 into
  // 1282168116, about 0.597, so with three windows the first pick is index 1.
  const random = () => {
    seed = (seed * 1103515245 + 12345) % 2 ** 31;
    return seed / 2 ** 31;
  };
  const pick = <Item>(items: readonly Item[]): Item => items[Math.floor(random() * items.length)]!;
  /** A window may have deleted all that it knows of. */
  const anyId = (store: CanvasStore) =>
    store.getDocument().nodes.length > 0 ? pick(store.getDocument().nodes).id : 'nobody';
  const deliver = ({ feed }: Window_) => {
    // Empties the held list before telling, so no event is delivered twice, and mixes the order by
    // a random comparison.
    for (const event of feed.held.splice(0).sort(() => random() - 0.5)) feed.tell(event);
  };
  // The edits use the store as a person would, with two exceptions: failed undos and flushes are
  // swallowed, since contradictions are expected on the way and only the end counts.
  const edits: ((store: CanvasStore, id: string) => unknown)[] = [
    (store, id) => move(store, id, Math.ceil(random() * 50)),
    (store, id) => setData(store, id, { text: String(random()) }),
    (store) => add(store, textNode(`x${seed}`)),
    (store, id) =>
      store.updateCanvas((document) => applyNodeChanges(document, [{ type: 'remove', id }]), {
        action: 'canvas.nodes.delete',
        summary: '删除画布节点',
      }),
    (store, id) => {
      // Both ids may be the same, or name no node at all: grouping has to bear that too.
      store.setSelection([id, anyId(store)]);
      store.groupSelectedNodes();
    },
    (store) => store.undo().catch(() => {}),
    (store) => store.flushPendingChanges().catch(() => {}),
  ];
  for (let round = 0; round < 120; round += 1) {
    const { store, feed } = pick(windows);
    // About half the time the news of the chosen window are held. They stay held until a later
    // round happens to deliver them, possibly long after newer ones came in directly.
    feed.isHeld = random() < 0.5;
    deliver(pick(windows));
    pick(edits)(store, anyId(store));
    // Edits are not awaited, so in most rounds the next one begins while earlier work is still
    // under way. Some rounds let it catch up.
    if (random() < 0.3) await settled();
  }
  // From here on nothing is held or left undelivered, or a window could not know all that it is
  // compared with.
  for (const window_ of windows) {
    window_.feed.isHeld = false;
    deliver(window_);
  }
  // Each window may find a contradiction in what the one before it settled.
  for (const { store } of [...windows, ...windows, ...windows])
    await store.flushPendingChanges().catch(() => {});
  await settled();
  // The stored canvas is the measure. All three windows must equal it and be ready, so neither a
  // lost edit on one side nor an unsettled conflict passes.
  const { document } = await film.manager.openProject(PROJECT, { canvasId: PROJECT });
  for (const { store } of windows) {
    assert.equal(store.getState().status, 'ready');
    assert.ok(sameCanvasDocument(store.getDocument(), document));
  }
});
