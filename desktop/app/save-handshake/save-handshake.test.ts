// The whole handshake over stand-ins for windows, store and dialogs, on a clock that the tests turn.
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { CHANNELS } from '../../../config/contracts/ipc-channels.ts';
import type {
  WorkspacePersistenceComplete,
  WorkspacePersistencePrepare,
} from '../../../config/contracts/window-persistence.ts';
import {
  createDesktopPersistenceLifecycle,
  type DesktopPersistenceLifecycle,
  type PersistenceLifecycleOptions,
  type SavingWindow,
} from './save-handshake.ts';

/**
 * `reply` adds the message's token itself and tells whether the lifecycle accepted the answer.
 */
type Answer = (message: WorkspacePersistencePrepare, reply: (answer: object) => boolean) => void;

/** A page that answers as the workspace does. */
const saves =
  (dirty = false): Answer =>
  ({ phase }, reply) =>
    void reply(phase === 'inspect' ? { ok: true, dirty } : { ok: true });
/**
 * Leaves every message open, so a test that never turns the clock would hang if the lifecycle
 * waited for this page.
 */
const silent: Answer = () => {};
/** Tells what it holds, and never comes to an end with saving it. */
const stalls: Answer = ({ phase }, reply) => {
  if (phase === 'inspect') reply({ ok: true, dirty: true });
};

/**
 * Time stands still until a test calls `pass`. `openHost` spreads the clock into the options, so
 * the lifecycle sets its limits here and thirty seconds cost no real time.
 */
function openClock() {
  const timers = new Set<{ at: number; run: () => void }>();
  let now = 0;
  return {
    setTimer(run: () => void, ms: number) {
      const timer = { at: now + ms, run };
      timers.add(timer);
      return timer;
    },
    clearTimer: (timer: unknown) => void timers.delete(timer as { at: number; run: () => void }),
    waiting: () => timers.size,
    now: () => now,
    /** Runs the timers of the next milliseconds in their order. */
    async pass(ms: number) {
      const end = now + ms;
      // The set is read anew on each turn, because a callback, or a promise that it settles, may
      // set or clear timers within the same span. Settling first lets that happen before the next
      // timer is chosen.
      for (;;) {
        await settle();
        // The end itself counts: after `pass(4999)`, `pass(1)` runs a timer set at 0 for 5000. The
        // sort is stable, so timers for the same moment run in the order they were set.
        const [next] = [...timers].filter(({ at }) => at <= end).sort((a, b) => a.at - b.at);
        if (!next) break;
        timers.delete(next);
        // The clock stands at the timer's own moment while it runs, so a timer of 3000 set by one
        // due at 2000 falls at 5000, however long the span is.
        now = next.at;
        next.run();
      }
      now = end;
      await settle();
    },
  };
}

/**
 * `setImmediate` comes after the promise callbacks already queued and those they queue in turn, so
 * one settle lets a chain of resolved promises run out.
 */
const settle = () => new Promise((resolve) => setImmediate(resolve));

/**
 * The effects of the lifecycle go into the one list `steps`, so a test can compare their order.
 * What a test passes in `options` comes last and replaces an effect, which then leaves no step
 * unless it writes its own.
 */
