import { type Failure, failure } from '../../../config/contracts/failure.ts';
import { formatByteCount } from '../../../config/contracts/values/byte-count.ts';
import { embeddedPython } from '../../comfy/comfy-folders.ts';
import { isFile, stampOf } from '../../files/path-facts.ts';
import { runCaptured } from '../../processes/captured-run.ts';
import { createKeptAnswers } from '../../processes/kept-answers.ts';
import { configuredPackageDirectories } from '../../runtime/interpreters/package-folders.ts';
import { systemPythons } from '../../runtime/interpreters/system-pythons.ts';
import {
  modelPythonFolder,
  ownPythonFolder,
  pinnedSize,
  pythonIn,
  readModelPython,
  readPinnedPython,
} from './own-python.ts';
import { managedRootOf, type WorkerFolders, within } from './worker-folders.ts';

/** What programs load, by the names under which Python knows it. The rarest stands first: its absence is told at once. */
const MODULES = {
  yt_dlp: ['yt-dlp', 'yt-dlp', '"yt-dlp[default]"'],
  qwen_tts: ['Qwen3-TTS', undefined, 'qwen-tts'],
  whisper: ['Whisper', undefined, 'openai-whisper'],
  'transformers.models.qwen3_vl': ['Transformers', undefined, '"transformers>=4.57"'],
  'transformers.models.sam2': ['Transformers', undefined, '"transformers>=4.57"'],
  torchvision: ['TorchVision', 'python3-torchvision', 'torchvision'],
  torch: ['PyTorch', 'python3-torch', 'torch'],
  onnxruntime: ['ONNX Runtime', 'python3-onnxruntime', 'onnxruntime'],
  cv2: ['OpenCV', 'python3-opencv', 'opencv-python-headless'],
  PIL: ['Pillow', 'python3-pil', 'pillow'],
  numpy: ['NumPy', 'python3-numpy', 'numpy'],
  pip: ['pip', 'python3-pip', 'pip'],
} as const satisfies Record<string, readonly [name: string, debian: string | undefined, pip: string]>;
export type PythonModule = keyof typeof MODULES;

/** In the small Python that can be fetched. */
const FETCHED: readonly PythonModule[] = ['onnxruntime', 'cv2', 'PIL', 'numpy', 'pip'];
/** Not in the one for models: it always has to be the newest. */
const FETCHED_ALONE: readonly PythonModule[] = ['yt_dlp'];

export interface PythonWish {
  /** Names the one that the user has chosen: it is taken as it is. */
  readonly variable?: string;
  /** None for what needs only Python itself. */
  readonly modules: readonly PythonModule[];
  /** Looked at before ComfyUI's. */
  readonly before?: readonly (string | undefined)[];
  /** With which the program is started; they decide where its packages are looked for. */
  readonly switches?: readonly string[];
}

export type FindPython = (wish: PythonWish) => Promise<string | undefined>;

const MOST_KEPT = 64;
const CHECK_MS = 60_000;
const MAX_WORDS = 64 * 1024;
const IS_WINDOWS = process.platform === 'win32';
const ISOLATED = ['-I'];

export function createPythonFinder(folders: WorkerFolders): FindPython {
  const { resourceRoot, toolRoot, env = process.env } = folders;
  const checks = createKeptAnswers(MOST_KEPT);

  async function canLoad(python: string, modules: readonly string[], switches: readonly string[]) {
    const packages = configuredPackageDirectories(python);
    const key = JSON.stringify([python, modules, switches, ...[python, ...packages].map(stampOf)]);
    const load = async () => {
      const code = `import ${['sys', ...modules].join(', ')}`;
      const limits = { env, timeout: CHECK_MS, maxBytes: MAX_WORDS };
      const { exit, endedBy } = await runCaptured(python, [...switches, '-B', '-c', code], limits);
      // Thrown, so that it is asked again: the user may be installing what is missing.
      if (exit.code !== 0 || endedBy) throw failure('python_missing');
    };
    return checks.ask(key, load).then(
      () => true,
      () => false,
    );
  }

  return async ({ variable, modules, before = [], switches = ISOLATED }) => {
    const chosen = variable && env[variable];
    if (chosen && isFile(chosen)) return chosen;
    const managed = managedRootOf(folders);
    const places = [
      ...before,
      managed && embeddedPython(managed),
      // A release calls it by the other name.
      ...['python', 'app-python'].map((name) =>
        within(resourceRoot, name, IS_WINDOWS ? 'python.exe' : 'python3'),
      ),
      toolRoot && pythonIn(ownPythonFolder(toolRoot)),
      toolRoot && pythonIn(modelPythonFolder(toolRoot)),
      ...systemPythons(env),
    ];
    const wanted = Object.keys(MODULES).filter((name) => modules.includes(name as PythonModule));
    for (const place of new Set(places)) {
      if (place && isFile(place) && (await canLoad(place, wanted, switches))) return place;
    }
    return undefined;
  };
}

/** Two of them may come in one package. */
export const packageNames = (modules: readonly PythonModule[]): string =>
  [...new Set(modules.map((name) => MODULES[name][0]))].join(', ');

/** `text` is what callers get, who have known it as a lack of the whole tool. */
export function missingPython(
  modules: readonly PythonModule[],
  { configRoot, text }: { configRoot?: string | undefined; text: string },
): Error & Failure {
  const known = { packages: packageNames(modules), text };
  const pinned = modules.every((name) => FETCHED.includes(name)) && readPinnedPython(configRoot);
  if (pinned) return failure('python_to_fetch', { ...known, size: formatByteCount(pinnedSize(pinned)) });
  const forModels = !modules.some((name) => FETCHED_ALONE.includes(name)) && readModelPython(configRoot);
  if (forModels) {
    const { archive, libraries } = forModels;
    const size = pinnedSize({ archive, packages: { size: libraries.aboutSize } });
    return failure('model_python_to_fetch', { ...known, size: formatByteCount(size) });
  }
  const ofDebian = modules.map((name) => MODULES[name][1]);
  const command =
    !IS_WINDOWS && ofDebian.every(Boolean)
      ? `sudo apt install ${ofDebian.join(' ')}`
      : `${IS_WINDOWS ? 'py' : 'python3'} -m pip install ${modules.map((name) => MODULES[name][2]).join(' ')}`;
  return failure('python_missing', { ...known, command });
}
