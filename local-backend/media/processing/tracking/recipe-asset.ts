// A way of following things that was saved as a file of the project.
import { open } from 'node:fs/promises';
import { failure } from '../../../../config/contracts/failure.ts';
import { isDigest, isObject, textOf } from '../../../../config/contracts/json-values.ts';
import {
  normalizeVideoTrackingRecipe,
  type VideoTrackingRecipe,
} from '../../../../config/contracts/media/video-tracking-recipe.ts';
import { sha256 } from '../../../files/catalog-files.ts';
import type { ActionRun } from '../../transform/media-action.ts';

const LARGEST = 65_536;

export interface SavedRecipe {
  readonly recipe: VideoTrackingRecipe;
  readonly provenance: { trackingRecipeAssetId: string; trackingRecipeAssetSha256: string };
}

export async function readSavedRecipe(
  assetId: string,
  { readAsset }: Pick<ActionRun, 'readAsset'>,
): Promise<SavedRecipe> {
  const found = await readAsset(assetId);
  const { asset, file } = found ?? { asset: undefined, file: '' };
  const digest = textOf(asset?.sha256).toLowerCase();
  const size = Number(asset?.size);
  const isUsable =
    asset?.kind === 'file' &&
    asset.hidden !== true &&
    /\.json$/i.test(textOf(asset.artifactPath)) &&
    isDigest(digest) &&
    Number.isInteger(size) &&
    size >= 2 &&
    size <= LARGEST;
  if (!isUsable) throw failure('tracking_recipe_unavailable');
  const content = await readSmallFile(file, size);
  if (sha256(content) !== digest) throw failure('tracking_recipe_changed');
  const saved: unknown = JSON.parse(content.toString('utf8').replace(/^\uFEFF/, ''));
  const recipe = normalizeVideoTrackingRecipe((isObject(saved) && saved.recipe) || saved);
  if (!recipe.sourceSha256) throw failure('tracking_recipe_unbound');
  return { recipe, provenance: { trackingRecipeAssetId: assetId, trackingRecipeAssetSha256: digest } };
}

async function readSmallFile(path: string, size: number): Promise<Buffer> {
  const file = await open(path);
  try {
    const found = await file.stat();
    if (!found.isFile() || found.size !== size) {
      throw failure('tracking_recipe_size_changed');
    }
    const { buffer, bytesRead } = await file.read(Buffer.alloc(LARGEST + 1), 0, LARGEST + 1, 0);
    if (bytesRead < 2 || bytesRead > LARGEST) {
      throw failure('tracking_recipe_too_large');
    }
    return buffer.subarray(0, bytesRead);
  } finally {
    await file.close();
  }
}
