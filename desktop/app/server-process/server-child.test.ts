// The host's side of the local server, with the real server.
import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:net';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { after, before, test } from 'node:test';
import { setTimeout as sleep } from 'node:timers/promises';
import { listOf, objectOf } from '../../../config/contracts/json-values.ts';
import { until } from '../../../journeys/until.ts';
import {
  createRuntimeAuthority,
  type RuntimeAuthority,
} from '../../../local-backend/comfy/runtime-authority.ts';
import { enterSmallInternet } from '../../../local-backend/network/test-public-network.ts';
import { freePort } from '../../../local-backend/processes/free-port.ts';
import {
  createRuntimeSupervisor,
  type RuntimeSupervisor,
} from '../../../local-backend/runtime/runtime-supervisor.ts';
import {
  type CrashRecoveryManager,
  createCrashRecoveryManager,
} from '../../release/crashes/crash-recovery.ts';
import type { DesktopRuntime, Page, Sender } from '../../runtime/desktop-runtime.ts';
import { createEvents } from '../../runtime/events.ts';
import type { PageEvents } from '../../runtime/page.ts';
import { registerDesktopRuntimeIpc } from '../ipc/runtime-ipc.ts';
import type { DesktopRuntimeStatus } from '../runtime-status.ts';
import {
  createDesktopAgentBridgeLifecycle,
  type DesktopAgentBridgeLifecycle,
  SERVER_ENTRY,
} from './server-child.ts';
import { initialBridgePort, inspectLoopbackPort, selectAgentBridgePort } from './server-readiness.ts';
import { type AgentBridgeRequestAuthority, createAgentBridgeRequestAuthority } from './server-requests.ts';
import { createProcessSpawner, terminateManagedBridge } from './supervised-processes.ts';

// Others start a ComfyUI at the same time, which would be found here.
enterSmallInternet({ addresses: [], hosts: [] });

/**
 * Holds home, data, journal and projects of this run, so that nothing touches the user's own
 * files; `after` removes it whole.
 */
const folder = mkdtempSync(join(tmpdir(), 'fabrio-host-'));
const program = join(import.meta.dirname, '..', '..', '..');
const formerHome = process.env.HOME;
/**
 * Collects the codes of recorded crashes across the tests. They run in order on one server, so
 * later tests count on what earlier ones left here.
 */
const incidents: string[] = [];
/**
 * The options below read this object through getters at each use. A test can therefore change the
 * program folder or the quitting flag without building the lifecycle again.
 */
const state = { app: program, port: 0, isQuitting: false };
const app = {
  isPackaged: true,
  // Names other than `app` and `executable`, such as `userData`, share one data folder.
  path: (name: string) =>
    name === 'app' ? state.app : name === 'executable' ? process.execPath : join(folder, 'data'),
} as DesktopRuntime['app'];
let supervisor: RuntimeSupervisor;
let authority: RuntimeAuthority;
let bridge: DesktopAgentBridgeLifecycle;
let requests: AgentBridgeRequestAuthority;

// The four parts refer to each other, so those made later are reached through functions that run
// only once they exist. The order still matters where a member is passed directly: `bridge` has to
// exist before `authority` and `requests` take its `ensureAgentBridge`.
before(async () => {
  process.env.HOME = folder;
  state.port = await freePort();
  supervisor = createRuntimeSupervisor({
    archiveDirectory: join(folder, 'journal'),
    spawnProcess: createProcessSpawner({
      bridgeState: () => supervisor.snapshot('agent-bridge'),
      // Brings a crash from the spawner to `requests`, which is assigned last; passing its method
      // directly would fail here.
      onBridgeCrash: (exit) => void requests.recoverManaged(exit),
    }),
    terminateProcess: terminateManagedBridge,
    inspectPort: inspectLoopbackPort,
  });
  bridge = createDesktopAgentBridgeLifecycle({
    app,
    getRuntimeSupervisor: () => supervisor,
    getRuntimeAuthority: () => authority,
    getProjectsRoot: () => join(folder, 'projects'),
    // Without a layout, the server's resources are looked for in the application folder and its
    // `config` folder.
    getResourceLayout: () => undefined,
    getPort: () => state.port,
    isQuitting: () => state.isQuitting,
  });
  authority = createRuntimeAuthority({
    supervisor,
    hostPid: process.pid,
    ensureAgentBridge: bridge.ensureAgentBridge,
    keepAgentBridgeReady: true,
  });
  requests = createAgentBridgeRequestAuthority({
    getPort: () => state.port,
    isQuitting: () => state.isQuitting,
    getRuntimeAuthority: () => authority,
    // Stands in for the crash recovery with its `record` alone, which keeps the code and drops the
    // rest.
    getCrashRecovery: () =>
      ({ record: (code: string) => incidents.push(code) }) as unknown as CrashRecoveryManager,
    ensureBridge: bridge.ensureAgentBridge,
    refresh: bridge.agentBridgeRefresh,
  });
});
after(async () => {
  // Set first, so that a start still under way gives up instead of bringing up a server behind the
  // clean-up.
  state.isQuitting = true;
  requests.dispose();
  // Has to end before the folder is removed, because the server's working directory lies in it.
  await authority.stopOwned();
  process.env.HOME = formerHome;
  rmSync(folder, { recursive: true });
});

