// The whole application as a user starts it: its window, its server, a second start, and an end that leaves nothing.
import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { createServer } from 'node:net';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { after, before, test } from 'node:test';
import { pathToFileURL } from 'node:url';
import puppeteer, { type Browser, type Page } from 'puppeteer-core';
import { inferenceJournalFile } from '../local-backend/inference/inference-journal.ts';
import { freePort } from '../local-backend/processes/free-port.ts';
import { createWorkerProjectStoreManager } from '../local-backend/repositories/manager/worker-manager.ts';
import { buildBridge, buildScript } from '../scripts/build-bridge.ts';
import { openVirtualDisplay } from '../scripts/virtual-display.ts';
import { createHand, type Hand } from './hand.ts';
import { removeFolder } from './remove-folder.ts';
import { until } from './until.ts';

/**
 * One host process, one profile folder and one page are shared by these tests, so they depend on
 * their order: the first starts the host and connects to its page, the next ones start a rival and
 * kill the server, and the last closes the window. Only the test without a display runs a host and
 * a profile of its own. The server is watched through its journal in the profile, and hindered
 * through two files that a preloaded module looks for.
 */
const root = join(import.meta.dirname, '..');
const folder = mkdtempSync(join(tmpdir(), 'fabrio-application-'));
const profile = join(folder, 'profile');
/** While the first file is there, the server does not come up; with the second, it fails. */
const [hold, broken] = [join(folder, 'hold'), join(folder, 'broken')];
/**
 * The module is loaded before the program's own script, and its top-level await keeps that script
 * from beginning. Each Node process that inherits the options loads it, so it looks at the
 * script's name and lets all others pass. `JSON.stringify` turns the paths into valid string
 * literals.
 */
const OBSTACLE = `
  import { existsSync } from 'node:fs';
  if (process.argv[1]?.endsWith('agentBridge.js')) {
    if (existsSync(${JSON.stringify(broken)})) process.exit(3);
    while (existsSync(${JSON.stringify(hold)})) await new Promise((resolve) => setTimeout(resolve, 20));
  }`;

/**
 * Occupies the port that the server is told to use, so that it has to move to another.
 */
const holder = createServer();
let takenPort: number;
let debuggingPort: number;
let display: Awaited<ReturnType<typeof openVirtualDisplay>>;
let environment: NodeJS.ProcessEnv;
let hand: Hand;
let host: ReturnType<typeof start>;
let visitor: Browser;
let page: Page;

before(async () => {
  const [script, bridge] = await Promise.all([buildScript('journeys/saving-page.ts'), buildBridge()]);
  const builtBridge = join(root, 'dist', 'window-bridge.js');
  // Others may be reading it, so it is only written when the page was not built before.
  if (!existsSync(builtBridge) || readFileSync(builtBridge, 'utf8') !== bridge) {
    mkdirSync(join(root, 'dist'), { recursive: true });
    writeFileSync(builtBridge, bridge);
  }
  display = await openVirtualDisplay();
  hand = createHand(display.env);
  writeFileSync(join(folder, 'obstacle.mjs'), OBSTACLE);
  const file = join(folder, 'index.html');
  writeFileSync(
    file,
    `<title>Film</title><div id="root"><p>Title</p><input></div><script>${script}</script>`,
  );
  [takenPort, debuggingPort] = [await freePort(), await freePort()];
  // The port must be taken before a host starts, or the server could still get it.
  await once(holder.listen(takenPort, '127.0.0.1'), 'listening');
  // LC_ALL would outrank LC_MESSAGES, so it is unset; the title of the closing dialog is expected
  // in Chinese later on. A variable that is undefined here isn't passed on to the child.
  environment = {
    ...process.env,
    ...display.env,
    HOME: folder,
    NODE_OPTIONS: `--import=${pathToFileURL(join(folder, 'obstacle.mjs')).href}`,
    QUILLION_AGENT_PORT: String(takenPort),
    FABRIO_DEVELOPMENT: '1',
    LC_ALL: undefined,
    LC_MESSAGES: 'zh_CN.UTF-8',
    FABRIO_RENDERER_URL: pathToFileURL(file).href,
  };
});
after(async () => {
  // The setup may have failed half-way, so there may be neither a host nor a visitor yet.
  host?.kill('SIGKILL');
  await visitor?.disconnect();
  holder.close();
  display.close();
  removeFolder(folder);
});

