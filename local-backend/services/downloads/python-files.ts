// Pythons of Fabrio's own: an archive, and the packages that its pip fetches. Each stands in its place once it is whole, and is
// used once it can load what a program needs.
import { mkdir, readdir, rename, rm, stat, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { renameWithSharingRetry } from '../../files/atomic-file.ts';
import { isFile } from '../../files/path-facts.ts';
import type { FindPython, PythonModule } from '../../media/runtimes/find-python.ts';
import {
  modelPythonFolder,
  ownPythonFolder,
  pythonIn,
  readModelPython,
  readPinnedPython,
} from '../../media/runtimes/own-python.ts';
import { runTool, tarTool } from '../../models/installs/run-tool.ts';
import type { DownloadPlan, DownloadStep } from './downloads.ts';
import { pinnedStep } from './pinned-step.ts';

/**
 * Plans two separate Pythons, a small one for the picture libraries and a large one for PyTorch.
 * Each begins with a pinned archive that is unpacked, after which that Python's own pip fills it,
 * so the steps have to run in order. The small one is built in its final folder and marked
 * complete by a receipt. The large one is built in a neighbouring folder and renamed at the end,
 * so there the folder itself is the mark. Plans are made from what lies on the disk, which lets a
 * later attempt skip finished steps.
 */
export interface PythonFolders {
  readonly configRoot: string;
  readonly toolRoot: string;
}

const MINUTE = 60_000;
const LIMITS = { timeout: 20 * MINUTE, maxBytes: 4 * 1024 ** 2, keepsEnd: true };
/** PyTorch may take hours on a slow line. */
const LARGE = { ...LIMITS, timeout: 6 * 60 * MINUTE };
const LOOKS_EVERY = 1000;
/** So many times as much as came, together with that. */
const UNPACKED = 5;
/**
 * `-I` isolates Python from the user's environment variables and own site-packages, which could
 * otherwise change what pip sees.
 */
const INSTALL = ['-I', '-m', 'pip', 'install', '--disable-pip-version-check'];
/** Written last. */
const RECEIPT = 'packages-installed';
/** The one folder in the archive. */
const PACKED = 'python';

export function pythonPlan({ configRoot, toolRoot }: PythonFolders): DownloadPlan | undefined {
  const pinned = readPinnedPython(configRoot);
  if (!pinned) return undefined;
  const { archive, packages, requirements } = pinned;
  const folder = ownPythonFolder(toolRoot);
  const receipt = join(folder, RECEIPT);
  // Unpacking deletes the old folder, and the receipt in it, so a new interpreter can't pass for
  // one that has its packages.
  const program = pinnedStep(archive, folder, (packed, signal) => unpack(packed, folder, signal));
  const libraries: DownloadStep = {
    name: 'Pillow, NumPy, OpenCV, ONNX Runtime',
    bytes: packages.size,
    ...(packages.license && { license: packages.license }),
    async fetch(signal) {
      const python = pythonIn(folder);
      await requirePip(python, signal);
      // Prebuilt wheels only, each matching a digest in the requirements file. With `--no-deps`
      // that file has to name the dependencies as well.
      const proven = ['--only-binary', ':all:', '--no-deps', '--require-hashes', '-r', requirements];
      await runTool(python, [...INSTALL, '--no-cache-dir', ...proven], { ...LIMITS, signal });
      // Empty, since its presence is what counts. If pip fails this line is not reached, and the
      // next plan offers the libraries again.
      await writeFile(receipt, '');
    },
  };
  // Three states: no interpreter needs both steps, an interpreter without a receipt needs the
  // libraries, and both present need nothing.
  const steps = isFile(pythonIn(folder)) ? (isFile(receipt) ? [] : [libraries]) : [program, libraries];
  return { label: 'Python', folder, steps };
}

/** With PyTorch, and what speaks, listens and cuts out with it. */
export function modelPythonPlan({ configRoot, toolRoot }: PythonFolders): DownloadPlan | undefined {
  const pinned = readModelPython(configRoot);
  if (!pinned) return undefined;
  const { archive, libraries } = pinned;
  const folder = modelPythonFolder(toolRoot);
  const next = `${folder}.next`;
  const fetched = `${folder}.fetched`;
  const program = pinnedStep(archive, next, (packed, signal) => unpack(packed, next, signal));
  // Room is asked for five times the download: 3 GB to fetch would need 15 GB free.
  const packages: DownloadStep = {
    name: 'PyTorch, Transformers, Qwen3-TTS, Whisper',
    bytes: libraries.aboutSize,
    roomBytes: libraries.aboutSize * UNPACKED,
    ...(libraries.license && { license: libraries.license }),
    async discard() {
      // Takes pip's cache and the half-filled Python, so a new plan begins with the archive again.
      for (const left of [fetched, next]) await rm(left, { recursive: true, force: true });
    },
    async fetch(signal, tell) {
      const python = pythonIn(next);
      await requirePip(python, signal);
      // An extra index is searched besides pip's usual one, not instead of it.
      const index = libraries.index ? ['--extra-index-url', libraries.index] : [];
      const install = (...wanted: string[]) =>
        runTool(python, [...INSTALL, '--prefer-binary', '--cache-dir', fetched, ...index, ...wanted], {
          ...LARGE,
          signal,
        });
      // Pip says nothing that could be counted. What it has fetched stays for the next attempt.
      const look = async () => tell(Math.min(await sizeOf(fetched), libraries.aboutSize));
      // Until pip has made its cache folder the listing fails; that is swallowed, and the next
      // look tries again.
      const looking = setInterval(() => void look().catch(() => undefined), LOOKS_EVERY);
      try {
        await install(...libraries.packages);
        // These come last and without their dependencies, so they can't pull in other versions of
        // what was just installed.
        if (libraries.alone.length > 0) await install('--no-deps', ...libraries.alone);
      } finally {
        // Also when pip fails or is stopped, or the timer would go on telling progress of a step
        // that has ended.
        clearInterval(looking);
      }
      // The old folder goes only after pip succeeded, and the cache only after the rename. If the
      // rename fails, the filled Python and the cache are both still there.
      await rm(folder, { recursive: true, force: true });
      await renameWithSharingRetry(next, folder);
      await rm(fetched, { recursive: true, force: true });
    },
  };
  const steps = isFile(pythonIn(next)) ? [packages] : [program, packages];
  // No receipt is needed here: the final folder gets its interpreter by the rename, after the
  // packages are in.
  return { label: 'Python（PyTorch）', folder, steps: isFile(pythonIn(folder)) ? [] : steps };
}

/** What a model needs beside its files, where no Python of this machine can run it. */
export async function missingModelPython(
  folders: PythonFolders,
  findPython: FindPython,
  modules: readonly PythonModule[],
): Promise<readonly DownloadStep[]> {
  // Empty when a Python with these modules is found, but also when no model Python is pinned.
  return (await findPython({ modules })) ? [] : (modelPythonPlan(folders)?.steps ?? []);
}

/**
 * Any failure of the import leads to `ensurepip`, a stop included; the second run then gets the
 * same stopped signal.
 */
const requirePip = (python: string, signal: AbortSignal): Promise<unknown> =>
  runTool(python, ['-I', '-c', 'import pip'], { ...LIMITS, signal }).catch(() =>
    runTool(python, ['-I', '-m', 'ensurepip'], { ...LIMITS, signal }),
  );

/**
 * Pip moves and deletes files while this counts, so one that vanishes between the listing and its
 * `stat` counts as 0.
 */
async function sizeOf(folder: string): Promise<number> {
  const entries = await readdir(folder, { recursive: true, withFileTypes: true });
  const files = entries.filter((entry) => entry.isFile());
  const sizes = files.map(({ parentPath, name }) =>
    stat(join(parentPath, name)).then(
      ({ size }) => size,
      () => 0,
    ),
  );
  return (await Promise.all(sizes)).reduce((sum, size) => sum + size, 0);
}

async function unpack(archive: string, folder: string, signal: AbortSignal): Promise<void> {
  const unpacked = `${folder}.unpacked`;
  // Clears what a broken attempt left, and the target too, since a folder can't be renamed onto
  // one that has content.
  for (const left of [unpacked, folder]) await rm(left, { recursive: true, force: true });
  await mkdir(unpacked, { recursive: true });
  await runTool(tarTool(), ['-xzf', archive, '-C', unpacked], { ...LIMITS, signal });
  // The target appears in one move. If extraction breaks off, the remains lie under the other name
  // and no interpreter is found in `folder`.
  await rename(join(unpacked, PACKED), folder);
  await rm(unpacked, { recursive: true, force: true });
}
