// Parts a recording into its voice and its music, with an MDX-Net model and the tool that runs it.
import { existsSync } from 'node:fs';
import { mkdir, readdir, rm, stat } from 'node:fs/promises';
import { basename, delimiter, dirname, isAbsolute, join, resolve } from 'node:path';
import { failure, messageOf } from '../../../../config/contracts/failure.ts';
import { resolveMediaBinary } from '../../../processes/media-binaries.ts';
import { featureModelDirectory } from '../../../runtime/application-resources.ts';
import { type RunWorker, runWorker } from '../run-worker.ts';
import type { GetModelIndex, ModelFileIndex } from '../speech/custom-models.ts';
import { firstFile, managedPython, managedRootOf, type WorkerFolders, within } from '../worker-folders.ts';
import { alternativeModels, takeModel } from './alternative-models.ts';
import {
  isPinnedModel,
  readSeparatorManifest,
  type SeparatorManifest,
  verifySharedRuntimeAssets,
} from './separator-files.ts';

export interface StemSeparationOptions extends WorkerFolders {
  readonly getModelIndex?: GetModelIndex;
  readonly execute?: RunWorker;
}

export interface StemSeparation {
  readonly source: string;
  readonly outputDir: string;
  /** One of the listed values; the pinned model without it. */
  readonly modelId?: string;
  /**
   * Taken as it comes: separate turns it into a number and keeps it between 64 and 256.
   */
  readonly segmentSize?: unknown;
  readonly signal?: AbortSignal;
  onProgress?(percent: number): void;
}

export interface Stem {
  readonly role: 'vocals' | 'instrumental';
  readonly path: string;
  /** Of a model other than the pinned one. */
  readonly modelId?: string;
  readonly modelSha256?: string;
}

export type AudioStemSeparator = ReturnType<typeof createAudioStemSeparationRuntime>;

const CATEGORY = 'audio-separation';
const TIMEOUT_MS = 30 * 60_000;
const MAX_OUTPUT_BYTES = 8 * 1024 ** 2;
const MAX_REASON = 4000;
/**
 * Serves twice: the tool is told to name its output so, and newestStem looks for these names
 * afterwards. They must stay in lower case, because they are compared with lowered file names.
 */
const NAMES = { Vocals: 'fabrio-vocals', Instrumental: 'fabrio-instrumental' };
const UNAVAILABLE = 'AUDIO_STEM_RUNTIME_UNAVAILABLE';

/**
 * Works out the folders once, at creation; manifest, program and model are looked for again on
 * each call, so later installations and changes are noticed.
 */