/**
 * Each call uses the same profile, which is how a second start meets the first. The environment is
 * read at the call, so it has to be filled in before.
 */
function start(...args: string[]) {
  return spawn(process.execPath, ['dist/programs/desktop.js', `--user-data-dir=${profile}`, ...args], {
    cwd: root,
    env: environment,
    stdio: ['ignore', 'inherit', 'inherit'],
  });
}

const server = (): { status: string; pid: number } => {
  // The last line is the latest state. Without `trimEnd` the line break at the end would leave an
  // empty last piece, which is no JSON.
  const journal = readFileSync(join(profile, 'runtime-diagnostics', 'agent-bridge.jsonl'), 'utf8');
  return JSON.parse(journal.trimEnd().split('\n').at(-1)!);
};
const token = () => page.evaluate('localBackend.getAgentBridgeSessionToken()');

/** What the server of an earlier run was at work on. */
function leaveTask(task: object): void {
  // Replaces the whole journal, so it has to be written before the host that is to find it starts.
  const journal = inferenceJournalFile(join(profile, 'Fabrio', 'projects'), 'bridge');
  mkdirSync(dirname(journal), { recursive: true });
  writeFileSync(journal, JSON.stringify({ instanceId: 'earlier', observedAt: 1, tasks: [task] }));
}
const tasks = () => page.evaluate('localBackend.localInferenceActivity({}).then(({ tasks }) => tasks)');

test('the window is there before the server, which takes the next free port', async () => {
  // The model that it asked still answers, so nobody can tell whether it has ended.
  const endpoint = `http://127.0.0.1:${takenPort}/generate`;
  // The port in this address is the one that `holder` listens on, so a connection to it succeeds.
  leaveTask({ taskId: 'model', status: 'running', route: 'loopback-http', endpoint });
  // Has to be there before the start, or the server might come up before the window is looked at.
  writeFileSync(hold, '');
  host = start(`--remote-debugging-port=${debuggingPort}`);
  await hand.inFront('first');
  // The window already has the keyboard while the server is still held back, which proves the
  // order.
  assert.equal(server().status, 'starting');
  rmSync(hold);
  const browserURL = `http://127.0.0.1:${debuggingPort}`;
  visitor = await puppeteer.connect({ browserURL, defaultViewport: null });
  page = (await visitor.pages()).find((each) => each.url().endsWith('index.html'))!;
  assert.match(String(await token()), /^[\w-]{43}$/);
  const origin = String(await page.evaluate('localBackend.agentBridgeOrigin'));
  assert.ok(Number(new URL(origin).port) > takenPort);
  const { pid } = (await (await fetch(`${origin}/agent/health`)).json()) as { pid: number };
  // The server that answers at this origin is the very one that the journal speaks of.
  assert.equal(pid, server().pid);
});

test('a second start hands over and ends', async () => {
  const second = start();
  const [code] = await once(second, 'exit');
  assert.equal(code, 0);
  // No exit code yet means that the first host is still running.
  assert.equal(host.exitCode, null);
});

