/*
 * Drives the settings controller without a page or a real host. Each test builds one through
 * `setUp` with just the host calls it needs, makes choices with `set` or registers unsaved work,
 * then saves or closes. What it checks is the draft, the feedback lines, what reached the host and
 * whether `onClose` ran.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { testBackend } from '../backend/test-backend.ts';
import { yieldToPage } from '../persistence/persistence-registry.ts';
import { type ApplicationSettings, isValidApplicationSetting } from '../settings/application-settings.ts';
import { pageAlerts } from '../ui/notices/alerts.ts';
import { createSettingsController, type FeedbackLine } from './settings-controller.ts';

// A successful host write announces itself through `window.dispatchEvent` inside its own try
// block, so without a `window` every such write would be recorded as refused.
globalThis.window ??= new EventTarget() as Window & typeof globalThis;

/**
 * `change` takes the place of storing application settings, so a throw from it acts as full
 * storage. `isClosed` is handed out as a function because the flag turns only later.
 */
function setUp(backend: object = {}, change = (_: ApplicationSettings): void => {}) {
  let isClosed = false;
  const settings = createSettingsController({
    appearance: { current: () => ({}) as never, change() {}, subscribe: () => () => {} },
    application: { current: () => ({}), change, subscribe: () => () => {} },
    backend: () => testBackend(backend),
    onClose: () => {
      isClosed = true;
    },
  });
  const { state } = settings;
  // Gives the raw text, with places such as `{reason}` still unfilled, or undefined if nothing was
  // said on that line.
  const said = (line: FeedbackLine) => state.getState().feedback[line]?.text;
  return { settings, said, draft: () => state.getState().draft, isClosed: () => isClosed };
}

test('what the page can’t store doesn’t look chosen', () => {
  const { settings, said, draft } = setUp({}, () => {
    throw new Error('QuotaExceededError');
  });
  settings.set('completionNotifications', false);
  // Storing comes before the draft is patched, so the throw leaves the draft as it was.
  assert.equal(draft().completionNotifications, undefined);
  assert.match(said('general') ?? '', /失败/);
  // `set` turns the error into feedback, while `store` passes it on to its caller.
  assert.throws(() => settings.store('autoSaveDirectory', '/backups'), /Quota/);
});

test('“save” stays open while the host refuses a folder, and closes once it takes one', async () => {
  const kept: string[] = [];
  const { settings, said, isClosed } = setUp({
    async comfyManagedRootWrite({ root }: { root: string }) {
      if (root === '/gone') throw new Error('COMFY_MANAGED_ROOT_TOO_LONG');
      kept.push(root);
    },
  });
  settings.set('comfyuiManagedRoot', '/gone');
  // Waits for the queued host write, finds it refused and returns before `close` is reached.
  await settings.saveAll();
  assert.deepEqual([isClosed(), kept], [false, []]);
  assert.match(said('connection') ?? '', /运行目录保存失败/);
  assert.equal(settings.state.getState().fields.comfyuiManagedRoot, 'failed');
  // The next write that succeeds clears the refusal, so the same dialog can close.
  settings.set('comfyuiManagedRoot', '/comfy');
  await settings.saveAll();
  assert.deepEqual([isClosed(), kept], [true, ['/comfy']]);
});

test('a port that is emptied to be typed anew is stored as it is', async () => {
  const { settings, said } = setUp({ comfyConnectionWrite: async (written: object) => written }, (patch) => {
    // A failed assertion here would land in the write's catch, and the line would then report a
    // failure instead.
    for (const [key, value] of Object.entries(patch)) assert.ok(isValidApplicationSetting(key, value), key);
  });
  settings.set('remoteComfyPort', 0);
  await settings.saveAll();
  assert.equal(said('connection'), '推理服务设置已保存。');
});

test('what is set before the connection was read keeps the rest of it', async () => {
  const read = Promise.withResolvers<object>();
  const stored: object[] = [];
  const { settings } = setUp({
    comfyConnectionRead: () => read.promise,
    comfyManagedRootRead: async () => ({ root: '/comfy' }),
    async comfyConnectionWrite(written: object) {
      stored.push(written);
      return written;
    },
  });
  settings.set('completionNotifications', false);
  // Queued behind the read that is still pending, because the controller starts its chain of host
  // writes with that read.
  settings.set('remoteComfyPort', 8200);
  // The address is taken into the draft, but 8188 is not: the port already has a field state, so
  // 8200 stays.
  read.resolve({ localComfyUrl: 'http://127.0.0.1:8199', remoteComfyPort: 8188 });
  await settings.saveAll();
  assert.deepEqual(stored, [{ localComfyUrl: 'http://127.0.0.1:8199', remoteComfyPort: 8200 }]);
});

test('a preference that is chosen while the others are being saved is saved as well', async () => {
  const stored: object[] = [];
  const { settings, isClosed } = setUp({
    async saveDesktopPreferenceSettings(preferences: object) {
      stored.push(preferences);
      // The first round settles `preventSleep` alone. `runOnStartup` is still marked as touched,
      // so a second round sends just that.
      if (stored.length === 1) settings.set('runOnStartup', true);
      return {};
    },
  });
  settings.set('preventSleep', true);
  await settings.saveAll();
  assert.deepEqual([isClosed(), stored], [true, [{ preventSleep: true }, { runOnStartup: true }]]);
});

test('what is typed during a slow save is not lost with the dialog', async () => {
  const { settings, isClosed } = setUp();
  let typed = '';
  settings.lookAfter({ isUnsaved: () => typed !== '', save: () => true });
  settings.lookAfter({
    isUnsaved: () => false,
    async save() {
      // The first work has already been saved by now, so `close` finds it unsaved again and asks.
      typed = 'more';
      return true;
    },
  });
  const saving = settings.saveAll();
  // `saveAll` can't be awaited yet: it is itself waiting for the answer given below.
  while (!isClosed() && !pageAlerts.current()) await yieldToPage();
  pageAlerts.current()?.settle(false);
  await saving;
  assert.equal(isClosed(), false);
});

test('settings that are opened again before they have faded away can be closed', async () => {
  const { settings } = setUp();
  settings.lookAfter({ isUnsaved: () => true, save: () => true });
  for (const _ of ['closed', 'closed again']) {
    const closing = settings.close();
    // `close` runs up to its question without a pause, so the alert is already there.
    assert.ok(pageAlerts.current());
    pageAlerts.current()!.settle(true);
    await closing;
    assert.equal(settings.isAsking(), true, 'what is dropped is not taken in');
  }
});
