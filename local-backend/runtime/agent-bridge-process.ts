// How the host and the server that it started know of each other's end.
import { isProcessAlive } from '../processes/process-alive.ts';

/** Environment variable with the host's process id: the server ends when that process is gone. */
export const HOST_PID_VARIABLE = 'FABRIO_HOST_PID';

/** Sent over the child's channel to stop it in order, also where the system has no signal that a process can handle. */
export const BRIDGE_STOP_MESSAGE = 'agent-bridge.stop';

const WATCH_INTERVAL_MS = 500;

/** Calls back once when the process that started this one is gone. Without such a process it never does. */
export function whenHostIsGone(env: NodeJS.ProcessEnv, callback: () => void): void {
  const hostPid = Number(env[HOST_PID_VARIABLE]);
  if (!Number.isSafeInteger(hostPid) || hostPid < 1) return;
  const timer = setInterval(() => {
    if (isProcessAlive(hostPid)) return;
    clearInterval(timer);
    callback();
  }, WATCH_INTERVAL_MS);
  timer.unref();
}
