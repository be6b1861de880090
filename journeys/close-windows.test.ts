// Windows close, reload and end the application only after their pages have saved: the real runtime, store and page.
import assert from 'node:assert/strict';
import { join } from 'node:path';
import { after, before, test } from 'node:test';
import { pathToFileURL } from 'node:url';
import { CHANNELS } from '../config/contracts/ipc-channels.ts';
import { registerWindowIpc } from '../desktop/app/ipc/window-ipc.ts';
import { createSaveDialogs } from '../desktop/app/save-handshake/save-dialogs.ts';
import {
  createDesktopProjectPersistenceLifecycle,
  type DesktopPersistenceLifecycle,
} from '../desktop/app/save-handshake/save-handshake.ts';
import {
  attachPersistenceWindow,
  createPersistenceAwareIpc,
} from '../desktop/app/save-handshake/save-handshake-attachments.ts';
import {
  createDesktopWorkspaceWindows,
  type DesktopWorkspaceWindows,
  type WorkspaceWindow,
} from '../desktop/app/workspace-windows.ts';
import { registerProjectAuthorityIpc } from '../desktop/projects/project-authority-ipc.ts';
import {
  createWorkerProjectStoreManager,
  type WorkerProjectStoreManager,
} from '../local-backend/repositories/manager/worker-manager.ts';
import { buildBridge, buildScript } from '../scripts/build-bridge.ts';
import { until } from './until.ts';
import { openWindowSetup, type WindowSetup } from './window-setup.ts';

/**
 * Runs the save handshake between real windows, a worker-backed project store and a small page
 * that edits one title. A save goes from the page over the wrapped IPC to the store, whose change
 * event is sent back to all windows. The tests share the store and the windows and move one title
 * from "second" to "fifth", so their order matters: the first opens two windows and closes one,
 * the following ones use the window that is left, and the last ends the session.
 */
let setup: WindowSetup;
let manager: WorkerProjectStoreManager;
let lifecycle: DesktopPersistenceLifecycle;
let workspace: DesktopWorkspaceWindows;
/**
 * Filled only when the lifecycle marks the session as clean, so the last test can see both that it
 * happened and how often.
 */
const ended: string[] = [];

before(async () => {
  const [bridgeScript, pageScript] = await Promise.all([
    buildBridge(),
    buildScript('journeys/saving-page.ts'),
  ]);
  setup = await openWindowSetup();
  const { runtime } = setup;
  const page = pathToFileURL(
    setup.file(
      'page.html',
      `<meta charset="utf-8"><div id="root"><p>Title</p><input></div><script>${pageScript}</script>`,
    ),
  ).href;
  const projectsRoot = join(setup.folder, 'projects');
  manager = createWorkerProjectStoreManager(projectsRoot);
  // This is the way a save in one window becomes an entry in the changes of another.
  manager.onChanged((event) => runtime.windows.broadcast(CHANNELS.onProjectChanged, event));

  // The lifecycle is passed as a function because it doesn't exist yet. It needs the windows, and
  // they need this handshake, so each side looks the other up when it is called.
  const ipc = createPersistenceAwareIpc(runtime.ipc, () => lifecycle);
  workspace = createDesktopWorkspaceWindows({
    runtime,
    bridgeScript,
    getCrashRecovery: () => undefined,
    offerReload: () => {},
    requestRestart: () => {},
    join: [(window) => attachPersistenceWindow(window, () => lifecycle, console.error)],
    environment: { FABRIO_DEVELOPMENT: '1', FABRIO_RENDERER_URL: page },
  });
  lifecycle = createDesktopProjectPersistenceLifecycle({
    projectStore: manager,
    windows: () => workspace.windows,
    stopOwned: () => [],
    markClean: () => ended.push('clean'),
    // Finishes the quit within the lifecycle and leaves the process running, as the tests still
    // have to look at the store afterwards.
    quit: () => lifecycle.finalizeQuit(),
    ...createSaveDialogs(runtime.dialogs),
  });
  ipc.handle(CHANNELS.persistenceReady, ({ page }, reply) => lifecycle.reply(page, reply));
  registerProjectAuthorityIpc({ ipc, manager, projectsRoot, workspacePage: page });
  registerWindowIpc({
    ipc,
    app: runtime.app,
    shell: runtime.shell,
    createWindow: workspace.createWindow,
    windows: workspace.windows,
    getPersistenceLifecycle: () => lifecycle,
  });
});
// The store closes first, while the folder it works in is still there.
after(async () => {
  await manager.close();
  await setup.close();
});

