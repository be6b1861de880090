// Natpierce makes a way to this machine for a phone in another network. It is the user's own program: it is started where he
// installed it, or found running, and asked which way it made. What he had started himself stays.
import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { normalize } from 'node:path';
import { WebSocket } from 'ws';
import { type Failure, failure } from '../../config/contracts/failure.ts';
import { isObject, listOf, textOf } from '../../config/contracts/json-values.ts';
import type {
  NatpierceInspection,
  ReachableAddress,
} from '../../config/contracts/remote/remote-mobile-status.ts';
import { runCaptured } from '../../local-backend/processes/captured-run.ts';
import {
  type DashboardTable,
  EMPTY_TABLE,
  mappedEndpoints,
  type NatpierceEndpoint,
  natpierceHint,
  serverMappings,
} from './natpierce-mappings.ts';

export interface NatpierceClient {
  alive(): boolean;
  endpoints(listenPort: number, interfaces: readonly ReachableAddress[]): NatpierceEndpoint[];
  /** What the user still has to do there. */
  hint(): Failure | undefined;
  stop(): Promise<void>;
}

/** The parts of the system that this rests on. */
export interface NatpierceSystem {
  platform: NodeJS.Platform;
  /** Runs a line of PowerShell and answers what it wrote. */
  query(command: string): Promise<string>;
  start(executablePath: string, directory: string): ChildProcess;
  isAlive(pid: number): boolean;
  dashboardPort: number;
  retryMs: number;
}

interface Attachment {
  pid: number;
  /** Runs with more rights than this program: Windows won't tell from where. */
  isElevated: boolean;
  /**
   * Set only where attach spawned the process. It decides how life is checked and whether stop()
   * may kill.
   */
  child?: ChildProcess;
}

/**
 * Written by the query in ownsDashboard when the owner's path can't be read, so that this case
 * differs from empty output.
 */
const ELEVATED_MARK = '__ELEVATED_NATPIERCE__';
const QUERY_TIMEOUT_MS = 6000;
const HANDSHAKE_MS = 3000;
const MAX_PACKET_BYTES = 1024 * 1024;
const EXIT_WAIT_MS = 3000;
/**
 * The array is an argument and isn't piped, so a single process still comes out as a JSON list.
 */
const LIST_PROCESSES =
  'ConvertTo-Json -Compress @(Get-Process natpierce -ErrorAction SilentlyContinue | ForEach-Object { @{ id = $_.Id; path = $_.Path } })';

const THIS_SYSTEM: NatpierceSystem = {
  platform: process.platform,
  query: queryWindows,
  start: (executablePath, cwd) => spawn(executablePath, [], { cwd, stdio: 'ignore', windowsHide: true }),
  isAlive(pid) {
    try {
      // Signal 0 only tests whether the process exists.
      process.kill(pid, 0);
      return true;
    } catch (error) {
      // It is there, but not ours.
      return (error as NodeJS.ErrnoException).code === 'EPERM';
    }
  },
  dashboardPort: 33272,
  retryMs: 1800,
};

/**
 * Returns before the dashboard has said anything: until the first packet, endpoints() is empty and
 * hint() is undefined.
 */
export async function startNatpierce(
  { directory, executablePath }: Pick<NatpierceInspection, 'directory' | 'executablePath'>,
  system: NatpierceSystem = THIS_SYSTEM,
): Promise<NatpierceClient> {
  if (system.platform !== 'win32') throw failure('natpierce_not_windows');
  const { pid, isElevated, child } = await attach(directory, executablePath, system);
  // A child ended by a signal has no exit code, so both fields are needed.
  const hasExited = () => child !== undefined && (child.exitCode !== null || child.signalCode !== null);
  const alive = () => (child ? !hasExited() : system.isAlive(pid));
  const dashboard = observeDashboard({
    system,
    alive,
    owns: () => ownsDashboard(pid, executablePath, isElevated, system),
  });
  return Object.freeze({
    alive,
    endpoints: (listenPort, interfaces) => mappedEndpoints(dashboard.table(), listenPort, interfaces),
    // Reads the last packet seen, not the current table, so the hint outlives a lost connection
    // while the endpoints vanish with it.
    hint: () => natpierceHint(dashboard.lastSeen()),
    async stop() {
      // Comes before the kill, so that the socket closing with the program sets up no retry.
      dashboard.end();
      if (!child || hasExited()) return;
      // The listener is there before the kill, so the exit can't be missed. After 3000 ms the wait
      // is aborted and its rejection swallowed: stop() then resolves though the process may still
      // run.
      const exited = once(child, 'exit', { signal: AbortSignal.timeout(EXIT_WAIT_MS) });
      child.kill();
      await exited.catch(() => {});
    },
  } satisfies NatpierceClient);
}

/**
 * A process with the wanted path wins, even among several. A lone one without a path is taken for
 * elevated. Two without paths can't be told apart and fail just as a copy from another folder
 * does. Only when none runs is one started.
 */