const server = () => supervisor.snapshot('agent-bridge');
/**
 * The usual way here to make the host provide a server: the call needs a ready one before it can
 * be answered.
 */
const projects = () => requests.invoke('/api/projects');

test('calls start the server once, and each shows its credential', async () => {
  // Setting up the parts starts nothing; the calls below do.
  assert.equal(server().status, 'stopped');
  // Sent together, so both find no server and have to share one start.
  const [first, second] = await Promise.all([projects(), projects()]);
  assert.deepEqual(first, second);
  assert.equal(server().status, 'ready');
  // A call leaves no lease behind, or a waiting setting could never take effect.
  assert.deepEqual(authority.snapshot().leases, { 'agent-bridge': 0 });
  // The same path by way of `requestJson` is turned away with 401, so it is `invoke` that adds
  // what the server asks for.
  await assert.rejects(requests.requestJson('/api/projects'), { status: 401 });
  await assert.rejects(requests.invoke('/api/nothing'), { status: 404 });
});

test('a setting that needs a new server waits for the calls that hold the old one', async () => {
  const { pid } = server();
  // A lease that outlasts single calls, taken directly from the authority.
  await authority.ensure({ kind: 'agent-bridge' });
  // With one lease held the restart is only noted, and the old process has to go on serving, as
  // the unchanged pid below shows.
  assert.deepEqual(await bridge.agentBridgeRefresh.schedule(), { pending: true, restarted: false });
  await projects();
  assert.equal(server().pid, pid);
  authority.release({ kind: 'agent-bridge' });
  // The count is back at 0, so the noted restart happens within this call, and a new pid proves
  // it.
  const { restarted } = await bridge.agentBridgeRefresh.afterLeaseReleased();
  assert.equal(restarted, true);
  assert.notEqual(server().pid, pid);
  await projects();
});

test('pages lease the server from the host, and ComfyUI from the server', async () => {
  // A small substitute for the IPC: handlers are kept by channel, and `call` runs them as if
  // `page` had sent the payload.
  const channels = new Map<string, (payload: unknown) => unknown>();
  const events = createEvents<PageEvents>();
  // The events are all that this page has; emitting `left` later plays its departure.
  const page = { on: events.on } as Page;
  registerDesktopRuntimeIpc({
    ipc: {
      handle(channel, handler) {
        channels.set(channel, (payload) => handler({ page } as Sender, payload));
        return () => {};
      },
    },
    services: {
      runtimeAuthority: authority,
      crashRecovery: createCrashRecoveryManager({ directory: join(folder, 'crashes') }),
    },
    runtime: { app },
    requests,
    agentBridgeRefresh: bridge.agentBridgeRefresh,
  });
  // Being async, it turns an error that a handler throws directly into a rejection, which
  // `assert.rejects` needs.
  const call = async (channel: string, payload: unknown) => channels.get(channel)!(payload);
  const kind = 'agent-bridge';
  const { pid } = server();
  assert.equal(objectOf(await call('runtime:ensure', { kind })).leaseCount, 1);
  const status = (await call('runtime:status', undefined)) as DesktopRuntimeStatus;
  assert.deepEqual([status.helpers.map(({ name }) => name), status.leases], [[kind], { [kind]: 1 }]);
  assert.deepEqual(
    status.plans.map(({ name }) => name),
    [kind, 'director-compare', 'project-archive'],
  );
  assert.equal(status.plans[0]?.ready, true);
  assert.equal(status.crashRecovery.recentIncidentCount, 0);
  // The page's lease is still held, so this restart has to wait for the release on the next line.
  await bridge.agentBridgeRefresh.schedule();
  assert.equal(objectOf(await call('runtime:release', { kind })).leaseCount, 0);
  await projects();
  assert.notEqual(server().pid, pid, 'the setting that waited for the page has taken effect');

  const next = server().pid;
  // Two leases for one page. Both have to go when it leaves: with one remaining, the restart would
  // wait on and the pid would stay.
  await Promise.all([call('runtime:ensure', { kind }), call('runtime:ensure', { kind })]);
  await bridge.agentBridgeRefresh.schedule();
  events.emit('left', undefined);
  await projects();
  assert.notEqual(server().pid, next, 'nor does it wait for a page that is gone');

  await assert.rejects(
    call('runtime:ensure', { kind: 'comfyui' }),
    /^Error: COMFY_MANAGED_ROOT_UNAVAILABLE$/,
  );
  // When the request names products to prepare, a missing root is an answer with `skipped` and not
  // an error.
  assert.deepEqual(await call('runtime:ensure', { kind: 'comfyui', prepareProductIds: ['a'] }), {
    skipped: 'COMFY_MANAGED_ROOT_REQUIRED',
  });
  // Neither attempt above left a lease, and releasing without one stays at 0 instead of going
  // below.
  assert.equal(objectOf(await call('runtime:release', { kind: 'comfyui' })).leaseCount, 0);
  const { helpers, comfyIdleMs } = objectOf(await requests.invoke('/api/runtime/status'));
  // The server's own report names the same pid as the host's snapshot, so both speak of one
  // process.
  assert.deepEqual([objectOf(listOf(helpers)[0]).pid, comfyIdleMs], [server().pid, 90_000]);
  await assert.rejects(call('runtime:release', undefined), /^Error: RUNTIME_KIND_INVALID$/);
});

