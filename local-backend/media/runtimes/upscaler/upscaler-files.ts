// The user's own enlarger of pictures: one reviewed release, whose files are checked before each use.
import { existsSync } from 'node:fs';
import { realpath } from 'node:fs/promises';
import { dirname, isAbsolute, join, resolve } from 'node:path';
import { isNonEmptyText, type JsonObject, objectOf } from '../../../../config/contracts/json-values.ts';
import { isOnOtherServer } from '../../../files/contained-path.ts';
import { hashInBlocks } from '../../../files/metered-copy.ts';
import { isFile, isFolder, stampOf } from '../../../files/path-facts.ts';
import { mediaToolsSection } from '../../../processes/media-binaries.ts';
import { installationRoot } from '../../../runtime/application-resources.ts';
import { type WorkerFolders, within } from '../worker-folders.ts';

export interface PinnedFile {
  readonly fileName: string;
  /** Without these no file is the reviewed one. */
  readonly size?: number;
  /**
   * Hexadecimal, in capitals or small letters.
   */
  readonly sha256?: string;
}

export interface PinnedRelease {
  /**
   * Names of folders inside 'runtimes', tried in this order.
   */
  readonly installationDirectories: readonly string[];
  readonly executable: PinnedFile;
  readonly param: PinnedFile;
  readonly weights: PinnedFile;
}

export interface ResolvedUpscaler {
  readonly executable: string;
  readonly modelDirectory: string;
  /** The folder in which the program is started. */
  readonly workingDirectory: string;
}

export const ENGINE = 'realesrgan-ncnn-vulkan';
const MISMATCH = 'VIDEO_SUPER_RESOLUTION_IDENTITY_MISMATCH';
/**
 * The order counts, because findUpscaler takes the values apart by position: root, program,
 * models.
 */
const VARIABLES = ['ROOT', 'EXECUTABLE', 'MODEL_ROOT'].map((name) => `FABRIO_REALESRGAN_${name}`);

/** As the shipped file names it. */
export function readPinnedRelease(configRoot?: string): PinnedRelease | undefined {
  const { installationDirectories, ...declared } = mediaToolsSection('superResolution', configRoot);
  // Each system has a program of its own, with a digest of its own.
  const executable = objectOf(declared.executable)[process.platform];
  // Puts the entry for this system in place of the whole list of programs. A system without an
  // entry has no file name, so the release comes out as undefined.
  const files: JsonObject = { ...declared, executable };
  // Only the names are required here. A release without sizes or digests is still returned, but
  // then verified refuses its files.
  const isNamed = ['executable', 'param', 'weights'].every((name) =>
    isNonEmptyText(objectOf(files[name]).fileName),
  );
  if (!isNamed || !Array.isArray(installationDirectories)) return undefined;
  return { installationDirectories, ...files } as unknown as PinnedRelease;
}

export async function verified(file: string, { size, sha256 }: PinnedFile): Promise<boolean> {
  // The size is compared first, so a file of the wrong length is refused without being read
  // through.
  if (!isFile(file) || size === undefined || sha256 === undefined || stampOf(file)?.[0] !== size)
    return false;
  return (await hashInBlocks(file)).sha256.toUpperCase() === sha256.toUpperCase();
}

/**
 * Looks for the program and its models in the chosen folder, or else in the variables and the
 * usual places, and in installed packages last. Whatever is found must match the pinned release in
 * all three files before it is returned.
 */
export async function findUpscaler(
  chosenRoot: unknown,
  pinned: PinnedRelease,
  { resourceRoot, workerRoot, modelRoot, toolRoot, env = process.env }: WorkerFolders,
): Promise<ResolvedUpscaler> {
  const program = pinned.executable.fileName;
  const firstThat = (places: readonly (string | undefined)[]) =>
    places.find((place): place is string => Boolean(place) && existsSync(place!));
  const near = [resourceRoot, modelRoot, toolRoot].filter((folder) => folder !== undefined);
  // A chosen folder rules out all other places: if it lacks something, the search fails and
  // doesn't fall back to the variables or the application's folders.
  const own = chosenRoot === undefined ? undefined : await runtimeFolder(chosenRoot, near);
  const [ownRoot, ownProgram, ownModels] = VARIABLES.map((name) => env[name]);
  const roots = own
    ? [own]
    : [
        ownRoot,
        within(workerRoot, ENGINE),
        within(resourceRoot, 'workers', ENGINE),
        within(resourceRoot, ENGINE),
        within(toolRoot, ENGINE),
      ];
  // The program and the models are searched for separately and may come from different roots. The
  // first place that exists wins, and if its files turn out wrong, later places aren't tried.
  const executable = firstThat([own ? undefined : ownProgram, ...roots.map((root) => within(root, program))]);
  const modelDirectory = firstThat([
    own ? undefined : ownModels,
    ...roots.map((root) => within(root, 'models')),
    own ? undefined : within(modelRoot, 'super-resolution', ENGINE, 'models'),
  ]);
  const isWhole = async (found: ResolvedUpscaler) =>
    (await verified(found.executable, pinned.executable)) &&
    (await verified(join(found.modelDirectory, pinned.param.fileName), pinned.param)) &&
    (await verified(join(found.modelDirectory, pinned.weights.fileName), pinned.weights));

  // Packages are tried only when no folder was chosen, no variable is set and no usual place has
  // the program. A variable that leads nowhere thus ends in an error instead of a silent
  // substitute.
  if (!own && !executable && resourceRoot && VARIABLES.every((name) => !env[name])) {
    const packages = installedPackages(resourceRoot, pinned, program);
    // Unlike the places above, a package with wrong files is passed over for the next one. The
    // mismatch is reported only when there were packages and none was whole.
    for (const found of packages) if (await isWhole(found)) return found;
    if (packages.length > 0) throw new Error(MISMATCH);
  }
  if (!executable || !modelDirectory) throw new Error('VIDEO_SUPER_RESOLUTION_RUNTIME_UNAVAILABLE');
  const found = {
    executable: resolve(executable),
    modelDirectory: resolve(modelDirectory),
    workingDirectory: dirname(resolve(executable)),
  };
  if (!(await isWhole(found))) throw new Error(MISMATCH);
  return found;
}

/** A card of somebody else's may name his server: Windows would load what lies there beside the program. */
async function runtimeFolder(chosen: unknown, near: readonly string[]): Promise<string> {
  // The check for a server comes before realpath, since resolving such a path would already reach
  // out to it. A path that can't be resolved is refused in the same way as one that isn't
  // absolute.
  const folder =
    typeof chosen === 'string' && isAbsolute(chosen) && !isOnOtherServer(chosen, near)
      ? await realpath(chosen).catch(() => undefined)
      : undefined;
  if (!folder || !isFolder(folder)) throw new Error('VIDEO_SUPER_RESOLUTION_RUNTIME_ROOT_INVALID');
  return folder;
}

/** Beside the application, or beside its folder. */
function installedPackages(
  resourceRoot: string,
  { installationDirectories }: PinnedRelease,
  program: string,
): ResolvedUpscaler[] {
  // For a root /opt/app this looks in /opt/app/runtimes first and then in /opt/runtimes, each with
  // all the names. Only folders that hold the program are returned; their models are left to the
  // later check.
  const root = installationRoot(resolve(resourceRoot));
  return [root, dirname(root)]
    .flatMap((place) => installationDirectories.map((name) => join(place, 'runtimes', name)))
    .filter((folder) => existsSync(join(folder, program)))
    .map((folder) => ({
      executable: join(folder, program),
      modelDirectory: join(folder, 'models'),
      workingDirectory: folder,
    }));
}