export function createAudioStemSeparationRuntime(options: StemSeparationOptions) {
  const { resourceRoot, workerRoot, modelRoot, env = process.env, execute = runWorker } = options;
  const { getModelIndex = async () => [] } = options;
  const shipped = [within(workerRoot, 'audio-separator'), within(resourceRoot, 'audio-separator')];
  const own = env.FABRIO_AUDIO_SEPARATOR_ROOT && resolve(env.FABRIO_AUDIO_SEPARATOR_ROOT);
  const isPath = (path: string | undefined): path is string => Boolean(path);
  // For programs and models the user's own folder goes first. The manifest is read in the opposite
  // order, so a shipped one decides what is pinned even when the own folder has another.
  const roots = [own, ...shipped].filter(isPath);
  const modelPack = () => featureModelDirectory(CATEGORY, env);
  const resolved = (path: string | undefined) => (path ? resolve(path) : undefined);

  async function requireManifest(): Promise<SeparatorManifest> {
    const manifest = await readSeparatorManifest([...shipped, own].filter(isPath));
    if (!manifest) throw new Error(UNAVAILABLE);
    return manifest;
  }

  // Finds a candidate by name only; findRuntime checks its content. The index goes before all
  // folders.
  function findPinnedModel(fileName: string, index: ModelFileIndex): string | undefined {
    const known = index.flatMap(({ name, filePath }) =>
      name === fileName && typeof filePath === 'string' && isAbsolute(filePath) ? [filePath] : [],
    );
    if (known.length > 1) throw new Error('AUDIO_STEM_MODEL_AMBIGUOUS');
    // A single indexed path settles it: the folders below are not tried, even if that file turns
    // out to be unusable.
    if (known.length === 1) return firstFile(known);
    const managed = managedRootOf(options);
    const shared = managed && isAbsolute(managed) ? join(managed, 'ComfyUI', 'models', CATEGORY) : undefined;
    // From the most explicit to the most general: the path set in the environment, the model pack,
    // the separator's own folders, then the shared model folders.
    return firstFile([
      resolved(env.FABRIO_AUDIO_SEPARATOR_MODEL),
      within(modelPack(), fileName),
      ...roots.map((root) => join(root, 'models', fileName)),
      within(modelRoot, CATEGORY, fileName),
      within(shared, fileName),
    ]);
  }

  // Pairs a program with the pinned model. A separator executable is preferred; only without one
  // does the managed Python run the launcher.
  async function findRuntime(manifest: SeparatorManifest, index: ModelFileIndex) {
    const ending = process.platform === 'win32' ? '.exe' : '';
    const executable = firstFile([
      resolved(env.FABRIO_AUDIO_SEPARATOR_EXECUTABLE),
      ...roots.flatMap((root) => [
        join(root, 'Scripts', `audio-separator${ending}`),
        join(root, `audio-separator${ending}`),
      ]),
    ]);
    const model = findPinnedModel(manifest.model.fileName, index);
    if (!model) throw new Error(UNAVAILABLE);
    const modelRootFound = dirname(model);
    const shared = executable ? undefined : await findSharedRuntime(modelRootFound, manifest);
    // Hashes the whole model on each call, once its size agrees. The check of the shared runtime
    // compares only what the two manifests say about the model, so this is needed on both ways.
    if (!(await isPinnedModel(model, manifest.model))) throw new Error('AUDIO_STEM_MODEL_IDENTITY_MISMATCH');
    // findSharedRuntime returns a program or throws, so whenever shared is undefined the
    // executable was found.
    const program = shared ?? { executable: executable!, prefixArgs: [] };
    return { ...program, model, modelRoot: modelRootFound };
  }

  // Needs both the managed Python and a launcher. The launcher's folder must hold a manifest that
  // pins the same model, and the files listed there are verified before the launcher's path is
  // handed out.
  async function findSharedRuntime(modelFolder: string, { model }: SeparatorManifest) {
    const executable = managedPython(managedRootOf(options));
    const launcher = firstFile(roots.map((root) => join(root, 'launcher.py')));
    if (!executable || !launcher) throw new Error(UNAVAILABLE);
    const entry = await verifySharedRuntimeAssets(dirname(launcher), modelFolder, model);
    // -I keeps Python from reading PYTHON variables and the user's site packages, -B from writing
    // bytecode files among the verified ones, and -X utf8 makes UTF-8 the default encoding.
    return { executable, prefixArgs: ['-I', '-B', '-X', 'utf8', entry] };
  }

  /** The tool calls ffmpeg by its bare name. */
  function searchPath(): string {
    let found: string | undefined;
    try {
      found = resolveMediaBinary('ffmpeg', { resourcesRoot: resourceRoot });
    } catch {
      // The usual path may still have one.
    }
    const folders = [
      env.QUILLION_FFMPEG && dirname(resolve(env.QUILLION_FFMPEG)),
      found && isAbsolute(found) ? dirname(found) : undefined,
      within(resourceRoot, 'ffmpeg'),
    ];
    // Folders that don't exist are left out. The rest come before the inherited path, so their
    // ffmpeg is found first.
    const there = folders.filter(isPath).filter((folder) => existsSync(folder));
    // A spread copy of the environment is an ordinary object, in which the Windows spelling Path
    // is a different key from PATH.
    return [...there, env.PATH ?? env.Path].filter(isPath).join(delimiter);
  }

  return Object.freeze({
    resolveRuntime: async (index: ModelFileIndex = []) => findRuntime(await requireManifest(), index),

    /** The pinned model first; none without a separator. */
    async listModels(index: ModelFileIndex = []): Promise<{ value: string; label: string }[]> {
      // Unlike requireManifest, a missing separator gives an empty list here, so asking what is
      // there doesn't fail. The pinned model is listed from the manifest without a look at its
      // file.
      const manifest = await readSeparatorManifest([...shipped, own].filter(isPath));
      if (!manifest) return [];
      const pinned = { value: '', label: manifest.model.fileName.replace(/\.onnx$/i, '') };
      // Their list may be another one than the tool's: the pinned model, and all other tools, are there all the same.
      const others = await alternativeModels(modelPack(), manifest, index).catch((error) => {
        console.warn('Other stem models skipped:', messageOf(error));
        return [];
      });
      return [pinned, ...others.map(({ value, label }) => ({ value, label }))];
    },

    // Checks everything first, then makes the private copy, runs the tool and collects the two
    // files that it wrote. The pinned runtime is resolved even when another model is chosen, so
    // the pinned model must be present and intact in either case.
    async separate(separation: StemSeparation): Promise<[Stem, Stem]> {
      const { source, outputDir, modelId, segmentSize, signal, onProgress } = separation;
      // Comes before the hashing of large files, which does not watch the signal.
      if (signal?.aborted) throw new Error('MEDIA_TRANSFORM_CANCELLED');
      const manifest = await requireManifest();
      const index = await getModelIndex();
      const runtime = await findRuntime(manifest, index);
      // Has to come before takeModel, which makes its temporary folder in here.
      await mkdir(outputDir, { recursive: true });
      // The pinned model's folder is searched first. The model pack may be another folder, with
      // models of its own.
      const folders = [runtime.modelRoot, modelPack()];
      const chosen = modelId ? await chooseModel(modelId, manifest, index, folders) : undefined;
      const copy = chosen && (await takeModel(chosen, manifest, outputDir));
      onProgress?.(15);
      // 500 becomes 256 and 10 becomes 64; a missing value, 0 or text that is not a number becomes
      // 128.
      const size = Math.max(64, Math.min(256, Number(segmentSize) || 128));
      try {
        await execute({
          command: runtime.executable,
          args: [
            ...[...runtime.prefixArgs, source, '--model_file_dir', copy?.directory ?? runtime.modelRoot],
            ...['--model_filename', basename(copy?.model ?? runtime.model), '--output_dir', outputDir],
            ...['--output_format', 'WAV', '--mdx_segment_size', String(size), '--mdx_batch_size', '1'],
            ...['--custom_output_names', JSON.stringify(NAMES)],
          ],
          cwd: outputDir,
          env: { ...env, PATH: searchPath(), TORCHINDUCTOR_CACHE_DIR: join(outputDir, '.torch-cache') },
          signal,
          timeout: TIMEOUT_MS,
          maxBytes: MAX_OUTPUT_BYTES,
          // Keeps the end of what the tool printed, up to 4000 characters.
          failed: (words) => new Error(`AUDIO_STEM_SEPARATION_FAILED:${words.slice(-MAX_REASON)}`),
        });
      } finally {
        // Runs after success, failure and cancellation alike, so no copy of a model stays among
        // the results.
        if (copy) await rm(copy.directory, { recursive: true, force: true });
      }
      onProgress?.(75);
      // Stays undefined for the pinned model, and spreading that adds no fields to the stems. The
      // digest is that of the copy that ran.
      const model = copy && { modelId, modelSha256: copy.sha256 };
      return [
        { role: 'vocals', path: await newestStem(outputDir, NAMES.Vocals), ...model },
        { role: 'instrumental', path: await newestStem(outputDir, NAMES.Instrumental), ...model },
      ];
    },
  });
}

