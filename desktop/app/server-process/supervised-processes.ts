// How the host starts and ends the processes that it supervises, and notices that its server has died.
import type { ChildProcess } from 'node:child_process';
import { once } from 'node:events';
import { setTimeout as sleep } from 'node:timers/promises';
import { startChild } from '../../../local-backend/processes/child-process.ts';
import { BRIDGE_STOP_MESSAGE } from '../../../local-backend/runtime/agent-bridge-process.ts';
import type { RuntimeSpec } from '../../../local-backend/runtime/runtime-start.ts';
import type { RuntimeState } from '../../../local-backend/runtime/runtime-state-store.ts';
import { terminateOwnedProcess } from '../../../local-backend/runtime/runtimeProcessBoundary.ts';
import { AGENT_BRIDGE } from './server-child.ts';

export interface ManagedExit {
  managedKind: string;
  reason: string;
  exitCode: number | null;
  exitSignal: string | null;
}

export interface ProcessObservers {
  /** The supervisor's state of the server. */
  bridgeState(): RuntimeState;
  onBridgeCrash(exit: ManagedExit): void;
}

const ON_WINDOWS = process.platform === 'win32';
const POLITE_STOP_MS = 3000;
/** Without its host, a server saves and ends by itself. */
const ALONE_MS = 15_000;

export function createProcessSpawner({ bridgeState, onBridgeCrash }: ProcessObservers) {
  return ({ command, args = [], cwd, env, managedKind }: RuntimeSpec): ChildProcess => {
    // Windows has no signal that a process can handle: there the server is asked over a channel of its own.
    const channel = ON_WINDOWS && managedKind === AGENT_BRIDGE ? (['ipc'] as const) : [];
    const { process: child } = startChild(command, args, {
      cwd,
      env,
      graceMs: ALONE_MS,
      stdio: ['ignore', 'ignore', 'pipe', ...channel],
    });
    if (managedKind === AGENT_BRIDGE) {
      child.once('exit', (exitCode, exitSignal) =>
        setImmediate(() => {
          if (bridgeState().status !== 'crashed') return;
          onBridgeCrash({ managedKind, reason: 'exited', exitCode, exitSignal });
        }),
      );
    }
    return child;
  };
}

export async function terminateManagedBridge(child: ChildProcess): Promise<void> {
  if (child.connected) {
    child.send(BRIDGE_STOP_MESSAGE, () => {});
    await Promise.race([once(child, 'exit'), sleep(POLITE_STOP_MS)]);
  }
  await terminateOwnedProcess(child);
}
