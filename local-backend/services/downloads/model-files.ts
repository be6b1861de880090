// The files that a model product lacks, from the place that its row names. They go where ComfyUI looks for them.
import { basename, join } from 'node:path';
import { finding } from '../../../config/contracts/failure.ts';
import type { ModelCatalogEntry } from '../../../config/contracts/models/catalog-entry.ts';
import type {
  ArtifactFile,
  ModelFileSource,
  ModelProductConfiguration,
} from '../../../config/contracts/models/model-product.ts';
import {
  matchArtifactFile,
  projectModelProducts,
} from '../../../config/contracts/models/product-projection.ts';
import { isRepositoryId, isSafeFile, safeFile } from '../../../config/contracts/models/source-names.ts';
import { formatByteCount } from '../../../config/contracts/values/byte-count.ts';
import { CATEGORIES } from '../../comfy/model-folders.ts';
import type { DownloadSource, DownloadStep } from './downloads.ts';
import { hostedStep } from './hosted-step.ts';

export interface ModelFileSourceOptions {
  readConfiguration(): ModelProductConfiguration | undefined;
  readModels(): Promise<readonly ModelCatalogEntry[]>;
  /** ComfyUI's own folder of models, or another that it is told of. */
  folder(): string;
  onArrived(): unknown;
  /** Whether there is one to run models, here or elsewhere. */
  hasComfy?(): Promise<boolean>;
  /** Of this machine, in bytes. */
  readonly memory?: number;
  readonly fetchImpl?: typeof fetch;
}

/** A file that can be fetched and proven. */
interface SourcedFile {
  readonly name: string;
  /** Below the folder of models. */
  readonly place: string;
  readonly source: ModelFileSource;
  readonly pin: { readonly bytes: number; readonly sha256: string };
}

export function createModelFileSource(options: ModelFileSourceOptions): DownloadSource {
  const { readConfiguration, readModels, folder, onArrived, fetchImpl = fetch } = options;

  const step = ({ place, ...file }: SourcedFile, root: string): Promise<DownloadStep> =>
    hostedStep({ ...file, destination: join(root, ...safeFile(place)) }, { fetchImpl });

  return {
    async plan(productId) {
      const configuration = readConfiguration();
      const product = configuration?.products.find(({ id }) => id === productId);
      if (!configuration || !product) return undefined;
      const root = folder();
      const files = missingFiles(configuration, productId, await readModels());
      const profile = configuration.executionProfiles.find(({ id }) => id === product.executionProfileId);
      const steps = await Promise.all(files.flatMap(sourcedFile).map((file) => step(file, root)));
      const isLost = profile?.backend === 'comfyui' && (await options.hasComfy?.()) === false;
      return {
        label: product.label,
        folder: root,
        steps,
        ...(isLost ? { notice: finding('model_needs_comfy') } : tooLarge(steps, options.memory)),
      };
    },
    onArrived,
  };
}

/** What is read from the disk again and again makes a picture in hours, if at all. */
function tooLarge(steps: readonly DownloadStep[], memory = Number.POSITIVE_INFINITY) {
  const size = steps.reduce((sum, { bytes }) => sum + bytes, 0);
  if (size <= memory) return {};
  const amounts = { size: formatByteCount(size), memory: formatByteCount(memory) };
  return { notice: finding('model_needs_memory', amounts) };
}

/** Each once, though several parts may name it. */
function missingFiles(
  configuration: ModelProductConfiguration,
  productId: string,
  models: readonly ModelCatalogEntry[],
): ArtifactFile[] {
  const products = configuration.products.filter(({ id }) => id === productId);
  const missing = projectModelProducts({ ...configuration, products }, models)
    .flatMap(({ primary, dependencies }) => [primary, ...dependencies])
    .filter(({ status }) => status === 'missing')
    .map(({ artifactId }) => artifactId);
  return configuration.artifacts
    .filter(({ id }) => missing.includes(id))
    .flatMap(({ files }) => files.filter((file) => matchArtifactFile(file, models).length === 0));
}

/** Nothing for one whose place, size or digest nobody knows. */
export function sourcedFile(file: ArtifactFile): SourcedFile[] {
  const { relativePath = '', runtimeCategories = [], source, inspection } = file;
  const bytes = file.bytes ?? source?.bytes;
  const sha256 = (file.sha256 ?? inspection?.contentSha256 ?? source?.sha256)?.toLowerCase();
  const category = runtimeCategories.find((each) => CATEGORIES.includes(each));
  const place = relativePath.includes('/') ? relativePath : `${category}/${relativePath}`;
  const isKnown = source && isRepositoryId(source.repoId) && isSafeFile(source.path) && isSafeFile(place);
  if (!isKnown || !category || bytes === undefined || !sha256) return [];
  return [{ name: basename(place), place, source, pin: { bytes, sha256 } }];
}
