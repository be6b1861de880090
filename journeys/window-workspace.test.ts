// Workspace windows open, survive their pages and the host, and come back where they were.
import assert from 'node:assert/strict';
import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { chmodSync, existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { delimiter, join } from 'node:path';
import { after, before, test } from 'node:test';
import { setTimeout as sleep } from 'node:timers/promises';
import { pathToFileURL } from 'node:url';
import {
  createDesktopWorkspaceWindows,
  type DesktopWorkspaceWindows,
} from '../desktop/app/workspace-windows.ts';
import {
  type CrashRecoveryManager,
  createCrashRecoveryManager,
} from '../desktop/release/crashes/crash-recovery.ts';
import { startBrowser } from '../desktop/runtime/browser.ts';
import { installedBrowser } from '../desktop/runtime/installed-browser.mjs';
import { removeFolder } from './remove-folder.ts';
import { until } from './until.ts';
import { openWindowSetup, type WindowSetup } from './window-setup.ts';

/**
 * Checks workspace windows in a real browser by killing pages, browsers and whole hosts and
 * watching what comes back. The test page marks itself ready after 50 ms, so a window exists for a
 * while before it may be shown. The first three tests hand one main window on to each other and so
 * need their order; what a new window loads is read from `environment.FABRIO_RENDERER_URL`, which
 * two tests change. `processesOf` finds the processes to kill through /proc, which ties the tests
 * that use it to Linux.
 */
const PAGE = `<title>Workspace</title><div id="root"></div><script>
  setTimeout(() => { root.innerHTML = '<p>ready</p>'; root.setAttribute('data-app-startup-ready', 'true'); }, 50);
</script>`;

let setup: WindowSetup;
let recovery: CrashRecoveryManager;
let workspace: DesktopWorkspaceWindows;
let page: string;
const environment: NodeJS.ProcessEnv = { FABRIO_DEVELOPMENT: '1' };

before(async () => {
  setup = await openWindowSetup();
  page = pathToFileURL(setup.file('workspace.html', PAGE)).href;
  environment.FABRIO_RENDERER_URL = page;
  // Three crashes are a loop, however long a busy machine takes to bring the page back in between.
  recovery = createCrashRecoveryManager({
    directory: join(setup.folder, 'crashes'),
    reloadWindowMs: 600_000,
  });
  workspace = createDesktopWorkspaceWindows({
    runtime: setup.runtime,
    bridgeScript: '',
    getCrashRecovery: () => recovery,
    offerReload: () => {},
    requestRestart: () => {},
    environment,
  });
});
after(() => setup.close());

const browserProfile = () => join(setup.folder, 'user-data', 'chromium');
const recorded = () => recovery.listIncidents(100).map((incident) => incident.code);

test('a window is shown when its page is ready, and opens where the last one was closed', async () => {
  const first = await workspace.createWindow();
  assert.equal(first.visible, false);
  const startup = await first.rendererStartup;
  assert.deepEqual([startup.bodyText, startup.frameSize], ['ready', { width: 1280, height: 800 }]);
  await until(() => first.visible, 'the window');
  const place = { x: 300, y: 150, width: 1000, height: 640 };
  await first.setBounds(place);
  first.close();
  await until(() => first.destroyed, 'the close');

  const second = await workspace.createWindow();
  await until(() => second.visible, 'the second window');
  assert.deepEqual(second.bounds(), place);
  assert.equal(workspace.getMainWindow(), second);

  // Its title bar, by which it is moved and closed, stands above that.
  await second.setBounds({ ...place, y: 0 });
  second.close();
  await until(() => second.destroyed, 'the second close');
  const third = await workspace.createWindow();
  await until(() => third.visible, 'the third window');
  // The window before was closed at y 0; on Linux the new one must open with y at least 20,
  // elsewhere the position isn't checked.
  assert.ok(process.platform !== 'linux' || third.bounds().y >= 20, String(third.bounds().y));
});

test('links go to the system, except those to the local ComfyUI', async () => {
  const programs = join(setup.folder, 'programs');
  mkdirSync(programs);
  const log = join(setup.folder, 'opened');
  // A small script takes the role of the system's opener and appends the address it gets to the
  // log.
  chmodSync(setup.file('programs/xdg-open', `#!/bin/sh\necho "$1" >> '${log}'\n`), 0o755);
  // Its folder goes first in PATH, so this script is found before an installed `xdg-open`.
  process.env.PATH = programs + delimiter + process.env.PATH;
  const window = workspace.getMainWindow()!;
  await window.page.evaluate(`for (const address of ['http://localhost:18188/', 'file:///etc/passwd', 'https://a.test/'])
    window.open(address)`);
  await until(() => readFileSync(log, 'utf8'), 'the opener');
  assert.equal(readFileSync(log, 'utf8'), 'https://a.test/\n');
  assert.equal(await window.page.evaluate('location.href'), page);
});

test('a crashed page is loaded again twice, then the user is asked', async () => {
  const window = workspace.getMainWindow()!;
  for (const reload of [1, 2]) {
    // A global set in the old document is gone in a new one, so `isNew` can't take the page as it
    // was for a reloaded one.
    await window.page.evaluate(`before = ${reload}`);
    kill(processesOf(browserProfile(), '--type=renderer'));
    const isNew = () => window.page.evaluate(`typeof before === 'undefined' && root.innerText === 'ready'`);
    await until(isNew, `reload ${reload}`);
  }
  // The third crash falls within the 600,000 ms given to the recovery manager, so no reload
  // follows and a dialog appears.
  kill(processesOf(browserProfile(), '--type=renderer'));
  await setup.inFront('Fabrio需要恢复');
  assert.equal(window.page.crashed, true);
  assert.deepEqual(
    recorded().sort(),
    [...Array(3).fill('E_DESKTOP_RENDERER_CRASHED'), 'E_DESKTOP_RECOVERY_LOOP'].sort(),
  );
  await setup.answer('Fabrio需要恢复', 'Escape');
  window.destroy();
});

test('an address that does not answer ends in the failure page with its code', async () => {
  environment.FABRIO_RENDERER_URL = 'http://127.0.0.1:1999/';
  const window = await workspace.createWindow();
  await assert.rejects(window.rendererStartup, { code: 'E_RENDERER_LOAD_-102' });
  await until(() => window.visible, 'the window');
  const text = String(await window.page.evaluate('document.body.innerText'));
  assert.match(text, /Fabrio启动失败[\s\S]*E_RENDERER_LOAD_-102/);
  assert.ok(recorded().includes('E_DESKTOP_RENDERER_STARTUP'));
});

test('no browser outlives a killed host, and the next start notes the unclean end', async () => {
  const home = mkdtempSync(join(tmpdir(), 'fabrio-home-'));
  const profile = join(home, 'data/chromium');
  const crashes = join(home, 'data/runtime-diagnostics/crashes');
  // Runs the built program, so `dist` must be up to date. Its standard output is piped because
  // `opens` waits for the first data there.
  const start = () =>
    spawn(process.execPath, ['dist/programs/desktop.js', `--user-data-dir=${join(home, 'data')}`], {
      cwd: join(import.meta.dirname, '..'),
      env: { ...process.env, HOME: home, FABRIO_DEVELOPMENT: '1', FABRIO_RENDERER_URL: page },
      stdio: ['ignore', 'pipe', 'ignore'],
    });
  /** It says so once everything but its page is there. */
  const opens = async ({ stdout }: ChildProcess) => {
    await once(stdout!, 'data');
    await until(() => processesOf(profile, '--type=renderer').length, 'the page');
  };
  // `exitCode` stays null for a process ended by a signal, so both fields are looked at.
  const ended = (host: ChildProcess) => until(() => host.exitCode !== null || host.signalCode, 'its end');
  let host = start();
  try {
    await opens(host);
    // Listed before the kill, as a child whose parent has died gets another parent and could no
    // longer be traced to the profile.
    const processes = processesOf(profile);
    host.kill('SIGKILL');
    const isOver = () => processes.every((id) => !existsSync(`/proc/${id}`));
    await until(isOver, 'the end of every browser process');
    host = start();
    await opens(host);
    assert.ok(readdirSync(crashes).some((name) => name.startsWith('incident-')));
    // SIGTERM lets the host end in order, which shows in exit code 0 and the session marked clean;
    // SIGKILL gave it no such chance, hence the incident noted above.
    host.kill('SIGTERM');
    await ended(host);
    assert.equal(host.exitCode, 0);
    await until(() => processesOf(profile).length === 0, 'the end of what its browser had started');
    assert.match(readFileSync(join(crashes, 'desktop-session.json'), 'utf8'), /"state": "clean"/);
  } finally {
    // Ends a host that a failed check left running; on one that has ended it does nothing.
    host.kill('SIGKILL');
    removeFolder(home);
  }
});

test('a browser that dies while it opens a window leaves no other one in its place', async () => {
  const profile = join(setup.folder, 'short-lived');
  const executable = installedBrowser()!;
  const { openWindow } = await startBrowser({ executable, profile, name: 'Fabrio', gpu: true });
  // The first one comes with the browser.
  await openWindow();
  const processes = processesOf(profile);
  // Not awaited, so the kill falls while the window is still being opened.
  const window = openWindow();
  kill(processes);
  await assert.rejects(window);
  await sleep(1000);
  // What the browser was just starting may take a moment to follow it.
  await until(() => processesOf(profile).length === 0, 'the end of all its processes');
});

test('a browser waits for the one before it to leave its profile, also when that one answers nobody', async () => {
  const met = join(setup.folder, 'met');
  // The first run finds no `met` file, creates it and exits with 21; the second finds it and
  // becomes the installed browser. `startBrowser` therefore succeeds only if it tries again.
  const script = `#!/bin/sh\n[ -e '${met}' ] || { : > '${met}'; exit 21; }\nexec '${installedBrowser()}' "$@"\n`;
  const executable = setup.file('browser', script);
  chmodSync(executable, 0o755);
  const profile = join(setup.folder, 'left-late');
  const browser = await startBrowser({ executable, profile, name: 'Fabrio', gpu: true });
  await browser.openWindow();
  await browser.stop();
});

test('the first window opens also when the browser that had one ready for it is gone', async () => {
  const { runtime } = setup;
  environment.FABRIO_RENDERER_URL = page;
  for (const window of runtime.windows.all()) window.destroy();
  await runtime.app.ready();
  // Listening starts before the kill, so the event can't be missed.
  const noticed = new Promise((resolve) => runtime.app.on('child-gone', resolve));
  kill(processesOf(browserProfile()));
  await noticed;
  const window = await workspace.createWindow();
  assert.equal((await window.rendererStartup).bodyText, 'ready');
  await until(() => window.visible, 'the window');
});

/** The browser's processes on a profile, by their kind. */
function processesOf(profile: string, kind = ''): number[] {
  const processes = readdirSync('/proc')
    .filter((name) => /^\d+$/.test(name))
    .flatMap((id) => {
      // A process can end between the listing and the reading; it is then left out.
      try {
        // The parent's id follows the name in brackets and the state: '12 (sh) S 7' gives 7.
        const parent = Number(/\) \S (\d+)/.exec(readFileSync(`/proc/${id}/stat`, 'utf8'))?.[1]);
        return [{ id: Number(id), parent, command: readFileSync(`/proc/${id}/cmdline`, 'utf8') }];
      } catch {
        return [];
      }
    });
  // Starts with the processes that name the profile in their command line; the loop below adds
  // their descendants, which may not name it.
  const family = new Set(
    processes.filter(({ command }) => command.includes(`--user-data-dir=${profile}`)).map(({ id }) => id),
  );
  // Each pass adds children of known members. When the size equals the index k, k + 1 passes have
  // run and found at most k members, so one of them added nothing and the family is complete; an
  // empty family stops at pass 0.
  for (const size of processes.keys()) {
    for (const { id, parent } of processes) if (family.has(parent)) family.add(id);
    if (family.size === size) break;
  }
  // An empty `kind` is contained in each command, so it lets the whole family through.
  return processes.filter(({ id, command }) => family.has(id) && command.includes(kind)).map(({ id }) => id);
}

function kill(processes: readonly number[]): void {
  for (const id of processes) {
    try {
      process.kill(id, 'SIGKILL');
    } catch {
      // It followed the one before it, or ended by itself.
    }
  }
}
