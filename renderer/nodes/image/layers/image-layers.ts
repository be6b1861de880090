// The layers that a picture was taken apart into: each is a picture of its own, with a record of where it comes from.
import { objectOf, textOf } from '../../../../config/contracts/json-values.ts';
import type { ProjectAsset } from '../../../../config/contracts/project-asset.ts';
import type { ImageLayer } from './layer-export.ts';

/** What all layers of one picture have in common; empty for any other picture. */
export const layerBatchOf = (record: object): string =>
  textOf(objectOf((record as { imageLayer?: unknown }).imageLayer).batchId);

/** From the front to the back. */
export function layersOfBatch(assets: readonly ProjectAsset[], batchId: string): ImageLayer[] {
  return assets
    .filter((asset) => !asset.tombstoned && layerBatchOf(asset) === batchId)
    .map((asset) => ({ asset, layer: objectOf((asset as { imageLayer?: unknown }).imageLayer) }))
    .toSorted((one, other) => depthOf(textOf(one.layer.role)) - depthOf(textOf(other.layer.role)))
    .map(({ asset, layer }) => ({
      assetId: asset.assetId,
      name: textOf(layer.name) || textOf(asset.label) || textOf(layer.role),
    }));
}

const depthOf = (role: string): number =>
  role.includes('background') ? Number.POSITIVE_INFINITY : Number(/(?<!\d)\d+$/.exec(role)?.[0] ?? 0);
