// What can be told of a ComfyUI folder without starting anything: its version, and the disk on which it lies.
import { realpath } from 'node:fs/promises';
import { join } from 'node:path';
import { type JsonObject, objectOf, textOf } from '../../config/contracts/json-values.ts';
import { smallTextOf } from '../files/path-facts.ts';
import { runCaptured } from '../processes/captured-run.ts';
import { comfyCore } from './comfy-folders.ts';

export interface StorageInspection {
  fast: boolean;
  busType: string;
  mediaType: string;
  friendlyName?: string;
  volumeId?: string;
  /** Without links. */
  path?: string;
}

/**
 * One frozen object shared by all callers. It has no `path`, even where the folder could be
 * resolved.
 */
export const UNKNOWN_STORAGE: StorageInspection = Object.freeze({
  fast: false,
  busType: 'unknown',
  mediaType: 'unknown',
});

const MAX_VERSION_BYTES = 4096;
const STORAGE_MS = 15_000;
const MAX_ANSWER_BYTES = 64 * 1024;

/** Empty when it can't be told. */
export function readManagedComfyVersion(managedRoot: string): string {
  const text = smallTextOf(join(comfyCore(managedRoot), 'comfyui_version.py'), MAX_VERSION_BYTES) ?? '';
  // Wants three numbers between matching quotes: `__version__ = "1.2.3" # note` gives 1.2.3, while
  // "1.2.3rc1" gives nothing. Reading the line as text avoids running Python.
  const line = /^__version__[ \t]*=[ \t]*(["'])(\d+\.\d+\.\d+)\1[ \t]*(?:#.*)?\r?$/m;
  return line.exec(text)?.[2] ?? '';
}

/** Of the volume that holds a file or folder. Only Windows tells. */
export async function inspectManagedRootStorage(
  managedRoot: string,
  run: typeof runCaptured = runCaptured,
  platform: string = process.platform,
): Promise<StorageInspection> {
  // Links are resolved first, because the disk that counts is the one that holds the target. A
  // folder that doesn't exist ends as unknown storage.
  const path = await realpath(managedRoot).catch(() => undefined);
  if (platform !== 'win32' || path === undefined) return UNKNOWN_STORAGE;
  const answer = await runPowerShell(storageCommand(path), run);
  return answer ? storageOf(answer, path) : UNKNOWN_STORAGE;
}

/** The JSON object that a PowerShell command prints; nothing when it fails. */
export async function runPowerShell(
  command: string,
  run: typeof runCaptured = runCaptured,
): Promise<JsonObject | undefined> {
  // A user's profile could print something of its own and spoil the JSON; without interaction, a
  // prompt fails instead of waiting for an answer.
  const args = ['-NoProfile', '-NonInteractive', '-Command', command];
  const { stdout, exit } = await run('powershell', args, { timeout: STORAGE_MS, maxBytes: MAX_ANSWER_BYTES });
  if (exit.code !== 0) return undefined;
  try {
    return objectOf(JSON.parse(stdout.toString('utf8')));
  } catch {
    return undefined;
  }
}

/**
 * Either sign is enough for `fast`: bus "NVMe" with an unknown medium counts, and so does "SATA"
 * with "SSD"; "SATA" with "HDD" doesn't.
 */
export function storageOf(answer: JsonObject, path: string): StorageInspection {
  const known = (value: unknown) => textOf(value) || 'unknown';
  const busType = known(answer.busType);
  const mediaType = known(answer.mediaType);
  const fast = /nvme/i.test(busType) || /ssd/i.test(mediaType);
  return {
    fast,
    busType,
    mediaType,
    friendlyName: textOf(answer.friendlyName),
    volumeId: textOf(answer.volumeId),
    path,
  };
}

/** Fails unless the volume lies on exactly one disk. */
function storageCommand(path: string): string {
  // PowerShell expands nothing between single quotes, and a quote inside is written twice:
  // `D:\it's` becomes `'D:\it''s'`.
  const literal = `'${path.replaceAll("'", "''")}'`;
  // Errors are made to stop the script, so that a failed query ends in a non-zero exit code and
  // not in half an answer. The medium is told only if exactly one physical disk matches, by its id
  // or by a serial number that isn't empty.
  return `
$ErrorActionPreference = 'Stop'
[Console]::OutputEncoding = [Text.Encoding]::UTF8
$volume = Get-Volume -FilePath ${literal}
$disks = @($volume | Get-Partition | Get-Disk | Sort-Object -Property UniqueId -Unique)
if ($disks.Count -ne 1) { exit 1 }
$disk = $disks[0]
$serial = "$($disk.SerialNumber)".Trim()
$physical = @(Get-PhysicalDisk | Where-Object {
  $_.UniqueId -eq $disk.UniqueId -or ($serial -and "$($_.SerialNumber)".Trim() -eq $serial) })
$media = if ($physical.Count -eq 1) { "$($physical[0].MediaType)" } else { 'unknown' }
@{ busType = "$($disk.BusType)"; mediaType = $media; friendlyName = "$($disk.FriendlyName)"
   volumeId = "$($volume.UniqueId)" } | ConvertTo-Json -Compress`;
}
