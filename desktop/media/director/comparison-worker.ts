// Runs the Python program that compares two pictures: with next to no environment, and for a minute at the most.
import { realpath } from 'node:fs/promises';
import { dirname, isAbsolute, join, relative } from 'node:path';
import {
  isText,
  type JsonObject,
  objectOf,
  parsedJson,
  textOf,
} from '../../../config/contracts/json-values.ts';
import type {
  DirectorComparisonMetrics,
  DirectorComparisonRequest,
} from '../../../config/contracts/media/director-snapshots.ts';
import { comparisonFault } from '../../../config/contracts/plugins/director/comparison.ts';
import { errorCode } from '../../../local-backend/files/error-code.ts';
import { type CapturedRun, runCaptured } from '../../../local-backend/processes/captured-run.ts';
import { createApplicationResourceLayout } from '../../../local-backend/runtime/application-resources.ts';
import { planPackagedRuntime, type RuntimePlan } from '../../../local-backend/runtime/runtime-plan.ts';
import type { DesktopRuntime } from '../../runtime/desktop-runtime.ts';
import { DirectorCompareError } from './compare-error.ts';
import { resolveWorkspaceJpeg } from './workspace-jpeg.ts';

/**
 * The two picture paths are relative to workspaceRoot, while python has to be absolute.
 */
export interface ComparisonRun extends Pick<DirectorComparisonRequest, 'renderPath' | 'referencePath'> {
  workspaceRoot: string;
  python: string;
  script: string;
  signal?: AbortSignal;
}

const WORKER = 'director_model_compare.py';
const TIMEOUT_MS = 60_000;
/**
 * Bounds in bytes for each stream. A stdout of 100,000 characters is over 65,536 and ends the run
 * as WORKER_OUTPUT_TOO_LARGE.
 */
const MAX_BYTES = { stdout: 64 * 1024, stderr: 16 * 1024 };
const MAX_MESSAGE = 800;

/** Where the program and its Python belong, whether or not they are there. */
export function planDirectorComparisonRuntime(
  app: Pick<DesktopRuntime['app'], 'isPackaged' | 'path'>,
): RuntimePlan {
  const folder = app.path('app');
  const { pythonRoot, workerRoot } = createApplicationResourceLayout(folder);
  // Entries are named relative to the app folder and with forward slashes; on Windows, relative()
  // answers with backslashes.
  const within = (path: string) => relative(folder, path).replaceAll('\\', '/');
  const python = process.platform === 'win32' ? 'python.exe' : 'python3';
  // A packaged app has its interpreter in the folder python right under the app folder, so
  // python/python3 outside Windows. Otherwise the resource layout says where it is. The worker
  // script comes from the layout in both cases.
  return planPackagedRuntime({
    name: 'director-compare',
    kind: 'python-worker',
    isPackaged: app.isPackaged,
    appPath: folder,
    resourcesPath: folder,
    entries: {
      python: `${app.isPackaged ? 'python' : within(pythonRoot)}/${python}`,
      worker: within(join(workerRoot, WORKER)),
    },
  });
}

/**
 * Checks go from cheap to dear: the parameters, the interpreter, the pictures, the script, and
 * only then a process. The first failure is the one reported, so a missing interpreter hides a bad
 * picture path.
 */
export async function compareDirectorModels(run: ComparisonRun): Promise<DirectorComparisonMetrics> {
  const { workspaceRoot, renderPath, referencePath, signal } = run;
  if (!isText(renderPath) || !isText(referencePath)) {
    throw new DirectorCompareError('INVALID_PARAMS', 'input', 'renderPath and referencePath are required');
  }
  // A relative path gives false and a missing file undefined, and both end in the same refusal. A
  // relative path is thus never looked up from the current folder.
  const python = isAbsolute(run.python) && (await realpath(run.python).catch(() => undefined));
  if (!python) {
    throw new DirectorCompareError(
      ...(['PYTHON_RUNTIME_NOT_READY', 'readiness', 'project Python runtime is unavailable'] as const),
    );
  }
  // Both pictures are checked side by side. The worker gets the resolved paths these checks
  // return, not the text the page sent.
  const [render, reference] = await Promise.all([
    resolveWorkspaceJpeg(workspaceRoot, renderPath, 'render'),
    resolveWorkspaceJpeg(workspaceRoot, referencePath, 'reference'),
  ]);
  const script = await realpath(run.script).catch(() => {
    throw new DirectorCompareError(
      ...(['COMPARE_WORKER_NOT_READY', 'readiness', 'project comparison worker is unavailable'] as const),
    );
  });
  const metrics = await runBoundedPythonWorker(python, script, [render.path, reference.path], signal);
  // Well-formed JSON can still be the wrong answer. comparisonFault gives nothing for a good one,
  // otherwise a list whose first item names the bad part, such as "grid metrics".
  const fault = comparisonFault(metrics);
  if (fault) {
    throw new DirectorCompareError(
      'WORKER_PROTOCOL_INVALID',
      'protocol',
      `worker returned invalid ${fault[0]}`,
    );
  }
  return metrics as DirectorComparisonMetrics;
}

