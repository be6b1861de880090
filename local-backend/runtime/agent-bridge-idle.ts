// Whether a running server may be ended: by its own word, else by the processes below it. Any doubt answers unverified.
import { request as httpRequest } from 'node:http';
import { isPositiveWhole, listOf, objectOf } from '../../config/contracts/json-values.ts';
import { runCaptured } from '../processes/captured-run.ts';
import { ACTIVITY_PROTOCOL, AGENT_BRIDGE_PROTOCOL_VERSION } from './agent-bridge-status.ts';

/**
 * Idle can be read only after verified has been checked, so doubt can't be mistaken for either
 * answer.
 */
export type IdleVerdict = { verified: false } | { verified: true; idle: boolean };

export interface IdleProbeOptions {
  request?: typeof httpRequest;
  timeoutMs?: number;
}

export interface ChildInspectionOptions {
  platform?: NodeJS.Platform;
  /** Runs a program and answers what it printed. */
  run?: (program: string, args: string[]) => Promise<string>;
}

const UNVERIFIED: IdleVerdict = { verified: false };
const MAX_HEALTH_BYTES = 65536;

/**
 * Asks the server itself over loopback. Refused connections, time-outs, bad JSON and foreign
 * answers all end as unverified, so the caller needs no error handling for them.
 */
export async function probeAgentBridgeIdle(
  { pid, port }: { pid: number; port: number },
  { request = httpRequest, timeoutMs = 1500 }: IdleProbeOptions = {},
): Promise<IdleVerdict> {
  if (!isPositiveWhole(pid) || !Number.isInteger(port) || port < 1 || port > 65535) return UNVERIFIED;
  try {
    const status = objectOf(JSON.parse(await readHealth(request, port, timeoutMs)));
    const activity = objectOf(status.runtimeActivity);
    // The pid ties the answer to the expected process, since another one may be listening on that
    // port. The activity has a protocol version of its own, so a healthy server that reports no
    // activity stays unverified.
    const isTrusted =
      status.ok === true &&
      status.pid === pid &&
      status.protocolVersion === AGENT_BRIDGE_PROTOCOL_VERSION &&
      activity.protocolVersion === ACTIVITY_PROTOCOL &&
      typeof activity.active === 'boolean';
    return isTrusted ? { verified: true, idle: !activity.active } : UNVERIFIED;
  } catch {
    return UNVERIFIED;
  }
}

/**
 * Judges by the process list alone: a server with no direct child is idle. With pid 7, the rows 7
 * 1 and 9 3 give idle, 7 1 and 9 7 give busy, and 9 3 alone gives unverified.
 */
export async function inspectAgentBridgeChildren(
  { pid }: { pid: number },
  { platform = process.platform, run = runQuietly }: ChildInspectionOptions = {},
): Promise<IdleVerdict> {
  if (!isPositiveWhole(pid)) return UNVERIFIED;
  try {
    const rows = await (platform === 'win32' ? windowsProcesses(pid, run) : posixProcesses(run));
    // The server's own row must be present, otherwise an empty or unrelated list would look like a
    // server without children. One malformed row spoils the whole list, because it could be the
    // child that matters.
    const isVerified =
      rows.every(([id, parent]) => isPositiveWhole(id) && Number.isSafeInteger(parent) && parent >= 0) &&
      rows.some(([id]) => id === pid);
    return isVerified ? { verified: true, idle: rows.every(([, parent]) => parent !== pid) } : UNVERIFIED;
  } catch {
    return UNVERIFIED;
  }
}

type ProcessRow = [id: number, parent: number];

async function posixProcesses(run: NonNullable<ChildInspectionOptions['run']>): Promise<ProcessRow[]> {
  // The empty titles after pid= and ppid= make ps print no header line.
  const lines = (await run('ps', ['-axo', 'pid=,ppid='])).trim().split('\n');
  return lines.map((line) => {
    const columns = line.trim().split(/\s+/);
    // Checked before the conversion, because Number would turn an empty column into 0.
    if (columns.length !== 2 || !columns.every((column) => /^\d+$/.test(column))) {
      throw new Error('The process list is not what was asked for.');
    }
    return columns.map(Number) as ProcessRow;
  });
}

async function windowsProcesses(
  pid: number,
  run: NonNullable<ChildInspectionOptions['run']>,
): Promise<ProcessRow[]> {
  // The filter asks for the server's row as well as its children's, because the caller needs to
  // see the server itself. The pid has passed isPositiveWhole before it enters the query text.
  const query =
    `Get-CimInstance Win32_Process -Filter 'ProcessId=${pid} OR ParentProcessId=${pid}' | ` +
    'Select-Object ProcessId,ParentProcessId | ConvertTo-Json -Compress';
  const answer: unknown = JSON.parse(
    await run('powershell.exe', ['-NoProfile', '-NonInteractive', '-Command', query]),
  );
  // A single row is printed without a list around it.
  return (Array.isArray(answer) ? listOf(answer) : [answer]).map((row) => {
    const { ProcessId, ParentProcessId } = objectOf(row);
    // The cast checks nothing; a missing or non-numeric id is caught by the caller's test of the
    // rows.
    return [ProcessId, ParentProcessId] as ProcessRow;
  });
}

async function runQuietly(program: string, args: string[]): Promise<string> {
  const { stdout, exit, endedBy } = await runCaptured(program, args, {
    timeout: 2000,
    maxBytes: 1024 * 1024,
  });
  // A failed or cut-short run must not pass as a complete list, since the missing rows could be
  // children.
  if (exit.code !== 0 || endedBy) throw new Error(`${program} told nothing.`);
  return stdout.toString('utf8');
}

/**
 * Settles once: after the first resolve or reject, later events change nothing.
 */
function readHealth(request: typeof httpRequest, port: number, timeoutMs: number): Promise<string> {
  return new Promise((resolve, reject) => {
    // The signal bounds the whole exchange, the time-out a silence within it.
    const signal = AbortSignal.timeout(timeoutMs);
    const sent = request(
      { host: '127.0.0.1', port, path: '/agent/health', timeout: timeoutMs, signal },
      (answer) => {
        const chunks: Buffer[] = [];
        let size = 0;
        answer.on('data', (chunk: Buffer) => {
          size += chunk.length;
          // Counts bytes as they arrive, so an oversized answer is cut off instead of being held
          // in memory. Destroying the request leads to an error event, which rejects the promise.
          if (size > MAX_HEALTH_BYTES) sent.destroy(new Error('The health answer is too large.'));
          else chunks.push(chunk);
        });
        answer.once('error', reject);
        answer.once('end', () => {
          // The status is judged at the end of the body, so an answer other than 200 is still read
          // and still bound by the size limit.
          if (answer.statusCode === 200) resolve(Buffer.concat(chunks).toString('utf8'));
          else reject(new Error(`The server answered ${answer.statusCode}.`));
        });
      },
    );
    // Node only announces this time-out; the request stays open until it is destroyed.
    sent.once('timeout', () => sent.destroy(new Error('The server is silent.')));
    sent.once('error', reject);
    sent.end();
  });
}
