// Makes the server reachable, and takes it down in order.
import type { Server } from 'node:http';
import { writeAgentBridgeCredential } from '../local-backend/runtime/agent-bridge-credential.ts';
import { BRIDGE_STOP_MESSAGE, whenHostIsGone } from '../local-backend/runtime/agent-bridge-process.ts';
import type { LocalBackendFacade } from './composition/local-backend-facade.ts';

export interface AgentBridgeServerLifecycleOptions {
  server: Server;
  host: string;
  port: number;
  localBackend: Pick<LocalBackendFacade, 'prepareStartupRuntimes' | 'close'> & {
    runtimeService: Pick<LocalBackendFacade['runtimeService'], 'shutdown'>;
  };
  eventSocket: { close(): void };
  remoteMobileLifecycle: { stop(): Promise<unknown> };
  bridgeToken: string;
  workspaceGrantToken: string;
  stopCliSessions(): Promise<void>;
}

const FORCED_EXIT_MS = 6000;
const IDLE_SWEEP_MS = 100;

export function startAgentBridgeServerLifecycle(options: AgentBridgeServerLifecycleOptions): void {
  const { server, host, port, localBackend, eventSocket, remoteMobileLifecycle } = options;
  const startup = new AbortController();
  const isShuttingDown = () => startup.signal.aborted;
  let removeCredential = () => {};

  server.listen(port, host, () => {
    if (isShuttingDown()) return;
    removeCredential = writeAgentBridgeCredential(port, {
      pid: process.pid,
      sessionToken: options.bridgeToken,
      workspaceGrantToken: options.workspaceGrantToken,
    });
    console.log(`[agent-bridge] listening on http://${host}:${port}`);
    setImmediate(async () => {
      if (isShuttingDown()) return;
      try {
        await localBackend.prepareStartupRuntimes(startup.signal);
      } catch {
        console.warn('[agent-bridge] configured speech standby unavailable at startup');
      }
    });
  });
  process.on('exit', () => removeCredential());

  const shutDown = async (exitCode: number) => {
    if (isShuttingDown()) return;
    startup.abort();
    const closed = closeServer(server);
    await attempt('event socket shutdown', () => eventSocket.close());
    await attempt('credential removal', removeCredential);
    await attempt('agent session shutdown', options.stopCliSessions);
    await attempt('project shutdown', () => localBackend.close());
    await Promise.try(() => remoteMobileLifecycle.stop()).catch(() => {});
    await attempt('runtime shutdown', () => localBackend.runtimeService.shutdown());
    setTimeout(() => process.exit(1), FORCED_EXIT_MS).unref();
    await closed;
    process.exit(exitCode);
  };
  // Several of these may come, from the system and from whoever looks after this process: none of them cuts the saving short.
  process.on('SIGTERM', () => void shutDown(0));
  // A second one from a terminal ends the process at once.
  process.once('SIGINT', () => void shutDown(130));
  process.on('message', (message) => {
    if (message === BRIDGE_STOP_MESSAGE) void shutDown(0);
  });
  whenHostIsGone(process.env, () => void shutDown(0));
}

/** Completes when every connection has ended; those that only wait for another request are ended here. */
function closeServer(server: Server): Promise<void> {
  return new Promise((resolve) => {
    const sweep = setInterval(() => server.closeIdleConnections(), IDLE_SWEEP_MS);
    server.close(() => {
      clearInterval(sweep);
      resolve();
    });
  });
}

/** Whatever fails, the rest still has to be ended: above all the projects. */
async function attempt(name: string, work: () => unknown): Promise<void> {
  try {
    await work();
  } catch (error) {
    console.error(`[agent-bridge] ${name} failed: ${error instanceof Error ? error.message : error}`);
  }
}
