/*
 * Lets an installed Photoshop select the subject of a picture. Windows attaches us to it, and starts it when it doesn't run. It is
 * never closed from here, and it works on this machine alone.
 */
import { mkdir, readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { isCount, isObject, parsedJson } from '../../../../config/contracts/json-values.ts';
import { isFile } from '../../../files/path-facts.ts';
import { runWorker } from '../run-worker.ts';
import { findWorker, type WorkerFolders } from '../worker-folders.ts';
import type { ImageOperationAdapter, MaskReceipt, MaskRequest } from './operation-adapter.ts';

/**
 * The two worker folders are passed on to findWorker; the other options let a caller replace what
 * touches the machine.
 */
export interface PhotoshopMaskOptions extends Pick<WorkerFolders, 'workerRoot' | 'resourceRoot'> {
  /**
   * Without it no application is found, and the runtime calls itself unavailable.
   */
  readonly hostApplications?: {
    discover(): Promise<{
      applications: readonly { id: string; available: boolean; executablePath: string }[];
    }>;
  };
  readonly platform?: NodeJS.Platform;
  readonly run?: RunPowerShell;
}

export type RunPowerShell = (
  command: string,
  args: readonly string[],
  options: { env: NodeJS.ProcessEnv; signal?: AbortSignal },
) => Promise<{ stdout: string }>;

const SCRIPT = 'image-processing/photoshop-subject-mask.jsx';
const MASK = 'selection-alpha.png';
const TIMEOUT_MS = 5 * 60_000;
const MAX_OUTPUT_BYTES = 65_536;
const METHOD = 'photoshop-select-subject';
/**
 * A receipt that names another mode is refused, even when the mask file is there.
 */
const ON_DEVICE = 'imageProcessingModeDevice';
const DEVICE_REQUIRED = 'PHOTOSHOP_DEVICE_PROCESSING_REQUIRED';

/** Another version than the one that was found must not answer in its place. */
const ATTACH = [
  "$ErrorActionPreference = 'Stop'",
  '$photoshop = New-Object -ComObject Photoshop.Application',
  "$running = [IO.Path]::GetFullPath($photoshop.Path).TrimEnd('\\')",
  "$found = [IO.Path]::GetDirectoryName($env:FABRIO_PS_EXECUTABLE).TrimEnd('\\')",
  'if (-not [string]::Equals($running, $found, [StringComparison]::OrdinalIgnoreCase)) ' +
    "{ throw 'PHOTOSHOP_AUTOMATION_TARGET_MISMATCH' }",
  '$result = $photoshop.DoJavaScriptFile($env:FABRIO_PS_MASK_SCRIPT)',
  '[Console]::Out.Write([string]$result)',
].join('\r\n');

export function createPhotoshopMaskRuntime(options: PhotoshopMaskOptions): ImageOperationAdapter {
  const { hostApplications, platform = process.platform, run = runPowerShell } = options;

  // Gives undefined on other platforms, when discovery rejects, and when Photoshop isn't found or
  // isn't available. So a failed discovery makes describe answer "unavailable" instead of
  // rejecting.
  async function executable(): Promise<string | undefined> {
    if (platform !== 'win32') return undefined;
    const found = await hostApplications?.discover().catch(() => undefined);
    const photoshop = found?.applications.find(({ id }) => id === 'photoshop');
    return photoshop?.available ? photoshop.executablePath : undefined;
  }

  // Checks come first, then the job script is written, Photoshop runs it, and its receipt is held
  // against the file. The checks stand before mkdir, so a refused request makes no work folder
  // here.
  async function prepareMask({ source, output, dimensions, workDir, signal }: MaskRequest) {
    if (signal?.aborted) throw new Error('MEDIA_TRANSFORM_CANCELLED');
    const executablePath = await executable();
    if (!executablePath) throw new Error('PHOTOSHOP_MASK_RUNTIME_UNAVAILABLE');
    const { width, height } = dimensions;
    const isSized = isCount(width) && isCount(height) && width > 0 && height > 0;
    // The receipt names the mask by its bare file name while the file is looked for at the full
    // output path. The two mean the same file only if output is exactly this path.
    if (!isSized || output !== join(workDir, MASK)) throw new Error('PHOTOSHOP_MASK_JOB_INVALID');
    const script = findWorker(SCRIPT, options);
    if (!script) throw new Error('PHOTOSHOP_MASK_SCRIPT_MISSING');
    await mkdir(workDir, { recursive: true });
    const scriptPath = join(workDir, 'photoshop-selection-job.jsx');
    const job = asciiJson({ source, output, width, height });
    // ATTACH gives Photoshop nothing but a path, so the job travels inside the script, as a
    // variable declared ahead of the worker's own text.
    const text = `var FABRIO_MASK_JOB = ${job};\n${await readFile(script, 'utf8')}`;
    // The flag makes the write fail with EEXIST where a script exists already, so one work folder
    // serves one job.
    await writeFile(scriptPath, text, { flag: 'wx' });
    const attached = { executablePath, scriptPath, run, ...(signal && { signal }) };
    const { stdout } = await executePhotoshopScript(attached);
    return receiptOf(stdout, output);
  }

  return Object.freeze({
    // Only the installation is looked up. Photoshop isn't started for this, hence runtimeVerified
    // stays false.
    describe: async () => ({ available: (await executable()) !== undefined, runtimeVerified: false }),
    prepareMask,
  });
}

/**
 * Runs any prepared script file, not only the one for masks, and returns the raw output; judging
 * it is left to the caller.
 */
export function executePhotoshopScript({
  executablePath,
  scriptPath,
  signal,
  run = runPowerShell,
}: {
  executablePath: string;
  scriptPath: string;
  signal?: AbortSignal;
  run?: RunPowerShell;
}): Promise<{ stdout: string }> {
  // Encoding keeps the quotes and line breaks of ATTACH away from the quoting rules of the command
  // line.
  const encoded = Buffer.from(ATTACH, 'utf16le').toString('base64');
  // The paths go in as environment variables that ATTACH reads by these names. They are never
  // pasted into the command text, so spaces or quotes in a path need no escaping.
  const env = { ...process.env, FABRIO_PS_EXECUTABLE: executablePath, FABRIO_PS_MASK_SCRIPT: scriptPath };
  const args = ['-NoProfile', '-NonInteractive', '-EncodedCommand', encoded];
  return run('powershell.exe', args, { env, ...(signal && { signal }) });
}

/**
 * It may stand below the functions that use it as a default, since a default is read when they are
 * called, after the module has loaded.
 */
const runPowerShell: RunPowerShell = (command, args, { env, signal }) =>
  runWorker({
    command,
    args,
    env,
    timeout: TIMEOUT_MS,
    maxBytes: MAX_OUTPUT_BYTES,
    ...(signal && { signal }),
    // The words of the failed run become the whole message of the error.
    failed: (words) => new Error(words),
  });

/** That a program has ended says nothing: only its word and the file do. */
function receiptOf(stdout: string, output: string): MaskReceipt {
  // Line ends around the answer are allowed, but the rest must be one JSON object; other text
  // beside it makes the receipt invalid.
  const told = parsedJson(stdout.trim());
  if (!isObject(told)) throw new Error('PHOTOSHOP_MASK_RECEIPT_INVALID');
  // The file is looked for last, only when the receipt itself is right.
  const isMask =
    told.ok === true &&
    told.method === METHOD &&
    told.processingMode === ON_DEVICE &&
    told.output === MASK &&
    isFile(output);
  // Only the device error keeps its own code, so that callers can tell it apart. Whatever else was
  // reported ends as a missing output.
  if (!isMask)
    throw new Error(told.error === DEVICE_REQUIRED ? DEVICE_REQUIRED : 'PHOTOSHOP_MASK_OUTPUT_MISSING');
  return {
    path: output,
    channel: 'alpha',
    method: METHOD,
    processingMode: ON_DEVICE,
    device: 'application-managed-local',
    backendExecutions: 1,
    backendId: 'photoshop-local-mask',
    preprocessingVersion: 'photoshop-source-aligned-mask-v1',
  };
}

/** Photoshop reads a script in the letters of the system, which may not know those of a folder. */
const asciiJson = (value: object): string =>
  JSON.stringify(value).replaceAll(
    /[^\x20-\x7e]/g,
    (unit) => `\\u${unit.charCodeAt(0).toString(16).padStart(4, '0')}`,
  );
