// Takes the layers of a picture out of the project: one as it is, several as an archive.
import { fileArchive, plainFileName } from '../../../media/file-archive.ts';
import { readProjectAssetBlob } from '../../../media/resources/read-project-asset.ts';

export interface ImageLayer {
  assetId: string;
  name: string;
}

type ReadAsset = (asset: { projectId: string; assetKey: string }) => Promise<Blob>;

/**
 * The ending is cut whatever its case and then added again, so "x.PNG" gives "x.png" and not
 * "x.PNG.png". A name of which nothing is left becomes 图层.
 */
export function layerFileName(name: string): string {
  const stem = plainFileName(name).replace(/\.png$/i, '');
  return `${stem || '图层'}.png`;
}

export async function exportImageLayers(
  projectId: string,
  layers: readonly ImageLayer[],
  read: ReadAsset = readProjectAssetBlob,
): Promise<Blob> {
  const contentOf = ({ assetId }: ImageLayer) => read({ projectId, assetKey: assetId });
  if (layers.length === 1) return contentOf(layers[0]!);
  // The number is the place in the list, counted from 1, so two layers named x still get different
  // entries: 01-x.png and 02-x.png. An empty list also ends up here.
  return fileArchive(
    layers.map((layer, index) => ({
      name: `${String(index + 1).padStart(2, '0')}-${layerFileName(layer.name)}`,
      read: () => contentOf(layer),
    })),
  );
}
