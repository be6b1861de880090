// The stand-in ComfyUI for tests that start it side by side: each on a free port, whichever port the application asks for.
import { setTimeout as sleep } from 'node:timers/promises';
import { until } from '../../journeys/until.ts';
import { type ComfyBehaviour, comfyBehaviour, copyComfyFolder } from '../../stand-ins/comfy/comfy-folder.ts';
import { startChild } from '../processes/child-process.ts';
import { freePort } from '../processes/free-port.ts';
import {
  COMFY_EXTERNAL_PORT,
  COMFY_MANAGED_PORT,
  type ComfyAccelerator,
  type ComfyAccess,
} from './comfy-access.ts';
import { comfyEntry, embeddedPython } from './comfy-folders.ts';
import { probeComfy, releaseComfyModels } from './comfy-health.ts';

export interface TestComfy extends ComfyAccess {
  /** With what each process was started. */
  readonly started: { root?: string; launchArgs?: string; accelerator?: string; pinnedMemory: boolean }[];
  /** Changes and answers how the running process behaves; without a port, the managed one. */
  state(change?: Partial<ComfyBehaviour>, port?: number): Promise<ComfyBehaviour>;
  /** Starts one as a user would, on a port. Answers its end. */
  startByHand(port: number): Promise<() => Promise<unknown>>;
}

const PROTOCOL = 'comfyui-http.v1';
const BUILDS: Partial<Record<ComfyAccelerator['backend'], string>> = {
  'nvidia-cuda': '2.9.0+cu128',
  'amd-rocm': '2.9.0+rocm6.4',
};

export async function createTestComfy(backend: ComfyAccelerator['backend'] = 'cpu'): Promise<TestComfy> {
  const { root: folder, remove } = copyComfyFolder();
  process.once('exit', remove);
  const ports = new Map([
    [COMFY_MANAGED_PORT, await freePort()],
    [COMFY_EXTERNAL_PORT, await freePort()],
  ]);
  const portOf = (port: number) => ports.get(port) ?? port;
  const command = embeddedPython(folder);
  const hasCard = backend in BUILDS;
  const argsOn = (port: number) => [
    ...[comfyEntry(folder), '--port', String(portOf(port))],
    ...(hasCard ? [] : ['--cpu']),
  ];
  const env = { ...process.env, TORCH_VERSION: BUILDS[backend] ?? '2.9.0+cpu' };
  const healthProbe: ComfyAccess['healthProbe'] = (port) => probeComfy(portOf(port));
  const untilReady = async (port: number) => {
    await until(async () => (await healthProbe(port)).ready, 'a ready ComfyUI');
  };
  const started: TestComfy['started'] = [];

  return {
    started,
    healthProbe,
    releaseComfyModels: (port) => releaseComfyModels(portOf(port)),
    async comfySpec(root, _hostPid, launchArgs, detect, { disablePinnedMemoryOnWindowsRocm } = {}) {
      const accelerator = (await detect?.(command))?.backend;
      started.push({ root, launchArgs, accelerator, pinnedMemory: !disablePinnedMemoryOnWindowsRocm });
      return {
        command,
        args: argsOn(COMFY_MANAGED_PORT),
        env,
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
    state: (change, port = COMFY_MANAGED_PORT) => comfyBehaviour(portOf(port), change),
    async startByHand(port) {
      const child = startChild(command, argsOn(port), { stdio: 'ignore', env });
      await untilReady(port);
      return () => child.stop();
    },
  };
}