function openHost(pages: Answer[], options: Partial<PersistenceLifecycleOptions> = {}) {
  const clock = openClock();
  const steps: string[] = [];
  const completed: (WorkspacePersistenceComplete & { window: number })[] = [];
  const codes: string[] = [];
  let lifecycle: DesktopPersistenceLifecycle;

  const windows: SavingWindow[] = [];
  const openWindow = (answer: Answer) => {
    // A destroyed window stays in the list, so no number is given twice and `windows[0]` is still
    // window 1 after its end.
    const id = windows.length + 1;
    const window = {
      id,
      destroyed: false,
      page: {
        destroyed: false,
        crashed: false,
        send(channel: string, payload: unknown) {
          // The outcome of an attempt wants no answer and is kept with the window's number.
          // Whatever comes on another channel is taken for a prepare message.
          if (channel === CHANNELS.persistenceComplete) {
            completed.push({ ...(payload as WorkspacePersistenceComplete), window: id });
            return;
          }
          const message = payload as WorkspacePersistencePrepare;
          answer(message, (more) => lifecycle.reply(window.page, { token: message.token, ...more }).accepted);
        },
        async reload() {
          steps.push(`reload ${id}`);
        },
      },
      close: () => window.destroy(),
      destroy() {
        // A second call adds no second `end`. Both flags are set before the lifecycle is told, so
        // it finds window and page already gone.
        if (window.destroyed) return;
        window.destroyed = true;
        window.page.destroyed = true;
        steps.push(`end ${id}`);
        lifecycle.forgetWindow(window);
      },
    };
    windows.push(window);
  };
  const note =
    <Result>(step: string, result?: Result) =>
    async () => {
      steps.push(step);
      return result;
    };
  lifecycle = createDesktopPersistenceLifecycle({
    windows: () => windows,
    drain: note('drain'),
    closeStore: note('close store'),
    abortStore: note('abort'),
    restoreStore: note('reopen store'),
    stopOwned: note('stop', []),
    afterCancelled: note('work on'),
    finalQuit: () => void steps.push('final'),
    markClean: () => void steps.push('clean'),
    relaunch: () => void steps.push('relaunch'),
    // Finalises at once, as if no window objected, which is why `final` follows `quit` directly.
    quit() {
      steps.push('quit');
      lifecycle.finalizeQuit();
    },
    async confirm(_window, dirty, unverified, purpose) {
      // Empty parts drop out: a dirty window that closes beside another gives `ask close dirty`,
      // while the last one, without a purpose, gives `ask dirty`.
      steps.push(['ask', purpose, dirty && 'dirty', unverified && 'unverified'].filter(Boolean).join(' '));
      return 'save';
    },
    async notify(_window, message) {
      steps.push(message);
      return 'cancel';
    },
    diagnostics: (code) => codes.push(code),
    ...clock,
    ...options,
  });
  for (const page of pages) openWindow(page);
  return { lifecycle, windows, steps, completed, codes, clock, openWindow };
}

/**
 * `clean` is written only when the exit was committed as complete, so a list that stops at `final`
 * shows an incomplete one.
 */
const CLEAN_EXIT = ['drain', 'close store', 'stop', 'end 1', 'quit', 'final', 'clean'];

test('closing the only window saves, closes the store and ends the application cleanly, in this order', async () => {
  const { lifecycle, windows, steps, completed, clock } = openHost([saves(true)]);
  // Both requests are made before either is awaited. The second finds an attempt with the same
  // owner, window 1, and shares its result, so the user is asked once.
  const clicks = [lifecycle.request(windows[0]), lifecycle.request(windows[0])];
  assert.deepEqual(await Promise.all(clicks), [{ closed: true }, { closed: true }]);
  assert.deepEqual(steps, ['ask dirty', ...CLEAN_EXIT]);
  assert.equal(completed[0]?.committed, true);
  assert.equal(clock.waiting(), 0);
});

test('one of two windows closes alone; the other one never notices', async () => {
  const { lifecycle, windows, steps } = openHost([saves(), silent]);
  const [closing, other] = windows;
  const closed = lifecycle.request(closing);
  // The attempt is still asking at this point, a state that refuses no page's call.
  assert.equal(await lifecycle.track('project:transact', () => 'written', other!.page), 'written');
  assert.deepEqual(await closed, { closed: true });
  // Nothing ends with it, so nothing is asked.
  assert.deepEqual(steps, ['end 1']);
  assert.deepEqual(lifecycle.snapshot(), {
    preparing: false,
    sealed: false,
    committed: false,
    operations: 0,
    requests: 0,
  });
});

test('a window with unsaved edits asks about itself, not about the application', async () => {
  const { lifecycle, windows, steps } = openHost([saves(true), silent]);
  assert.deepEqual(await lifecycle.request(windows[0]), { closed: true });
  assert.deepEqual(steps, ['ask close dirty', 'end 1']);
});

test('a page that never answers holds the exit for five seconds, then the application works on', async () => {
  const { lifecycle, windows, steps, clock, completed } = openHost([stalls]);
  const closed = lifecycle.request(windows[0]);
  // `stalls` answers the first question at once, so the five seconds run from the message to save,
  // at moment 0 of this clock.
  await clock.pass(4999);
  assert.deepEqual(steps, ['ask dirty']);
  await clock.pass(1);
  assert.deepEqual(await closed, { closed: false, error: '未收到窗口 1 的保存回执。' });
  assert.deepEqual(steps, ['ask dirty', '未收到窗口 1 的保存回执。', 'work on']);
  assert.equal(completed[0]?.committed, false);
  assert.equal(clock.waiting(), 0);
  assert.equal(await lifecycle.track('project:transact', () => 'written', windows[0]!.page), 'written');
});

