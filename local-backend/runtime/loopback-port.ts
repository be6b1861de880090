// Whether anybody listens on a port of this machine.
import { connect } from 'node:net';
import type { PortInspection } from './runtimeProcessBoundary.ts';

export interface PortInspectionOptions {
  timeoutMs?: number;
  /** Cuts the inspection short: nobody was found listening. */
  signal?: AbortSignal;
}

/** Never fails. */
export function inspectPort(
  port: number,
  { timeoutMs = 500, signal }: PortInspectionOptions = {},
): Promise<PortInspection> {
  return new Promise((resolve) => {
    const socket = connect({ host: '127.0.0.1', port, signal });
    const settle = (listening: boolean) => {
      socket.destroy();
      resolve({ listening });
    };
    socket.setTimeout(timeoutMs, () => settle(false));
    socket.once('connect', () => settle(true));
    socket.on('error', () => settle(false));
  });
}