async function attach(
  directory: string,
  executablePath: string,
  { query, start }: NatpierceSystem,
): Promise<Attachment> {
  const running = listOf(JSON.parse((await query(LIST_PROCESSES)) || '[]'))
    .filter(isObject)
    .map(({ id, path }) => ({ pid: Number(id), path: textOf(path) }));
  const ours = running.find(({ path }) => isSameProgram(path, executablePath));
  if (ours) return { pid: ours.pid, isElevated: false };
  if (running.length === 1 && running[0]!.path === '') return { pid: running[0]!.pid, isElevated: true };
  if (running.length > 0) throw failure('natpierce_other_folder');
  const child = start(executablePath, directory);
  // Rejects if the error event comes first, so a program that can't be started fails here.
  await once(child, 'spawn');
  // An error event without a listener, say from a failed kill later on, would be thrown and end
  // this process.
  child.on('error', () => {});
  return { pid: child.pid!, isElevated: false, child };
}

/** Another program on that port could send phones wherever it likes. */
async function ownsDashboard(
  pid: number,
  executablePath: string,
  isElevated: boolean,
  { query, dashboardPort }: NatpierceSystem,
): Promise<boolean> {
  // Writes nothing when the port is free or another process holds it, and isSameProgram refuses an
  // empty string.
  const owner = await query(
    `if (Get-NetTCPConnection -State Listen -LocalPort ${dashboardPort} -ErrorAction SilentlyContinue | Where-Object OwningProcess -eq ${pid}) { $p = Get-Process -Id ${pid}; if ($p.Path) { $p.Path } elseif ($p.ProcessName -eq 'natpierce') { '${ELEVATED_MARK}' } }`,
  );
  // The mark counts only if attach couldn't read the path either.
  return isSameProgram(owner, executablePath) || (isElevated && owner === ELEVATED_MARK);
}

/**
 * The test for empty is needed because normalize('') gives '.', a valid relative path.
 */
const isSameProgram = (one: string, other: string): boolean =>
  one !== '' && normalize(one).toLowerCase() === normalize(other).toLowerCase();

interface Observation {
  system: NatpierceSystem;
  alive(): boolean;
  owns(): Promise<boolean>;
}

/** Follows the dashboard as long as the program lives. What it said is forgotten with the connection. */
function observeDashboard({ system, alive, owns }: Observation) {
  const address = `127.0.0.1:${system.dashboardPort}`;
  let table = EMPTY_TABLE;
  let lastSeen: DashboardTable = EMPTY_TABLE;
  let socket: WebSocket | undefined;
  let retry: NodeJS.Timeout | undefined;
  let isOver = false;

  const tryLater = () => {
    // Once the program is gone this ends the loop for good, as nothing else calls connect again.
    if (isOver || !alive()) return;
    retry = setTimeout(connect, system.retryMs);
    // A waiting retry doesn't keep this process running.
    retry.unref();
  };

  async function connect(): Promise<void> {
    // Asked before each connection, since the port may have changed hands in between. A failed
    // query counts as "not the owner" and is tried again later.
    const isOwner = await owns().catch(() => false);
    // The program may exit or end() may be called during the query. end() finds no socket to
    // terminate then, so this line keeps one from being opened afterwards.
    if (isOver || !alive()) return;
    if (!isOwner) return tryLater();
    socket = new WebSocket(`ws://${address}/ws`, {
      origin: `http://${address}`,
      handshakeTimeout: HANDSHAKE_MS,
      maxPayload: MAX_PACKET_BYTES,
    });
    socket.on('message', (data) => {
      // A packet with an unknown state keeps the old table, while a known state other than 2
      // replaces it with one without rows.
      table = serverMappings(String(data)) ?? table;
      lastSeen = table;
    });
    // It closes as well.
    socket.on('error', () => {});
    // Also runs after a failed handshake, so each socket that was opened leads back to tryLater
    // here. lastSeen is left as it is.
    socket.on('close', () => {
      socket = undefined;
      table = EMPTY_TABLE;
      tryLater();
    });
  }
  void connect();

  return {
    table: () => table,
    lastSeen: () => lastSeen,
    end() {
      // Must be set before terminate(), whose close event calls tryLater.
      isOver = true;
      clearTimeout(retry);
      socket?.terminate();
    },
  };
}

async function queryWindows(command: string): Promise<string> {
  // Makes PowerShell write UTF-8, as the output is decoded below; otherwise paths with non-ASCII
  // letters could come back garbled and match nothing.
  const encoded = `[Console]::OutputEncoding = [System.Text.UTF8Encoding]::new($false); ${command}`;
  const args = ['-NoProfile', '-NonInteractive', '-Command', encoded];
  const run = await runCaptured('powershell.exe', args, {
    timeout: QUERY_TIMEOUT_MS,
    maxBytes: MAX_PACKET_BYTES,
  });
  if (run.exit.code !== 0) throw run.exit.error ?? new Error(run.stderr.trim() || 'natpierce_query_failed');
  return run.stdout.toString('utf8').trim();
}
