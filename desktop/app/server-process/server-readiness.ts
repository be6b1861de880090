// Ports of the local server, and its own word that it is ready.
import { request } from 'node:http';
import { createServer } from 'node:net';
import { setTimeout as sleep } from 'node:timers/promises';
import { failure } from '../../../config/contracts/failure.ts';
import {
  AGENT_BRIDGE_PROTOCOL_VERSION,
  type AgentBridgeReadiness,
  validateAgentBridgeReadiness,
} from '../../../local-backend/runtime/agent-bridge-status.ts';
import { inspectPort } from '../../../local-backend/runtime/loopback-port.ts';

export const DEFAULT_BRIDGE_PORT = 17331;

const PORT_RANGE = 64;
const CONNECT_MS = 250;
const PROBE_MS = 500;
const PROBE_PAUSE_MS = 250;
const PROBES = 240;

export function initialBridgePort(env: NodeJS.ProcessEnv): number {
  const given = env.QUILLION_AGENT_PORT;
  if (!given) return DEFAULT_BRIDGE_PORT;
  const port = Number(given);
  if (Number.isInteger(port) && port >= 1 && port <= 65535) return port;
  throw failure('AGENT_BRIDGE_PORT_INVALID', { port: given });
}

/** Whether anybody accepts connections on the port of this machine. Never fails. */
export function inspectLoopbackPort(port: number): Promise<{ listening: boolean }> {
  return inspectPort(port, { timeoutMs: CONNECT_MS });
}

/** The first free port from the preferred one on. Until this process ends, no other host gets it. */
export async function selectAgentBridgePort(preferred: number): Promise<number> {
  for (let port = preferred; port < preferred + PORT_RANGE && port <= 65535; port++) {
    const isTaken = (await inspectLoopbackPort(port)).listening || !(await canListen(port));
    if (!isTaken && (await claimPort(port))) return port;
  }
  throw new Error('AGENT_BRIDGE_PORT_RANGE_OCCUPIED');
}

/** On a busy machine a listener may answer too late to be noticed. */
function canListen(port: number): Promise<boolean> {
  return new Promise((resolve) => {
    const probe = createServer();
    probe.once('error', () => resolve(false));
    probe.listen(port, '127.0.0.1', () => probe.close(() => resolve(true)));
  });
}

/** Two hosts that start together would both find the port free, since their servers come up later. */
function claimPort(port: number): Promise<boolean> {
  const name = `fabrio-bridge-port-${port}`;
  return new Promise((resolve) => {
    const claim = createServer().unref();
    claim.once('error', () => resolve(false));
    claim.listen(process.platform === 'win32' ? `\\\\.\\pipe\\${name}` : `\0${name}`, () => resolve(true));
  });
}

export async function waitForAgentBridge(
  port: number,
  expectedPid: number,
  protocolVersion = AGENT_BRIDGE_PROTOCOL_VERSION,
  isAlive = () => true,
): Promise<AgentBridgeReadiness> {
  let path = '/agent/health';
  for (let attempt = 1; ; attempt++) {
    try {
      const { status, body } = await probe(port, path);
      if (shouldUseLegacyBridgeStatus(status) && path === '/agent/health') {
        path = '/agent/status';
        throw new Error('legacy bridge readiness');
      }
      if (status !== 200) throw new Error('provider readiness status invalid');
      return validateAgentBridgeReadiness(JSON.parse(body), expectedPid, protocolVersion);
    } catch (error) {
      if (attempt >= PROBES || !isAlive()) throw error;
    }
    await sleep(PROBE_PAUSE_MS);
  }
}

function shouldUseLegacyBridgeStatus(status: number): boolean {
  return status === 404 || status === 401;
}

function probe(port: number, path: string): Promise<{ status: number; body: string }> {
  return new Promise((resolve, reject) => {
    const sent = request({ host: '127.0.0.1', port, path, agent: false }, async (answer) => {
      try {
        const chunks = await answer.toArray();
        resolve({ status: answer.statusCode ?? 500, body: Buffer.concat(chunks).toString('utf8') });
      } catch (error) {
        reject(error);
      }
    });
    sent.setTimeout(PROBE_MS, () => sent.destroy(new Error('readiness timeout')));
    sent.once('error', reject);
    sent.end();
  });
}
