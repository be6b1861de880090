// Which programs run out of an installation: while one does, its files stay as they are.
import { resolve } from 'node:path';
import { isObject, parsedJson } from '../../config/contracts/json-values.ts';
import { fail } from '../../config/contracts/release/fail.ts';
import { isSamePath } from '../../local-backend/files/contained-path.ts';
import { runCaptured } from '../../local-backend/processes/captured-run.ts';
import { isBeneath } from './windowsRuntimeFilesystem.ts';

export interface RunningProcess {
  pid: number;
  /** Of its program. */
  path: string;
  commandLine?: string;
}

type ProcessList = readonly RunningProcess[];
export type ReadProcesses = () => Promise<ProcessList>;

const LISTING_MS = 30_000;
const MAX_LIST_BYTES = 16 * 1024 * 1024;

export async function readRunningProcesses({
  platform = process.platform,
  execute = runCaptured,
  includeCommandLine = false,
}: {
  platform?: string;
  execute?: typeof runCaptured;
  includeCommandLine?: boolean;
} = {}): Promise<ProcessList> {
  // Elsewhere the list is empty, so assertInstallationQuiescent passes there without having looked
  // at anything.
  if (platform !== 'win32') return [];
  const fields = ['ProcessId', 'ExecutablePath', ...(includeCommandLine ? ['CommandLine'] : [])].join(',');
  // The output encoding is set first because stdout is decoded as UTF-8 below; paths with other
  // than ASCII letters could otherwise arrive garbled and match no installation. Processes without
  // a program path are left out by the query.
  const command = [
    '[Console]::OutputEncoding = New-Object System.Text.UTF8Encoding $false',
    `Get-CimInstance Win32_Process | Where-Object ExecutablePath | Select-Object ${fields} | ConvertTo-Json -Compress`,
  ].join('; ');
  const args = ['-NoProfile', '-NonInteractive', '-Command', command];
  const limits = { timeout: LISTING_MS, maxBytes: MAX_LIST_BYTES };
  const { stdout, exit, endedBy } = await execute('powershell.exe', args, limits);
  // Nothing known is not the same as nothing running.
  if (exit.code !== 0 || endedBy) return fail('INSTALLED_PROCESSES_UNREADABLE');
  const text = stdout.toString('utf8').trim();
  // Empty output from a successful run means an empty list, while text that can't be parsed is a
  // failure.
  const found = text === '' ? [] : parsedJson(text);
  if (found === undefined) return fail('INSTALLED_PROCESSES_UNREADABLE');
  // ConvertTo-Json writes a lone process as an object and several as an array. Wrapping and
  // flattening turns both into one list.
  return [found].flat().flatMap((each) => {
    if (!isObject(each) || typeof each.ExecutablePath !== 'string' || !each.ExecutablePath) return [];
    const { ProcessId, ExecutablePath, CommandLine } = each;
    // The property is left out, not set to undefined, when the command line wasn't requested or
    // came back as null.
    const words = typeof CommandLine === 'string' ? { commandLine: CommandLine } : {};
    return { pid: Number(ProcessId), path: resolve(ExecutablePath), ...words };
  });
}

/**
 * A program counts if its path is the root itself or lies beneath it.
 */
export const findInstallationProcesses = (root: string, processes: ProcessList): RunningProcess[] =>
  processes.filter(({ path }) => isSamePath(root, path) || isBeneath(root, path));

/** Fails with "INSTALLED_APP_RUNNING" and the process numbers; this process may run. */
export async function assertInstallationQuiescent(
  root: string,
  {
    processes = readRunningProcesses,
    allowPids = [],
  }: { processes?: ReadProcesses | undefined; allowPids?: readonly number[] } = {},
): Promise<{ checked: number; running: [] }> {
  const found = await processes();
  const allowed = [process.pid, ...allowPids];
  const running = findInstallationProcesses(root, found).filter(({ pid }) => !allowed.includes(pid));
  if (running.length > 0) fail('INSTALLED_APP_RUNNING', running.map(({ pid }) => pid).join());
  // "checked" counts the processes that were listed on the whole machine, not those of the
  // installation.
  return { checked: found.length, running: [] };
}
