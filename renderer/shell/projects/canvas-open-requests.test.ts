/*
 * Checks how requests to open a canvas deal with unsaved edits, other projects and requests that
 * overtake each other. `openWindow` builds a window from an event target, a fake backend and a
 * state object that the host's callbacks read and write; the tests dispatch the event and look at
 * that state. Saving goes through the real `createSaveBeforeLeaving`, with a save that can fail
 * and a fixed answer for the user.
 */
import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import { testBackend } from '../../backend/test-backend.ts';
import { createCanvasOpenRequests } from './canvas-open-requests.ts';
import { isCancelled } from './project-failure.ts';
import { createSaveBeforeLeaving } from './save-before-leaving.ts';

/**
 * The timer fires after the promise callbacks that are already queued, so chains of resolved
 * promises can run on before it.
 */
const settle = () => new Promise((resolve) => setTimeout(resolve));

/** A window on project A, whose edits are `unsaved` until a save succeeds. */
function openWindow(context: TestContext, { storeFails = false, leaves = false } = {}) {
  const page = new EventTarget();
  // Has to come before the requests are created, as they add their listener to `window` at once.
  Object.assign(globalThis, { window: page });
  const state = { active: 'A', shown: 'A', unsaved: 'typed in A', errors: [] as unknown[], questions: 0 };
  const saved: string[] = [];
  const save = async () => {
    await settle();
    if (storeFails) throw new Error('disk full');
    if (state.unsaved) saved.push(state.unsaved);
    state.unsaved = '';
  };
  const requests = createCanvasOpenRequests({
    backend: () =>
      testBackend({
        async projectCanvasOpen({ canvasId }: { canvasId: string }) {
          // Stands for typing during the opening. The first save is over by then, so only a second
          // one can catch this text.
          state.unsaved = storeFails ? state.unsaved : 'typed while it opened';
          return { canvasId, document: { title: canvasId, nodes: [], edges: [] } };
        },
      }),
    activeProjectId: () => state.active,
    setActiveProjectId: (projectId) => {
      state.active = projectId;
    },
    projects: () => [{ projectId: 'A' }, { projectId: 'B' }],
    shownCanvasId: () => state.shown,
    isProjectReady: () => true,
    loadDocument: ({ title }) => {
      state.shown = title!;
    },
    saveBeforeLeaving: createSaveBeforeLeaving(save, async () => {
      state.questions += 1;
      return leaves;
    }),
    notifyError: (error) => state.errors.push(error),
  });
  context.after(() => {
    requests.dispose();
    Reflect.deleteProperty(globalThis, 'window');
  });
  const ask = async (projectId: string, canvasId: string, instead?: string) => {
    const detail = { projectId, canvasId, instead };
    page.dispatchEvent(new CustomEvent('quillion:canvas-open', { detail }));
    // Several turns, because one request can save twice and each save waits for a timer of its
    // own.
    for (let turn = 0; turn < 5; turn += 1) await settle();
  };
  return { state, saved, ask };
}

test('a canvas is left when all that was written on it is saved', async (t) => {
  const { state, saved, ask } = openWindow(t);
  await ask('A', 'A-c2');
  assert.deepEqual(saved, ['typed in A', 'typed while it opened']);
  assert.equal(state.shown, 'A-c2');
});

test('a canvas without a project is opened although no list names where it stands', async (t) => {
  const { state, ask } = openWindow(t);
  await ask('C', 'C-c2');
  // The list of projects names neither C nor `ungrouped`, yet only C is turned away.
  assert.equal(state.active, 'A');
  await ask('ungrouped', 'ungrouped-c2');
  assert.equal(state.active, 'ungrouped');
});

test('who is on the way from a deleted canvas to another one arrives there', async (t) => {
  const { state, ask } = openWindow(t);
  await ask('A', 'A-deleted');
  // Both events are dispatched before either is worked on. The first brings A-c2 into sight; the
  // second wanted to replace A-deleted, finds another canvas there and does nothing.
  await Promise.all([ask('A', 'A-c2'), ask('A', 'A', 'A-deleted')]);
  assert.equal(state.shown, 'A-c2');
  await ask('A', 'A', 'A-c2');
  assert.equal(state.shown, 'A');
});

test('the user stays with what can not be saved', async (t) => {
  const { state, ask } = openWindow(t, { storeFails: true });
  await ask('A', 'A-c2');
  await ask('B', 'B');
  // Opening within A and switching to B each ask once and go no further.
  assert.deepEqual([state.shown, state.active, state.questions], ['A', 'A', 2]);
  assert.ok(state.errors.every(isCancelled));
});

test('the user leaves what can not be saved, and is asked once', async (t) => {
  const { state, ask } = openWindow(t, { storeFails: true, leaves: true });
  await ask('A', 'A-c2');
  // A second save would follow the opening, but not once the user has chosen to leave without
  // saving, hence a single question.
  assert.deepEqual([state.shown, state.questions], ['A-c2', 1]);
  await ask('B', 'B');
  assert.equal(state.active, 'B');
});
