// Tells a process from a later one that has got the same id, also on Windows: by when it was created.

import { once } from 'node:events';
import { connect } from 'node:net';
import { isWholeNumber, objectOf, textOf } from '../../config/contracts/json-values.ts';
import { isLoopbackHost } from '../../config/contracts/values/loopback-url.ts';
import { errorCode } from '../files/error-code.ts';
import { runCaptured } from './captured-run.ts';
import { endForsakenTree } from './child-process.ts';
import { processFields, systemStart } from './process-alive.ts';

/**
 * Notes of such processes lie among the projects, and may have come with somebody else's: what they name is ended only where it was
 * noted on this machine.
 */
export interface CreatedProcess {
  pid: number;
  creation: string;
}

const ON_WINDOWS = process.platform === 'win32';
const QUERY_MS = 5000;
const CONNECT_MS = 1000;
const MAX_ANSWER_BYTES = 64 * 1024;

/** Nothing when no such process runs; a failure says nothing about it. */
export async function readProcessIdentity(pid: unknown): Promise<CreatedProcess | null> {
  if (!isWholeNumber(pid) || pid < 1) return null;
  const creation = ON_WINDOWS ? await creationDate(pid) : startOf(pid);
  return creation === null ? null : { pid, creation };
}

function startOf(pid: number): string | null {
  try {
    const { state, startTicks } = processFields(pid);
    // A dead one that nobody has asked for its end still has an entry.
    if (state === 'Z' || state === 'X') return null;
    // How soon after its system the first process began, whose group is all others, anybody can guess.
    return `${systemStart()}:${startTicks}`;
  } catch (error) {
    const code = errorCode(error);
    if (code === 'ENOENT' || code === 'ESRCH') return null;
    throw error;
  }
}

async function creationDate(pid: number): Promise<string | null> {
  const answer = await askPowerShell(`
$found = Get-CimInstance Win32_Process -Filter 'ProcessId = ${pid}' -ErrorAction Stop
if ($found) { @{ creation = $found.CreationDate.ToUniversalTime().ToString('o') } | ConvertTo-Json -Compress }`);
  return answer === null ? null : textOf(objectOf(answer).creation) || null;
}

const portOf = ({ port, protocol }: URL) => Number(port || (protocol === 'https:' ? 443 : 80));

/** Who listens at an address of this machine; nothing when it isn't one process alone. Only Windows tells. */
export async function readLoopbackOwner(endpoint: unknown): Promise<CreatedProcess | null> {
  const url = URL.parse(textOf(endpoint));
  if (!ON_WINDOWS || !url || !isLoopbackHost(url.hostname)) return null;
  const port = portOf(url);
  const answer = await askPowerShell(`
$owners = @(Get-NetTCPConnection -State Listen -LocalPort ${port} -ErrorAction SilentlyContinue |
  Select-Object -ExpandProperty OwningProcess -Unique)
if ($owners.Count -eq 1) { @{ pid = $owners[0] } | ConvertTo-Json -Compress }`);
  return answer === null ? null : readProcessIdentity(objectOf(answer).pid);
}

/** Whether surely nobody listens at an address of this machine. */
export async function isLoopbackDeserted(endpoint: unknown): Promise<boolean> {
  const url = URL.parse(textOf(endpoint));
  if (!url || !isLoopbackHost(url.hostname)) return false;
  const host = url.hostname.replace(/^\[|\]$/g, '');
  const socket = connect({ host, port: portOf(url), signal: AbortSignal.timeout(CONNECT_MS) });
  try {
    await once(socket, 'connect');
    return false;
  } catch (error) {
    return errorCode(error) === 'ECONNREFUSED';
  } finally {
    socket.destroy();
  }
}

/** Ends a process that was left behind, with all that it started. */
export async function stopOwnedProcess(pid: number): Promise<void> {
  await endForsakenTree(pid);
}

async function askPowerShell(command: string): Promise<unknown> {
  const args = ['-NoProfile', '-NonInteractive', '-Command', command];
  const { stdout, stderr, exit } = await runCaptured('powershell.exe', args, {
    timeout: QUERY_MS,
    maxBytes: MAX_ANSWER_BYTES,
  });
  if (exit.code !== 0) throw exit.error ?? new Error(stderr.trim() || 'the query of a process failed');
  const text = stdout.toString('utf8').trim();
  return text === '' ? null : JSON.parse(text);
}