test('a server that died is back for the next call', async () => {
  const { pid = 0 } = server();
  process.kill(pid, 'SIGKILL');
  // The pid changes when the supervisor notices the end, whether it is then empty or already that
  // of a successor.
  await until(() => server().pid !== pid, 'the end of the server');
  await projects();
  // One code in all: the planned restarts of the earlier tests were not taken for crashes.
  assert.deepEqual(incidents, ['E_DESKTOP_CHILD_CRASHED']);
  assert.notEqual(server().pid, pid);
});

test('a server that can’t start is given up after a few tries, but tried again for a call', async () => {
  // The next start reads this folder. The entry does exist there, so the failure comes from the
  // child itself and not from the check for a missing file.
  state.app = join(folder, 'broken');
  const entry = join(state.app, SERVER_ENTRY);
  mkdirSync(dirname(entry), { recursive: true });
  writeFileSync(entry, 'throw new Error("broken")');
  process.kill(server().pid!, 'SIGKILL');
  // This code marks the end of the automatic tries; only after it are the incidents and the
  // generation steady enough to compare.
  await until(() => incidents.includes('E_DESKTOP_RECOVERY_LOOP'), 'the end of its tries');
  const known = incidents.length;
  const { generation } = server();
  await sleep(800);
  assert.equal(server().generation, generation, 'no further start');
  // A call still causes a fresh try, and its error carries the reason: the child's exit code name
  // `CHILD_EXIT` follows the failure's own code.
  await assert.rejects(projects(), /^Error: AGENT_BRIDGE_START_FAILED:CHILD_EXIT$/);
  assert.match(String(server().stderrTail), /broken/);
  // A start that fails for a caller is told to that caller and adds no incident.
  assert.equal(incidents.length, known);
  // With the working program back, the next call has to succeed although the tries had been given
  // up.
  state.app = program;
  await projects();
});

test('the first free port is taken, and a setting that is no port is named', async (context) => {
  const holder = createServer().listen(0, '127.0.0.1');
  // Registered on the test's context, so the port is freed even when an assertion fails.
  context.after(() => holder.close());
  await new Promise((resolve) => holder.once('listening', resolve));
  const { port } = holder.address() as { port: number };
  // Hosts that start together must not end up on one port.
  const [first, second] = await Promise.all([selectAgentBridgePort(port), selectAgentBridgePort(port)]);
  // Both searches skip the held port and try the same next one. Its claim can be held once, so the
  // loser moves on: with 40000 held and the rest free, they get 40001 and 40002.
  assert.ok(first > port && second > port && first !== second, `${port} ${first} ${second}`);
  assert.equal(initialBridgePort({}), 17331);
  // `Number('many')` is NaN, which is no integer, and the error repeats the text that was given.
  assert.throws(() => initialBridgePort({ QUILLION_AGENT_PORT: 'many' }), /QUILLION_AGENT_PORT is "many"/);
});