test('progress gives the page more time, but only when the user could read it', async () => {
  const labels: [label: string, after: number, message: string][] = [
    ['画布写入', 30_000, '窗口 1 的画布写入未能在退出前确认完成。'],
    ['EACCES 写入', 5000, '未收到窗口 1 的保存回执。'],
  ];
  // The first label stretches the wait to 30 seconds and appears in the message. The one with an
  // error code in it earns nothing: 5 seconds, and the same message as for a page that stalls.
  for (const [waitingFor, after, message] of labels) {
    const { lifecycle, windows, clock } = openHost([(_, reply) => void reply({ waitingFor })], {
      confirm: undefined,
    });
    const closed = lifecycle.request(windows[0]);
    await clock.pass(after);
    assert.deepEqual(await closed, { closed: false, error: message });
    assert.equal(clock.now(), after);
  }
});

test('a page that says nothing about itself is asked to save all the same', async () => {
  const { lifecycle, windows, steps, clock } = openHost([silent]);
  lifecycle.request(windows[0]);
  // The first question is given up after two seconds, and the user hears `unverified` instead of
  // `dirty`. The request is not awaited, since the silent page leaves the save open as well.
  await clock.pass(2000);
  assert.deepEqual(steps, ['ask unverified']);
});

test('only the page that was asked can answer for its window', async () => {
  let token = '';
  const page: Answer = (message) => {
    token = message.token;
  };
  const { lifecycle, windows } = openHost([page, silent]);
  lifecycle.request(windows[0]);
  await settle();
  // The token alone is not enough: window 2 is refused with the right one. The answer from window
  // 1 uses it up, so the same answer again is refused too.
  assert.deepEqual(lifecycle.reply(windows[1]!.page, { token, ok: true }), { accepted: false });
  assert.deepEqual(lifecycle.reply(windows[0]!.page, { token, ok: true }), { accepted: true });
  assert.deepEqual(lifecycle.reply(windows[0]!.page, { token, ok: true }), { accepted: false });
});

test('a write that fails while the application closes does not count as saved', async () => {
  const write = Promise.withResolvers<void>();
  const { lifecycle, windows, steps } = openHost([saves()]);
  const written = lifecycle.track('project:canonical-patch', () => write.promise, windows[0]!.page);
  const closed = lifecycle.request(windows[0]);
  await settle();
  await settle();
  // The page says that it holds nothing, yet the question says `dirty`, because a write is still
  // open. The drain has not begun either.
  assert.deepEqual(steps, ['ask dirty']);
  // The failure goes two ways: the caller of `track` gets the original error, and the attempt ends
  // without quitting although the page itself answered `ok`.
  write.reject(new Error('ENOSPC'));
  await assert.rejects(written, /ENOSPC/);
  assert.deepEqual(await closed, { closed: false, error: '未能确认窗口中的更改已保存。' });
  assert.ok(!steps.includes('quit'));
});

test('while a window saves it starts nothing new, and once it has saved it changes nothing', async () => {
  // Two brakes hold the attempt in turn: `finish` keeps the page's save open, so the state stays
  // `preparing`; then `drained` keeps the store's drain open, so it stays `sealed`.
  let finish = () => {};
  const drained = Promise.withResolvers<void>();
  const page: Answer = ({ phase }, reply) => {
    if (phase) reply({ ok: true, dirty: true });
    else finish = () => void reply({ ok: true });
  };
  const { lifecycle, windows } = openHost([page], { drain: () => drained.promise });
  const { page: sender } = windows[0]!;
  const calls = (channels: string[]) =>
    Promise.all(
      channels.map((channel) =>
        lifecycle.track(channel, () => 'runs', sender).catch((error: Error) => error.message),
      ),
    );
  const refusal = '窗口正在等待保存，请稍后重试。';
  const channels = [
    'project:transact',
    'window:close',
    'window:reload',
    'project:save-backup',
    'comfy-run:queue',
    'agent:reply-stream',
  ];
  const closed = lifecycle.request(windows[0]);
  await settle();
  // While the page saves, `project:transact` still runs; once the page has answered, it is refused
  // as well. `window:close` passes both times, as a control channel.
  assert.deepEqual(await calls(channels), ['runs', 'runs', refusal, refusal, refusal, refusal]);
  finish();
  await settle();
  assert.deepEqual(await calls(channels), [refusal, 'runs', refusal, refusal, refusal, refusal]);
  drained.resolve();
  assert.deepEqual(await closed, { closed: true });
});