export async function runBoundedPythonWorker(
  python: string,
  script: string,
  pictures: readonly string[],
  signal?: AbortSignal,
): Promise<unknown> {
  // The request may have been called off while the files were being checked; then no process is
  // started at all.
  if (signal?.aborted) {
    throw new DirectorCompareError('WORKER_ABORTED', 'worker', 'comparison aborted before worker start');
  }
  // Only these variables are taken over from the host's environment, and one that is not set is
  // passed as empty text.
  const { SYSTEMROOT = '', WINDIR = '', TEMP = '', TMP = '' } = process.env;
  // With -I Python runs isolated: neither the script's folder nor the user's own packages are on
  // its import path.
  const finished = await runCaptured(python, ['-I', script, '--json', ...pictures], {
    cwd: dirname(script),
    timeout: TIMEOUT_MS,
    maxBytes: MAX_BYTES,
    ...(signal && { signal }),
    env: { SYSTEMROOT, WINDIR, TEMP, TMP, PYTHONIOENCODING: 'utf-8', PYTHONHASHSEED: '0' },
  });
  // interrupted has to come first. A run that was stopped has no exit code 0 either, and refused
  // would report it as a plain WORKER_EXIT_FAILED.
  const failed = interrupted(finished) ?? refused(finished);
  if (failed) throw failed;
  const answer = parsedJson(finished.stdout.toString('utf8'));
  if (answer === undefined) {
    throw new DirectorCompareError('WORKER_PROTOCOL_INVALID', 'protocol', 'worker returned malformed JSON');
  }
  return answer;
}

/**
 * Tells whether the run was cut short from outside, with a failed start ahead of the other causes.
 * It gives undefined when the program ended by itself, and then the exit code decides.
 */
function interrupted({ endedBy, overflow, exit }: CapturedRun): DirectorCompareError | undefined {
  if (exit.error) {
    // ENOENT means there was nothing to start, so the page hears that Python is not ready; another
    // start error becomes WORKER_SPAWN_FAILED.
    const isMissing = errorCode(exit.error) === 'ENOENT';
    const code = isMissing ? 'PYTHON_RUNTIME_NOT_READY' : 'WORKER_SPAWN_FAILED';
    return new DirectorCompareError(code, 'spawn', exit.error.message.slice(0, 500));
  }
  if (endedBy === 'timeout') {
    return new DirectorCompareError('WORKER_TIMEOUT', 'worker', 'comparison worker exceeded its timeout');
  }
  if (endedBy === 'signal') {
    return new DirectorCompareError('WORKER_ABORTED', 'worker', 'comparison worker was cancelled');
  }
  if (endedBy !== 'output') return undefined;
  return new DirectorCompareError(
    'WORKER_OUTPUT_TOO_LARGE',
    'protocol',
    `worker ${overflow} exceeded policy`,
  );
}

/** The program tells what is wrong with the pictures; Python tells what is missing of itself. */
function refused({ exit: { code, signal }, stdout, stderr }: CapturedRun): DirectorCompareError | undefined {
  if (code === 0) return undefined;
  // A failing program may print {"error": {"code": ..., "message": ...}} to stdout. If it printed
  // something else, told has neither, and the message falls back on stderr and then on the exit
  // code, as in "worker exited 1".
  const told: JsonObject = objectOf(objectOf(parsedJson(stdout.toString('utf8').trim())).error);
  const said = stderr.trim();
  // A missing Pillow sets the code even when the program named one of its own. The phase goes by
  // the program's code alone: "analysis" if it gave one, else "worker".
  const isIncomplete = /No module named ['"]PIL\b/.test(said);
  const message = textOf(told.message) || said || `worker exited ${code}${signal ? ` (${signal})` : ''}`;
  return new DirectorCompareError(
    isIncomplete ? 'PYTHON_DEPENDENCY_NOT_READY' : textOf(told.code) || 'WORKER_EXIT_FAILED',
    textOf(told.code) ? 'analysis' : 'worker',
    message.slice(0, MAX_MESSAGE),
  );
}
