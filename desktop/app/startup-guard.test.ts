/*
 * Drives the startup guard with a faked window: events are emitted by hand, the probe's answers
 * are scripted, and each address the page loads is kept in decoded form. The tests then look at
 * two things, how the startup promise settles and whether the failure page was loaded. They cover
 * failed starts, a replaced document, escaping and late console entries.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { AppWindow } from '../runtime/desktop-runtime.ts';
import { createEvents } from '../runtime/events.ts';
import type { PageEvents } from '../runtime/page.ts';
import { attachRendererStartupGuard, type StartupGuardOptions } from './startup-guard.ts';

const ready = { applicationReady: true, rootChildren: 1, bodyText: 'ready' };

/** A window whose page answers the probe as told. */
function start(
  probe: object | null,
  options: StartupGuardOptions = {},
  frame = { width: 8, height: 6 },
  answers: (() => Promise<unknown>)[] = [],
) {
  const events = createEvents<PageEvents>();
  const loaded: string[] = [];
  const page = {
    on: events.on,
    crashed: false,
    // Scripted answers are used up first, then the fixed probe. With null the promise never
    // settles, so only another event or the time limit can end the start.
    evaluate: () => answers.shift()?.() ?? (probe ? Promise.resolve(probe) : new Promise(() => {})),
    capture: async () => frame,
    load: async (address: string) => void loaded.push(decodeURIComponent(address)),
  };
  const window = { page, destroyed: false } as unknown as AppWindow;
  const startup = attachRendererStartupGuard(window, options);
  // The guard is already listening at this point; emitted any earlier, the event would be lost and
  // nothing would be probed.
  events.emit('dom-ready', undefined);
  return { events, loaded, startup };
}

test('each failure has its code, and the user reads it even when it can not be recorded', async () => {
  const record = () => {
    throw new Error('CRASH_ERROR_CODE_UNKNOWN');
  };
  const failures: [string, ReturnType<typeof start>][] = [
    ['E_RENDERER_STARTUP_TIMEOUT', start(null, { timeoutMs: 5, crashRecovery: { record } })],
    ['E_RENDERER_ROOT_EMPTY', start({ ...ready, bodyText: '' })],
    ['E_RENDERER_ROOT_EMPTY', start({ ...ready, rootChildren: 0 })],
    ['E_RENDERER_FRAME_EMPTY', start(ready, {}, { width: 0, height: 0 })],
  ];
  for (const [code, { startup, loaded }] of failures) {
    // The guard loads the failure page before it rejects, so the address is there to be checked
    // once this has passed.
    await assert.rejects(startup, { code });
    assert.match(loaded[0] ?? '', new RegExp(`Fabrio启动失败.*${code}`, 's'));
  }
});

test('a page that takes the place of the blank one is looked at anew', async () => {
  const { events, loaded, startup } = start(null, {}, undefined, [
    () => Promise.reject(new Error('Inspected target navigated or closed')),
    () => Promise.resolve(ready),
  ]);
  // Lets the first rejection arrive while its document is still the newest. Only the error's text
  // then tells the guard that the document was replaced and that it should go on waiting.
  await new Promise((resolve) => setTimeout(resolve));
  events.emit('dom-ready', undefined);
  assert.equal((await startup).applicationReady, true);
  assert.deepEqual(loaded, []);
});

test('the failure page shows markup as text, and stays away when nobody wants it', async () => {
  const broken = start(null);
  broken.events.emit('load-failed', { code: -102, text: '<b>&', address: 'x'.repeat(900) });
  await assert.rejects(broken.startup, { code: 'E_RENDERER_LOAD_-102' });
  // The text takes 4 characters and ": " takes 2, so 794 of the 900 remain within the limit of
  // 800, counted before escaping.
  assert.match(broken.loaded[0] ?? '', /<p>&lt;b&gt;&amp;: x{794}<\/p>/);
  const hidden = start({ ...ready, rootChildren: 0 }, { showFallback: false });
  // Without the page the promise still rejects, so the caller learns of the failure.
  await assert.rejects(hidden.startup);
  assert.deepEqual(hidden.loaded, []);
});

test('what the page logs later is still found in the result', async () => {
  const { events, startup } = start(ready);
  const { consoleErrors, frameSize } = await startup;
  assert.deepEqual(frameSize, { width: 8, height: 6 });
  // Level 1 is below the threshold of 2 and is not kept; the next entry is kept, cut from 900 to
  // 800 characters.
  events.emit('console', { level: 1, message: 'note', line: 1, source: '' });
  events.emit('console', { level: 2, message: 'w'.repeat(900), line: 1, source: '' });
  assert.deepEqual(
    consoleErrors.map(({ message }) => message.length),
    [800],
  );
});
