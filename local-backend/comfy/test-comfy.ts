// A small process that answers like ComfyUI, for tests. It takes a free port, whichever port the application asks for.
import { setTimeout as sleep } from 'node:timers/promises';
import { objectOf } from '../../config/contracts/json-values.ts';
import { startChild } from '../processes/child-process.ts';
import { freePort } from '../processes/free-port.ts';
import type { RuntimeSpec } from '../runtime/runtime-supervisor.ts';
import {
  COMFY_EXTERNAL_PORT,
  COMFY_MANAGED_PORT,
  type ComfyAccelerator,
  type ComfyAccess,
  type ComfyHealth,
} from './comfy-access.ts';

export interface TestComfyState {
  busy?: boolean;
  /** Its queue answers, its statistics don't. */
  isBroken?: boolean;
  refusesRelease?: boolean;
  /** How often it was asked to free its models. */
  released?: number;
}

export interface TestComfy extends ComfyAccess {
  /** With what each process was started. */
  readonly started: { root?: string; launchArgs?: string; accelerator?: string; pinnedMemory: boolean }[];
  /** Changes and answers the state of the running process. */
  state(change?: TestComfyState): Promise<TestComfyState>;
  /** Starts one as a user would, on a port. Answers its end. */
  startByHand(port: number): Promise<() => Promise<unknown>>;
}

const PROTOCOL = 'comfyui-http.v1';
const SCRIPT = `
const state = { released: 0 };
require('node:http').createServer(async (request, response) => {
  const body = JSON.parse((await request.toArray()).join('') || '{}');
  const answer = (status, value) => response.writeHead(status).end(JSON.stringify(value));
  if (request.url === '/state') answer(200, Object.assign(state, body));
  if (request.url === '/queue') answer(200, { queue_running: state.busy ? [1] : [], queue_pending: [] });
  if (request.url === '/system_stats') answer(state.isBroken ? 500 : 200, {});
  if (request.url === '/free') {
    if (!state.refusesRelease) state.released += 1;
    answer(state.refusesRelease ? 500 : 200, {});
  }
}).listen(Number(process.argv[1]), '127.0.0.1');
`;

export async function createTestComfy(backend: ComfyAccelerator['backend'] = 'cpu'): Promise<TestComfy> {
  const ports = new Map([
    [COMFY_MANAGED_PORT, await freePort()],
    [COMFY_EXTERNAL_PORT, await freePort()],
  ]);
  const started: TestComfy['started'] = [];
  const ask = async (port: number, path: string, body?: object) => {
    const request = body && { method: 'POST', body: JSON.stringify(body) };
    const answer = await fetch(`http://127.0.0.1:${ports.get(port)}${path}`, request);
    if (!answer.ok) throw new Error(`HTTP_${answer.status}`);
    return objectOf(await answer.json());
  };

  async function healthProbe(port: number): Promise<ComfyHealth> {
    const queue = await ask(port, '/queue').catch(() => undefined);
    if (!queue) return { ready: false };
    const busy = (queue.queue_running as unknown[]).length > 0;
    const isReady = await ask(port, '/system_stats').then(
      () => true,
      () => false,
    );
    return isReady ? { ready: true, version: '1', busy, accelerator: { backend } } : { ready: false, busy };
  }
  const untilReady = async (port: number) => {
    while (!(await healthProbe(port)).ready) await sleep(5);
  };

  return {
    started,
    healthProbe,
    releaseComfyModels: (port) => ask(port, '/free', {}),
    comfySpec(root, _hostPid, launchArgs, detect, { disablePinnedMemoryOnWindowsRocm }): RuntimeSpec {
      const pinnedMemory = !disablePinnedMemoryOnWindowsRocm;
      started.push({ root, launchArgs, accelerator: detect?.().backend, pinnedMemory });
      return {
        command: process.execPath,
        args: ['-e', SCRIPT, String(ports.get(COMFY_MANAGED_PORT))],
        port: COMFY_MANAGED_PORT,
        protocolVersion: PROTOCOL,
        async readiness({ pid }) {
          await untilReady(COMFY_MANAGED_PORT);
          // It answers others before the one who started it has noticed.
          await sleep(30);
          return { ready: true, pid, protocolVersion: PROTOCOL, providers: { accelerator: { backend } } };
        },
      };
    },
    state: (change = {}) => ask(COMFY_MANAGED_PORT, '/state', change),
    async startByHand(port) {
      const child = startChild(process.execPath, ['-e', SCRIPT, String(ports.get(port))], {
        stdio: 'ignore',
      });
      await untilReady(port);
      return () => child.stop();
    },
  };
}
