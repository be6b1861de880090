// The Python that fetches films from video platforms and takes films apart. It lies with the application's resources, with
// packages of its own; the user brings both.
import { dirname, join } from 'node:path';
import { isFolder } from '../../files/path-facts.ts';
import { type CaptureOptions, runCaptured } from '../../processes/captured-run.ts';

export interface PublicVideoRuntime {
  /** The folder of its packages. */
  readonly site: string;
  readonly python: string;
  /** Runs one of its modules as a program. */
  launch(module: string, args: readonly string[], options: LaunchOptions): Promise<ProgramOutput>;
}

export type LaunchOptions = Pick<CaptureOptions, 'timeout' | 'cwd' | 'env' | 'signal'>;

export interface ProgramOutput {
  readonly stdout: string;
  readonly stderr: string;
}

/** Throws when the program fails. */
export type ExecuteProgram = (
  program: string,
  args: readonly string[],
  options: LaunchOptions,
) => Promise<ProgramOutput>;

/** Why a program was ended before its time. */
export type ProgramError = Error & { endedBy?: 'signal' | 'timeout' | 'output' };

const SITE = ['vexlo-video', 'site-packages'];
const MAX_OUTPUT_BYTES = 4 * 1024 ** 2;
/** Python itself is told to look nowhere else, so the folder of packages is named here. */
const BOOTSTRAP = [
  'import runpy, sys',
  'site, module = sys.argv[1:3]',
  'del sys.argv[1:3]',
  'sys.path.insert(0, site)',
  'runpy.run_module(module, run_name="__main__", alter_sys=True)',
].join('\n');

export function resolvePublicVideoRuntime(
  resourceRoot: string,
  execute: ExecuteProgram = executeProgram,
): PublicVideoRuntime {
  const packaged = join(resourceRoot, ...SITE);
  const site = isFolder(packaged) ? packaged : join(resourceRoot, 'resources', ...SITE);
  const python = join(dirname(site), 'python', 'python.exe');
  return Object.freeze({
    site,
    python,
    launch: (module, args, options) =>
      execute(python, ['-I', '-X', 'utf8', '-B', '-c', BOOTSTRAP, site, module, ...args], options),
  } satisfies PublicVideoRuntime);
}

async function executeProgram(
  program: string,
  args: readonly string[],
  options: LaunchOptions,
): Promise<ProgramOutput> {
  const limits = { ...options, maxBytes: MAX_OUTPUT_BYTES };
  const { stdout, stderr, exit, endedBy } = await runCaptured(program, args, limits);
  if (exit.code === 0 && !endedBy) return { stdout: stdout.toString('utf8'), stderr };
  const reason = stderr.trim() || exit.error?.message || String(endedBy ?? exit.signal ?? exit.code);
  throw Object.assign(new Error(reason), endedBy && { endedBy });
}
