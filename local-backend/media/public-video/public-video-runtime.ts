// The Python programs that take films apart and find films on video platforms. What lies with the application's resources
// comes first; otherwise the one comes with the application, and the other is looked for in the user's Python.
import { dirname, join } from 'node:path';
import { isFile, isFolder } from '../../files/path-facts.ts';
import { type CaptureOptions, runCaptured } from '../../processes/captured-run.ts';
import { createPythonFinder, missingPython, type PythonModule } from '../runtimes/find-python.ts';
import { findWorker, type WorkerFolders } from '../runtimes/worker-folders.ts';

export type VideoModule = 'vexlo_video' | 'yt_dlp';

export interface PublicVideoRuntime {
  has(module: VideoModule): Promise<boolean>;
  /** Runs one of its modules as a program. */
  launch(module: VideoModule, args: readonly string[], options: LaunchOptions): Promise<ProgramOutput>;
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
/** What a module needs of a Python that has no place for it. */
const NEEDED: Readonly<Record<VideoModule, readonly PythonModule[]>> = {
  vexlo_video: [],
  yt_dlp: ['yt_dlp'],
};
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
  folders: WorkerFolders = {},
): PublicVideoRuntime {
  const findPython = createPythonFinder({ resourceRoot, ...folders });
  const packaged = join(resourceRoot, ...SITE);
  const site = isFolder(packaged) ? packaged : join(resourceRoot, 'resources', ...SITE);
  const beside = join(dirname(site), 'python', 'python.exe');

  async function placeOf(module: VideoModule) {
    const isPackaged = isFile(join(site, module, '__main__.py'));
    const modules = isPackaged ? [] : NEEDED[module];
    const python = isPackaged && isFile(beside) ? beside : await findPython({ modules });
    const own = findWorker('vexlo-video/vexlo_video/__main__.py', { resourceRoot, ...folders });
    const folder = isPackaged ? site : own && dirname(dirname(own));
    return python && folder && { python, folder };
  }

  return Object.freeze({
    has: async (module) => (await placeOf(module)) !== undefined,
    async launch(module, args, options) {
      const place = await placeOf(module);
      if (!place) throw missingPython(NEEDED[module], { text: 'PUBLIC_VIDEO_PLATFORM_UNAVAILABLE' });
      const { python, folder } = place;
      const started = ['-I', '-X', 'utf8', '-B', '-c', BOOTSTRAP, folder, module];
      return execute(python, [...started, ...args], options);
    },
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