test('a reload waits for the save but not for itself', async () => {
  const { lifecycle, windows, steps } = openHost([saves(true), silent]);
  const [window] = windows;
  // The reload is itself a tracked call of the page, and the attempt waits for such calls to
  // settle. If it counted this one, each would wait for the other and the test would hang.
  const reloaded = lifecycle.track('window:reload', () => lifecycle.requestReload(window), window!.page);
  assert.deepEqual(await reloaded, { reloaded: true, saved: true });
  assert.deepEqual(steps, ['ask reload dirty', 'reload 1']);

  const clean = openHost([saves()]);
  assert.deepEqual(await clean.lifecycle.requestReload(clean.windows[0]), { reloaded: true, saved: true });
  assert.deepEqual(clean.steps, ['reload 1']);
});

test('a window that opens while the application exits keeps it', async () => {
  const late: { open?: () => void } = {};
  const page: Answer = ({ phase }, reply) => {
    // The new window appears after the save has begun and before the first page answers. The clock
    // is never turned, so the exit is refused without waiting for the newcomer's silent page.
    if (!phase) late.open?.();
    reply({ ok: true, dirty: false });
  };
  const host = openHost([page]);
  late.open = () => host.openWindow(silent);
  assert.equal((await host.lifecycle.request(undefined, true)).closed, false);
  assert.ok(!host.steps.includes('close store'));
});

test('leaving without saving is bounded, and the next start learns of it', async () => {
  const never = () => new Promise<never>(() => {});
  const { lifecycle, windows, steps, codes, clock } = openHost([silent], {
    drain: never,
    stopOwned: never,
    confirm: async () => 'discard',
  });
  const closed = lifecycle.request(windows[0]);
  // 2000 for the page that does not say what it holds, then 3000 for leaving. `drain` and
  // `stopOwned` both hang, and both must be given up within the same 3000.
  await clock.pass(2000 + 3000);
  assert.deepEqual(await closed, { closed: true, saved: false });
  // There is no `close store`, as the drain never ended, and no `clean`, as the exit is not
  // complete.
  assert.deepEqual(steps, ['abort', 'end 1', 'quit', 'final']);
  assert.deepEqual(codes.sort(), [
    'PROJECT_INCOMPLETE_EXIT_STOP_FAILED',
    'PROJECT_INCOMPLETE_EXIT_STORE_FAILED',
  ]);
});

test('a session that ends under the application takes it along, with all that could be saved', async () => {
  const unseen = async () => Promise.reject(new Error('no display'));
  const { lifecycle, windows, steps } = openHost([silent], { confirm: unseen, notify: unseen });
  const closed = lifecycle.request(undefined, true);
  await settle();
  // The window goes while its page still owes an answer. The processes then stop before the store
  // drains, the reverse of `CLEAN_EXIT`, and `clean` is missing.
  windows[0]!.destroy();
  assert.deepEqual(await closed, { closed: true, saved: false });
  assert.deepEqual(steps, ['end 1', 'stop', 'drain', 'close store', 'quit', 'final']);

  // A question that goes with its window is no refusal.
  const asked = openHost([saves(true)], {
    async confirm() {
      asked.windows[0]!.destroy();
      return 'cancel';
    },
  });
  assert.deepEqual(await asked.lifecycle.request(undefined, true), { closed: true, saved: false });
  assert.ok(asked.steps.includes('close store'));

  // With the window still there, whoever sees it can ask again.
  const seen = openHost([saves(true)], { confirm: unseen, notify: unseen });
  assert.equal((await seen.lifecycle.request(undefined, true)).closed, false);
});

