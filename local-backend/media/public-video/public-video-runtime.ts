// The Python programs that take films apart and find films on video platforms. What lies with the application's resources
// comes first; otherwise the one comes with the application, and the other is what was fetched for the user, or lies in his Python.
import { dirname, join } from 'node:path';
import { type Failure, failure } from '../../../config/contracts/failure.ts';
import { isFile, isFolder, stampOf } from '../../files/path-facts.ts';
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

const UNAVAILABLE = 'PUBLIC_VIDEO_PLATFORM_UNAVAILABLE';
const SITE = ['vexlo-video', 'site-packages'];
/** What a module needs of a Python that has no place for it. */
const NEEDED: Readonly<Record<VideoModule, readonly PythonModule[]>> = {
  vexlo_video: [],
  yt_dlp: ['yt_dlp'],
};
export const PIP: readonly PythonModule[] = ['pip'];
const MAX_OUTPUT_BYTES = 4 * 1024 ** 2;
/** The platforms change their pages every few weeks. */
const LIFETIME_MS = 14 * 24 * 60 * 60_000;
/** Python itself is told to look nowhere else, so the folder of packages is named here. */
const BOOTSTRAP = [
  'import runpy, sys',
  'site, module = sys.argv[1:3]',
  'del sys.argv[1:3]',
  'sys.path.insert(0, site)',
  'runpy.run_module(module, run_name="__main__", alter_sys=True)',
].join('\n');

/** Of what reads the pages of video platforms, once it was fetched. */
export const pageReaderFolder = (toolRoot: string): string => join(toolRoot, 'yt-dlp');

/** Also when it isn't there. */
export function isPageReaderOld(toolRoot: string): boolean {
  const [, modified = 0] = stampOf(join(pageReaderFolder(toolRoot), 'yt_dlp', '__main__.py')) ?? [];
  return Date.now() - modified > LIFETIME_MS;
}

/** There is something to be done about it: the reason is not the page. */
export const isReaderLacking = ({ code }: Failure): boolean =>
  ['python_missing', 'python_to_fetch', 'page_reader_missing', 'page_reader_old'].includes(code);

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
    const holds = (folder: string | undefined) =>
      folder !== undefined && isFile(join(folder, module, '__main__.py'));
    const own = findWorker('vexlo-video/vexlo_video/__main__.py', { resourceRoot, ...folders });
    const fetched = folders.toolRoot && pageReaderFolder(folders.toolRoot);
    const folder = [site, fetched || undefined].find(holds) ?? (own && dirname(dirname(own)));
    const modules = holds(folder) ? [] : NEEDED[module];
    const python = folder === site && isFile(beside) ? beside : await findPython({ modules });
    return python && folder && { python, folder };
  }

  /** It is always the newest, and changes with the platforms: pip fetches it, into a folder of its own. */
  async function lackOf(module: VideoModule) {
    const text = UNAVAILABLE;
    const isOffered = module === 'yt_dlp' && folders.toolRoot !== undefined;
    if (!isOffered) return missingPython(NEEDED[module], { text });
    return (await findPython({ modules: PIP }))
      ? failure('page_reader_missing', { text })
      : missingPython(PIP, { text });
  }

  return Object.freeze({
    has: async (module) => (await placeOf(module)) !== undefined,
    async launch(module, args, options) {
      const place = await placeOf(module);
      if (!place) throw await lackOf(module);
      const { python, folder } = place;
      const started = ['-I', '-X', 'utf8', '-B', '-c', BOOTSTRAP, folder, module];
      return execute(python, [...started, ...args], options).catch((cause) => {
        const { toolRoot } = folders;
        const isOwn = toolRoot !== undefined && folder === pageReaderFolder(toolRoot);
        throw isOwn && isPageReaderOld(toolRoot)
          ? failure('page_reader_old', { text: UNAVAILABLE }, { cause })
          : cause;
      });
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
