// Installs what takes a picture apart into layers, into the folder of models of the managed ComfyUI: source files, Python
// packages and weights. The receipt is written last, and without it nothing of the installation counts.
import { lstat, mkdir, realpath } from 'node:fs/promises';
import { dirname, isAbsolute, join } from 'node:path';
import { failure } from '../../../config/contracts/failure.ts';
import type { JsonObject } from '../../../config/contracts/json-values.ts';
import { comfyCore, embeddedPython } from '../../comfy/comfy-folders.ts';
import { atomicJson } from '../../files/atomic-file.ts';
import { errorCode } from '../../files/error-code.ts';
import { isFile, smallTextOf } from '../../files/path-facts.ts';
import type { LayerRecipe, PinnedPart } from '../../inference/reviewed-recipes.ts';
import {
  modelDirectory,
  packagesDirectory,
  receiptFile,
  resolveInstalled,
  runtimeDirectory,
  seeThroughWorker,
  sourceDirectory,
} from '../../media/layers/see-through-installation.ts';
import { FROM_DISK } from '../../media/runtimes/run-worker.ts';
import { createProjectFileLock } from '../../repositories/projects/project-lock.ts';
import { modelHostOrigin } from '../sources/model-host.ts';
import type { DownloadFile } from '../sources/pinned-download.ts';
import { realPathWithin } from './real-containment.ts';
import { runTool } from './run-tool.ts';
import { requireMachine } from './speech-install.ts';

/**
 * Brings a layer runtime from nothing, or from a half-finished state, to a complete installation
 * under a lock. It checks the machine and the local tools, returns early if the installation
 * resolves, and otherwise fetches the sources, installs the packages and runs the worker's check
 * before it fetches any weights. The order matters: a runtime that does not work fails before the
 * weights are requested, and the receipt follows only when every step has passed. Each part of the
 * weights goes to one folder, chosen before the downloads begin.
 */
export interface LayerInstallTools {
  readonly download: DownloadFile;
  readonly managedRoot: string | undefined;
  readonly modelRoots: readonly string[];
  readonly configRoot: string;
  readonly resourceRoot: string;
}

const PIP_LIMITS = { timeout: 120_000, maxBytes: 1024 ** 2 };
const CHECK_LIMITS = { timeout: 60_000, maxBytes: 1024 ** 2 };
const MAX_REQUIREMENTS_BYTES = 65_536;

/** The Python packages of a recipe, with the digests of what may be installed; nothing when there is no such list. */
export function pinnedRequirements(configRoot: string, { id }: Pick<LayerRecipe, 'id'>): string | undefined {
  const file = join(configRoot, `${id}-requirements.txt`);
  // One digest anywhere in the list is enough here. That every requirement has one is enforced
  // later by pip, through --require-hashes.
  return /--hash=sha256:[a-f0-9]{64}/.test(smallTextOf(file, MAX_REQUIREMENTS_BYTES) ?? '')
    ? file
    : undefined;
}

