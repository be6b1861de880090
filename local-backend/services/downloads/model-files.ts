// The files that a model product lacks, from the place that its row names. They go where ComfyUI looks for them.
import { mkdir, rm, stat } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { failure, failureOf } from '../../../config/contracts/failure.ts';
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
import { CATEGORIES } from '../../comfy/model-folders.ts';
import { modelHostOrigin, requestHeaders } from '../../models/sources/model-host.ts';
import { findRepository } from '../../models/sources/model-search.ts';
import {
  comesInParts,
  createPinnedDownload,
  keptPartial,
  resumed,
} from '../../models/sources/pinned-download.ts';
import { isRepositoryId, isSafeFile, safeFile } from '../../models/sources/source-names.ts';
import type { DownloadSource, DownloadStep } from './downloads.ts';

export interface ModelFileSourceOptions {
  readConfiguration(): ModelProductConfiguration | undefined;
  readModels(): Promise<readonly ModelCatalogEntry[]>;
  /** ComfyUI's own folder of models, or another that it is told of. */
  folder(): string;
  onArrived(): unknown;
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

  async function step(file: SourcedFile, root: string): Promise<DownloadStep> {
    const { name, place, source, pin } = file;
    const { repoId, path, license } = source;
    const destination = join(root, ...safeFile(place));
    const partial = keptPartial(destination);
    const held = comesInParts(pin.bytes) ? await stat(partial).catch(() => undefined) : undefined;
    const discard = async () => {
      for (const path of [partial, `${partial}.ranges.json`]) await rm(path, { force: true });
    };
    return {
      name,
      bytes: pin.bytes,
      discard,
      page: `${modelHostOrigin()}/${repoId}`,
      ...(license && { license }),
      // The parts come in any order: what the file takes on the disk counts, not its length.
      ...(held && { heldBytes: Math.min(pin.bytes, held.blocks * 512) }),
      async fetch(signal, tell) {
        const fetchUntilStopped: typeof fetch = (url, { signal: own, ...init } = {}) =>
          fetchImpl(url, { ...init, signal: own ? AbortSignal.any([signal, own]) : signal });
        const { revision, gated } = await findRepository(repoId, fetchUntilStopped);
        if (gated && !requestHeaders(false).authorization) {
          throw failure('MODEL_SOURCE_GATED', { file: name, page: `${modelHostOrigin()}/${repoId}` });
        }
        await mkdir(dirname(destination), { recursive: true });
        const url = `${modelHostOrigin()}/${repoId}/resolve/${revision}/${safeFile(path).map(encodeURIComponent).join('/')}`;
        const expected = { ...resumed(pin, destination), anonymous: !gated };
        const download = () =>
          createPinnedDownload(fetchUntilStopped)(url, destination, expected, ({ receivedBytes }) =>
            tell(receivedBytes),
          );
        await download().catch(async (error) => {
          if (failureOf(error).code !== 'MODEL_SOURCE_RESUME_INVALID') throw error;
          // What is left of an earlier attempt can't be understood any more.
          await discard();
          return download();
        });
      },
    };
  }

  return {
    async plan(productId) {
      const configuration = readConfiguration();
      const product = configuration?.products.find(({ id }) => id === productId);
      if (!configuration || !product) return undefined;
      const root = folder();
      const files = missingFiles(configuration, productId, await readModels());
      return {
        label: product.label,
        folder: root,
        steps: await Promise.all(files.flatMap(sourcedFile).map((file) => step(file, root))),
      };
    },
    onArrived,
  };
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