/**
 * Lists the models again instead of trusting an earlier list, so a file that has since gone or
 * changed is not chosen. A folder whose data fails verification ends the search with that error;
 * listModels would log it and go on.
 */
async function chooseModel(
  modelId: string,
  manifest: SeparatorManifest,
  index: ModelFileIndex,
  folders: readonly (string | undefined)[],
) {
  for (const folder of folders) {
    const found = (await alternativeModels(folder, manifest, index)).find(({ value }) => value === modelId);
    if (found) return found;
  }
  throw failure('AUDIO_STEM_MODEL_UNAVAILABLE');
}

async function newestStem(folder: string, name: string): Promise<string> {
  const names = (await readdir(folder)).map((file) => [file, file.toLowerCase()] as const);
  // The name may stand anywhere in the file name, so additions by the tool do no harm.
  const stems = names.filter(([, lower]) => lower.endsWith('.wav') && lower.includes(name));
  const found = await Promise.all(
    stems.map(async ([file]) => {
      const path = join(folder, file);
      return { path, time: (await stat(path)).mtimeMs };
    }),
  );
  // An output folder used before may still hold older stems; the latest modification time picks
  // the one just written.
  const [newest] = found.sort((one, other) => other.time - one.time);
  if (!newest) throw new Error(`AUDIO_STEM_OUTPUT_MISSING:${name}`);
  return newest.path;
}
