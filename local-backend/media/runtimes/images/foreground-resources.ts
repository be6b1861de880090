// The model that finds the subject of a picture, and how it is fed. Nothing is loaded here.
import { basename, isAbsolute, join, relative, resolve } from 'node:path';
import { failure } from '../../../../config/contracts/failure.ts';
import {
  isDigest,
  isFiniteNumber,
  isNonEmptyText,
  isObject,
  isWholeNumber,
  type JsonObject,
  objectOf,
  textOf,
} from '../../../../config/contracts/json-values.ts';
import { IMAGE_PROCESSING } from '../../../../config/contracts/media/image-processing/table.ts';
import type { ModelProductConfiguration } from '../../../../config/contracts/models/model-product.ts';
import { comfyCore } from '../../../comfy/comfy-folders.ts';
import { isInside } from '../../../files/contained-path.ts';
import { isFile } from '../../../files/path-facts.ts';
import { findWorker, type WorkerFolders } from '../worker-folders.ts';

export interface ForegroundProfile extends JsonObject {
  readonly sha256: string;
  readonly inputSize: number;
  readonly resize: 'stretch' | 'contain-zero';
  readonly normalization: 'image-max' | 'zero-one';
  readonly outputActivation?: 'none' | 'sigmoid';
  readonly outputNormalization: 'minmax' | 'probability';
  readonly mean: readonly number[];
  readonly std: readonly number[];
  /** How the program names what it did. */
  readonly method: string;
  readonly preprocessingVersion: string;
  readonly bytes?: number;
}

export interface ForegroundResources {
  /** It may not be there. */
  readonly model: string;
  readonly profile: ForegroundProfile;
  readonly worker: string;
}

export type IndexedModels = readonly {
  readonly filePath?: unknown;
  readonly relativePath?: unknown;
  readonly root?: unknown;
}[];
export type GetIndexedModels = () => Promise<IndexedModels>;

/** Where the files of models lie that were fetched for the picture tools. */
export const fetchedModels = (toolRoot: string): string => join(toolRoot, 'models');

const WORKER = 'image-processing/hunyuan_reference_prepare.py';
const MODEL_NAME = /^\w[\w.-]*\.onnx$/;

interface DeclaredModel {
  readonly model: string;
  /** Below the folder of all models. */
  readonly path: string;
  readonly profile: unknown;
}

export const managedModels = (managedRoot: string): string => join(comfyCore(managedRoot), 'models');

/** Without an id it is the usual model. A declaration that can't be used is said, never replaced by another one. */
export function resolveImageForegroundResources(
  managedRoot: string,
  modelId?: string,
  configuration?: ModelProductConfiguration,
  indexedModels: IndexedModels = [],
  folders: WorkerFolders = {},
): ForegroundResources {
  const { defaultModelId, models } = IMAGE_PROCESSING.foreground;
  const declared = models.find(({ id }) => id === (modelId ?? defaultModelId));
  if (!declared) throw failure('foreground_model_invalid');
  const { model, path, profile } =
    declared.productId === undefined
      ? plainModel(managedRoot, declared)
      : productModel(managedRoot, declared.productId, declared.id, configuration);
  if (!/\.onnx$/i.test(model) || !isProfile(profile)) throw failure('foreground_model_invalid');
  const fetched = folders.toolRoot && join(fetchedModels(folders.toolRoot), path);
  const place = [model, indexedModel(path, indexedModels), fetched].find((file) => file && isFile(file));
  return {
    model: place || model,
    profile,
    worker: findWorker(WORKER, folders) ?? WORKER,
  };
}

/** The same for a model that may lie elsewhere: the folders are only read when the declared file is missing. */
export async function resolveInstalledForegroundResources(
  managedRoot: string,
  modelId?: string,
  configuration?: ModelProductConfiguration,
  getModelIndex: GetIndexedModels = async () => [],
  folders: WorkerFolders = {},
): Promise<ForegroundResources> {
  const found = resolveImageForegroundResources(managedRoot, modelId, configuration, [], folders);
  if (isFile(found.model)) return found;
  const index = await getModelIndex();
  return resolveImageForegroundResources(managedRoot, modelId, configuration, index, folders);
}

function plainModel(managedRoot: string, declared: JsonObject): DeclaredModel {
  const name = textOf(declared.relativePath);
  if (!MODEL_NAME.test(name)) throw failure('foreground_model_invalid');
  return {
    model: join(managedModels(managedRoot), 'rembg', name),
    path: `rembg/${name}`,
    profile: declared,
  };
}

function productModel(
  managedRoot: string,
  productId: string,
  id: string,
  configuration: ModelProductConfiguration | undefined,
): DeclaredModel {
  const product = configuration?.products.find((each) => each.id === productId);
  const isDisabled = configuration?.disabledProductIds?.includes(productId);
  const execution = configuration?.executionProfiles.find((each) => each.id === product?.executionProfileId);
  const artifact = configuration?.artifacts.find((each) => each.id === product?.primaryArtifactId);
  const [file, ...more] = artifact?.files ?? [];
  const { adapterId, adapterConfiguration } = objectOf(execution);
  const path = file?.relativePath;
  if (
    !product ||
    isDisabled ||
    adapterId !== 'onnx-foreground' ||
    !isObject(adapterConfiguration) ||
    more.length > 0 ||
    !path
  ) {
    throw failure('foreground_product_invalid');
  }
  const root = managedModels(managedRoot);
  const model = resolve(root, path);
  if (model === resolve(root) || !isInside(resolve(root), model)) throw failure('foreground_model_outside');
  const { sha256, bytes } = file;
  const profile = { ...adapterConfiguration, id, productId, sha256, ...(bytes !== undefined && { bytes }) };
  return { model, path, profile };
}

function isProfile(profile: unknown): profile is ForegroundProfile {
  const { sha256, inputSize, bytes, ...given } = objectOf(profile);
  const isSize = (value: unknown, least: number, most: number) =>
    isWholeNumber(value) && value >= least && value <= most;
  const { mean, std, outputActivation = 'none' } = given;
  const isTriple = (value: unknown): value is number[] =>
    Array.isArray(value) && value.length === 3 && value.every(isFiniteNumber);
  return (
    isDigest(sha256) &&
    isSize(inputSize, 8, 4096) &&
    ['stretch', 'contain-zero'].includes(given.resize as string) &&
    ['image-max', 'zero-one'].includes(given.normalization as string) &&
    ['none', 'sigmoid'].includes(outputActivation as string) &&
    ['minmax', 'probability'].includes(given.outputNormalization as string) &&
    isTriple(mean) &&
    isTriple(std) &&
    std.every((value) => value > 0) &&
    isNonEmptyText(given.method) &&
    isNonEmptyText(given.preprocessingVersion) &&
    (bytes === undefined || isSize(bytes, 1, Number.MAX_SAFE_INTEGER))
  );
}

/** A file that lies in another folder of models, when there is just one that can be meant. */
function indexedModel(path: string, index: IndexedModels): string | undefined {
  const expected = comparable(path);
  const matches = index.filter(({ filePath, relativePath, root }) => {
    if (typeof filePath !== 'string' || !isAbsolute(filePath)) return false;
    if (typeof relativePath !== 'string' || typeof root !== 'string') return false;
    const below = comparable(relative(root, filePath));
    const isNamed = below === expected || `${basename(root).toLowerCase()}/${below}` === expected;
    return comparable(relativePath) === below && isNamed && isFile(filePath);
  });
  return matches.length === 1 ? (matches[0]!.filePath as string) : undefined;
}

const comparable = (path: string): string => path.replaceAll('\\', '/').toLowerCase();
