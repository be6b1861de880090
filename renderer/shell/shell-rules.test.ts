/*
 * Checks the small rules behind the shell one by one: layout widths, the stored sidebar width,
 * repeated loading, save toasts, free names and ids, project switching and preview tabs. The tests
 * share no state. Most call plain functions with values on both sides of a limit; the two loader
 * tests control by hand when a load ends.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { finding } from '../../config/contracts/failure.ts';
import { nextFreeName } from '../../config/contracts/values/free-name.ts';
import { SAVE_FAILURE_EVENT, SAVE_RECEIPT_EVENT } from '../model/saving/save-notices.ts';
import { resolveResponsiveLayout } from './layout/responsive-layout.ts';
import { createKeyedLoader } from './projects/keyed-loader.ts';
import { newCanvasId, newProjectId, nextCanvasName } from './projects/project-names.ts';
import { nextProjectIndex } from './projects/project-switcher-keys.ts';
import { createNavigationStorage } from './sidebar/sidebar-width.ts';
import { closeResourceTab, openResourceTab, type ResourceTabs } from './stage/resource-tabs.ts';
import { NO_SAVE_TOAST, saveToastAfter } from './stage/save-toast.ts';

test('the layout follows the width of the window', () => {
  // Each full row starts 561 above the sidebar's width: 272 gives 833. A preference of 500 gives
  // 921, which is 561 + 360, and 0 gives 781, which is 561 + 220, so the width is held between 220
  // and 360. A preference that is no number still gets a layout, and a window width that is none
  // falls to the narrowest mode.
  const rows: [viewport: number, preferred: number | undefined, mode: string, from: number][] = [
    [833, 272, 'full', 833],
    [832, 272, 'rail', 625],
    [624, 272, 'canvas-only', 320],
    [920, 500, 'rail', 625],
    [921, 500, 'full', 921],
    [781, 0, 'full', 781],
    [825, Number.NaN, 'full', 825],
    [Number.NaN, 272, 'canvas-only', 320],
  ];
  for (const [viewport, preferred, mode, from] of rows) {
    const layout = resolveResponsiveLayout(viewport, preferred);
    assert.deepEqual([layout.mode, layout.totalMinWidth], [mode, from], `${viewport} ${preferred}`);
  }
});

test('a stored sidebar width is taken only when it makes sense', () => {
  // Zero, negative, unreadable and absent values fall back to 272, while a positive number out of
  // range is moved to the nearer limit: 400 to 360, 100 to 220.
  const widths = ['0', '-5', 'abc', '400', '100', '300', null].map((stored) =>
    createNavigationStorage(() => ({ getItem: () => stored, setItem() {} })).readWidth(),
  );
  assert.deepEqual(widths, [272, 272, 272, 360, 220, 300, 272]);
});

test('a list asked for again while it loads comes from after that', async () => {
  // Each load's promise is kept here, so the test decides in which order they end.
  const loads: PromiseWithResolvers<string>[] = [];
  const stored: string[] = [];
  const loader = createKeyedLoader(
    () => {
      loads.push(Promise.withResolvers());
      return loads.at(-1)!.promise;
    },
    (_key, result) => stored.push(result),
  );
  const first = loader.request('film');
  // Asking again during a load gives back the same promise, which then settles only after the
  // second load.
  assert.equal(loader.request('film', true), first);
  loads[0]!.resolve('old');
  // Lets the pending promise callbacks run. The second load starts in them, so `loads[1]` doesn't
  // exist before.
  await new Promise((resolve) => setTimeout(resolve));
  loads[1]!.resolve('new');
  await first;
  assert.deepEqual(stored, ['new']);

  const dropped = loader.request('film', true);
  // With no keys retained, the running load belongs to nobody: its rejection must neither reach
  // the waiting caller nor store anything.
  loader.retain(new Set());
  loads[2]!.reject(new Error('too late to matter'));
  await dropped;
  assert.deepEqual(stored, ['new']);
});

test('a list asked for again at the moment it arrives is read again', async () => {
  let changes = 0;
  const stored: number[] = [];
  const loader = createKeyedLoader<number>(
    async () => changes,
    (_key, result) => {
      stored.push(result);
      // Only the first arrival asks again; without this guard the loader would be asked endlessly.
      if (changes > 0) return;
      changes += 1;
      void loader.request('film', true);
    },
  );
  await loader.request('film');
  await new Promise((resolve) => setTimeout(resolve));
  assert.deepEqual(stored, [0, 1]);
});

test('a failure to save is not covered by the next "saved"', () => {
  const shown = { projectId: 'film', canvasId: 'film' };
  const on = (before: typeof NO_SAVE_TOAST, type: string, detail: object, now: number) =>
    saveToastAfter(before, { type, detail: { projectId: 'film', ...detail } }, shown, now);
  const failed = on(NO_SAVE_TOAST, SAVE_FAILURE_EVENT, { message: 'disk full' }, 0);
  // Strict equality: the very same object comes back, so an ignored receipt changes nothing.
  assert.equal(on(failed, SAVE_RECEIPT_EVENT, {}, 100), failed);
  assert.equal(on(failed, SAVE_RECEIPT_EVENT, { canvasId: 'other', message: 'x' }, 100), failed);
  // A receipt with something to say does replace the failure, and after a minute a plain one does
  // too.
  assert.equal(on(failed, SAVE_RECEIPT_EVENT, { message: 'merged' }, 100).message, 'merged');
  assert.equal(on(failed, SAVE_RECEIPT_EVENT, {}, 60_000).failed, false);
  // What stands over the canvas already isn't said a second time on top of it.
  const trouble = finding('canvas_basis_changed');
  // The message is a copy of `trouble`, so the two must be compared by content, not identity.
  const notice = { type: SAVE_FAILURE_EVENT, detail: { projectId: 'film', message: { ...trouble } } };
  assert.equal(saveToastAfter(failed, notice, { ...shown, trouble }, 0), failed);
});

test('new names are free and new ids valid, also for the canvases of a project', () => {
  assert.equal(nextFreeName('片', ['片', '片 2', undefined]), '片 3');
  // The gap at 2 is filled; the number doesn't continue after the highest one.
  assert.equal(nextCanvasName(['画布1', '分镜', '画布3']), '画布2');
  // Titles without Latin letters, of 162 characters, with leading hyphens and empty. The canvas id
  // is built from the project id, and it too must stay within 64 characters and begin with a
  // letter or digit.
  for (const title of ['雨夜重逢', 'A very long title '.repeat(9), '--Ünïcode--', '']) {
    assert.match(newCanvasId(newProjectId(title)), /^[a-zA-Z0-9][a-zA-Z0-9_-]{0,63}$/);
  }
});

test('the switcher steps over projects that can not be opened', () => {
  const projects = [{}, { unavailable: true as const }, {}];
  // Index 1 is skipped, so a step forward from 0 lands on 2. A step back wraps round to 2 as well,
  // and -1, where none is chosen, leads to the first.
  assert.deepEqual(
    [nextProjectIndex(projects, 0, 1), nextProjectIndex(projects, 0, -1), nextProjectIndex(projects, -1, 1)],
    [2, 2, 0],
  );
  assert.equal(nextProjectIndex([{ unavailable: true }], 0, 1), -1);
});

test('closing the preview that shows leads to its neighbour', () => {
  const tab = (id: string) => ({ id, href: id, projectId: 'film', label: id, kind: 'text' as const });
  const open: ResourceTabs = { tabs: ['a', 'b', 'c'].map(tab), activeId: 'b' };
  // The right neighbour takes over, or the left one when the last tab closes. Closing a tab that
  // isn't active leaves the active one alone.
  assert.equal(closeResourceTab(open, 'b').activeId, 'c');
  assert.equal(closeResourceTab({ ...open, activeId: 'c' }, 'c').activeId, 'b');
  assert.equal(closeResourceTab(open, 'a').activeId, 'b');
  // Opening a tab that is already there only activates it; no second one is added.
  assert.deepEqual(openResourceTab(open, tab('a')), { ...open, activeId: 'a' });
});