test('a killed server is back for the next call, a broken one leaves the window usable', async () => {
  assert.equal(await page.evaluate('workspace.save()'), 'saved');
  await until(() => page.evaluate('workspace.changes.length === 1'), 'the change');
  const { pid } = server();
  process.kill(pid, 'SIGKILL');
  // The next one may be ready before anybody looks.
  await until(() => server().status !== 'ready' || server().pid !== pid, 'its end');
  // The answer needs a running server, so after it the journal must name a new process.
  await token();
  assert.notEqual(server().pid, pid);

  const [task] = (await tasks()) as object[];
  assert.partialDeepStrictEqual(task, { taskId: 'model', status: 'outcome-unknown' });
  // Written before the kill, so that each restart ends with exit code 3 until the host gives up.
  writeFileSync(broken, '');
  process.kill(server().pid, 'SIGKILL');
  const crashes = join(profile, 'runtime-diagnostics', 'crashes');
  const isGivenUp = () =>
    readdirSync(crashes).some((name) =>
      readFileSync(join(crashes, name), 'utf8').includes('E_DESKTOP_RECOVERY_LOOP'),
    );
  await until(isGivenUp, 'the end of the restarts');
  // The list of projects is still answered while no server can be started.
  assert.equal(await page.evaluate('localBackend.projectList().then((list) => list.length)'), 1);
  await assert.rejects(token(), /AGENT_BRIDGE_START_FAILED:CHILD_EXIT/);
  // The task that was read before the server was lost is still listed, now marked as no longer
  // observed and not to be cancelled.
  assert.deepEqual(await tasks(), [{ ...task, observationLost: true, canCancel: false }]);
  rmSync(broken);
  // The obstacle is gone, so this call brings a server back. The last test needs one, as it looks
  // for it among the host's processes.
  await token();
});

test('without a display a browser gets in, by an address that no log may hold', async (context) => {
  const args = ['dist/programs/desktop.js', `--user-data-dir=${join(folder, 'other')}`];
  // Takes both display variables out and keeps the rest of the environment.
  const { DISPLAY: _, WAYLAND_DISPLAY: __, ...env } = environment;
  const other = spawn(process.execPath, args, { cwd: root, env, stdio: ['ignore', 'pipe', 'inherit'] });
  context.after(() => other.kill('SIGKILL'));
  let output = '';
  other.stdout.on('data', (data) => {
    output += data;
  });
  const address = await until(() => /http:[^ ]+\/(?=\.)/.exec(output)?.[0], 'the address');
  assert.doesNotMatch(output, /fabrio-session/);
  assert.equal((await fetch(address!)).status, 200);
  other.kill('SIGTERM');
  // An exit code and no signal: the host ended by itself when asked to, and wasn't torn down.
  assert.deepEqual(await once(other, 'exit'), [0, null]);
  await assert.rejects(fetch(address!));
});

test('an edit is saved by the end, after which nothing of the application is left', async () => {
  // Has to be collected while the host lives; once it has ended, its children get another parent
  // and can't be found below it.
  const family = processesBelow(host.pid!);
  assert.ok(family.includes(server().pid) && family.length > 3);
  // Nothing waits for a save here, so the edit has to be carried over by the closing itself.
  await page.evaluate(`workspace.title = 'last words'`);
  await hand.press('alt+F4');
  await hand.answer('退出 Fabrio', 'Return');
  await until(() => host.exitCode !== null, 'the end of the host');
  assert.equal(host.exitCode, 0);
  await until(() => family.every((id) => !existsSync(`/proc/${id}`)), 'the end of all processes');

  const session = join(profile, 'runtime-diagnostics/crashes/desktop-session.json');
  assert.match(readFileSync(session, 'utf8'), /"state": "clean"/);
  // The application is gone, so the project is read from its folder through a store of the test's
  // own.
  const manager = createWorkerProjectStoreManager(join(profile, 'Fabrio', 'projects'));
  const { document } = await manager.openProject('film');
  await manager.close();
  assert.equal(document.nodes[0]?.data.title, 'last words');
});

/**
 * Lists the descendants of a process, without the process itself. One pass over /proc gives pairs
 * of child and parent, and the recursion then works on that one picture of the system.
 */
function processesBelow(ancestor: number): number[] {
  const parents = readdirSync('/proc')
    .filter((name) => /^\d+$/.test(name))
    .flatMap((id) => {
      try {
        // The parent follows the name in brackets and the one-letter state: "4711 (node) S 812"
        // gives 812. A process that ended since the folder was listed can't be read and is left
        // out.
        return [
          [Number(id), Number(/\) \S (\d+)/.exec(readFileSync(`/proc/${id}/stat`, 'utf8'))?.[1])] as const,
        ];
      } catch {
        return [];
      }
    });
  const below = (id: number): number[] =>
    parents.filter(([, parent]) => parent === id).flatMap(([child]) => [child, ...below(child)]);
  return below(ancestor);
}
