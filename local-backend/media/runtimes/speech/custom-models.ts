// Recognisers that the user keeps beside catalogued model files, each in a folder with a manifest.
import { createHash } from 'node:crypto';
import { lstat, readFile, realpath, stat } from 'node:fs/promises';
import { dirname, join, resolve } from 'node:path';
import { failure } from '../../../../config/contracts/failure.ts';
import { objectOf } from '../../../../config/contracts/json-values.ts';
import {
  type AsrModel,
  CUSTOM_ASR_MANIFEST,
  defineAsrModel,
  isCustomAsrModel,
} from '../../../../config/contracts/media/audio-transcription.ts';
import { sha256 } from '../../../files/catalog-files.ts';
import { comparablePath, isInside } from '../../../files/contained-path.ts';
import { errorCode } from '../../../files/error-code.ts';

/**
 * The folder that held the manifest, as a resolved path. The names in the model's inputs are
 * relative to it.
 */
export type CustomAsrModel = AsrModel & { readonly weightsRoot: string };
export type ModelFileIndex = readonly { readonly name?: unknown; readonly filePath?: unknown }[];
export type GetModelIndex = () => Promise<ModelFileIndex>;

export interface RecogniserOption {
  value: string;
  label: string;
  languages?: readonly string[];
}

const MAX_MANIFEST_BYTES = 16_384;
const NOT_YET_KNOWN = '0'.repeat(64);

export function createIndexedAsrModels(getModelIndex: GetModelIndex = async () => []) {
  // Every call reads the manifests anew, so an added, edited or removed package shows at once. An
  // index that is passed in spares the call to getModelIndex.
  async function discovered(index?: ModelFileIndex): Promise<CustomAsrModel[]> {
    const files = (index ?? (await getModelIndex()))
      .map(({ filePath }) => filePath)
      .filter((path): path is string => typeof path === 'string' && /\.(?:onnx|gguf)$/i.test(path));
    const indexed = new Set(files.map(comparablePath));
    // Keyed by folder, so that a package with an encoder and a decoder file side by side is read
    // once and offered once.
    const folders = new Map(files.map((file) => [comparablePath(dirname(file)), dirname(resolve(file))]));
    const models = await Promise.all([...folders.values()].map((folder) => readPackage(folder, indexed)));
    // Equal labels are ordered by engine, which keeps the list the same whatever order the index
    // came in.
    return models
      .filter((model) => model !== undefined)
      .sort((one, other) => one.label.localeCompare(other.label) || (one.engine < other.engine ? -1 : 1));
  }

  return Object.freeze({
    async options(index?: ModelFileIndex): Promise<RecogniserOption[]> {
      return (await discovered(index)).map(({ engine, label, selectableLanguages }) => ({
        value: engine,
        label,
        ...(selectableLanguages && { languages: selectableLanguages }),
      }));
    },

    async resolve(engine: string, language: string): Promise<CustomAsrModel | undefined> {
      // Undefined means that the engine is not a custom one at all; a custom engine that is no
      // longer found throws instead.
      if (!isCustomAsrModel(engine)) return undefined;
      const model = (await discovered()).find((each) => each.engine === engine);
      if (!model) {
        throw failure('AUDIO_TRANSCRIPTION_CUSTOM_MODEL_UNAVAILABLE');
      }
      const { selectableLanguages } = model;
      if (selectableLanguages && !selectableLanguages.includes(language)) {
        throw new Error('AUDIO_TRANSCRIPTION_LANGUAGE_UNSUPPORTED');
      }
      return model;
    },
  });
}

/** One that can't be used costs nobody the others. */
async function readPackage(
  folder: string,
  indexed: ReadonlySet<string>,
): Promise<CustomAsrModel | undefined> {
  const manifest = join(folder, CUSTOM_ASR_MANIFEST);
  try {
    // lstat does not follow links, so a linked manifest is passed over. The size is checked before
    // anything is read into memory.
    const found = await lstat(manifest);
    if (!found.isFile() || found.size > MAX_MANIFEST_BYTES) return undefined;
    const declaration = objectOf(JSON.parse(await readFile(manifest, 'utf8')));
    // Made from the folder alone: editing the manifest keeps the engine, and so a saved choice,
    // while moving the folder changes it.
    const engine = `custom-${sha256(comparablePath(folder)).slice(0, 24)}`;
    const model = defineAsrModel(engine, { ...declaration, sha256: NOT_YET_KNOWN });
    if (!(await hasItsFiles(model, folder, indexed))) return undefined;
    // The final digest needs the finished definition, hence the filler passed in above. It covers
    // the loader and the declared files; the weights themselves are not read here.
    const identity = JSON.stringify([model.loader, model.files]);
    return {
      ...model,
      sha256: createHash('sha256').update(identity).digest('hex'),
      weightsRoot: folder,
    };
  } catch (error) {
    // The usual case of a model folder without a manifest, but also a declared input that does not
    // exist, since realpath fails with the same code.
    if (errorCode(error) === 'ENOENT') return undefined;
    console.warn('Custom ASR declaration skipped:', manifest, (error as Error).message);
    return undefined;
  }
}

async function hasItsFiles(
  { inputs }: AsrModel,
  folder: string,
  indexed: ReadonlySet<string>,
): Promise<boolean> {
  // Both sides are resolved through links before they are compared, so an input that links out of
  // the folder is refused.
  const root = await realpath(folder);
  for (const [role, name] of Object.entries(inputs)) {
    const file = join(folder, name);
    const real = await realpath(file);
    const isOurs = real !== root && isInside(root, real);
    // Tokens are exempt because the index was narrowed to .onnx and .gguf files, where a token
    // list would not appear. The index is asked for the unresolved path, the form in which it was
    // built.
    if (!isOurs || (role !== 'tokens' && !indexed.has(comparablePath(file)))) return false;
    if (!(await stat(real)).isFile()) return false;
  }
  return true;
}
