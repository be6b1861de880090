// The models of the picture tools: what finds the subject of a picture, selects an object by a few hints, and finds things by
// their names. Which they are stands in the tables of picture tools and of models.
import { mkdir, rename, rm, writeFile } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { failure } from '../../../config/contracts/failure.ts';
import { listOf, objectOf, textOf } from '../../../config/contracts/json-values.ts';
import { IMAGE_PROCESSING } from '../../../config/contracts/media/image-processing/table.ts';
import type { ModelProductConfiguration } from '../../../config/contracts/models/model-product.ts';
import { read } from '../../../config/contracts/schema.ts';
import { hashInBlocks } from '../../files/metered-copy.ts';
import { isFile } from '../../files/path-facts.ts';
import { fetchedModels } from '../../media/runtimes/images/foreground-resources.ts';
import { FETCHED_FILES } from '../../media/runtimes/images/product-files.ts';
import type { DownloadPlan, DownloadStep } from './downloads.ts';
import { type FetchBeside, hostedStep } from './hosted-step.ts';
import { PINNED, pinnedStep } from './pinned-step.ts';

/**
 * Plans the downloads of the picture tools' models in two ways. Models of a back end come from a
 * repository, together with the small files that describe them, and a receipt of digests is
 * written beside the weights. The model that finds a picture's subject is a single file at a fixed
 * address, moved into place once it is proven. Both ways look at the disk while planning, so what
 * is already there yields no step, and nothing is fetched before a step's own `fetch` runs.
 */
export interface PictureModelFolders {
  readonly toolRoot: string;
  readProducts?(): ModelProductConfiguration | undefined;
}

/** What describes a model beside its weights: small, and no code. */
const DESCRIPTION = /^[^/]+\.(?:json|txt)$/;

/** All models of one back end, each with whatever lies beside its weights. */
export async function productModelsPlan(
  backendId: string,
  { toolRoot, readProducts }: PictureModelFolders,
): Promise<DownloadPlan | undefined> {
  // An unknown back end or an absent configuration gives no plan, which differs from a plan
  // without steps.
  const backend = IMAGE_PROCESSING.operationBackends?.find(({ id }) => id === backendId);
  const configuration = readProducts?.();
  if (!backend || !configuration) return undefined;
  const folder = fetchedModels(toolRoot);
  const steps = await Promise.all(
    Object.values(backend.products ?? {}).map((id) => productStep(configuration, id, folder)),
  );
  return { label: backend.label, folder, steps: steps.filter((step) => step !== undefined) };
}

/** Nothing for one that is there, or that can't be fetched. */
async function productStep(
  { products, artifacts, executionProfiles }: ModelProductConfiguration,
  productId: string,
  folder: string,
): Promise<DownloadStep | undefined> {
  const product = products.find(({ id }) => id === productId);
  // The weights are the first file of the product's primary artifact. Both fallbacks let a missing
  // artifact or an empty list end in the check below instead of throwing.
  const [weights] = artifacts.find(({ id }) => id === product?.primaryArtifactId)?.files ?? [];
  const profile = executionProfiles.find(({ id }) => id === product?.executionProfileId);
  const { relativePath, source, sha256, bytes } = weights ?? {};
  if (!product || !relativePath || !source || !sha256) return undefined;
  const destination = join(folder, relativePath);
  const receipt = join(dirname(destination), FETCHED_FILES);
  // Both are needed: the receipt is written before the weights arrive, so a receipt alone may mean
  // that the fetch broke off in between.
  if (isFile(receipt) && isFile(destination)) return undefined;
  const needed = listOf(objectOf(objectOf(profile).adapterConfiguration).processorFiles).map((file) =>
    textOf(objectOf(file).name),
  );
  // `hostedStep` calls this once it knows the commit and before it fetches the weights, so
  // descriptions and weights are of one commit.
  const fetchFirst = async (files: readonly string[], fetchBeside: FetchBeside) => {
    const digests: Record<string, string> = {};
    // The set keeps a file from coming twice when the profile names it and the pattern finds it
    // too. The pattern takes config.json, but neither onnx/config.json nor model.py.
    for (const name of new Set([...needed, ...files.filter((file) => DESCRIPTION.test(file))])) {
      const file = join(dirname(destination), name);
      // It may be of an earlier commit.
      await rm(file, { force: true });
      await fetchBeside(name, file);
      // The digest is taken from the file as it lies on the disk, not from what the host said of
      // it.
      digests[name] = (await hashInBlocks(file)).sha256;
    }
    // Comes after the loop, so a file that fails to arrive leaves no new receipt behind.
    await writeFile(receipt, JSON.stringify(digests));
  };
  // An unknown size is left out, and `hostedStep` then falls back to the approximate one for
  // display and checks the digest alone.
  const pin = { sha256, ...(bytes !== undefined && { bytes }) };
  const label = `${product.label}: ${basename(relativePath)}`;
  return { ...(await hostedStep({ name: label, destination, source, pin }, { fetchFirst })) };
}

export function subjectModelPlan({ toolRoot }: PictureModelFolders): DownloadPlan | undefined {
  const { defaultModelId, models } = IMAGE_PROCESSING.foreground;
  const model = models.find(({ id }) => id === defaultModelId);
  // The table keeps the digest on the model and the address under its source; joined, they have
  // the shape that `pinnedStep` takes.
  const file = read(PINNED, { ...objectOf(model?.source), sha256: model?.sha256 });
  if (!model?.relativePath || !file) throw failure('download_unknown', { id: defaultModelId });
  const place = join(fetchedModels(toolRoot), 'rembg', model.relativePath);
  // `pinnedStep` creates the parent of the folder it is given, not the folder itself, so that has
  // to be made before the move.
  const step = pinnedStep(file, dirname(place), async (fetched) => {
    await mkdir(dirname(place), { recursive: true });
    await rename(fetched, place);
  });
  // The file's presence is proof enough here, since it gets its name by a rename after the digest
  // was checked.
  return { label: '抠图模型', folder: dirname(place), steps: isFile(place) ? [] : [step] };
}
