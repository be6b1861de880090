/*
 * Checks that the place of a window is kept even if only its "closed" event comes, and that a
 * maximized window does not overwrite it. The runtime is faked with real event emitters, so the
 * test drives the window and its page by emitting events. The bounds go through a real file in a
 * temporary folder, which is read back after each closing.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, test } from 'node:test';
import type { WindowEvents } from '../runtime/app-window.ts';
import type { AppWindow, DesktopRuntime } from '../runtime/desktop-runtime.ts';
import { createEvents } from '../runtime/events.ts';
import type { PageEvents } from '../runtime/page.ts';
import { createDesktopWorkspaceWindows } from './workspace-windows.ts';

const userData = mkdtempSync(join(tmpdir(), 'fabrio-windows-'));
after(() => rmSync(userData, { recursive: true }));
const screen = { x: 0, y: 0, width: 1920, height: 1080 };

test('a window that ends with the application is remembered as one that was closed by hand', async () => {
  const window = createEvents<WindowEvents>();
  const page = createEvents<PageEvents>();
  // Read anew by the fake window at each call, so changing this object later moves or maximizes
  // the window.
  const shown = { maximized: false, place: { x: 300, y: 150, width: 1000, height: 640 } };
  const runtime = {
    app: { on: () => {}, path: () => userData, isPackaged: true },
    windows: {
      // Only what this path touches is there. `minimized` and `fullScreen` are left out and read
      // as undefined, which counts as false.
      create: async () => ({
        on: window.on,
        page: { on: page.on, load: async () => {} },
        bounds: () => shown.place,
        get maximized() {
          return shown.maximized;
        },
      }),
    },
    screen: { workAreaFor: () => screen },
  } as unknown as DesktopRuntime;
  const { createWindow, windows } = createDesktopWorkspaceWindows({
    runtime,
    bridgeScript: '',
    getCrashRecovery: () => undefined,
    offerReload() {},
    requestRestart() {},
    platform: 'linux',
  });
  // Parses the file on each call, so it shows what was really written and not what is held in
  // memory.
  const remembered = () =>
    JSON.parse(readFileSync(join(userData, 'workspace-window-bounds.json'), 'utf8')).bounds;

  const opened: AppWindow = await createWindow({ showFallback: false });
  // Its start is over, and nothing waits for it any more.
  page.emit('load-failed', { code: -2, text: 'net::ERR_FAILED', address: 'file:///' });
  // A failed load takes the window out of nothing: it is still among the open ones until it is
  // closed.
  assert.ok(windows.has(opened as never));
  // No "close" comes before it, as when the application quits.
  window.emit('closed', { died: false });
  assert.deepEqual(remembered(), shown.place);
  assert.equal(windows.size, 0);

  // Taken out before the next line replaces it, to compare with what the file still holds.
  const { place } = shown;
  Object.assign(shown, { maximized: true, place: screen });
  // The listeners are still attached, so the same window can be closed again. Being maximized, it
  // writes nothing, and the earlier place stays.
  window.emit('closed', { died: false });
  assert.deepEqual(remembered(), place);
});