/**
 * A window counts as open once its page has started and it can be seen. Key presses sent earlier
 * might not reach it.
 */
async function open(): Promise<WorkspaceWindow> {
  const window = await workspace.createWindow();
  await window.rendererStartup;
  await until(() => window.visible, 'the window');
  return window;
}

/**
 * Asks the store itself, so an edit that is only in a page doesn't count.
 */
const storedTitle = async () => (await manager.openProject('film')).document.nodes[0]?.data.title;

test('a change in one window reaches the other once, and an old basis conflicts', async () => {
  const [first, second] = [await open(), await open()];
  // An empty basis becomes a call without an argument; a number is passed as the revision the save
  // builds on.
  const save = (basis: string) =>
    first.page.evaluate(`workspace.title = 'second', workspace.save(${basis}).then((answer) => answer)`);
  const basis = Number(await first.page.evaluate('workspace.revision'));
  assert.equal(await save(''), 'saved');
  await until(async () => (await second.page.evaluate('workspace.changes.length')) === 1, 'the change');
  // With a basis of 4, the first save leads to revision 5, and a second save that still names 4 is
  // refused and told 5.
  assert.equal(await save(`${basis}`), `revision_conflict ${basis + 1}`);
  // Exactly one entry: the accepted save was announced once and the refused one not at all.
  assert.deepEqual(await second.page.evaluate('workspace.changes'), [basis + 1]);

  // The other one goes on: nothing ends, and nothing is asked.
  second.close();
  await until(() => second.destroyed, 'the close of one window');
  assert.equal(lifecycle.isCommitted(), false);
});

test('an unsaved edit survives a reload that the page asks for', async () => {
  const { page } = workspace.getMainWindow()!;
  // The 0 at the end is what evaluate answers, so it doesn't wait for the result of a call that
  // takes its own page away.
  await page.evaluate(`workspace.title = 'third', localBackend.reloadWorkspaceWindow(), 0`);
  await until(async () => {
    // What can't be stored in a moment is asked about first.
    if ((await setup.activeTitle()) === '重新加载窗口') await setup.answer('重新加载窗口', 'Return');
    return page.evaluate(`document.title === 'third'`);
  }, 'the reload');
  assert.equal(await storedTitle(), 'third');
});

test('closing can be cancelled, and the edit goes on', async () => {
  const window = workspace.getMainWindow()!;
  await window.page.evaluate(`workspace.title = 'fourth'`);
  await setup.press('alt+F4');
  await setup.answer('退出 Fabrio', 'Escape');
  // After the cancelled close the page must still be able to save; a handshake left half done
  // would show here.
  assert.equal(await window.page.evaluate('workspace.save()'), 'saved');
  assert.equal(await storedTitle(), 'fourth');
});

test('closing the last window saves its edit and ends the session cleanly', async () => {
  const window = workspace.getMainWindow()!;
  await window.page.evaluate(`workspace.title = 'fifth'`);
  await setup.press('alt+F4');
  await setup.answer('退出 Fabrio', 'Return');
  // Waits for both, as neither the end of the window nor the clean mark is assumed to come first.
  await until(() => window.destroyed && ended.length, 'the end');
  assert.deepEqual(ended, ['clean']);
  // The store has to resume after the quit before it can be read. The window is gone by now, so
  // the title can only come from what was stored.
  await manager.resume();
  assert.equal(await storedTitle(), 'fifth');
});