export async function installReviewedLayerModel(
  recipe: LayerRecipe,
  { download, managedRoot, modelRoots, configRoot, resourceRoot }: LayerInstallTools,
): Promise<JsonObject> {
  requireMachine(recipe.runtime);
  if (!managedRoot || !isAbsolute(managedRoot)) throw failure('SEE_THROUGH_MANAGED_ROOT_REQUIRED');
  const python = embeddedPython(managedRoot);
  const worker = seeThroughWorker({ resourceRoot });
  const requirements = pinnedRequirements(configRoot, recipe);
  // Checked before any folder is made, so a missing tool leaves nothing behind.
  if (!isFile(python) || !worker || !requirements) throw failure('SEE_THROUGH_RUNTIME_REQUIRED');
  const folder = runtimeDirectory(await realpath(managedRoot));
  await mkdir(folder, { recursive: true });
  const answer = (status: 'already-present' | 'downloaded', path: string | undefined) => ({
    ok: true,
    status,
    path,
    operationBackendId: recipe.id,
    runtimeVerified: true,
    generationVerified: false,
  });
  // Taken before the look at what is installed, so that two calls for the same recipe do not both
  // find it missing and write into the same folders.
  const release = await createProjectFileLock(folder).acquire([recipe.id]);
  try {
    try {
      // Any error from here means that the installation is incomplete, and leads on to the steps
      // below.
      return answer('already-present', resolveInstalled(managedRoot, recipe, { resourceRoot }).models[0]);
    } catch {
      // It is completed or mended below.
    }
    // The managed folder comes first because the first root is also the destination when no root
    // has the model. The set drops a root that is given twice.
    const roots = [...new Set([join(comfyCore(managedRoot), 'models'), ...modelRoots])];
    // Keeps the order of the parts. The downloads below find their folder by index, and the first
    // path is the one that is returned.
    const paths = await Promise.all(recipe.packageParts.map((part) => partFolder(part, roots)));
    const [source, packages] = [sourceDirectory(folder), packagesDirectory(folder)];
    const { sourceBase, sourceFiles } = recipe.runtime;
    await fetchList(sourceFiles, sourceBase, source, false, download);
    await mkdir(packages, { recursive: true });
    // With --only-binary no package is built from source here, and with --no-deps the list itself
    // must name every package that is needed.
    await runTool(
      python,
      [
        ...['-s', '-B', '-m', 'pip', '--disable-pip-version-check', 'install', '--no-cache-dir'],
        ...['--only-binary', ':all:', '--no-deps', '--require-hashes'],
        // Replaces what is there: it may be half of a package, where an earlier attempt was cut short.
        ...['--upgrade', '--target', packages],
        ...['-r', requirements],
      ],
      PIP_LIMITS,
    );
    // Proves that the sources and the packages work together before the weights are fetched. The
    // worker gets the same two folders that were filled above. FROM_DISK is spread last, so it
    // wins over the environment of the process.
    await runTool(python, ['-s', '-B', '-X', 'utf8', worker, '--check', source, packages], {
      ...CHECK_LIMITS,
      env: { ...process.env, ...FROM_DISK },
    });
    for (const [index, { repoId, revision, files }] of recipe.packageParts.entries()) {
      const base = `${modelHostOrigin()}/${repoId}/resolve/${revision}/`;
      await fetchList(files, base, paths[index]!, true, download);
    }
    // A step that throws before this leaves no new receipt, and the next call goes through the
    // steps again.
    await atomicJson(receiptFile(folder), {
      sourceRevision: recipe.sourceRevision,
      paths,
      runtimeVerified: true,
    });
    return answer('downloaded', paths[0]);
  } finally {
    // Runs after a failure and after the early return too, otherwise the recipe would stay locked.
    release();
  }
}

/** Where the user has the model already it is completed, not fetched a second time. */
async function partFolder(
  part: LayerRecipe['packageParts'][number],
  roots: readonly string[],
): Promise<string> {
  // The first root with the package wins. A folder without a regular model_index.json is passed
  // over, even if it holds other files of the part.
  for (const root of roots) {
    const folder = modelDirectory(root, part);
    try {
      const isPackage =
        (await lstat(folder)).isDirectory() && (await lstat(join(folder, 'model_index.json'))).isFile();
      if (isPackage) return folder;
    } catch (error) {
      // Only a missing path moves on to the next root. Anything else, such as a refused
      // permission, stops the installation.
      if (errorCode(error) !== 'ENOENT') throw error;
    }
  }
  return modelDirectory(roots[0]!, part);
}

async function fetchList(
  files: readonly PinnedPart[],
  base: string,
  folder: string,
  resumable: boolean,
  download: DownloadFile,
): Promise<void> {
  for (const file of files) {
    const segments = file.name.split('/');
    const destination = join(folder, ...segments);
    await mkdir(dirname(destination), { recursive: true });
    // The parent must exist before its real path can be read, so it is made first. The check comes
    // before the download, so a link that leads out of the folder stops the file from being
    // written there.
    await realPathWithin(await realpath(folder), dirname(destination));
    // Each segment is encoded by itself, so the slashes remain: "unet/a b.bin" becomes
    // "unet/a%20b.bin".
    const url = base + segments.map(encodeURIComponent).join('/');
    await download(url, destination, { ...file, anonymous: true, resumable });
  }
}
