// Takes the layers of a picture out of the project: one as it is, several as an archive.
import { readProjectAssetBlob } from '../../../media/resources/read-project-asset.ts';

export interface ImageLayer {
  assetId: string;
  name: string;
}

type ReadAsset = (asset: { projectId: string; assetKey: string }) => Promise<Blob>;

/** What Windows allows in no name. */
const FORBIDDEN = /[\\/:*?"<>|\p{Cc}]/gu;

export function layerFileName(name: string): string {
  const stem = name
    .replaceAll(FORBIDDEN, '_')
    .replace(/[ .]+$/, '')
    .replace(/\.png$/i, '');
  return `${stem || '图层'}.png`;
}

export async function exportImageLayers(
  projectId: string,
  layers: readonly ImageLayer[],
  read: ReadAsset = readProjectAssetBlob,
): Promise<Blob> {
  const contentOf = ({ assetId }: ImageLayer) => read({ projectId, assetKey: assetId });
  if (layers.length === 1) return contentOf(layers[0]!);
  const { Zip, ZipPassThrough } = await import('fflate');
  const chunks: Uint8Array<ArrayBuffer>[] = [];
  let failure: Error | null = null;
  const archive = new Zip((error, chunk) => {
    failure ??= error;
    if (chunk) chunks.push(chunk as Uint8Array<ArrayBuffer>);
  });
  const check = () => {
    if (failure) throw failure;
  };
  try {
    for (const [index, layer] of layers.entries()) {
      // Pictures are compressed already.
      const entry = new ZipPassThrough(`${String(index + 1).padStart(2, '0')}-${layerFileName(layer.name)}`);
      const content = await contentOf(layer);
      archive.add(entry);
      for await (const chunk of content.stream()) {
        entry.push(chunk);
        check();
      }
      entry.push(new Uint8Array(), true);
      check();
    }
    archive.end();
    check();
    return new Blob(chunks, { type: 'application/zip' });
  } catch (error) {
    archive.terminate();
    throw error;
  }
}
