// Prepares the picture from which a 3D shape is made: its subject alone.
import { mkdtemp, readFile, rm, rmdir } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { failure } from '../../../../config/contracts/failure.ts';
import { isObject, type JsonObject, parsedJson } from '../../../../config/contracts/json-values.ts';
import { sha256 } from '../../../files/catalog-files.ts';
import { createPythonFinder } from '../find-python.ts';
import { runWorker } from '../run-worker.ts';
import type { WorkerFolders } from '../worker-folders.ts';
import { type GetIndexedModels, resolveInstalledForegroundResources } from './foreground-resources.ts';
import { picturePython, type WorkerOptions } from './picture-program.ts';

export type ExecutePreparation = (
  command: string,
  args: readonly string[],
  options: WorkerOptions,
) => Promise<JsonObject>;

export interface ImageForegroundOptions extends Omit<WorkerFolders, 'getManagedRoot'> {
  getManagedRoot(): Promise<string | undefined> | string | undefined;
  readonly getModelIndex?: GetIndexedModels;
  readonly execute?: ExecutePreparation;
}

export interface ShapeReference {
  readonly bytes: Buffer;
  readonly extension: '.png';
  /** What the program says it has done. */
  readonly preparation: JsonObject;
}

export type ImageForegroundRuntime = ReturnType<typeof createImageForegroundRuntime>;

const SCHEMA = 'fabrio.image-shape-reference.v1';
const TIMEOUT_MS = 120_000;
const MAX_OUTPUT_BYTES = 1024 ** 2;
const MAX_PICTURE_BYTES = 8 * 1024 ** 2;
const PNG_SIGNATURE = '89504e470d0a1a0a';
const FAILED = '三维参考图前景处理失败，请检查图片或前景处理依赖。';

export function createImageForegroundRuntime(options: ImageForegroundOptions) {
  const { getManagedRoot, getModelIndex, execute = executePreparation, ...folders } = options;
  const { env = process.env } = folders;
  const findPython = createPythonFinder(folders);

  async function prepareReference({
    source,
    sourceSha256,
    signal,
  }: {
    source: string;
    sourceSha256: string;
    signal?: AbortSignal;
  }): Promise<ShapeReference> {
    const root = (await getManagedRoot()) ?? '';
    const { worker, model, profile } = await resolveInstalledForegroundResources(
      ...([root, undefined, undefined, getModelIndex, folders] as const),
    );
    // Without a model it still serves pictures whose subject stands alone already.
    const python = (await findPython(picturePython('onnxruntime'))) ?? (await findPython(picturePython()));
    if (!python) throw failure('model_view_program_missing');
    const folder = await mkdtemp(join(tmpdir(), 'fabrio-shape-reference-'));
    const output = join(folder, 'prepared.png');
    try {
      const args = [
        ...['-s', '-B', '-X', 'utf8', worker, '--source', source, '--source-sha256', sourceSha256],
        ...['--output', output, '--model', model, '--model-profile-json', JSON.stringify(profile)],
      ];
      const preparation = await execute(python, args, {
        env,
        ...(signal && { signal }),
      });
      const bytes = await readFile(output);
      const { schema, method, providers, ...told } = preparation;
      const isOurs =
        schema === SCHEMA &&
        told.sourceSha256 === sourceSha256 &&
        told.preparedSha256 === sha256(bytes) &&
        bytes.length <= MAX_PICTURE_BYTES &&
        bytes.toString('hex', 0, 8) === PNG_SIGNATURE &&
        (method === profile.method || method === 'source-alpha') &&
        Array.isArray(providers) &&
        providers.every((provider) => provider === 'CPUExecutionProvider');
      if (!isOurs) throw failure('model_view_changed');
      return { bytes, extension: '.png', preparation };
    } finally {
      await rm(output, { force: true });
      await rmdir(folder);
    }
  }

  return Object.freeze({ prepareReference });
}

export const executePreparation: ExecutePreparation = async (command, args, { env, signal }) => {
  const { stdout } = await runWorker({
    command,
    args,
    timeout: TIMEOUT_MS,
    maxBytes: MAX_OUTPUT_BYTES,
    ...(env && { env }),
    ...(signal && { signal }),
    failed(words) {
      const code = /(?:^|\s)(IMAGE_FOREGROUND_[A-Z_]+)$/.exec(words)?.[1];
      return Object.assign(new Error(FAILED, { cause: words }), code && { code });
    },
  });
  const report = parsedJson(stdout.trim());
  if (!isObject(report)) throw failure('model_view_foreground_invalid');
  return report;
};