test('when the system ends the application, a question that nobody answers holds up nothing', async () => {
  const never = () => new Promise<never>(() => {});
  const { lifecycle, steps } = openHost([saves(true)], { confirm: never });
  const declined = lifecycle.request(undefined, true);
  await settle();
  // The order answers the open question with `cancel`, which ends the first attempt unclosed. Its
  // owner `order` differs from `app`, so it waits for that end and then runs an attempt of its
  // own.
  assert.deepEqual(await lifecycle.requestOrdered(), { closed: true });
  assert.deepEqual(steps, CLEAN_EXIT);
  assert.equal((await declined).closed, false);

  const hanging = openHost([silent], { confirm: never, notify: never });
  const ended = hanging.lifecycle.requestOrdered();
  // Here the page hangs too. After five seconds the exit goes on without its save, and therefore
  // without `clean`.
  await hanging.clock.pass(5000);
  assert.deepEqual(await ended, { closed: true, saved: false });
  assert.deepEqual(hanging.steps, ['stop', 'drain', 'close store', 'end 1', 'quit', 'final']);
});

test('processes that do not stop keep an update out, but not a quit', async () => {
  const stopOwned = async () => [{ errorCode: 'TERMINATION_FAILED' }];
  const quitting = openHost([saves()], { stopOwned });
  assert.deepEqual(await quitting.lifecycle.request(undefined, true), { closed: true });
  assert.ok(!quitting.steps.includes('clean'));

  // `notify` would answer `exit`, so it is not the user who keeps the update out.
  const updating = openHost([saves()], { stopOwned, notify: async () => 'exit' });
  const error = '未能确认本应用管理的后台进程已停止。';
  assert.deepEqual(await updating.lifecycle.requestUpdate(), { closed: false, error });
  assert.deepEqual(updating.steps.slice(-3), ['abort', 'reopen store', 'work on']);
  assert.equal(updating.lifecycle.isUpdateCommitted(), false);
  assert.equal(updating.windows[0]!.destroyed, false);
});

test('a restart does not wait for the window whose page has crashed', async () => {
  const { lifecycle, windows, steps } = openHost([silent, saves()]);
  // The page is silent as well, and the clock stands still, so the restart can finish only by
  // passing it over. The missing `clean` shows that such an exit does not count as complete.
  Object.assign(windows[0]!.page, { crashed: true });
  assert.deepEqual(await lifecycle.requestRestart(windows[0]), { closed: true });
  assert.deepEqual(steps, [
    'ask',
    'drain',
    'close store',
    'stop',
    'relaunch',
    'end 1',
    'end 2',
    'quit',
    'final',
  ]);
});

test('an exit that a window refuses at the last moment is taken back whole', async () => {
  // `splice(0)` hands out the list and empties it: the first exit meets a process that does not
  // stop, the second gets an empty list and can be complete.
  const states = [{ errorCode: 'TERMINATION_FAILED' }];
  const { lifecycle, windows, steps, completed } = openHost([saves()], {
    confirm: undefined,
    // Leaves the exit committed but not finalised. From `finalised` no `take-back` leads anywhere,
    // so the refusal below would come too late.
    quit() {},
    stopOwned: () => states.splice(0),
  });
  await lifecycle.request(undefined, true);
  await lifecycle.cancelNativeClose(windows[0]!);
  assert.deepEqual(steps.slice(-4), ['abort', 'reopen store', 'work on', '未能确认窗口中的更改已保存。']);
  assert.deepEqual(
    completed.map(({ committed }) => committed),
    [true, false],
  );
  assert.equal(lifecycle.isCommitted(), false);
  assert.equal(await lifecycle.track('project:transact', () => 'written', windows[0]!.page), 'written');

  await lifecycle.request(undefined, true);
  // Called by hand, since `quit` does nothing here. `clean` shows that the incomplete first exit
  // leaves no mark on the second.
  lifecycle.finalizeQuit();
  assert.equal(steps.at(-1), 'clean');
});

test('a crash of the host overrides an exit that waits for a window', async () => {
  const { lifecycle, windows, steps, clock } = openHost([silent]);
  const closed = lifecycle.request(windows[0]);
  await settle();
  await lifecycle.prepareCrashExit();
  // Even closing is refused now: the crashed state is checked before the control channels are let
  // through.
  await assert.rejects(
    lifecycle.track('window:close', () => {}, windows[0]!.page),
    /应用正在恢复/,
  );
  // Lets the limits of the old attempt run out. It adds no step of its own, so the list holds just
  // the crash's exit, without `quit` and `clean`.
  await clock.pass(30_000);
  assert.deepEqual(await closed, { closed: false });
  assert.deepEqual(steps, ['stop', 'drain', 'close store', 'final']);
});
