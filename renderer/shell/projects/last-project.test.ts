/*
 * Plays several starts of the application against fake windows to see which project each of them
 * begins with. A fake window draws only when drawFrame is called, and the clocks are mocked, so a
 * project can be drawn late, never, or left hanging at a chosen moment. What outlives a window
 * sits in the local storage, which a test hands from one window to the next.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { beginElsewhere, firstProject, rememberProject } from './last-project.ts';

/** A window; what it has stored for good is there for the next. */
function openWindow(localStorage = storage(), document = { hidden: false }) {
  const frames: (() => void)[] = [];
  const page = Object.assign(new EventTarget(), {
    document,
    location: { search: '' },
    sessionStorage: storage(),
    localStorage,
    requestAnimationFrame: (draw: () => void) => frames.push(draw),
  });
  // Empties the queue before it calls anything, so a frame asked for while drawing waits for the
  // next call. rememberProject nests two requests, hence two calls in the tests.
  const drawFrame = () => {
    for (const draw of frames.splice(0)) draw();
  };
  return { page: page as unknown as Window, drawFrame };
}

function storage() {
  const texts = new Map<string, string>();
  return {
    getItem: (key: string) => texts.get(key) ?? null,
    setItem: (key: string, text: string) => void texts.set(key, text),
    removeItem: (key: string) => void texts.delete(key),
  };
}

test('a start begins with the last project that could be drawn', (context) => {
  context.mock.timers.enable({ apis: ['setTimeout'] });
  let now = 0;
  context.mock.method(performance, 'now', () => now);
  const { page, drawFrame } = openWindow();
  const open = (projectId: string, isShown: boolean, drawnAfter?: number) => {
    rememberProject(page, projectId, () => isShown);
    if (drawnAfter === undefined) return firstProject(page);
    drawFrame();
    drawFrame();
    // The clock moves between the frames and the task that notes the drawing, so 60,000 ms exceed
    // the patience of 15,000 and nothing is stored, while 100 ms pass.
    now += drawnAfter;
    context.mock.timers.tick(0);
    return firstProject(page);
  };
  assert.equal(open('own', true, 100), 'own');
  assert.equal(open('left-at-once', false, 100), 'own');
  assert.equal(open('held-up-for-minutes', true, 60_000), 'own');
  assert.equal(open('never-drawn', true), 'own');
});

test('a project that was drawn and then held up its window until that was ended is not begun with for ever', (context) => {
  context.mock.timers.enable({ apis: ['setTimeout', 'Date'] });
  const kept = storage();
  const start = (document?: { hidden: boolean }) => {
    const { page, drawFrame } = openWindow(kept, document);
    const begunWith = firstProject(page);
    rememberProject(page, 'friend', () => true);
    drawFrame();
    drawFrame();
    context.mock.timers.tick(0);
    return { page, begunWith };
  };
  // Closing in order forgets the opening mark at once, without the five seconds of rest.
  start().page.dispatchEvent(new Event('pagehide'));
  context.mock.timers.setTime(60_000);
  // Closed in order, then come to rest, then ended by force, as its timers didn't run any more.
  assert.equal(start().begunWith, 'friend');
  // The rest of 5000 ms ends here and takes away the mark of 60,000; left in place, it would be
  // 60,000 ms old at the next start and turn it away from 'friend'.
  context.mock.timers.tick(5000);
  context.mock.timers.setTime(120_000);
  assert.equal(start().begunWith, 'friend');
  // Another window, at the same moment.
  assert.equal(firstProject(openWindow(kept).page), 'friend');
  context.mock.timers.reset();
  context.mock.timers.enable({ apis: ['Date'], now: 180_000 });
  // The mark 'friend 120000' was never forgotten and is 60,000 ms old, more than the 30,000 of a
  // moment, so the other project is chosen.
  assert.equal(firstProject(openWindow(kept).page), 'default');
  // That one may be the only project, and be held up as well.
  kept.setItem('quillion:active-project', 'default');
  kept.setItem('quillion:opening-project', 'default 0');
  assert.equal(firstProject(openWindow(kept).page), 'default-2');
});

test('from a window that has failed its user gets to another project, whichever was the last', () => {
  const { page } = openWindow();
  // Only the session storage knows 'friend'; it is asked before the local one.
  page.sessionStorage.setItem('quillion:active-project', 'friend');
  beginElsewhere(page);
  assert.equal(firstProject(page), 'default');
  beginElsewhere(page);
  assert.equal(firstProject(page), 'default-2');
  beginElsewhere(page);
  assert.equal(firstProject(page), 'default');
});
